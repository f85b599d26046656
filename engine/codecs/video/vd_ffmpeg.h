// Options of the FFmpeg video decoder driver: "lavdopts", but for those that a load record brings along. The driver
// reads them when it opens a stream. Engine thread only.
#pragma once
#include <string>

// Decoder threads: 0 as many as the machine has processors (at most 8), else that many.
extern int lavc_param_threads;

extern int lavc_param_workaround_bugs, lavc_param_error_resilience, lavc_param_gray, lavc_param_idct_algo;
extern int lavc_param_error_concealment, lavc_param_vstats, lavc_param_debug, lavc_param_vismv;
extern int lavc_param_wait_keyframe, lavc_param_skip_top, lavc_param_skip_bottom, lavc_param_bitexact;
extern std::string lavc_param_lowres_str;  // LEVEL[,MINIMUM WIDTH]
extern std::string lavc_param_skip_idct_str;
extern std::string lavc_avopt;  // NAME=VALUE,NAME=VALUE: options of the decoder by name
