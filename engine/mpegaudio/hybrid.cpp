/*
 * Turns the lines of one granule and channel into 18 slots of subband samples. Alias reduction
 * runs across the subband borders, then one matrix for each subband does transform and window
 * together. Of the 36 samples this gives, the first half is added to what the last granule left,
 * and the second half waits in `overlap`. The granules of a channel must therefore come in order.
 */
#include "engine/mpegaudio/hybrid.h"

#include <cmath>
#include <numbers>

#include "platform/decoding/vectorised.h"

namespace mpegaudio {
namespace {

using std::numbers::pi;
constexpr int block_length = 2 * subband_lines;
constexpr int padded_length = 40;  // whole vector registers
constexpr double alias_coefficients[8] = {-0.6, -0.535, -0.33, -0.185, -0.095, -0.041, -0.0142, -0.0037};

// Of the block types with one long window.
double long_window(int block_type, int time) {
    if (block_type == 3) return long_window(1, block_length - 1 - time);
    if (block_type == 0 || time < 18) return std::sin(pi / 36 * (time + 0.5));
    return time < 24 ? 1 : time < 30 ? std::sin(pi / 12 * (time - 18 + 0.5)) : 0;
}

// What a line adds to a sample of its block.
double contribution(int block_type, int line, int time) {
    if (block_type != short_block)
        return long_window(block_type, time) * std::cos(pi / 72 * (2 * time + 19) * (2 * line + 1));
    time -= 6 + 6 * (line % 3);
    if (time < 0 || time >= 12) return 0;
    return std::sin(pi / 12 * (time + 0.5)) * std::cos(pi / 24 * (2 * time + 7) * (line / 3 * 2 + 1));
}

struct hybrid_tables {
    // Transform and window in one, by block type; for odd subbands also the inversion of their frequencies.
    alignas(32) float matrices[4][2][subband_lines][padded_length] = {};
    float aa_cs[8], aa_ca[8];

    hybrid_tables() {
        for (int type = 0; type < 4; type++) {
            for (int line = 0; line < subband_lines; line++) {
                for (int time = 0; time < block_length; time++) {
                    const float value = float(contribution(type, line, time));
                    matrices[type][0][line][time] = value;
                    matrices[type][1][line][time] = time % 2 ? -value : value;
                }
            }
        }
        for (int i = 0; i < 8; i++) {
            // Each pair is a rotation, with squares that add up to 1: -0.6 gives about 0.857 and
            // -0.514.
            aa_cs[i] = float(1 / std::hypot(1, alias_coefficients[i]));
            aa_ca[i] = float(alias_coefficients[i] / std::hypot(1, alias_coefficients[i]));
        }
    }
};

}  // namespace

VECTORISED void transform_granule(const granule_info_t& granule, spectrum& in, overlap_t& overlap, time_slot* out) {
    static const hybrid_tables tables;
    // Alias reduction spreads the sound by eight lines.
    const int sounding = std::min(subbands, (in.used + 7) / subband_lines + 1);
    // Short blocks have no alias reduction; mixed ones have it just at the border between their
    // two long subbands.
    const int long_count = granule.block_type != short_block ? sounding : granule.mixed_block_flag ? 2 : 0;
    for (int band = 1; band < long_count; band++) {
        float* border = in.lines + band * subband_lines;
        for (int i = 0; i < 8; i++) {
            const float below = border[-1 - i], above = border[i];
            border[-1 - i] = below * tables.aa_cs[i] - above * tables.aa_ca[i];
            border[i] = above * tables.aa_cs[i] + below * tables.aa_ca[i];
        }
    }
    // Copies all subbands, so those above `sounding` still get their old tail. Clearing then
    // leaves them nothing for the next granule.
    memcpy(out, overlap, sizeof overlap);
    memset(overlap, 0, sizeof overlap);
    for (int band = 0; band < sounding; band++) {
        // The lowest two subbands of a mixed block use the normal long window.
        const auto& matrix = tables.matrices[granule.mixed_block_flag && band < 2 ? 0 : granule.block_type][band % 2];
        const float* lines = in.lines + band * subband_lines;
        float block[padded_length] = {};
        for (int line = 0; line < subband_lines; line++) {
            for (int time = 0; time < padded_length; time++) block[time] += lines[line] * matrix[line][time];
        }
        for (int time = 0; time < subband_lines; time++) {
            out[time][band] += block[time];
            overlap[time][band] = block[subband_lines + time];
        }
    }
}

}  // namespace mpegaudio
