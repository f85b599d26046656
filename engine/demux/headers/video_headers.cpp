#include "engine/demux/headers/video_headers.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <vector>

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"

// Codes above 8 are of encoders outside the standard.
const float frameratecode2framerate[16] = {
    0, 24000.0f / 1001, 24, 25, 30000.0f / 1001, 30, 50, 60000.0f / 1001, 60, 15, 5, 10, 12, 15, 0, 0};

namespace {

// Drops the 3 of every 00 00 03, which keeps start codes out of a payload.
std::vector<uint8_t> unescaped(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> result;
    result.reserve(bytes.size());
    int zeros = 0;
    for (uint8_t byte : bytes) {
        if (zeros >= 2 && byte == 3) {
            zeros = 0;
            continue;
        }
        zeros = byte ? 0 : zeros + 1;
        result.push_back(byte);
    }
    return result;
}

void skip_scaling_list(bit_reader& bits, int size) {
    int last = 8;
    for (int i = 0; i < size && last && !bits.at_end(); i++)
        last = uint8_t(unsigned(last) + unsigned(bits.signed_golomb()));
}

void parse_vui(mp_mpeg_header_t& picture, bit_reader& bits) {
    if (bits.flag()) {
        picture.aspect_ratio_information = int(bits.get(8));
        if (picture.aspect_ratio_information == 255) bits.skip(32);
    }
    if (bits.flag()) bits.skip(1);  // overscan
    if (bits.flag()) {              // video signal
        bits.skip(4);
        if (bits.flag()) bits.skip(24);
    }
    if (bits.flag()) {  // place of the chroma samples
        bits.golomb();
        bits.golomb();
    }
    if (!bits.flag()) return;
    picture.timeinc_unit = bits.get(32);
    picture.timeinc_resolution = bits.get(32);
    // A tick is a field.
    if (picture.timeinc_unit && picture.timeinc_resolution)
        picture.fps = float(picture.timeinc_resolution) / float(picture.timeinc_unit) / 2;
}

}  // namespace

bool mp_header_process_sequence_header(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    bit_reader bits(bytes);
    int width = int(bits.get(12)), height = int(bits.get(12)), aspect = int(bits.get(4)), rate = int(bits.get(4));
    int bitrate = int(bits.get(18));
    if (!bits.flag()) {
        fprintf(stderr, "missing marker bit!\n");
        return false;
    }
    picture.display_picture_width = width;
    picture.display_picture_height = height;
    picture.aspect_ratio_information = aspect;
    picture.frame_rate_code = rate;
    picture.fps = frameratecode2framerate[rate];
    picture.bitrate = bitrate;
    picture.picture_structure = 3;
    picture.mpeg1 = true;
    picture.display_time = 100;
    picture.frame_rate_extension_n = picture.frame_rate_extension_d = 1;
    return true;
}

bool mp_header_process_extension(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    bit_reader bits(bytes);
    switch (bits.get(4)) {
        case 1: {  // of the sequence
            bits.skip(8);
            bool progressive = bits.flag();
            unsigned chroma = bits.get(2), size_extension = bits.get(4);
            bits.skip(12);
            if (!chroma || size_extension || !bits.flag()) return false;
            bits.skip(9);
            picture.progressive_sequence = progressive;
            picture.frame_rate_extension_n = int(bits.get(2)) + 1;
            picture.frame_rate_extension_d = int(bits.get(5)) + 1;
            picture.mpeg1 = false;
            break;
        }
        case 8:  // of the picture's coding
            bits.skip(18);
            picture.picture_structure = int(bits.get(2));
            picture.top_field_first = bits.flag();
            bits.skip(5);
            picture.repeat_first_field = bits.flag();
            bits.skip(1);
            picture.progressive_frame = bits.flag();
            picture.display_time = 100;
            if (picture.repeat_first_field) {
                if (picture.progressive_sequence)
                    picture.display_time = picture.top_field_first ? 300 : 200;
                else if (picture.progressive_frame)
                    picture.display_time = 150;
            }
            if (picture.picture_structure != 3) picture.display_time /= 2;
            break;
        default:
            break;
    }
    return true;
}

float mpeg12_aspect_info(const mp_mpeg_header_t& picture) {
    switch (picture.aspect_ratio_information) {
        case 1:
        case 9:
            return 0;
        case 2:
        case 8:
        case 12:
            return 4.0f / 3;
        case 3:
        case 6:
            return 16.0f / 9;
        case 4:
            return 2.21f;
        default:
            mp_msg(MSGT_DECVIDEO, MSGL_ERR,
                   "Detected unknown aspect_ratio_information in mpeg sequence header.\n"
                   "Please report the aspect value (%i) along with the movie type (VGA,PAL,NTSC,SECAM) and the movie "
                   "resolution (720x576,352x240,480x480,...) to the Tovarin developers, so that we can add support for "
                   "it!\nAssuming 1:1 aspect for now.\n",
                   picture.aspect_ratio_information);
            return 0;
    }
}

