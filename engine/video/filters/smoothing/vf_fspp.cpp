// Takes out blocks and ringing like "spp", but faster: blocks begin at every second column of a row, and share the
// vertical transforms of their columns. fspp=LEVEL:QUANTISER:STRENGTH:OWN_TABLE_FOR_B_PICTURES
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/block_quantisers.h"
#include "engine/video/filters/smoothing/fast_dct.h"
#include "engine/video/filters/smoothing/shifted_copies.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

using fast_dct::eight;

// By horizontal, then vertical frequency.
constexpr int16_t custom_threshold[8][8] = {{71, 296, 295, 237, 71, 40, 38, 19},  {245, 193, 185, 121, 102, 73, 53, 27},
                                            {158, 129, 141, 107, 97, 73, 50, 26}, {102, 116, 109, 98, 82, 66, 45, 23},
                                            {71, 94, 95, 81, 70, 56, 38, 20},     {56, 77, 74, 66, 56, 44, 30, 15},
                                            {38, 53, 50, 45, 38, 30, 21, 11},     {20, 27, 26, 23, 20, 15, 11, 5}};

// A run of blocks is worked on at a time. Each covers four pairs of columns, so the first three pairs miss some of
// theirs and are left to the run before.
constexpr int run_blocks = 64, overlap = 3, run_pairs = run_blocks + 16, run_advance = 2 * (run_blocks - 16);
// A run reads 160 columns even if it begins at the last column of the plane, so up to 153 of them
// lie beyond the right edge.
constexpr int margin = 2 * run_pairs;

struct fspp_priv {
    copies_level copies{.level = 4, .lowest = 4, .highest = 5};
    block_quantisers quantisers;
    int16_t thresholds[8][8] = {};  // for the quantiser 1
    int highest_quantiser = 0;      // whose thresholds fit into 16 bits
    plane_buffer source;
};

// `rows` begin at the first block's corner. `sums` get the columns from the seventh on, which are complete.
VECTORISED void add_run(const fspp_priv& p, plane_view rows, const int16_t* quantisers, int16_t* sums,
                        int sums_stride) {
    // Of the 80 pairs that are transformed, 48 are handed on: pairs 3 to 50, each covered by four
    // blocks of this run.
    constexpr int useful = run_advance / 2;
    int16_t columns[2][8][run_pairs];  // even or odd, vertical frequency, pair
    for (int odd = 0; odd < 2; odd++) {
        for (int pair = 0; pair < run_pairs; pair++) {
            eight samples;
            for (int y = 0; y < 8; y++) samples[y] = rows.row(y)[2 * pair + odd];
            const eight frequencies = fast_dct::forward(samples);
            for (int v = 0; v < 8; v++) columns[odd][v][pair] = frequencies[v];
        }
    }
    int16_t gathered[2][8][useful];
    for (int v = 0; v < 8; v++) {
        int16_t results[8][run_blocks];
        for (int block = 0; block < run_blocks; block++) {
            eight row;
            // Block 5 gets its eight columns from pairs 5 to 8, the even and the odd one of each
            // in turn.
            for (int x = 0; x < 8; x++) row[x] = columns[x % 2][v][block + x / 2];
            row = fast_dct::forward(row);
            for (int h = 0; h < 8; h++) {
                // The product has to fit into 16 bits, which the caller ensures by capping the
                // quantisers at `highest_quantiser`.
                const auto limit = int16_t(p.thresholds[h][v] * quantisers[block]);
                row[h] = std::max(row[h], int16_t(-row[h])) > limit ? row[h] : int16_t(0);
            }
            row[0] += 2;
            row = fast_dct::inverse_along_row(row);
            for (int x = 0; x < 8; x++) results[x][block] = row[x];
        }
        // The blocks are added up while their columns are still frequencies. As the transform is
        // linear, one vertical inverse then serves four blocks. Pair 3 of the run, the first to be
        // handed on, gets columns 0 and 1 of block 3, 2 and 3 of block 2, 4 and 5 of block 1, and
        // 6 and 7 of block 0.
        for (int odd = 0; odd < 2; odd++)
            for (int pair = 0; pair < useful; pair++)
                gathered[odd][v][pair] = int16_t(results[odd][pair + overlap] + results[2 + odd][pair + 2] +
                                                 results[4 + odd][pair + 1] + results[6 + odd][pair]);
    }
    int16_t samples[2][8][useful];
    for (int odd = 0; odd < 2; odd++) {
        for (int pair = 0; pair < useful; pair++) {
            eight column;
            for (int v = 0; v < 8; v++) column[v] = gathered[odd][v][pair];
            column = fast_dct::inverse_along_column(column);
            for (int y = 0; y < 8; y++) samples[odd][y][pair] = column[y];
        }
    }
    for (int y = 0; y < 8; y++, sums += sums_stride)
        for (int pair = 0; pair < useful; pair++)
            sums[2 * pair] += samples[0][y][pair], sums[2 * pair + 1] += samples[1][y][pair];
}

