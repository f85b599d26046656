// Binary codec modules. They exist only for other processors, and a name in the codec table is no reason to run
// foreign code: none is ever loaded, and the next row takes the film.
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

int init(sh_video_t& sh) {
    const std::string module = codec_path + "/" + sh.codec->dll;
    mp_msg(MSGT_DECVIDEO, MSGL_FATAL, "xacodec: failed to dlopen %.1023s while %s\n", module.c_str(),
           "binary modules are not supported");
    return 0;
}

mp_image_t* decode(sh_video_t&, uint8_t*, int, int) {
    return nullptr;
}

constexpr mp_codec_info_t info = {"XAnim codecs", "xanim", "", "", "binary codec plugins"};

}  // namespace

const vd_functions_t mpcodecs_vd_xanim = {&info, init, vd_free_context, vd_no_control, decode};
