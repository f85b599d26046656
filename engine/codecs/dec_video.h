// From video packets to pictures in the filter chain. Engine thread only.
#pragma once
#include <string>
#include <vector>

#include "engine/demux/stheader.h"
#include "engine/video/vf.h"

struct mp_codec_info_t {
    const char *name, *short_name, *maintainer, *author, *comment;
};

enum vd_control {
    VDCTRL_QUERY_FORMAT = 3,  // uint32_t*
    VDCTRL_QUERY_MAX_PP_LEVEL = 4,
    VDCTRL_SET_PP_LEVEL = 5,   // int*
    VDCTRL_SET_EQUALIZER = 6,  // vf_equalizer_t*
    VDCTRL_GET_EQUALIZER = 7,  // vf_equalizer_t*
    VDCTRL_RESYNC_STREAM = 8,
    VDCTRL_QUERY_UNSEEN_FRAMES = 9  // answers 10 + frames held back
};

struct vd_functions_t {
    const mp_codec_info_t* info;
    int (*init)(sh_video_t& sh);  // 1 on success
    void (*uninit)(sh_video_t& sh);
    int (*control)(sh_video_t& sh, int command, void* argument);
    // Flags: 1 leave out what no other picture builds on; 2 skip harder. Without data it gives what the decoder still
    // holds. Null: no picture now; of the type MP_IMGTYPE_INCOMPLETE: only a part of one. A driver that knows the
    // picture's packet sets its `pts`; one that knows its colours, `color_range` and `color_space`.
    mp_image_t* (*decode)(sh_video_t& sh, uint8_t* data, int len, int flags);
};
extern const vd_functions_t* const mpcodecs_vd_drivers[];  // ended by null

extern std::vector<std::string> video_codec_list, video_driver_families;
extern int flip, fullscreen, vidmode, softzoom, vd_use_slices, field_dominance;
extern float movie_aspect;
extern int vo_gamma_gamma, vo_gamma_brightness, vo_gamma_contrast, vo_gamma_saturation, vo_gamma_hue;

int init_best_video_codec(sh_video_t* sh, const std::vector<std::string>& codecs,
                          const std::vector<std::string>& families);
void uninit_video(sh_video_t* sh);
// With `hurry` pictures that no other builds on are left out.
mp_image_t* decode_video(sh_video_t* sh, uint8_t* data, int len, int hurry, double pts, int* full_frame);
int filter_video(sh_video_t* sh, mp_image_t* mpi, double pts);
void resync_video_stream(sh_video_t* sh);
void vfm_help();
void set_video_quality(sh_video_t* sh, int quality);
int get_video_quality_max(sh_video_t* sh);
int set_video_colors(sh_video_t* sh, const char* item, int value);
int get_video_colors(sh_video_t* sh, const char* item, int* value);
int set_rectangle(sh_video_t* sh, int param, int value);

// For drivers. Config_vo settles the image format with the filter chain, shapes the display and configures the chain;
// call it whenever the size or the format changes, 0 for a size that stays. 0 when the picture can't be shown.
int mpcodecs_config_vo(sh_video_t* sh, int w, int h, uint32_t preferred_format);
int mpcodecs_control(sh_video_t& sh, int command, void* data);  // the open driver's answer, CONTROL_UNKNOWN without one
mp_image_t* mpcodecs_get_image(sh_video_t* sh, int type, int flags, int w, int h);
void mpcodecs_draw_slice(sh_video_t* sh, uint8_t** src, int* stride, int w, int h, int x, int y);
