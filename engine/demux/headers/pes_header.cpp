/*
 * Takes apart the header in front of a PES packet's payload, in its MPEG-1 or MPEG-2 form.
 * parse_pes_header() reads the part common to both, then lets the first byte behind any stuffing
 * choose the form. The readers go on without checking each read, and running out of data is looked
 * at once at the end. What went wrong is told in the returned header.
 */
#include "engine/demux/headers/pes_header.h"

#include "engine/base/byte_reader.h"

namespace {

bool has_only_length(int stream_id) {
    for (const int id : {0xBC, 0xBE, 0xBF, 0xF0, 0xF1, 0xF2, 0xF8, 0xFF})
        if (id == stream_id) return true;
    return false;
}

std::optional<int64_t> read_time(byte_reader& bytes, pes_header& header) {
    const auto field = bytes.bytes(5);
    if (field.empty()) return {};
    // The lowest bit of these three bytes must be 1. A wrong one is only counted, and the time is
    // used all the same.
    if (!(field[0] & field[2] & field[4] & 1)) header.bad_markers++;
    return pes_timestamp(field.first<5>());
}

pes_extension_fault read_extension(byte_reader& bytes, pes_header& header) {
    // Notes what was left and what was needed before skipping, so that a failure can be reported
    // with its numbers.
    const auto passes = [&](int length) {
        header.extension_left = int(bytes.left());
        header.extension_needs = length;
        bytes.skip(length);
        return !bytes.failed();
    };
    const int flags = bytes.u8();
    if (!(flags & 1)) return pes_extension_fault::no_second_part;
    if (flags & 0x80 && !passes(16)) return pes_extension_fault::private_data;
    if (flags & 0x40 && !passes(bytes.u8())) return pes_extension_fault::pack_header;
    if (flags & 0x20 && !passes(2)) return pes_extension_fault::counter;
    if (flags & 0x10) bytes.skip(2);  // size of the decoder's buffer
    if (bytes.u8() != 0x81 || !bytes.left()) return pes_extension_fault::second_part_length;
    header.substream_id = bytes.u8();
    return pes_extension_fault::none;
}

void read_mpeg2(byte_reader& bytes, pes_header& header) {
    // Clock reference, rate, trick mode, copy information, checksum.
    constexpr struct { int flag, size; } skipped[] = {{0x20, 6}, {0x10, 3}, {0x08, 1}, {0x04, 1}, {0x02, 2}};
    header.mpeg2 = true;
    header.aligned = bytes.u8() & 4;
    const int flags = bytes.u8(), length = bytes.u8();
    // The packet's length also counts the two flag bytes and the length byte, hence 3. A packet
    // length of 0 sets no limit.
    if (header.packet_length && length + 3 > header.packet_length) header.fault = pes_fault::header_length;
    // The fields are confined to the length given, so damaged flags can't make them read into the
    // payload.
    byte_reader fields = bytes.sub(length);
    if (flags & 0x80) header.pts = read_time(fields, header);
    if (flags >> 6 == 3) header.dts = read_time(fields, header);
    for (const auto& field : skipped)
        if (flags & field.flag) fields.skip(field.size);
    if (flags & 1) header.extension_fault = read_extension(fields, header);
}

// The 0 at the end matches no form, so that read_mpeg1() goes on to a failing read, which is
// reported as too_short.
int peek(const byte_reader& bytes) {
    return bytes.left() ? bytes.rest()[0] : 0;
}

void read_mpeg1(byte_reader& bytes, pes_header& header) {
    if (peek(bytes) >> 6 == 1) bytes.skip(2);  // size of the decoder's buffer
    const int form = peek(bytes) >> 4;
    if (form == 2 || form == 3) {
        header.pts = read_time(bytes, header);
        if (form == 2) return;
        // Looked at before read_time() moves on. If the second stamp doesn't begin with 1, neither
        // is believed.
        const bool intact = peek(bytes) >> 4 == 1;
        header.dts = read_time(bytes, header);
        if (!intact) header.pts = header.dts = std::nullopt;
    } else if (bytes.u8() != 0x0F && !bytes.failed()) {
        header.fault = pes_fault::unknown_form;
    }
}

}  // namespace

// Joins 3 + 8 + 7 + 8 + 7 bits, leaving out the markers: 21 00 05 BF 21 (hex) gives 65536 + 24448
// + 16 = 90000.
int64_t pes_timestamp(std::span<const uint8_t, 5> bytes) {
    return int64_t(bytes[0] >> 1 & 7) << 30 | bytes[1] << 22 | bytes[2] >> 1 << 15 | bytes[3] << 7 | bytes[4] >> 1;
}

pes_header parse_pes_header(std::span<const uint8_t> data) {
    byte_reader bytes(data);
    pes_header header;
    if (bytes.be24() != 1 && !bytes.failed()) return {.fault = pes_fault::no_start_code};
    header.stream_id = bytes.u8();
    header.packet_length = bytes.be16();
    if (!has_only_length(header.stream_id)) {
        while (peek(bytes) == 0xFF) bytes.skip(1);  // stuffing
        if (peek(bytes) >> 6 == 2)
            read_mpeg2(bytes, header);
        else
            read_mpeg1(bytes, header);
    }
    header.size = int(bytes.position());
    if (header.fault != pes_fault::none) return header;
    if (bytes.failed())
        header.fault = pes_fault::too_short;
    else if (header.payload_size() < 0)
        header.fault = pes_fault::header_length;
    return header;
}

// The time nearest to `near` that has the same lower 33 bits: with `near` 10 below the period, 5
// becomes the period + 5.
int64_t unwrap_pes_timestamp(int64_t ticks, int64_t near) {
    constexpr int64_t PERIOD = int64_t(1) << 33;
    return near + ((ticks - near + PERIOD / 2) & (PERIOD - 1)) - PERIOD / 2;
}
