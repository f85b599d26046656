/*
 * Reads EBML from a stream, and its variable-length numbers from bytes in memory. An element's id
 * and size are read first and give its positions; the payload readers then rely on the stream
 * standing at its body. ebml_children walks a master element by those positions, and
 * ebml_read_header() uses it to check whether a file can be read at all.
 */
#include "engine/demux/matroska/ebml.h"

#include <bit>
#include <cmath>

#include "engine/base/abort_flag.h"

namespace mkv {

namespace {

// Text sizes come from the file, so this bounds what one string may take.
constexpr uint64_t LONGEST_TEXT = 1 << 20;

// The zero bits before the first 1 tell the length: 0x81 gives 1, 0x40 gives 2. A zero byte gives
// 9, which callers must refuse.
int length_by_marker(int first_byte) {
    return std::countl_zero(uint8_t(first_byte)) + 1;
}

uint64_t all_value_bits(int length) {
    return (uint64_t(1) << 7 * length) - 1;
}

// Goes on from the bits already in value, most significant byte first. A stream that ends early
// gives nothing, not a partial number.
std::optional<uint64_t> append_bytes(stream_t* stream, uint64_t value, uint64_t count) {
    while (count--) {
        const int byte = stream_read_char(stream);
        if (byte < 0) return {};
        value = value << 8 | unsigned(byte);
    }
    return value;
}

}  // namespace

std::optional<uint32_t> ebml_read_id(stream_t* stream) {
    const int first = stream_read_char(stream);
    // Refuses the end of the stream, which is negative, and ids longer than four bytes, which
    // wouldn't fit the result.
    if (first < 0x10) return {};
    return append_bytes(stream, first, length_by_marker(first) - 1);
}

std::optional<int64_t> ebml_read_length(stream_t* stream) {
    const int first = stream_read_char(stream);
    if (first <= 0) return {};
    const int length = length_by_marker(first);
    // The mask drops the marker: 40 20 has length 2, keeps 0x40 & 0x3F = 0, and gives 32.
    const auto value = append_bytes(stream, first & 0xFF >> length, length - 1);
    if (value == all_value_bits(length)) return NO_END;
    return value;
}

std::optional<ebml_element> ebml_read_element(stream_t* stream) {
    const int64_t start = stream_tell(stream);
    const auto id = ebml_read_id(stream);
    if (!id) return {};
    const auto size = ebml_read_length(stream);
    if (!size) return {};
    const int64_t body = stream_tell(stream);
    return ebml_element{*id, start, body, *size == NO_END ? NO_END : body + *size};
}

bool ebml_read_skip(stream_t* stream, const ebml_element& element) {
    // An end_pos of 0 or less sets no bound here.
    if (element.end == NO_END || (stream->end_pos > 0 && element.end > stream->end_pos)) return false;
    return stream_skip(stream, element.end - stream_tell(stream));
}

std::optional<uint64_t> ebml_read_uint(stream_t* stream, const ebml_element& element) {
    if (element.size() > 8) return {};
    return append_bytes(stream, 0, element.size());
}

std::optional<int64_t> ebml_read_int(stream_t* stream, const ebml_element& element) {
    const auto value = ebml_read_uint(stream, element);
    // An empty payload is 0 and must leave here, as a shift by 64 bits is undefined.
    if (!value || !element.size()) return value;
    const int unused = 64 - 8 * int(element.size());
    // Shifting up and back copies the sign bit down: FF FE moves by 48 bits and becomes -2.
    return int64_t(*value << unused) >> unused;
}

std::optional<double> ebml_read_float(stream_t* stream, const ebml_element& element) {
    if (element.size() != 4 && element.size() != 8) return {};
    const auto bits = ebml_read_uint(stream, element);
    if (!bits) return {};
    const double value = element.size() == 4 ? std::bit_cast<float>(uint32_t(*bits)) : std::bit_cast<double>(*bits);
    if (!std::isfinite(value)) return {};
    return value;
}

std::optional<std::string> ebml_read_utf8(stream_t* stream, const ebml_element& element) {
    const auto bytes = read_block(stream, element.size(), LONGEST_TEXT);
    if (!bytes) return {};
    return byte_reader(*bytes).text(bytes->size());
}

std::optional<std::string> ebml_read_header(stream_t* stream, uint64_t& version) {
    const auto header = ebml_read_element(stream);
    if (!header || header->id != ID_EBML_HEADER) return {};
    version = 1;
    std::optional<std::string> type;
    ebml_children children(stream, *header);
    while (const auto child = children.next()) {
        // An unreadable value also differs, while a field that is absent is never asked about and
        // so passes.
        const auto differs = [&](uint32_t id, uint64_t wanted) {
            return child->id == id && ebml_read_uint(stream, *child) != wanted;
        };
        if (differs(ID_EBML_READ_VERSION, 1) || differs(ID_EBML_MAX_SIZE_LENGTH, 8) ||
            differs(ID_EBML_MAX_ID_LENGTH, 4))
            return {};
        if (child->id == ID_DOC_TYPE) type = ebml_read_ascii(stream, *child);
        // An unreadable version becomes the highest, so that it can't pass for one that is
        // supported.
        if (child->id == ID_DOC_TYPE_READ_VERSION) version = ebml_read_uint(stream, *child).value_or(UINT64_MAX);
    }
    if (!children.complete() || !ebml_read_skip(stream, *header)) return {};
    return type;
}

uint64_t ebml_read_vlen_uint(byte_reader& bytes) {
    // Peeks through a copy; the first byte must still be there for be(), since it holds value bits
    // too.
    const int length = length_by_marker(byte_reader(bytes).u8());
    const uint64_t value = length <= 8 ? bytes.be(length) & all_value_bits(length) : 0;
    if (length > 8 || value == all_value_bits(length)) bytes.fail();
    return bytes.failed() ? 0 : value;
}

int64_t ebml_read_vlen_int(byte_reader& bytes) {
    const int length = length_by_marker(byte_reader(bytes).u8());
    const uint64_t value = ebml_read_vlen_uint(bytes);
    // Signed numbers are stored with an offset of half the range: one byte has 127 / 2 = 63, so
    // 0xBF gives 0 and 0xC0 gives 1.
    return bytes.failed() ? 0 : int64_t(value) - int64_t(all_value_bits(length) / 2);
}

std::optional<ebml_element> ebml_children::next() {
    if (next_ >= end_ || !may_wait() || !stream_skip(stream_, next_ - stream_tell(stream_))) return {};
    const auto child = ebml_read_element(stream_);
    if (!child || child->end > end_ || child->end == NO_END) return {};
    // Moves on only past a child that fits, so complete() stays false after a broken one.
    next_ = child->end;
    return child;
}

}  // namespace mkv
