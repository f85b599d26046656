// One plane of a picture as rows of bytes, and the memory for planes of one's own.
#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>

#include "engine/video/mp_image.h"

// Owns nothing. Only `w` x `h` bytes may be touched; the stride may be larger than `w`, or negative.
struct plane_view {
    uint8_t* data = nullptr;
    ptrdiff_t stride = 0;
    int w = 0, h = 0;  // `w` in bytes

    uint8_t* row(int y) const { return data + y * stride; }
    // Beyond the edges, the nearest that there is.
    uint8_t* nearest_row(int y) const { return row(std::clamp(y, 0, h - 1)); }
    uint8_t nearest(int x, int y) const { return nearest_row(y)[std::clamp(x, 0, w - 1)]; }

    plane_view part(int x, int y, int width, int height) const { return {row(y) + x, stride, width, height}; }
    // The even (0) or the odd (1) rows.
    plane_view field(int parity) const { return {row(parity), 2 * stride, w, (h + 1 - parity) / 2}; }
};

// What is visible of a plane; odd sizes of the chroma planes are rounded up.
plane_view plane_of(const mp_image_t& mpi, int plane);
void copy_plane(plane_view to, plane_view from);  // as much as both have
void fill_plane(plane_view to, uint8_t value);
void copy_picture(mp_image_t& to, const mp_image_t& from);  // the pixels only

// Calls `work(to, from, index)` for the planes that both pictures really have: one when they are grey or packed.
template <class Work>
void for_each_plane(mp_image_t& to, const mp_image_t& from, Work work) {
    for (int i = 0; i < std::min(to.planes_with_samples(), from.planes_with_samples()); i++)
        work(plane_of(to, i), plane_of(from, i), i);
}

// Where place `i` lies in a line of `n` samples that is mirrored at both ends again and again: -1 is 0, n is n - 1.
constexpr int mirrored(int i, int n) {
    i = (i % (2 * n) + 2 * n) % (2 * n);
    return i < n ? i : 2 * n - 1 - i;
}

// A plane with `margin` more bytes and rows on every side, so that inner loops needn't mind the edges.
class plane_buffer {
  public:
    void resize(int w, int h, int margin = 0);        // all is 0 afterwards, unless it had this shape already
    void take(plane_view from, int margin);           // a copy, with its edges repeated into the margin
    void take_mirrored(plane_view from, int margin);  // a copy, with its mirror image around it
    plane_view view();

  private:
    int stride() const { return (w_ + 2 * margin_ + 31) / 32 * 32; }

    std::vector<uint8_t> bytes_;
    int w_ = 0, h_ = 0, margin_ = 0;
};
