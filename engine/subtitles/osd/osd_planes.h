// A piece of the on-screen display, and how it gets into pictures. Plain data and functions, for any thread.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// Two bytes for each pixel. A transparency of 0 keeps the picture's pixel; any other tells how many 256ths of it
// survive, and the brightness is added to that.
struct osd_planes {
    int x = 0, y = 0, w = 0, h = 0;
    int stride = 0;
    std::vector<uint8_t> brightness, transparency;

    void allocate(int width, int height, uint8_t first_brightness = 0, uint8_t first_transparency = 0);
    size_t at(int column, int row) const { return size_t(row) * size_t(stride) + size_t(column); }
};

using osd_layer = std::shared_ptr<const std::vector<osd_planes>>;  // all that lies over one picture

using draw_alpha_t =
    std::function<void(int x, int y, int w, int h, const uint8_t* src, const uint8_t* srca, int stride)>;
// Hands on what lies within a frame of that size, if anything does.
void draw_clipped(const osd_planes& planes, int dxs, int dys, const draw_alpha_t& draw_alpha);

void vo_draw_alpha_init();  // only says which kind of blenders these are
// One blender for each layout of pixels; `dstbase` is the first pixel under the planes.
using alpha_blender = void(int w, int h, const uint8_t* src, const uint8_t* srca, int srcstride, uint8_t* dstbase,
                           int dststride);
alpha_blender vo_draw_alpha_yv12, vo_draw_alpha_yv12_10, vo_draw_alpha_yuy2, vo_draw_alpha_uyvy;
alpha_blender vo_draw_alpha_rgb12, vo_draw_alpha_rgb15, vo_draw_alpha_rgb16, vo_draw_alpha_rgb24, vo_draw_alpha_rgb32;
