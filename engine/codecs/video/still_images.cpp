/*
 * Hands out pictures for drivers whose packets may each differ in size and format. The last
 * configured shape lives in the stream's context, made by still_images_init, which has to run
 * before the other two; get_still_image configures the output only when the shape changes.
 */
#include "engine/codecs/video/still_images.h"

#include "engine/base/mp_msg.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

struct image_shape {
    int width = 0, height = 0;
    uint32_t format = 0;
    bool operator==(const image_shape&) const = default;
};

}  // namespace

int still_images_init(sh_video_t& sh) {
    sh.context.make<image_shape>();
    return 1;
}

int still_images_control(sh_video_t& sh, int command, void* argument) {
    return vd_offer_format(sh.context.get<image_shape>().format, command, argument);
}

mp_image_t* get_still_image(sh_video_t& sh, int width, int height, uint32_t format) {
    if (!width || !height) return nullptr;
    auto& configured = sh.context.get<image_shape>();
    if (const image_shape wanted{width, height, format}; wanted != configured) {
        // Recorded before configuring, since still_images_control answers from it.
        configured = wanted;
        if (!mpcodecs_config_vo(&sh, width, height, format)) {
            mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Config vo failed:\n");
            // Forgotten again, so that the next packet of this shape tries once more.
            configured = {};
            return nullptr;
        }
    }
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_TEMP, MP_IMGFLAG_ACCEPT_STRIDE, width, height);
    if (mpi) mpi->pts = sh.packet_pts;
    return mpi;
}