void filter_band(const fspp_priv& p, plane_view to, plane_view from, int plane, int first, int end) {
    const int level = p.copies.level, step = 6 - level, stride = to.w + run_advance + 2;
    // There are eight spare rows on either side for blocks that lie only partly in the band, and a
    // spare column on the left for staggered runs.
    std::vector<int16_t> sums(size_t(stride * (end - first + 16)));
    const auto sums_at = [&](int x, int y) { return &sums[size_t((y - first + 8) * stride + x + 1)]; };
    // Blocks that begin eight rows above the band end just before it, so the first to count begin
    // `step` rows later. Each row of the band is thus covered by `8 / step` rows of blocks, four
    // at level 4 and eight at level 5. Neighbouring bands both compute the blocks on their common
    // edge.
    for (int top = first - 8 + step; top < end; top += step) {
        const int stagger = top & 1;
        // A staggered run ends one column earlier, so the last column may need one more: at a
        // width of 96 the first run covers columns -1 to 94, and only the one at x = 96 brings
        // column 95.
        for (int x = 0; x < to.w + stagger; x += run_advance) {
            int16_t quantisers[run_blocks];
            // Four blocks in a row share the quantiser found at the middle of the first. Stagger
            // aside, that one begins at `x + 2 * block - 6`, and its middle is four columns and
            // four rows further.
            for (int block = 0; block < run_blocks; block += 4)
                std::fill_n(quantisers + block, 4,
                            std::min(p.highest_quantiser, p.quantisers.at(plane, x + 2 * block - 2, top + 4)));
            add_run(p, from.part(x - 2 * overlap - stagger, top, 0, 0), quantisers, sums_at(x - stagger, top), stride);
        }
    }
    // Level 4 adds 16 copies and shifts by 5, level 5 adds 32 and shifts by 6, so a copy carries
    // twice the value of its sample. The dither is halved at level 4 to match the smaller shift.
    // White sums up to about 32 * 2 * 255 = 16320, which 16 bits hold.
    for (int y = first; y < end; y++) {
        const int16_t* const sum = sums_at(0, y);
        for (int x = 0; x < to.w; x++)
            to.row(y)[x] = clipped((sum[x] + (ordered_dither[y & 7][x & 7] >> (5 - level))) >> (1 + level));
    }
}

int fspp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<fspp_priv>();
    const bool known = p.quantisers.take(mpi);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        if (!known) return copy_plane(to, from);
        p.source.take_mirrored(from, margin);
        const plane_view source = p.source.view();
        for_each_band(to.h, 8, [&](int first, int end) { filter_band(p, to, source, plane, first, end); });
    });
}

int fspp_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<fspp_priv>();
    int level = 0, adjustment = 0, own_table = 0;
    if (vf_read_arguments(vf, args, {&level, &p.quantisers.fixed, &adjustment, &own_table}) < 0) return 0;
    p.copies.level = std::clamp(level, p.copies.lowest, p.copies.highest);
    p.quantisers.own_for_b_pictures = own_table;
    // Becomes a factor from 1 to 48, or 16 if no adjustment is given. The division by 71 below
    // makes the table's first entry equal to this factor.
    const int strength = std::clamp(adjustment, -15, 32) + 16;
    for (int h = 0; h < 8; h++)
        for (int v = 0; v < 8; v++) p.thresholds[h][v] = int16_t(custom_threshold[h][v] * strength / 71.0 + 0.5);
    // The entry [0][1] is the largest of the table. At the full strength of 48 its 296 becomes
    // 200, which allows quantisers up to 163; at the least strength it is still 4, so this never
    // divides by zero.
    p.highest_quantiser = INT16_MAX / p.thresholds[0][1];
    vf.query_format = vf_accepts_planes<>;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = fspp_put_image;
    vf.control = [](vf_instance_t& vf, int request, void* data) {
        return vf.priv.get<fspp_priv>().copies.control(vf, request, data);
    };
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<fspp_priv>().quantisers.forget(); };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_fspp = {"fast simple postprocess", "fspp", "", "", fspp_open, nullptr};
