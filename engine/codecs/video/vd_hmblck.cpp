// Pictures of capture cards: a plane of brightness and one of colour pairs, in tiles of 16 by 16 bytes or in rows.
#include <algorithm>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

// Each packet holds one whole picture, which decode unpacks into three separate planes. It
// describes the stored brightness and colour planes with two stored_plane values, checks the
// packet's length against their sizes and then asks them where each piece lies. Tiled pictures and
// those in rows so share the same copying loops.
constexpr int tile = 16;

bool is_tiled(const sh_video_t& sh) {
    return sh.format == fourcc("HM12") || sh.format == fourcc("hm12");
}

int init(sh_video_t& sh) {
    // The row also has the tags of all other raw films, which later rows know better.
    if (!is_tiled(sh) && sh.format != IMGFMT_NV12 && sh.format != IMGFMT_NV21) return 0;
    return mpcodecs_config_vo(&sh, sh.disp_w, sh.disp_h, sh.format);
}

struct stored_plane {
    bool tiled;
    int64_t width, height;  // in bytes; tiles at the edges are whole

    static int64_t whole_tiles(int64_t length) { return (length + tile - 1) / tile * tile; }
    int64_t size() const { return tiled ? whole_tiles(width) * whole_tiles(height) : width * height; }
    int64_t offset(int x, int y) const {
        if (!tiled) return y * width + x;
        // Full rows of tiles come first, then tiles of 256 bytes, then rows of 16 bytes inside the
        // tile. With a width of 720, x 20 and y 18 give 11520 + 256 + 32 + 4 = 11812.
        return y / tile * tile * whole_tiles(width) + x / tile * tile * tile + y % tile * tile + x % tile;
    }
};

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0) return nullptr;
    const stored_plane luma{is_tiled(sh), sh.disp_w, sh.disp_h};
    // A pair takes two bytes and an odd last column still has one: 5 pixels make 3 pairs, or 6
    // bytes.
    const stored_plane chroma{luma.tiled, (luma.width + 1) / 2 * 2, (luma.height + 1) / 2};
    const int64_t size = luma.size() + chroma.size();
    // A tiled packet may go on behind the picture; one in rows must match to the byte.
    if (luma.tiled ? len < size : len != size) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "hmblck: Image size inconsistent with data size.\n");
        return nullptr;
    }
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_TEMP, MP_IMGFLAG_ACCEPT_STRIDE, sh.disp_w, sh.disp_h);
    if (!mpi) return nullptr;
    if (mpi->num_planes != 3) {
        mp_msg(MSGT_DECVIDEO, MSGL_ERR, "hmblck: Incorrect number of image planes.\n");
        return nullptr;
    }
    // Steps of 16 bytes never cross a tile, so each piece lies in one stretch in both layouts. The
    // last one is cut at the picture's width.
    for (int y = 0; y < sh.disp_h; y++)
        for (int x = 0; x < sh.disp_w; x += tile)
            std::copy_n(data + luma.offset(x, y), std::min(tile, sh.disp_w - x),
                        mpi->planes[0] + int64_t(y) * mpi->stride[0] + x);
    // NV21 stores V before U, so its pairs go to planes 2 and 1, the others to 1 and 2.
    const int first = sh.format == IMGFMT_NV21 ? 2 : 1, second = 3 - first;
    const uint8_t* const pairs = data + luma.size();
    for (int y = 0; y < chroma.height; y++)
        for (int x = 0; x < chroma.width / 2; x++) {
            const uint8_t* const pair = pairs + chroma.offset(2 * x, y);
            mpi->planes[first][int64_t(y) * mpi->stride[first] + x] = pair[0];
            mpi->planes[second][int64_t(y) * mpi->stride[second] + x] = pair[1];
        }
    mpi->pts = sh.packet_pts;
    return mpi;
}

constexpr mp_codec_info_t info = {"Hauppauge Macroblock/NV12/NV21 Decoder", "hmblck", "", "", "uncompressed"};

}  // namespace

const vd_functions_t mpcodecs_vd_hmblck = {&info, init, vd_free_context, vd_no_control, decode};
