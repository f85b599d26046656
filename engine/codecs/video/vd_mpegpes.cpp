// Decodes nothing: hands MPEG-1 and MPEG-2 video on as it is, for the output "mpegpes".
#include <cmath>
#include <cstring>

#include "engine/codecs/video/video_drivers.h"
#include "engine/demux/headers/video_headers.h"
#include "engine/video/output/vo_mpegpes.h"

namespace {

// The exported image carries no pixels: its first plane points to a pes_picture_t in the stream's
// context, which in turn points to the packet's bytes. Both are borrowed, so the output must use
// them before the next packet replaces them. Before each packet goes on, decode looks for a
// sequence header at its start and configures the chain anew if size or aspect differ.
int init(sh_video_t& sh) {
    sh.context.make<pes_picture_t>();
    return mpcodecs_config_vo(&sh, sh.disp_w, sh.disp_h, IMGFMT_MPEGPES);
}

// False when the chain refuses what a sequence header announces.
bool follow_sequence_header(sh_video_t& sh, const uint8_t* data, int len) {
    mp_mpeg_header_t header;
    // The length is tested first, so that memcmp stays inside the packet. Packets without a
    // readable header change nothing.
    if (len <= 10 || memcmp(data, "\0\0\1\xB3", 4) ||
        !mp_header_process_sequence_header(header, {data + 4, data + len}))
        return true;
    const int w = header.display_picture_width, h = header.display_picture_height;
    const float aspect = mpeg12_aspect_info(header);
    if (w == sh.disp_w && h == sh.disp_h && aspect == sh.aspect) return true;
    sh.disp_w = w, sh.disp_h = h, sh.aspect = aspect;
    return mpcodecs_config_vo(&sh, w, h, IMGFMT_MPEGPES);
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0 || !data || !follow_sequence_header(sh, data, len)) return nullptr;
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_EXPORT, 0, sh.disp_w, sh.disp_h);
    if (!mpi) return nullptr;
    const double seconds = sh.packet_pts != MP_NOPTS_VALUE ? sh.packet_pts : sh.timer;
    auto& packet = sh.context.get<pes_picture_t>();
    // Ticks of 90 kHz, rounded and wrapped at 2^31 to fit an int: 2 seconds give 180000, 30000
    // seconds give 2700000000 - 2147483648 = 552516352.
    packet = {.data = data, .size = len, .timestamp = int(std::fmod(seconds * 90000 + 0.5, 2147483648.0))};
    mpi->planes[0] = reinterpret_cast<uint8_t*>(&packet);
    return mpi;
}

constexpr mp_codec_info_t info = {"MPEG 1/2 Video passthrough", "mpegpes", "", "", "for hw decoders"};

}  // namespace

const vd_functions_t mpcodecs_vd_mpegpes = {&info, init, vd_free_context, vd_no_control, decode};
