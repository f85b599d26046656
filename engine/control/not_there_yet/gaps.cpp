// Stands in for rooms that are still being filled, so that the engine links. Each goes when the real one arrives.
#include "engine/subtitles/closed_captions.h"
#include "engine/subtitles/osd.h"

#define not_there_yet __attribute__((weak))

// On-screen display: nothing is ever visible.
not_there_yet int vo_osd_changed_flag = 0;
not_there_yet void vo_draw_text(int, int, const osd_draw_alpha&) {}
not_there_yet void vo_remove_text(int, int, const osd_clear&) {}
not_there_yet void vo_update_osd(int, int) {}
not_there_yet int vo_osd_check_range_update(int, int, int, int) {
    return 0;
}
not_there_yet bool vo_picture_subtitles_selected() {
    return false;
}
not_there_yet void subcc_process_data(const uint8_t*, int) {}
not_there_yet void ty_processuserdata(const uint8_t*, int) {}
not_there_yet vo_draw_alpha_t vo_draw_alpha_yv12, vo_draw_alpha_yuy2, vo_draw_alpha_rgb12, vo_draw_alpha_rgb15,
    vo_draw_alpha_rgb16, vo_draw_alpha_rgb24, vo_draw_alpha_rgb32;
void vo_draw_alpha_yv12(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_yuy2(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_rgb12(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_rgb15(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_rgb16(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_rgb24(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
void vo_draw_alpha_rgb32(int, int, const uint8_t*, const uint8_t*, int, uint8_t*, int) {}
