// Takes out blocks and ringing: transforms the picture on several shifted grids, drops the coefficients that the
// quantiser couldn't have carried, and takes the mean. spp=LEVEL:QUANTISER:MODE
#include "engine/base/lavc.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/block_quantisers.h"
#include "engine/video/filters/smoothing/shifted_copies.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"
extern "C" {
#include <libavcodec/avdct.h>
}

namespace {

// The shifted blocks overhang the picture by up to seven samples, which one block of margin
// covers.
constexpr int margin = 8;

// The transforms are allocated along with this, so init_avcodec has to come before `make` in
// spp_open, which then checks them.
struct spp_priv {
    copies_level copies{.level = 3, .lowest = 0, .highest = 6};
    block_quantisers quantisers;
    bool soft = false;
    std::unique_ptr<AVDCT, decltype(&av_free)> dct{avcodec_dct_alloc(), av_free};
    plane_buffer source;
};

// Also undoes the factor 8 of the forward transform.
VECTORISED void threshold(int16_t* block, int quantiser, bool soft) {
    // For quantiser 5 the limit is 79. A coefficient of 79 is dropped; 100 becomes (100 + 4) >> 3
    // = 13, or in soft mode (21 + 4) >> 3 = 3.
    const auto limit = int16_t(16 * quantiser - 1), shrink = int16_t(soft ? limit : 0);
    // Kept aside because the loop treats the first coefficient like the others. It is put back at
    // the end, or dark blocks would lose their brightness.
    const int mean = block[0];
    for (int i = 0; i < 64; i++) {
        const int16_t value = block[i];
        const auto kept = int16_t(value > limit ? value - shrink : value < -limit ? value + shrink : 0);
        block[i] = int16_t((kept + 4) >> 3);
    }
    block[0] = int16_t((mean + 4) >> 3);
}

void add_block(const spp_priv& p, plane_view block, int quantiser, int16_t* sums, int sums_stride) {
    alignas(32) int16_t coefficients[64], permuted[64];
    for (int y = 0; y < 8; y++) std::copy_n(block.row(y), 8, coefficients + 8 * y);
    p.dct->fdct(coefficients);
    threshold(coefficients, quantiser, p.soft);
    // The inverse transform may want its coefficients in an order of its own, so they are moved
    // after the threshold.
    for (int i = 0; i < 64; i++) permuted[p.dct->idct_permutation[i]] = coefficients[i];
    p.dct->idct(permuted);
    // Added rather than stored, as blocks from different grids overlap.
    for (int y = 0; y < 8; y++)
        for (int x = 0; x < 8; x++) sums[y * sums_stride + x] += permuted[8 * y + x];
}

// Each band has its own sums and transforms the blocks on its border itself, so bands never write
// to the same place. `first` must be a multiple of 8, or the grids would shift from band to band.
void filter_band(const spp_priv& p, plane_view to, plane_view from, int plane, int first, int end) {
    const std::vector<grid_offset> offsets = grid_offsets(8, p.copies.level);
    const int stride = to.w + 2 * margin;
    std::vector<int16_t> sums(size_t(stride * (end - first + 2 * margin)));
    const auto sums_at = [&](int x, int y) { return &sums[size_t((y - first + margin) * stride + x + margin)]; };
    // One block more than the band holds, since the offsets are taken back by 8. At width 16 and
    // offset 3, the blocks start at -5, 3 and 11 and so cover all columns.
    for (int y = first; y < end + 8; y += 8) {
        for (int x = 0; x < to.w + 8; x += 8) {
            const int quantiser = std::max(1, p.quantisers.at(plane, x, y));
            for (const grid_offset offset : offsets) {
                const int left = x + offset.x - 8, top = y + offset.y - 8;
                // Leaves out blocks that don't touch the band at all.
                if (left <= -8 || left >= to.w || top <= first - 8 || top >= end) continue;
                add_block(p, from.part(left, top, 8, 8), quantiser, sums_at(left, top), stride);
            }
        }
    }
    // Level 3 sums 8 copies and multiplies by 8, level 6 sums 64 and multiplies by 1; either way
    // the shift by 6 gives the mean.
    const int scale = 64 >> p.copies.level;
    for (int y = first; y < end; y++) {
        const int16_t* const sum = sums_at(0, y);
        for (int x = 0; x < to.w; x++) to.row(y)[x] = clipped((sum[x] * scale + ordered_dither[y & 7][x & 7]) >> 6);
    }
}

int spp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<spp_priv>();
    const bool known = p.quantisers.take(mpi);
    // Level 0 still filters on a single grid, unless the picture is a direct one.
    const bool leave_alone = !known || (p.copies.level == 0 && mpi.flags & MP_IMGFLAG_DIRECT);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        if (leave_alone) return copy_plane(to, from);
        p.source.take_mirrored(from, margin);
        const plane_view source = p.source.view();
        for_each_band(to.h, 8, [&](int first, int end) { filter_band(p, to, source, plane, first, end); });
    });
}

int spp_open(vf_instance_t& vf, const char* args) {
    init_avcodec();
    auto& p = vf.priv.make<spp_priv>();
    int level = -1, mode = 0;
    if (vf_read_arguments(vf, args, {&level, &p.quantisers.fixed, &mode}) < 0) return 0;
    if (!p.dct || avcodec_dct_init(p.dct.get()) < 0 || !p.dct->fdct) return vf_refuse(vf, "FFmpeg has no transforms");
    // A level that is missing or out of range leaves the default of 3.
    if (level >= 0 && level <= p.copies.highest) p.copies.level = level;
    // The lowest two bits choose soft when they are 1, and bit 4 is separate: mode 5 sets both.
    p.soft = (mode & 3) == 1;
    p.quantisers.own_for_b_pictures = mode & 4;
    vf.query_format = vf_accepts_planes<>;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = spp_put_image;
    vf.control = [](vf_instance_t& vf, int request, void* data) {
        return vf.priv.get<spp_priv>().copies.control(vf, request, data);
    };
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<spp_priv>().quantisers.forget(); };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_spp = {"simple postprocess", "spp", "", "", spp_open, nullptr};