void mp4_header_process_vol(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    bit_reader bits(bytes);
    picture.fps = 0;
    bits.skip(9);
    if (bits.flag()) bits.skip(7);
    if (bits.get(4) == 15) bits.skip(16);
    if (bits.flag()) {  // control parameters
        bits.skip(3);
        if (bits.flag()) bits.skip(79);
    }
    bits.skip(3);
    picture.timeinc_resolution = bits.get(16);
    picture.timeinc_bits =
        picture.timeinc_resolution > 1 ? unsigned(std::bit_width(picture.timeinc_resolution - 1)) : 1;
    picture.timeinc_unit = 0;
    bits.skip(1);
    if (bits.flag()) {
        picture.timeinc_unit = bits.get(picture.timeinc_bits);
        if (picture.timeinc_unit) picture.fps = float(picture.timeinc_resolution) / float(picture.timeinc_unit);
    }
    bits.skip(1);
    picture.display_picture_width = int(bits.get(13));
    bits.skip(1);
    picture.display_picture_height = int(bits.get(13));
}

void mp4_header_process_vop(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    bit_reader bits(bytes);
    picture.picture_type = int(bits.get(2));
    while (bits.flag()) continue;  // whole seconds
    bits.skip(1);
    picture.timeinc_unit = bits.get(std::min(picture.timeinc_bits, 16u));
}

void h264_parse_sps(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    std::vector<uint8_t> payload = unescaped(bytes);
    bit_reader bits(payload);
    picture.fps = 0;
    picture.timeinc_resolution = picture.timeinc_unit = 0;
    unsigned profile = bits.get(8);
    bits.skip(16);
    bits.golomb();  // id
    if (profile >= 100) {
        const bool full_chroma = bits.golomb() == 3;
        if (full_chroma) bits.skip(1);
        bits.golomb();  // depths
        bits.golomb();
        bits.skip(1);
        if (bits.flag())
            for (int list = 0; list < (full_chroma ? 12 : 8); list++)
                if (bits.flag()) skip_scaling_list(bits, list < 6 ? 16 : 64);
    }
    bits.golomb();  // bits of a frame number
    unsigned order_type = bits.golomb();
    if (order_type == 0) {
        bits.golomb();
    } else if (order_type == 1) {
        bits.skip(1);
        bits.golomb();
        bits.golomb();
        for (unsigned cycle = std::min(bits.golomb(), 255u); cycle && !bits.at_end(); cycle--) bits.golomb();
    }
    bits.golomb();  // reference frames
    bits.skip(1);
    // Larger than any level allows is damage, and must not overflow.
    auto macroblocks = [&] { return int(std::min(bits.golomb(), 4095u)) + 1; };
    picture.display_picture_width = 16 * macroblocks();
    int height = 16 * macroblocks();
    bool frames_only = bits.flag();
    picture.display_picture_height = height * (2 - frames_only);
    if (!frames_only) bits.skip(1);
    bits.skip(1);
    if (bits.flag())  // cropping
        for (int side = 0; side < 4; side++) bits.golomb();
    if (bits.flag()) parse_vui(picture, bits);
}

bool mp_vc1_decode_sequence_header(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes) {
    std::vector<uint8_t> payload = unescaped(bytes);
    bit_reader bits(payload);
    picture.display_picture_width = picture.display_picture_height = 0;
    picture.fps = 0;
    if (bits.get(2) != 3) return false;
    bits.skip(14);
    picture.display_picture_width = 2 * (int(bits.get(12)) + 1);
    picture.display_picture_height = 2 * (int(bits.get(12)) + 1);
    bits.skip(6);
    if (!bits.flag()) return true;  // says nothing of the display
    bits.skip(28);
    if (bits.flag() && bits.get(4) == 15) bits.skip(16);
    if (!bits.flag()) return true;
    if (bits.flag()) {
        picture.fps = float(bits.get(16) + 1) / 32;
        return true;
    }
    constexpr float numerators[] = {0, 24000, 25000, 30000, 50000, 60000, 48000, 72000};
    constexpr float denominators[] = {0, 1000, 1001};
    unsigned numerator = bits.get(8), denominator = bits.get(4);
    if (numerator && numerator < std::size(numerators) && denominator && denominator < std::size(denominators))
        picture.fps = numerators[numerator] / denominators[denominator];
    return true;
}
