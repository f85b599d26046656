// Gathers pictures into a mosaic. tile=ACROSS:DOWN:INTERVAL:BORDER:GAP
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// Keeps products within an int: 32768 * 32768 tiles are 2^30.
constexpr long largest_number = 32768;

// -1 stands for "not given" until parse() puts the defaults in.
struct tile_priv {
    int across = -1, down = -1, interval = -1, start = -1, delta = -1;
    // Counts row by row from 0 and stays below `interval`.
    int next = 0;  // place

    // Border on both sides, gaps between the tiles, and the tiles: 5 of 320 pixels with border 2
    // and gap 4 make 4 + 16 + 1600 = 1620. The sum is done in 64 bits and capped, since many large
    // tiles exceed an int.
    int side(int tiles, int size) const {
        return int(std::min<int64_t>(2 * start + int64_t(delta) * (tiles - 1) + int64_t(size) * tiles, INT32_MAX));
    }
};

bool parse(tile_priv& p, const char* text) {
    for (int* const number : {&p.across, &p.down, &p.interval, &p.start, &p.delta}) {
        char* end = nullptr;
        const long value = strtol(text, &end, 0);
        // An empty place between colons leaves the -1, and negative numbers become -1 too. "3::6"
        // gives 3 across, the default of 5 down and an interval of 6.
        if (end != text) *number = int(std::clamp(value, -1L, largest_number));
        if (*end && *end != ':') return false;
        text = *end ? end + 1 : end;
    }
    // Zero is replaced here as well, because tile_put_image divides by `across`. Border and gap
    // may be 0.
    if (p.across <= 0) p.across = 5;
    if (p.down <= 0) p.down = 5;
    // A longer interval would put tiles below the last row of the mosaic.
    if (p.interval <= 0 || p.interval > p.across * p.down) p.interval = p.across * p.down;
    if (p.start < 0) p.start = 2;
    if (p.delta < 0) p.delta = 4;
    return true;
}

int tile_config(vf_instance_t& vf, int w, int h, int, int, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<tile_priv>();
    const int width = p.side(p.across, w), height = p.side(p.down, h);
    mp_msg(MSGT_VFILTER, MSGL_V, "vf_tile:config size set to %d * %d\n", width, height);
    // A new configuration starts a new mosaic, since the tile size may have changed.
    p.next = 0;
    return vf_next_config(vf, width, height, width, height, flags, fmt);
}

int tile_put_image(vf_instance_t& vf, mp_image_t& mpi, double) {
    auto& p = vf.priv.get<tile_priv>();
    // The static type gives the same picture at each call, so the tiles placed earlier are still
    // in it.
    mp_image_t* const out = vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_STATIC, MP_IMGFLAG_ACCEPT_STRIDE, -1, -1);
    if (!out) return 0;
    // Place 7 with 5 across, pictures of 320 x 240, border 2 and gap 4: column 2 and row 1, so x =
    // 2 + 2 * 324 = 650 and y = 2 + 244 = 246.
    const int x = p.start + p.next % p.across * (mpi.w + p.delta), y = p.start + p.next / p.across * (mpi.h + p.delta);
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int plane) {
        // In YUY2 two neighbouring pixels share their chroma, so a tile has to begin at an even x.
        to.data = out->at(plane, mpi.imgfmt == IMGFMT_YUY2 ? x & ~1 : x, y);
        copy_plane(to, from);
    });
    p.next = (p.next + 1) % p.interval;
    // Only the picture that completes the interval sends the mosaic on. It goes without a
    // timestamp, being made of pictures from different times.
    return p.next ? 0 : vf_next_put_image(vf, *out, MP_NOPTS_VALUE);
}

int tile_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<tile_priv>();
    if (!parse(p, args ? args : "")) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "[VF_FRAMESTEP] Error parsing argument.\n");
        return 0;
    }
    mp_msg(MSGT_VFILTER, MSGL_V, "vf_tile: tiling %d * %d, output every %d frames\n", p.across, p.down, p.interval);
    mp_msg(MSGT_VFILTER, MSGL_V, "vf_tile: start pixel %d, delta pixel %d\n", p.start, p.delta);
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.query_format =
        vf_accepts_three_planes<IMGFMT_IF09, IMGFMT_YUY2, IMGFMT_RGB12, IMGFMT_BGR12, IMGFMT_RGB15, IMGFMT_BGR15,
                                IMGFMT_RGB16, IMGFMT_BGR16, IMGFMT_RGB24, IMGFMT_BGR24, IMGFMT_RGB32, IMGFMT_BGR32>;
    vf.config = tile_config;
    vf.put_image = tile_put_image;
    return 1;
}

}  // namespace

// There is no option table here, so tile_open gets the numbers as text and parses them itself.
extern const vf_info_t vf_info_tile = {"Make a single image tiling x/y images", "tile", "", "", tile_open, nullptr};
