/*
 * Chooses a video output driver and configures it. The user's list is tried entry by entry, and
 * the first driver of that name whose preinit returns 0 wins; an empty list falls back to the
 * table, where the order of the rows is the order of preference. Configuring comes after that
 * choice: it settles the display size and the window's place in the shared vo_ variables, then
 * calls the driver's own config.
 */
#include "engine/video/video_out.h"

#include "engine/base/mp_msg.h"
#include "engine/base/output_file.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/window_fit.h"

int output_configurations = 0, vo_directrendering = 0;
std::string vo_subdevice;
int vo_dx = 0, vo_dy = 0, vo_dwidth = 0, vo_dheight = 0, vo_screenwidth = 0, vo_screenheight = 0;
float vo_fps = 0;
std::vector<std::string> video_driver_list;

// clang-format off
const vo_functions_t* const video_out_drivers[] = {
    &video_out_null,
    &video_out_mpegpes,
    &video_out_yuv4mpeg,
    &video_out_png,
    &video_out_tga,
    &video_out_pnm,
    &video_out_md5sum,
    nullptr};
// clang-format on

const vo_functions_t* init_best_video_out(const std::vector<std::string>& list) {
    const Failure before = output_failure;
    for (const std::string& entry : list) {
        output_failure = before;  // an entry that fails only counts when no other is left
        // An empty entry ends the list and leads to the automatic choice below.
        if (entry.empty()) break;
        // Only the first colon splits: "pnm:pgm:raw" gives the name "pnm" and the suboptions
        // "pgm:raw".
        const size_t colon = entry.find(':');
        const std::string name = entry.substr(0, colon);
        // The old names are only explained, not translated: the search below goes on with them and
        // finds no such row.
        if (name == "pgm")
            mp_msg(MSGT_CPLAYER, MSGL_ERR, "The pgm video output driver has been replaced by -vo pnm:pgmyuv.\n");
        if (name == "md5")
            mp_msg(MSGT_CPLAYER, MSGL_ERR, "The md5 video output driver has been replaced by -vo md5sum.\n");
        vo_subdevice = colon == entry.npos ? "" : entry.substr(colon + 1);
        // Missing suboptions are passed as a null pointer, not as an empty string, because some
        // drivers refuse whatever argument they get.
        for (const auto* driver = video_out_drivers; *driver; driver++)
            if (name == (*driver)->info->short_name &&
                (*driver)->preinit(vo_subdevice.empty() ? nullptr : vo_subdevice.c_str()) == 0)
                return *driver;
        // Compares addresses, so an equal text earlier in the list isn't taken for the last entry.
        // When the last one fails there is no automatic choice.
        if (&entry == &list.back()) return nullptr;
    }
    // May still hold the suboptions of an entry that failed before the empty one.
    vo_subdevice.clear();
    for (const auto* driver = video_out_drivers; *driver; driver++)
        if ((*driver)->preinit(nullptr) == 0) return *driver;
    return nullptr;
}

void list_video_out() {
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "Available video output drivers:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_OUTPUTS\n");
    for (const auto* driver = video_out_drivers; *driver; driver++)
        mp_msg(MSGT_GLOBAL, MSGL_INFO, "\t%s\t%s\n", (*driver)->info->short_name, (*driver)->info->name);
    mp_msg(MSGT_GLOBAL, MSGL_INFO, "\n");
}

int config_video_out(const vo_functions_t& vo, uint32_t width, uint32_t height, uint32_t d_width, uint32_t d_height,
                     uint32_t flags, const char* title, uint32_t format) {
    panscan_init();
    aspect_save_orig(int(width), int(height));
    aspect_save_prescale(int(d_width), int(d_height));
    // The drivers in the table answer VO_NOTIMPL here, so for them the display size goes on to
    // config unchanged.
    if (vo.control(VOCTRL_UPDATE_SCREENINFO, nullptr) == VO_TRUE) {
        int w = int(d_width), h = int(d_height);
        fit_display_size(&w, &h, A_NOZOOM);
        // Centres the window: 1280 pixels on a screen of 1920 start at 320.
        vo_dx = (vo_screenwidth - w) / 2;
        vo_dy = (vo_screenheight - h) / 2;
        place_window(&vo_dx, &vo_dy, &w, &h, vo_screenwidth, vo_screenheight);
        geometry_xy_changed |= xinerama_screen >= 0;
        // The screen's own offset comes last, since the placing above counts from the corner of
        // one screen.
        vo_dx += xinerama_x;
        vo_dy += xinerama_y;
        vo_dwidth = w, vo_dheight = h;
        d_width = uint32_t(w), d_height = uint32_t(h);
    }
    return vo.config(width, height, d_width, d_height, flags, title, format);
}
