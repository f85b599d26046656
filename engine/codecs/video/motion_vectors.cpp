/*
 * Draws motion vectors into the brightness plane of a decoded frame. draw_motion_vectors checks
 * the pixel layout and gets pixels that may be changed, kind_of sorts each vector by picture type
 * and direction, and draw_line flips the pixels along those wanted.
 */
#include "engine/codecs/video/motion_vectors.h"

#include <algorithm>
#include <cstdlib>
#include <span>

extern "C" {
#include <libavutil/motion_vector.h>
}

namespace {

int kind_of(const AVFrame& frame, const AVMotionVector& vector) {
    const bool forward = vector.source < 0;
    if (frame.pict_type == AV_PICTURE_TYPE_B) return forward ? FORWARD_OF_B : BACKWARD_OF_B;
    // Zero matches no mask, so such a vector isn't drawn.
    return forward ? FORWARD_OF_P : 0;
}

// In the opposite half of the brightness, so that it shows on any ground.
void draw_line(AVFrame& frame, const AVMotionVector& vector) {
    const int across = vector.src_x - vector.dst_x, down = vector.src_y - vector.dst_y;
    // At least one step, so a block that didn't move gets a dot. From (10,10) to (14,12) there are
    // four: (10,10), (11,10), (12,11), (13,11).
    const int steps = std::max({std::abs(across), std::abs(down), 1});
    for (int step = 0; step < steps; step++) {
        const int64_t x = vector.dst_x + int64_t(across) * step / steps,
                      y = vector.dst_y + int64_t(down) * step / steps;
        if (x < 0 || x >= frame.width || y < 0 || y >= frame.height) return;
        frame.data[0][y * frame.linesize[0] + x] ^= 0x80;
    }
}

}  // namespace

void draw_motion_vectors(AVFrame& frame, int kinds) {
    const AVComponentDescriptor& luma = av_pix_fmt_desc_get(AVPixelFormat(frame.format))->comp[0];
    if (luma.plane != 0 || luma.step != 1 || av_frame_make_writable(&frame) < 0) return;
    // Looked up only now, since making the frame writable may replace its side data.
    const AVFrameSideData* const side = av_frame_get_side_data(&frame, AV_FRAME_DATA_MOTION_VECTORS);
    if (!side) return;
    const std::span vectors(reinterpret_cast<const AVMotionVector*>(side->data), side->size / sizeof(AVMotionVector));
    for (const AVMotionVector& vector : vectors)
        if (kinds & kind_of(frame, vector)) draw_line(frame, vector);
}
