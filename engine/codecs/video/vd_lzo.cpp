// Raw pictures packed with LZO1X. Only the size of the first one tells their format.
extern "C" {
#include <libavutil/lzo.h>
}

#include "engine/base/mp_msg.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

// Each packet is unpacked into one buffer that the exported picture points into, so a picture is
// valid only until the next packet is decoded. init can't configure the chain, because the format
// is still open; decode does it through choose_format after the first packet that unpacks. The
// format then stays fixed, and later packets are only checked for holding enough bytes.
constexpr char tag[] = "DecLZO";
// The limit also lets the size fit into an int.
constexpr uint32_t largest_picture = 256 << 20;

struct lzo_priv {
    std::vector<uint8_t> buffer;
    int size = 0;
    uint32_t format = 0;  // not known yet
};

int init(sh_video_t& sh) {
    if (!sh.bih || !sh.bih->biSizeImage || sh.bih->biSizeImage > largest_picture) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "[%s] Invalid frame size\n", tag);
        return 0;
    }
    auto& priv = sh.context.make<lzo_priv>();
    priv.size = int(sh.bih->biSizeImage);
    // The unpacker may write a little past the end it is given, so the padding is allocated but
    // not counted in size.
    priv.buffer.resize(size_t(priv.size) + AV_LZO_OUTPUT_PADDING);
    return 1;
}

int control(sh_video_t& sh, int command, void* argument) {
    return vd_offer_format(sh.context.get<lzo_priv>().format, command, argument);
}

bool choose_format(sh_video_t& sh, lzo_priv& priv, int room_left) {
    // The announced size is that of BGR24, and YV12 takes half of it. For 320 by 240 that is
    // 230400 bytes: none left over means BGR24, 115200 left over means YV12.
    if (room_left != 0 && room_left != priv.size / 2) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "[%s] Unsupported out_fmt\n", tag);
        return false;
    }
    priv.format = room_left ? IMGFMT_YV12 : IMGFMT_BGR24;
    mp_msg(MSGT_DECVIDEO, MSGL_V, "[%s] codec chosen is %s\n", tag, room_left ? "YV12" : "BGR24");
    // Back to unknown after a refusal, so that the next packet chooses again.
    if (!mpcodecs_config_vo(&sh, sh.disp_w, sh.disp_h, priv.format)) priv.format = 0;
    return priv.format;
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0) return nullptr;
    auto& priv = sh.context.get<lzo_priv>();
    // Both go in as the bytes available and come back as the bytes not used.
    int room_left = priv.size, input_left = len;
    if (const int error = av_lzo1x_decode(priv.buffer.data(), &room_left, data, &input_left)) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "[%s] internal error - decompression failed: %d\n", tag, error);
        return nullptr;
    }
    if (!priv.format) {
        mp_msg(MSGT_DECVIDEO, MSGL_V, "[%s] 2 depth %d, format %d data %p len (%d) (%d)\n", tag, sh.bih->biBitCount,
               int(sh.format), static_cast<void*>(data), input_left, priv.size);
        if (!choose_format(sh, priv, room_left)) return nullptr;
    }
    const int produced = priv.size - room_left;
    const bool planar = priv.format == IMGFMT_YV12;
    const int64_t luma = int64_t(sh.disp_w) * sh.disp_h;
    // Comparing luma alone first bounds it, so that the products behind it can't overflow.
    if (luma > produced || produced < (planar ? luma * 3 / 2 : luma * 3)) return nullptr;
    if (planar && (sh.disp_w % 2 || sh.disp_h % 2)) return nullptr;  // the last colours would be missing
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_EXPORT, 0, sh.disp_w, sh.disp_h);
    if (!mpi) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "[%s] mpcodecs_get_image failed\n", tag);
        return nullptr;
    }
    mpi->planes[0] = priv.buffer.data();
    mpi->stride[0] = planar ? sh.disp_w : 3 * sh.disp_w;
    if (planar) {
        // V lies before U. For 320 by 240, V begins at 76800 and U at 96000, and the picture ends
        // at 115200.
        mpi->planes[2] = mpi->planes[0] + luma;
        mpi->planes[1] = mpi->planes[0] + luma * 5 / 4;
        mpi->stride[1] = mpi->stride[2] = sh.disp_w / 2;
    }
    mpi->pts = sh.packet_pts;
    mp_msg(MSGT_DECVIDEO, MSGL_DBG2, "[%s] decompressed %d bytes into %d bytes\n", tag, len - input_left, produced);
    return mpi;
}

constexpr mp_codec_info_t info = {"LZO compressed Video", "lzo", "", "", "based on the format of liblzo"};

}  // namespace

const vd_functions_t mpcodecs_vd_lzo = {&info, init, vd_free_context, control, decode};
