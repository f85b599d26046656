/*
 * Reads DTS headers and converts frames between the forms they come in: words of 16 or 14 bits, in
 * either byte order. The first byte alone tells which form it is. dts_decode_header brings the
 * start of a frame into one form with dts_little_endian_words and swaps the bytes for its bit
 * reader, so the fields are read in one way for all.
 */
#include "engine/codecs/audio/dts_frame.h"

#include <utility>

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"

namespace {

constexpr uint32_t sync_word = 0x7FFE8001;
// The last two of the 32 entries aren't listed and are 0, so a caller can get a bitrate of 0.
constexpr int DTS_BITRATES[32] = {32000,   56000,   64000,   96000,   112000,  128000,  192000,  224000,
                                  256000,  320000,  384000,  448000,  512000,  576000,  640000,  768000,
                                  896000,  1024000, 1152000, 1280000, 1344000, 1408000, 1411200, 1472000,
                                  1536000, 1920000, 2048000, 3072000, 3840000, 4096000};
constexpr int DTS_SAMPLEFREQS[16] = {0,     8000,  16000,  32000, 64000, 128000, 11025, 22050,
                                     44100, 88200, 176400, 12000, 24000, 48000,  96000, 192000};

}  // namespace

bool dts_has_14_bit_words(const uint8_t* frame) {
    return frame[0] == 0x1F || frame[0] == 0xFF;
}

std::vector<uint8_t> dts_little_endian_words(std::span<const uint8_t> frame, bool pack) {
    const bool little_endian = frame[0] == 0xFE || frame[0] == 0xFF;
    const int width = pack ? 14 : 16;
    std::vector<uint8_t> words;
    const auto put = [&](uint32_t word) {
        words.push_back(uint8_t(word));
        words.push_back(uint8_t(word >> 8));
    };
    uint32_t bits = 0;
    int held = 0;
    for (size_t i = 0; i < frame.size(); i += 2) {
        const uint32_t first = frame[i], second = i + 1 < frame.size() ? frame[i + 1] : 0;
        // The mask drops the two upper bits of a 14-bit word, which carry no data.
        bits = bits << width | ((little_endian ? second << 8 | first : first << 8 | second) & ((1u << width) - 1));
        held += width;
        // With 14 bits a word, two words make 28: 16 go out and 12 stay. Eight words in give seven
        // out.
        if (held >= 16) put(bits >> (held -= 16));
    }
    // The last bits are moved to the top of their word and filled up with zeros.
    if (held) put(bits << (16 - held));
    return words;
}

int dts_decode_header(const uint8_t* bytes, dts_header& header) {
    const bool narrow = dts_has_14_bit_words(bytes);
    if (!narrow && bytes[0] != 0x7F && bytes[0] != 0xFE) return -1;
    // The caller must supply 12 bytes. Even as 14-bit words they hold 84 bits, and the fields
    // below take 75.
    std::vector<uint8_t> plain = dts_little_endian_words({bytes, 12}, narrow);
    for (size_t i = 0; i < plain.size(); i += 2) std::swap(plain[i], plain[i + 1]);
    bit_reader in(plain);
    if (in.get(32) != sync_word) return -1;
    const bool normal = in.flag();
    if (const uint32_t deficit = in.get(5); narrow && (!normal || deficit != 31)) return -1;  // part of their sync
    if (!normal) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DTS: Termination frames not handled, REPORT BUG\n");
        return -1;
    }
    in.skip(1);  // CRC
    const int blocks = int(in.get(7)) + 1;
    int size = int(in.get(14)) + 1;
    // The field counts bytes as if packed; 14-bit words take more room, so 1024 becomes 1170.
    if (narrow) size = size * 8 / 14 * 2;
    in.skip(6);  // channels
    // The header is filled in before the checks below, so it may have changed even when -1 is
    // returned.
    header.samples = blocks * 32;
    header.samplerate = DTS_SAMPLEFREQS[in.get(4)];
    header.bitrate = DTS_BITRATES[in.get(5)];
    if (size < 96 || size > 8192) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DTS: fsize: %d invalid, REPORT BUG\n", size);
        return -1;
    }
    // Lets through only powers of two from 8 to 128, that is 256 to 4096 samples.
    if (blocks < 8 || blocks & (blocks - 1)) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DTS: nblks %d not valid for normal frame, REPORT BUG\n", blocks);
        return -1;
    }
    return size;
}
