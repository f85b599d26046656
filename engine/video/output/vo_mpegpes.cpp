// Writes coded MPEG video to a file as PES packets. mpegpes:FILE
#include "engine/video/output/vo_mpegpes.h"

#include <cerrno>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/base/pes_writer.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/vf.h"

namespace {

// The file is opened here already, so a name that can't be written makes the choice of this driver
// fail, and config has nothing left to do.
int preinit(const char* arg) {
    const char* const name = arg ? arg : "grab.mpg";
    mp_msg(MSGT_VIDEOOUT, MSGL_INFO, "Saving PES stream to %s\n", name);
    if (mpegpes_pictures.open(name)) return 0;
    mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "vo_mpegpes: %s\n", strerror(errno));
    return -1;
}

int config(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, const char*, uint32_t) {
    return 0;
}

// Hands the packet writer's output to the file and reports the full length or 0, never a part.
int my_write(const uint8_t* data, int len) {
    return mpegpes_pictures.write(data, size_t(len)) ? len : 0;
}

int control(uint32_t request, void* data) {
    constexpr int keeps_time_itself = 0x100;
    if (request == VOCTRL_QUERY_FORMAT) {
        const bool taken = *static_cast<uint32_t*>(data) == IMGFMT_MPEGPES;
        return taken ? VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW | keeps_time_itself : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    // The first plane holds no pixels but points at a vo_mpegpes_t, which is why no other format
    // may be accepted above.
    const auto& packet = *reinterpret_cast<const vo_mpegpes_t*>(static_cast<mp_image_t*>(data)->planes[0]);
    // The packet's own time wins if it is positive, else the player's clock counts. With a
    // timestamp of -1, a vo_pts of 3000 gives 3000 and one of -5 gives 0; a negative value would
    // turn into a huge one in the unsigned cast below.
    const int pts = packet.timestamp > 0 ? packet.timestamp : std::max(vo_pts, 0);
    send_mpeg_pes_packet(packet.data, packet.size, packet.id, uint64_t(pts), 1, my_write);
    return VO_TRUE;
}

constexpr vo_info_t info = {"MPEG-PES file", "mpegpes", "", ""};

}  // namespace

const vo_functions_t video_out_mpegpes =
    picture_writer(&info, preinit, config, control, [] { mpegpes_pictures.close(); });
