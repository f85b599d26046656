// The names of ASF's objects, stream types and payload extensions.
#pragma once
#include <algorithm>
#include <array>

#include "engine/base/byte_reader.h"

using asf_guid = std::array<uint8_t, 16>;

// From the groups as they are written; the first three are stored little-endian.
constexpr asf_guid make_guid(uint32_t first, uint16_t second, uint16_t third, uint64_t rest) {
    // Puts the three groups in the order of their bytes in the file: 0x75B22630, 0x668E, 0x11CF
    // come out as 30 26 B2 75 8E 66 CF 11.
    const uint64_t front = first | uint64_t(second) << 32 | uint64_t(third) << 48;
    asf_guid guid{};
    for (int i = 0; i < 8; i++) {
        guid[i] = uint8_t(front >> 8 * i);
        // The last group is filled from the end backwards, so it keeps the order in which it is
        // written: its lowest byte lands in guid[15].
        guid[15 - i] = uint8_t(rest >> 8 * i);
    }
    return guid;
}

// Moves the reader on by 16 bytes. The array starts as zeros, so bytes that the reader can't hand
// over stay 0 and the result matches none of the names below.
inline asf_guid take_guid(byte_reader& bytes) {
    asf_guid guid{};
    std::ranges::copy(bytes.bytes(guid.size()), guid.begin());
    return guid;
}

// Header, data and content description differ only in the lowest byte of the first group, so no
// shorter part of it tells them apart.
inline constexpr asf_guid asf_header_guid = make_guid(0x75B22630, 0x668E, 0x11CF, 0xA6D900AA0062CE6C);
inline constexpr asf_guid asf_data_chunk_guid = make_guid(0x75B22636, 0x668E, 0x11CF, 0xA6D900AA0062CE6C);
// read_asf_packet takes this at the place of a packet as the end of the packets.
inline constexpr asf_guid asf_simple_index_guid = make_guid(0x33000890, 0xE5B1, 0x11CF, 0x89F400A0C90349CB);

inline constexpr asf_guid asf_file_header_guid = make_guid(0x8CABDCA1, 0xA947, 0x11CF, 0x8EE400C00C205365);
inline constexpr asf_guid asf_stream_header_guid = make_guid(0xB7DC0791, 0xA9B7, 0x11CF, 0x8EE600C00C205365);
// Describes a stream that a stream header has already introduced: language, rates and the
// extensions of its payloads.
inline constexpr asf_guid asf_ext_stream_header = make_guid(0x14E6A5CB, 0xC672, 0x4332, 0x8399A96952065B5A);
inline constexpr asf_guid asf_stream_group_guid = make_guid(0x7BF875CE, 0x468D, 0x11D1, 0x8D82006097C9A2B2);
inline constexpr asf_guid asf_content_encryption = make_guid(0x2211B3FB, 0xBD23, 0x11D2, 0xB4B700A0C955FC6E);
inline constexpr asf_guid asf_content_desc_guid = make_guid(0x75B22633, 0x668E, 0x11CF, 0xA6D900AA0062CE6C);
inline constexpr asf_guid asf_ext_content_desc_guid = make_guid(0xD2D0A440, 0xE307, 0x11D2, 0x97F000A0C95EA850);
inline constexpr asf_guid asf_metadata_header = make_guid(0xC5F8CBEA, 0x5BAF, 0x4877, 0x8467AA8C44FA4CCA);
inline constexpr asf_guid asf_metadata_library = make_guid(0x44231C94, 0x9498, 0x49D1, 0xA1411D134E457054);
inline constexpr asf_guid asf_language_list_guid = make_guid(0x7C4346A9, 0xEFE0, 0x4BFC, 0xB229393EDE415C85);
inline constexpr asf_guid asf_marker_guid = make_guid(0xF487CD01, 0xA951, 0x11CF, 0x8EE600C00C205365);

// Not a type of its own: it stands at the start of the format of an ASF_BINARY stream and tells
// that a sound format follows.
inline constexpr asf_guid asf_ext_stream_audio = make_guid(0x31178C9D, 0x03E1, 0x4528, 0xB5823DF9DB22F503);
// This and the next two name records inside payloads. A track declares which ones it carries, and
// asf_extension_of finds them by these values.
inline constexpr asf_guid asf_dvr_ms_timing_rep_data = make_guid(0xFD3CC02A, 0x06DB, 0x4CFA, 0x801C7212D38745E4);
inline constexpr asf_guid asf_dvr_ms_vid_frame_rep_data = make_guid(0xDD6432CC, 0xE229, 0x40DB, 0x80F6D26328D2761F);
inline constexpr asf_guid asf_pixel_shape_rep_data = make_guid(0x1B1EE554, 0xF9EA, 0x4BC8, 0x821A376B74E4C4B8);

// For messages, by the first group.
inline constexpr struct {
    // Compared with the first four stored bytes read as little-endian, which gives back the group
    // as it is written.
    uint32_t first_group;
    const char* name;
} asf_guid_names[] = {
    {0xF8699E40, "guid_audio_stream"},
    {0xBC19EFC0, "guid_video_stream"},
    {0x49F1A440, "guid_audio_conceal_none"},
    {0xBFC3CD50, "guid_audio_conceal_interleave"},
    {0x75B22630, "guid_header"},
    {0x75B22636, "guid_data_chunk"},
    {0x33000890, "guid_index_chunk"},
    {0xB7DC0791, "guid_stream_header"},
    {0xD6E229D1, "guid_header_2_0"},
    {0x8CABDCA1, "guid_file_header"},
    {0x75B22633, "guid_content_desc"},
    {0x31178C9D, "guid_ext_audio_stream"},
    {0x3AFB65E2, "guid_ext_stream_embed_stream_header"},
    {0xFD3CC02A, "guid_dvr_ms_timing_rep_data"},
    {0xDD6432CC, "guid_dvr_ms_vid_frame_rep_data"},
};

// Types of streams and of error correction, by their first group.
enum asf_type : uint32_t {
    // These equal what take_type returns, the first four bytes of a guid as a little-endian
    // number. The other twelve bytes are not compared.
    ASF_AUDIO = 0xF8699E40,
    ASF_VIDEO = 0xBC19EFC0,
    ASF_COMMANDS = 0x59DACFC0,
    ASF_BINARY = 0x3AFB65E2,
    // Tested against the error correction type of a sound stream, not its stream type; it turns
    // descrambling on.
    ASF_AUDIO_SPREAD = 0xBFC3CD50,
};
