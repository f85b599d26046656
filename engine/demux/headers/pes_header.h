// The header of a packet of MPEG system streams, in the form of MPEG-1 or of MPEG-2. It prints nothing.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

inline constexpr int PES_LONGEST_HEADER = 9 + 255;
inline constexpr double PES_CLOCK = 90000;  // ticks in a second

enum class pes_fault {
    none,
    no_start_code,
    too_short,      // the bytes given end within the header
    header_length,  // the header is longer than its packet
    unknown_form,   // `size` leads to behind the byte that says so
};

// Why an extension names no substream.
enum class pes_extension_fault { none, absent, no_second_part, private_data, pack_header, counter, second_part_length };

struct pes_header {
    pes_fault fault = pes_fault::none;  // with one, the rest is filled as far as it was read
    int stream_id = 0;
    int packet_length = 0;  // of all behind the first six bytes; 0: up to the next packet
    int size = 0;           // the payload begins here
    bool mpeg2 = false;
    bool aligned = false;             // the payload begins with a frame or the like
    std::optional<int64_t> pts, dts;  // ticks, 33 bits
    int bad_markers = 0;              // time stamps that lack their marker bits, and may be damage
    int substream_id = -1;            // of the extension, which streams with the id 0xFD have
    pes_extension_fault extension_fault = pes_extension_fault::absent;
    int extension_left = 0, extension_needs = 0;  // bytes, at a part of the extension that doesn't fit

    int payload_size() const { return packet_length ? packet_length + 6 - size : 0; }
};

// `bytes` begin with 00 00 01. Streams without more of a header (maps, padding, private stream 2) have the size 6.
pes_header parse_pes_header(std::span<const uint8_t> bytes);
int64_t pes_timestamp(std::span<const uint8_t, 5> bytes);

// Time stamps start again every 26.5 hours. Of all that `ticks` can mean, the one nearest to `near`.
int64_t unwrap_pes_timestamp(int64_t ticks, int64_t near);
