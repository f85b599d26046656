// Puts the fields one above the other (d), weaves such halves together (i), or swaps the fields (s). il=LUMA:CHROMA.
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

// Copies each plane field by field into a new picture, with one order for luma and another for
// both chroma planes. The letters of the option give these orders on opening, and reorder applies
// them to each plane.
struct row_order {
    int interleave = 0;  // -1 takes apart
    int swap = 0;
};

struct il_priv {
    row_order luma, chroma;
};

void reorder(plane_view to, plane_view from, row_order order) {
    const int half = from.h / 2;
    const auto half_of = [half](plane_view plane, int which) { return plane.part(0, which * half, plane.w, half); };
    for (int first : {0, 1}) {
        // With a swap, 0 pairs with 1 and 1 with 0; without one, each field pairs with itself.
        const int second = first ^ order.swap;
        if (order.interleave > 0)
            copy_plane(to.field(second), half_of(from, first));
        else
            copy_plane(order.interleave ? half_of(to, first) : to.field(first), from.field(second));
    }
    // Of five rows each half holds two, so the fifth belongs to neither and keeps its place.
    if (from.h % 2) std::copy_n(from.row(from.h - 1), from.w, to.row(from.h - 1));
}

int il_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const auto& p = vf.priv.get<il_priv>();
    mp_image_t* const out = vf_output_like(vf, mpi);
    if (!out) return 0;
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int i) { reorder(to, from, i ? p.chroma : p.luma); });
    return vf_next_put_image(vf, *out, pts);
}

row_order order_of(std::string_view letters) {
    const auto has = [&](char letter) { return letters.find(letter) != letters.npos; };
    // If both letters are given, d wins over i.
    return {has('d') ? -1 : has('i'), has('s')};
}

int il_open(vf_instance_t& vf, const char* args) {
    auto parts = option_items(args, ':');
    // Without a second part the chroma gets no letters and is copied unchanged; parts after the
    // second are dropped.
    parts.resize(2);
    vf.priv.make<il_priv>() = {order_of(parts[0]), order_of(parts[1])};
    vf.put_image = il_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_il = {"(de)interleave", "il", "", "", il_open, nullptr};
