/*
 * Gives the field filters their shared steps: weaving, timing, reading options and pacing drops.
 * The functions don't depend on each other. The drop limiter alone keeps state between calls, and
 * its caller has to count `inputs` and `outputs`, which it just reads.
 */
#include "engine/video/filters/telecine/fields.h"

#include <charconv>

int vf_put_woven(vf_instance_t& vf, const mp_image_t& top, const mp_image_t& bottom, const mp_image_t& input) {
    const bool whole = &top == &bottom;
    mp_image_t* const out = whole ? vf_output_export(vf, top) : vf_output_like(vf, input);
    if (!out) return 0;
    if (!whole)
        for_each_plane(*out, top, [&](plane_view to, plane_view from, int plane) {
            copy_plane(to.field(0), from.field(0));
            copy_plane(to.field(1), plane_of(bottom, plane).field(1));
        });
    out->fields = 0;  // what the input said of its fields isn't true of these
    out->qscale = input.qscale, out->qstride = input.qstride, out->qscale_type = input.qscale_type;
    return vf_next_put_image(vf, *out, MP_NOPTS_VALUE);
}

double second_field_time(const picture_history& pictures) {
    constexpr double field_time = 0.02;
    const double pts = pictures[0].pts, step = pts - pictures[1].pts;
    if (pts == MP_NOPTS_VALUE) return pts;
    // At 60 pictures a second the step is 16.7 ms and the field comes 8.3 ms later; at 30 it comes
    // after 20 ms.
    return pts + (step > 0 && step < field_time + 0.0015 ? step / 2 : field_time);
}

std::vector<std::string_view> option_items(const char* args, char separator) {
    std::vector<std::string_view> items;
    if (!args) return items;
    for (std::string_view rest = args;; rest.remove_prefix(items.back().size() + 1)) {
        items.push_back(rest.substr(0, rest.find(separator)));
        // The last item reaches the end of the text. An empty text therefore gives one empty item,
        // and a trailing separator another.
        if (items.back().size() == rest.size()) return items;
    }
}

int leading_integer(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool drop_limiter::drops_next() {
    // In mode 2 a refused drop leaves the counter running, so it comes as soon as the share is
    // reached: after 10 inputs 7 outputs are too few, but 8 allow it.
    if ((mode != 1 && mode != 2) || ++since_drop < 5 || (mode == 2 && 5 * outputs < 4 * inputs)) return false;
    since_drop = 0;
    return true;
}
