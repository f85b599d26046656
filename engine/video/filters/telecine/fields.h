// What the filters have in common that put pictures together from the fields of others.
#pragma once
#include <string_view>
#include <vector>

#include "engine/video/filter_pictures.h"
#include "engine/video/picture_history.h"
#include "engine/video/plane_view.h"

// Hands on, without a time, the even rows of `top` and the odd rows of `bottom`, with the quantisers of `input`. When
// both are one picture, nothing is copied.
int vf_put_woven(vf_instance_t& vf, const mp_image_t& top, const mp_image_t& bottom, const mp_image_t& input);

constexpr bool bottom_field_first(const mp_image_t& mpi) {
    return mpi.fields & MP_IMGFIELD_ORDERED && !(mpi.fields & MP_IMGFIELD_TOP_FIRST);
}

// When to show the second field of the newest picture: 20 ms on, or halfway to the next in a film too fast for that.
double second_field_time(const picture_history& pictures);

// A `forget_pictures` for a private record that keeps its past in `pictures`.
template <class Record>
void vf_forget_history(vf_instance_t& vf) {
    vf.priv.get<Record>().pictures.clear();
}

// The parts of an option text between the separators, empty ones too. None for null.
std::vector<std::string_view> option_items(const char* args, char separator);
int leading_integer(std::string_view text);  // 0 when there is none

// Keeps the output at four pictures in five. Mode 1 drops one whenever five have passed, 2 only while too many came
// out.
struct drop_limiter {
    int mode = 0;
    int64_t since_drop = 0, inputs = 0, outputs = 0;

    bool drops_next();
};
