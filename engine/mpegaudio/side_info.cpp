#include "engine/mpegaudio/side_info.h"

#include <vector>

#include "engine/base/mp_msg.h"
#include "engine/mpegaudio/band_tables.h"

namespace mpegaudio {
namespace {

enum block_kind { long_bands, short_bands, mixed_bands };

block_kind kind_of(const granule_info_t& granule) {
    return granule.block_type != short_block ? long_bands : granule.mixed_block_flag ? mixed_bands : short_bands;
}

std::vector<band_t> make_bands(int rate_index, int long_count, int first_short) {
    std::vector<band_t> bands;
    int line = 0;
    for (int i = 0; i < long_count; line += long_widths[rate_index][i++])
        bands.push_back({line, long_widths[rate_index][i], no_window});
    for (int i = first_short; i < 13; line += 3 * short_widths[rate_index][i++]) {
        for (int window = 0; window < 3; window++)
            bands.push_back({line + window, short_widths[rate_index][i], window});
    }
    return bands;
}

std::span<const band_t> bands_of(const mp3_header& header, block_kind kind) {
    static const auto maps = [] {
        std::array<std::array<std::vector<band_t>, 3>, 9> all;
        for (int rate = 0; rate < 9; rate++)
            all[rate] = {make_bands(rate, 22, 13), make_bands(rate, 0, 0), make_bands(rate, rate < 3 ? 8 : 6, 3)};
        return all;
    }();
    return maps[header.rate_index][kind];
}

bool read_granule(const mp3_header& header, frame_bits& bits, granule_info_t& granule) {
    granule.part2_3_length = bits.take_bits(12);
    granule.big_values = bits.take_bits(9);
    if (granule.big_values > granule_lines / 2) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "big_values too large!\n");
        granule.big_values = granule_lines / 2;
    }
    granule.global_gain = bits.take_bits(8);
    granule.scalefac_compress = bits.take_bits(header.low_rate ? 9 : 4);
    const auto start_of = [&](block_kind kind, int band) {
        return band < 22 ? bands_of(header, kind)[band].first : granule_lines;
    };
    granule.region_end[1] = granule.region_end[2] = granule_lines;
    if (bits.take_bit()) {
        granule.block_type = bits.take_bits(2);
        if (!granule.block_type) {
            mp_msg(MSGT_DECAUDIO, MSGL_V, "Blocktype == 0 and window-switching == 1 not allowed.\n");
            return false;
        }
        granule.mixed_block_flag = bits.take_bit();
        for (int region = 0; region < 2; region++) granule.table_select[region] = bits.take_bits(5);
        for (int window = 0; window < 3; window++) granule.subblock_gain[window] = bits.take_bits(3);
        granule.region_end[0] = granule.block_type == short_block ? start_of(short_bands, 9) : start_of(long_bands, 8);
    } else {
        for (int& table : granule.table_select) table = bits.take_bits(5);
        const int first_count = bits.take_bits(4) + 1, second_count = bits.take_bits(3) + 1;
        granule.region_end[0] = start_of(long_bands, first_count);
        granule.region_end[1] = start_of(long_bands, first_count + second_count);
    }
    granule.preflag = !header.low_rate && bits.take_bit();
    granule.scalefac_scale = bits.take_bit();
    granule.count1table_select = bits.take_bit();
    granule.bands = bands_of(header, kind_of(granule));
    return true;
}

struct grouping {
    int row;  // of short_band_starts
    int widths[4];
};

grouping scale_grouping(int code) {
    if (code < 400) return {0, {code / 80, code / 16 % 5, code / 4 % 4, code % 4}};
    if (code -= 400; code < 100) return {1, {code / 20, code / 4 % 5, code % 4, 0}};
    code -= 100;
    return {2, {code / 3, code % 3, 0, 0}};
}

grouping position_grouping(int code) {
    if (code < 180) return {3, {code / 36, code / 6 % 6, code % 6, 0}};
    if (code -= 180; code < 64) return {4, {code / 16, code / 4 % 4, code % 4, 0}};
    code -= 64;
    return {5, {code / 3, code % 3, 0, 0}};
}

}  // namespace

bool III_read_side_info(const mp3_header& header, frame_bits& bits, layer3_side_info_t& info) {
    info = {};
    info.main_data_begin = bits.take_bits(header.low_rate ? 8 : 9);
    bits.take_bits(header.low_rate ? header.channels : header.channels == 1 ? 5 : 3);  // private
    for (int channel = 0; channel < header.channels && !header.low_rate; channel++)
        info.granules[1][channel].scfsi = bits.take_bits(4);
    for (int granule = 0; granule < header.samples_per_frame / granule_lines; granule++) {
        for (int channel = 0; channel < header.channels; channel++) {
            if (!read_granule(header, bits, info.granules[granule][channel])) return false;
        }
    }
    return true;
}

void III_get_scale_factors_1(frame_bits& bits, const granule_info_t& granule, scale_factors& factors) {
    const block_kind kind = kind_of(granule);
    auto next = factors.begin();
    for (int group = 0; group < 4; group++) {
        const bool stays = kind == long_bands && granule.scfsi & 8 >> group;
        for (int i = 0; i < group_sizes[kind][group]; i++, next++) {
            if (!stays) *next = uint8_t(bits.take_bits(scale_factor_bits[group / 2][granule.scalefac_compress]));
        }
    }
    std::fill(next, factors.end(), 0);
}

void III_get_scale_factors_lsf(frame_bits& bits, granule_info_t& granule, bool positions, scale_factors& factors) {
    const int code = granule.scalefac_compress;
    const auto [row, widths] = positions ? position_grouping(code / 2) : scale_grouping(code);
    granule.preflag = row == 2;
    auto next = factors.begin();
    for (int group = 0; group < 4; group++) {
        for (int i = 0; i < short_band_starts[kind_of(granule)][row][group]; i++)
            *next++ = uint8_t(bits.take_bits(widths[group]));
    }
    std::fill(next, factors.end(), 0);
}

}  // namespace mpegaudio
