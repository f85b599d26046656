/*
 * Copies and fills planes row by row through views, and keeps padded copies for filters that read
 * beyond the edges. A plane_buffer is shaped by resize, filled by one of the take methods and
 * reached through view(), whose row 0 lies inside the margin.
 */
#include "engine/video/plane_view.h"

#include <cstring>

plane_view plane_of(const mp_image_t& mpi, int plane) {
    return {mpi.planes[plane], mpi.stride[plane], mpi.row_bytes(plane, mpi.w), mpi.rows(plane, mpi.h)};
}

void copy_plane(plane_view to, plane_view from) {
    // The same memory needs no copy, and memcpy must not be given overlapping ranges.
    if (to.data == from.data && to.stride == from.stride) return;
    for (int y = 0; y < std::min(to.h, from.h); y++) memcpy(to.row(y), from.row(y), size_t(std::min(to.w, from.w)));
}

void fill_plane(plane_view to, uint8_t value) {
    for (int y = 0; y < to.h; y++) memset(to.row(y), value, size_t(to.w));
}

void copy_picture(mp_image_t& to, const mp_image_t& from) {
    for_each_plane(to, from, [](plane_view target, plane_view source, int) { copy_plane(target, source); });
}

void plane_buffer::resize(int w, int h, int margin) {
    if (w == w_ && h == h_ && margin == margin_) return;
    w_ = w, h_ = h, margin_ = margin;
    // This may move the bytes, so views taken earlier no longer hold.
    bytes_.assign(size_t(stride()) * size_t(h + 2 * margin), 0);
}

void plane_buffer::take(plane_view from, int margin) {
    resize(from.w, from.h, margin);
    // An empty plane has no edge to repeat.
    if (w_ <= 0 || h_ <= 0) return;
    const plane_view to = view();
    for (int y = -margin; y < h_ + margin; y++) {
        const uint8_t* const row = from.nearest_row(y);
        memset(to.row(y) - margin, row[0], size_t(margin));
        memcpy(to.row(y), row, size_t(w_));
        memset(to.row(y) + w_, row[w_ - 1], size_t(margin));
    }
}

void plane_buffer::take_mirrored(plane_view from, int margin) {
    resize(from.w, from.h, margin);
    if (w_ <= 0 || h_ <= 0) return;
    const plane_view to = view();
    for (int y = -margin; y < h_ + margin; y++) {
        const uint8_t* const row = from.row(mirrored(y, h_));
        memcpy(to.row(y), row, size_t(w_));
        for (int x = 0; x < margin; x++) {
            // The margin may be wider than the plane. With 3 bytes and x = 4, `inside` is 1, and
            // both sides read byte 1.
            const int inside = x < w_ ? x : mirrored(x, w_);
            to.row(y)[-1 - x] = row[inside];
            to.row(y)[w_ + x] = row[w_ - 1 - inside];
        }
    }
}

plane_view plane_buffer::view() {
    // Skips the rows above and the bytes to the left. 100 wide with margin 8 has a stride of 128
    // and starts at byte 1032.
    return {bytes_.data() + ptrdiff_t(margin_) * stride() + margin_, stride(), w_, h_};
}
