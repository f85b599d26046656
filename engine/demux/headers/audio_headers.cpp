/*
 * Works out from the first bytes of a compressed sound frame how long it is and at what rate it
 * plays. Both parsers pick bit fields from the bytes, refuse values that their tables don't cover,
 * and compute the length from bit rate and sample rate. They keep no state between calls, so a
 * caller can try them at any position.
 */
#include "engine/demux/headers/audio_headers.h"

#include "engine/base/mp_msg.h"

namespace {

// By low_rate, layer - 1 and the header's four-bit index, in kbit/s. The zeros at both ends make
// the size 0, which is refused.
constexpr int tabsel_123[2][3][16] = {{{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448, 0},
                                       {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 0},
                                       {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 0}},
                                      {{0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256, 0},
                                       {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 0},
                                       {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 0}}};
constexpr int freqs[9] = {44100, 48000, 32000, 22050, 24000, 16000, 11025, 12000, 8000};
// Samples per frame / 8 * 1000: 1152 gives 144000. Layer 1 counts in units of four bytes, so 384
// gives 12000.
constexpr int multipliers[3] = {12000, 144000, 144000};
constexpr int ac3_bitrates[19] = {32,  40,  48,  56,  64,  80,  96,  112, 128, 160,
                                  192, 224, 256, 320, 384, 448, 512, 576, 640};
constexpr int ac3_halvings[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3};

int refused(const char* reason) {
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "%s", reason);
    return -1;
}

}  // namespace

int mp_get_mp3_header(const uint8_t* bytes, mp3_header* header) {
    uint32_t word = uint32_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    if (word >> 21 != 0x7FF) return refused("head_check failed\n");
    // The field counts backwards: 3 is layer 1, 1 is layer 3, and the reserved 0 becomes 4.
    int layer = 4 - int(word >> 17 & 3);
    if (layer == 4) return refused("not layer-1/2/3\n");
    int rate_index = word >> 10 & 3;
    if (rate_index == 3) return refused("invalid sampling_frequency\n");
    bool mpeg25 = !(word & 1 << 20), low_rate = mpeg25 || !(word & 1 << 19);
    rate_index += mpeg25 ? 6 : low_rate ? 3 : 0;
    int rate = freqs[rate_index];
    int padding = word >> 9 & 1, bitrate = tabsel_123[low_rate][layer - 1][word >> 12 & 15];
    int size = bitrate * multipliers[layer - 1];
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "FRAMESIZE: %d, layer: %d, bitrate: %d, mult: %d\n", size, layer, bitrate,
           multipliers[layer - 1]);
    if (!size) return refused("invalid framesize/bitrate_index\n");
    if (header) {
        int samples = layer == 1 ? 384 : layer == 3 && low_rate ? 576 : 1152;
        int mode = word >> 6 & 3;
        *header = {.channels = mode == 3 ? 1 : 2,
                   .samplerate = rate,
                   .samples_per_frame = samples,
                   .layer = layer,
                   .bitrate = bitrate,
                   .rate_index = rate_index,
                   .bitrate_index = int(word >> 12 & 15),
                   .mode = mode,
                   .mode_extension = int(word >> 4 & 3),
                   .low_rate = low_rate,
                   .has_crc = !(word & 1 << 16)};
    }
    // 128 kbit/s at 44100 Hz: 18432000 / 44100 = 417, or 418 with padding. Low rates have half the
    // samples, hence the doubled divisor.
    if (layer == 3) return size / (rate << low_rate) + padding;
    return (size / rate + padding) * (layer == 1 ? 4 : 1);
}

int mp_a52_framesize(const uint8_t* bytes, int* samplerate) {
    int id = bytes[5] >> 3, code = bytes[4] & 63;
    // The limits on `id` and `code` also keep the lookups within ac3_halvings and ac3_bitrates.
    if (bytes[0] != 0x0B || bytes[1] != 0x77 || id > 11 || code > 37) return 0;
    int bitrate = ac3_bitrates[code / 2], rate, length;
    switch (bytes[4] >> 6) {
        case 0:
            rate = 48000;
            length = 4 * bitrate;
            break;
        case 1:
            rate = 44100;
            // Counted in words of two bytes; odd codes have one more. 192 kbit/s gives 417 words,
            // so 834 or 836 bytes.
            length = 2 * (320 * bitrate / 147 + (code & 1));
            break;
        case 2:
            rate = 32000;
            length = 6 * bitrate;
            break;
        default:
            return 0;
    }
    // Only the reported rate is halved; the length stays that of the full rate.
    if (samplerate) *samplerate = rate >> ac3_halvings[id];
    return length;
}
