// Text, progress bar and picture subtitles as blocks of brightness and transparency, drawn into pictures. Engine thread
// only.
#pragma once
#include <cstdint>
#include <functional>

// Gets one block: its place and size in the picture, its two planes and their stride. Where `srca` is 0 the picture
// stays as it is, else that many 256ths of it remain and `src` is added.
using osd_draw_alpha =
    std::function<void(int x0, int y0, int w, int h, const uint8_t* src, const uint8_t* srca, int stride)>;
using osd_clear = std::function<void(int x0, int y0, int w, int h)>;

extern int vo_osd_changed_flag;  // while one of these functions runs: the block differs from when it was last drawn

void vo_draw_text(int width, int height, const osd_draw_alpha& draw);
void vo_remove_text(int width, int height, const osd_clear& clear);
void vo_update_osd(int width, int height);
int vo_osd_check_range_update(int x1, int y1, int x2, int y2);  // 1 when something visible reaches into it
bool vo_picture_subtitles_selected();                           // a DVD or VobSub track is on

// Blend a block into pixels: 8-bit planes, packed 4:2:2 and packed RGB of 12 to 32 bits.
using vo_draw_alpha_t = void(int w, int h, const uint8_t* src, const uint8_t* srca, int srcstride, uint8_t* dstbase,
                             int dststride);
vo_draw_alpha_t vo_draw_alpha_yv12, vo_draw_alpha_yuy2, vo_draw_alpha_rgb12, vo_draw_alpha_rgb15, vo_draw_alpha_rgb16,
    vo_draw_alpha_rgb24, vo_draw_alpha_rgb32;
