// Headers inside elementary video streams: MPEG-1/2, MPEG-4 Part 2, H.264 and VC-1. The bytes given begin behind the
// start code; the parsers stop at their end.
#pragma once
#include <cstdint>
#include <span>

struct mp_mpeg_header_t {
    bool mpeg1 = false;  // else MPEG-2
    int display_picture_width = 0, display_picture_height = 0;
    int aspect_ratio_information = 0;  // MPEG's code, or H.264's aspect_ratio_idc
    int frame_rate_code = 0;
    float fps = 0;  // 0 when not given
    int frame_rate_extension_n = 1, frame_rate_extension_d = 1;
    int bitrate = 0;            // MPEG, in units of 400 bit/s; 0x3FFFF variable
    int picture_structure = 3;  // 3 a frame, 1 and 2 its fields
    bool progressive_sequence = false, repeat_first_field = false, progressive_frame = false, top_field_first = false;
    int display_time = 100;  // of the picture, in hundredths of a frame
    // MPEG-4's clock: ticks per second, bits of a time, and the time (or the fixed increment) that came last.
    // H.264: time_scale and num_units_in_tick.
    unsigned timeinc_resolution = 0, timeinc_bits = 0, timeinc_unit = 0;
    int picture_type = 0;  // MPEG-4: 0 I, 1 P, 2 B, 3 S
};

extern const float frameratecode2framerate[16];

bool mp_header_process_sequence_header(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);  // false: damaged
bool mp_header_process_extension(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);        // false: damaged
float mpeg12_aspect_info(const mp_mpeg_header_t& picture);  // of the display; 0: square pixels
void mp4_header_process_vol(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);
void mp4_header_process_vop(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);
void h264_parse_sps(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);  // behind the NAL header byte
bool mp_vc1_decode_sequence_header(mp_mpeg_header_t& picture, std::span<const uint8_t> bytes);  // false: not advanced
