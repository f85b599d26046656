// Stands in for the video decoding front end, filter chain and outputs.
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_video.h"
#include "engine/codecs/vd_ffmpeg.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

#define not_there_yet __attribute__((weak))
using list = std::vector<std::string>;

vf_instance_t* vf_open_output(const vo_functions_t& vo);

not_there_yet int vo_gamma_gamma = 1000, vo_gamma_brightness = 1000, vo_gamma_contrast = 1000,
                  vo_gamma_saturation = 1000, vo_gamma_hue = 1000;
not_there_yet int vo_directrendering, vo_config_count, vidmode, fullscreen, softzoom, opt_screen_size_x,
    opt_screen_size_y;
not_there_yet int flip = -1, field_dominance = -1, vd_use_slices = -1;
not_there_yet float vo_fps, screen_size_xy, movie_aspect = -1;
not_there_yet list video_fm_list, video_driver_list, video_codec_list;
not_there_yet std::atomic<float> CorePlayerImageWidth, CorePlayerImageHeight, CorePlayerWindowWidth,
    CorePlayerWindowHeight, CorePlayerImageAspect;
not_there_yet std::vector<vf_setting_t> vf_settings;
extern const vf_info_t* const vf_filter_list[] not_there_yet;
const vf_info_t* const vf_filter_list[] = {nullptr};

not_there_yet int lavc_param_threads;
not_there_yet bool has_threadcount_saved;
not_there_yet int lavc_param_workaround_bugs = 1, lavc_param_error_resilience = 2, lavc_param_gray,
                  lavc_param_idct_algo;
not_there_yet int lavc_param_error_concealment = 3, lavc_param_vstats, lavc_param_debug, lavc_param_vismv;
not_there_yet int lavc_param_wait_keyframe, lavc_param_skip_top, lavc_param_skip_bottom, lavc_param_fast,
    lavc_param_bitexact;
not_there_yet std::string lavc_param_lowres_str, lavc_param_skip_loop_filter_str, lavc_param_skip_idct_str,
    lavc_param_skip_frame_str, lavc_avopt;

not_there_yet void vfm_help() {}
not_there_yet void list_video_out() {}
not_there_yet const vo_functions_t* init_best_video_out(const list&) {
    return nullptr;
}
not_there_yet int init_best_video_codec(sh_video_t*, const list&, const list&) {
    return 0;
}
not_there_yet void uninit_video(sh_video_t*) {}
not_there_yet mp_image_t* decode_video(sh_video_t*, uint8_t*, int, int, double, int*) {
    return nullptr;
}
not_there_yet int filter_video(sh_video_t*, mp_image_t*, double) {
    return 0;
}
not_there_yet void set_video_quality(sh_video_t*, int) {}
not_there_yet int get_video_quality_max(sh_video_t*) {
    return 0;
}
not_there_yet int set_video_colors(sh_video_t*, const char*, int) {
    return 0;
}
not_there_yet int get_video_colors(sh_video_t*, const char*, int*) {
    return 0;
}
not_there_yet vf_instance_t* vf_open_output(const vo_functions_t&) {
    return nullptr;
}
not_there_yet vf_instance_t* vf_open_filter(vf_instance_t*, const char*, const vf_args_t&) {
    return nullptr;
}
not_there_yet vf_instance_t* append_filters(vf_instance_t* last) {
    return last;
}
not_there_yet void vf_uninit_filter_chain(vf_instance_t*) {}
not_there_yet int vf_output_queued_frame(vf_instance_t&) {
    return 0;
}
