// Where pictures leave the engine. Engine thread only.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/picture_time.h"

struct vo_info_t {
    const char *name, *short_name, *author, *comment;
};

enum vo_request {
    VOCTRL_QUERY_FORMAT = 2,
    VOCTRL_GET_IMAGE = 9,
    VOCTRL_DRAW_IMAGE = 13,
    VOCTRL_SET_EQUALIZER = 17,
    VOCTRL_GET_EQUALIZER = 18,
    VOCTRL_DUPLICATE_FRAME = 20,
    VOCTRL_START_SLICE = 21,
    VOCTRL_DRAW_EOSD = 28,
    VOCTRL_GET_EOSD_RES = 29,
    VOCTRL_SET_DEINTERLACE = 30,
    VOCTRL_GET_DEINTERLACE = 31,
    VOCTRL_UPDATE_SCREENINFO = 32,
    VOCTRL_QUERY_HIGH_RANGE_FORMAT = 33  // does it take pictures with more than 8 bits, for the sake of their colours?
};
inline constexpr int VO_TRUE = 1, VO_FALSE = 0, VO_NOTIMPL = -3;

struct vo_functions_t {
    const vo_info_t* info;
    int (*preinit)(const char* arg);  // 0 when the driver can run
    int (*config)(uint32_t width, uint32_t height, uint32_t d_width, uint32_t d_height, uint32_t flags,
                  const char* title, uint32_t format);  // 0 on success
    int (*control)(uint32_t request, void* data);
    int (*draw_frame)(uint8_t** planes);
    int (*draw_slice)(uint8_t** planes, int* strides, int w, int h, int x, int y);
    void (*draw_osd)();
    void (*flip_page)();
    void (*check_events)();
    void (*uninit)();
};
extern const vo_functions_t* const video_out_drivers[];  // ended by null

extern int output_configurations, vo_directrendering;
extern std::string vo_subdevice;
extern int vo_dx, vo_dy, vo_dwidth, vo_dheight, vo_screenwidth, vo_screenheight;
extern float vo_fps;
extern std::vector<std::string> video_driver_list;

// The device output gives its finished pictures to this function, not to show_film_picture() itself: the play loop puts
// its own here, which shows each picture at its time.
struct shown_picture;
extern void (*show_picture)(std::shared_ptr<const shown_picture> picture);

// Published before each picture; -1 before each file.
extern std::atomic<float> shown_width, shown_height, view_width, view_height, shown_aspect;

const vo_functions_t* init_best_video_out(const std::vector<std::string>& list);
void list_video_out();
int config_video_out(const vo_functions_t& vo, uint32_t width, uint32_t height, uint32_t d_width, uint32_t d_height,
                     uint32_t flags, const char* title, uint32_t format);
