#include "engine/video/filters/filters.h"

// clang-format off
const vf_info_t* const vf_filter_list[] = {
    &vf_info_rectangle,

    &vf_info_bmovl,

    &vf_info_crop,

    &vf_info_expand,

    &vf_info_scale,

    &vf_info_vo,

    &vf_info_format,

    &vf_info_noformat,

    &vf_info_flip,

    &vf_info_rotate,

    &vf_info_mirror,

    &vf_info_palette,

    &vf_info_pp7,

    &vf_info_lavc,

    &vf_info_lavcdeint,

    &vf_info_screenshot,

    &vf_info_geq,

    &vf_info_pp,

    &vf_info_dvbscale,

    &vf_info_cropdetect,

    &vf_info_test,

    &vf_info_noise,

    &vf_info_yvu9,

    &vf_info_eq,

    &vf_info_eq2,

    &vf_info_gradfun,

    &vf_info_halfpack,

    &vf_info_dint,

    &vf_info_1bpp,

    &vf_info_2xsai,

    &vf_info_unsharp,

    &vf_info_swapuv,

    &vf_info_il,

    &vf_info_fil,

    &vf_info_boxblur,

    &vf_info_sab,

    &vf_info_smartblur,

    &vf_info_perspective,

    &vf_info_down3dright,

    &vf_info_field,

    &vf_info_denoise3d,

    &vf_info_hqdn3d,

    &vf_info_detc,

    &vf_info_telecine,

    &vf_info_tinterlace,

    &vf_info_tfields,

    &vf_info_ivtc,

    &vf_info_ilpack,

    &vf_info_dsize,

    &vf_info_decimate,

    &vf_info_softpulldown,

    &vf_info_pullup,

    &vf_info_filmdint,

    &vf_info_framestep,

    &vf_info_tile,

    &vf_info_delogo,

    &vf_info_remove_logo,

    &vf_info_hue,

    &vf_info_spp,

    &vf_info_uspp,

    &vf_info_fspp,

    &vf_info_qp,

    &vf_info_mcdeint,

    &vf_info_yuvcsp,

    &vf_info_kerndeint,

    &vf_info_rgbtest,

    &vf_info_phase,

    &vf_info_divtc,

    &vf_info_harddup,

    &vf_info_softskip,

    &vf_info_ass,

    &vf_info_yadif,

    &vf_info_blackframe,

    &vf_info_ow,

    &vf_info_fixpts,

    &vf_info_stereo3d,

    nullptr};
// clang-format on
