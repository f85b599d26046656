#include "engine/mpegaudio/spectrum.h"

#include <cmath>
#include <vector>

#include "engine/base/mp_msg.h"
#include "engine/mpegaudio/band_tables.h"
#include "engine/mpegaudio/huffman_tables.h"

namespace mpegaudio {
namespace {

// Finds a code word by its first eight bits, and a long one by a second look at the rest.
class code_lookup {
  public:
    struct entry {
        uint16_t value;  // or where the entries of the second look begin
        uint8_t length, more_bits;
    };

    explicit code_lookup(std::span<const uint16_t> words) : entries_(256) {
        for_each_word(words, [&](uint32_t code, entry word) {
            uint8_t& more = entries_[code >> 24].more_bits;
            more = uint8_t(std::max<int>(more, word.length - 8));
        });
        for (size_t i = 0; i < 256; i++) {
            if (!entries_[i].more_bits) continue;
            entries_[i].value = uint16_t(entries_.size());
            entries_.resize(entries_.size() + (1u << entries_[i].more_bits));
        }
        for_each_word(words, [&](uint32_t code, entry word) {
            const int spare_bits = 8 + entries_[code >> 24].more_bits - word.length;
            std::fill_n(&entries_[index_of(uint64_t(code) << 32)], 1 << spare_bits, word);
        });
    }
    entry find(uint64_t bits) const { return entries_[index_of(bits)]; }

  private:
    static void for_each_word(std::span<const uint16_t> words, auto visit) {
        uint32_t code = 0;  // at the top
        for (uint16_t word : words) {
            visit(code, entry{uint16_t(word & 255), uint8_t(word >> 8), 0});
            code += 1u << (32 - (word >> 8));
        }
    }
    size_t index_of(uint64_t bits) const {
        const entry& first = entries_[bits >> 56];
        return first.more_bits ? first.value + (bits << 8 >> (64 - first.more_bits)) : bits >> 56;
    }

    std::vector<entry> entries_;
};

struct spectrum_tables {
    std::vector<code_lookup> pairs, quadruples;
    float ispow[15 + 8192];
    float gainpow2[448];  // by quarters of an octave below the highest gain

    spectrum_tables() {
        for (const code_table& table : huffman_pairs) pairs.emplace_back(table.words);
        for (const code_table& table : huffman_quads) quadruples.emplace_back(table.words);
        for (size_t i = 0; i < std::size(ispow); i++) ispow[i] = float(double(i) * std::cbrt(double(i)));
        for (size_t i = 0; i < std::size(gainpow2); i++) gainpow2[i] = float(std::exp2((46 - double(i)) / 4));
    }
};

// The bits of one pair or quadruple, which a single look at the stream holds.
struct held_bits {
    uint64_t bits;
    size_t taken = 0;

    void drop(unsigned count) {
        bits <<= count;
        taken += count;
    }
    unsigned take_word(const code_lookup& lookup) {
        const code_lookup::entry word = lookup.find(bits);
        drop(word.length);
        return word.value;
    }
    float take_line(unsigned value, unsigned linbits, const float* ispow) {
        if (linbits && value == 15) {
            value += unsigned(bits >> (64 - linbits));
            drop(linbits);
        }
        // Signs can't be predicted, so no branch: zero has no sign bit, and may as well be negative.
        const uint32_t sign = uint32_t(bits >> 63) << 31;
        drop(value != 0);
        return std::bit_cast<float>(std::bit_cast<uint32_t>(ispow[value]) | sign);
    }
};

// Fills in the lines without their gain, in the order of the stream. How many there are.
int read_lines(frame_bits bits, size_t end, const granule_info_t& granule, const spectrum_tables& tables,
               float* lines) {
    int count = 0;
    for (int region = 0; region < 3; region++) {
        const int stop = std::min(granule.region_end[region], 2 * granule.big_values);
        const auto [words, linbits] = huffman_pairs[granule.table_select[region]];
        const code_lookup& lookup = tables.pairs[granule.table_select[region]];
        if (words.empty()) count = std::max(count, stop);
        for (; count < stop && bits.position < end; count += 2) {
            held_bits held{bits.peek()};
            const unsigned pair = held.take_word(lookup);
            lines[count] = held.take_line(pair >> 4, linbits, tables.ispow);
            lines[count + 1] = held.take_line(pair & 15, linbits, tables.ispow);
            bits.position += held.taken;
        }
    }
    if (bits.position > end)
        mp_msg(MSGT_DECAUDIO, MSGL_V, "quarnel: Can't rewind stream by %d bits!\n", int(bits.position - end));
    for (; count + 4 <= granule_lines && bits.position < end; count += 4) {
        held_bits held{bits.peek()};
        const unsigned flags = held.take_word(tables.quadruples[granule.count1table_select]);
        for (int i = 0; i < 4; i++) lines[count + i] = held.take_line(flags >> (3 - i) & 1, 0, tables.ispow);
        bits.position += held.taken;
        if (bits.position > end) break;  // that was stuffing
    }
    return count;
}

}  // namespace

void III_dequantize_sample(frame_bits bits, size_t end, const granule_info_t& granule, const scale_factors& factors,
                           bool mid_side, spectrum& out) {
    static const spectrum_tables tables;
    float coded[granule_lines] = {};
    const int count = read_lines(bits, end, granule, tables, coded);
    const float* gains = tables.gainpow2 + 256 - granule.global_gain + (mid_side ? 2 : 0);
    const bool emphasised = granule.preflag && granule.block_type != short_block;
    for (int index = 0, done = 0; done < count; index++) {
        const band_t band = granule.bands[index];
        const int factor = factors[index] + (emphasised ? pretab[index] : 0);
        const float gain = gains[8 * granule.subblock_gain[band.window] + (factor << (1 + granule.scalefac_scale))];
        const int length = std::min(band.count, count - done), step = band.step();
        for (int i = 0; i < length; i++) out.lines[band.first + i * step] = coded[done + i] * gain;
        out.used = std::max(out.used, band.first + (length - 1) * step + 1);
        done += length;
    }
}

}  // namespace mpegaudio
