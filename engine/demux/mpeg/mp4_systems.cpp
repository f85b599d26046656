/*
 * Reads the MPEG-4 descriptors that tell about streams, and the small headers in front of their
 * packets. parse_list splits a list and passes each entry to parse_descriptor; the handlers for
 * objects, streams and decoders call parse_list again for what is nested in them. A stream
 * descriptor makes the target that the entries inside it fill in, and is kept under its id when
 * its type is known. The field widths that read_sl_config finds there tell mp4_parse_sl_packet how
 * to read a packet's header.
 */
#include "engine/demux/mpeg/mp4_systems.h"

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"

namespace mpeg {

namespace {

// Lists at this depth are not read, which bounds the recursion however the data is nested.
constexpr int DEEPEST_NESTING = 8;
constexpr size_t MOST_STREAMS = 256;

enum descriptor_tag { OBJECT = 1, INITIAL_OBJECT = 2, STREAM = 3, DECODER = 4, DECODER_SETUP = 5, SL_CONFIG = 6 };

// Both the stream type and the range must fit: stream type 5 with object 0x67 is AAC. What fits no
// row leaves the type as it was, and parse_stream drops a stream without one.
constexpr struct {
    int stream_type, first_object, last_object;
    es_type type;
} object_types[] = {{1, 0x01, 0x01, ES_DATA},  {4, 0x6A, 0x6A, ES_MPEG1},      {4, 0x60, 0x65, ES_MPEG2},
                    {4, 0x20, 0x20, ES_MPEG4}, {4, 0x21, 0x21, ES_AVC},        {5, 0x40, 0x40, ES_AAC},
                    {5, 0x66, 0x68, ES_AAC},   {5, 0x69, 0x69, ES_MPEG_AUDIO}, {5, 0x6B, 0x6B, ES_MPEG_AUDIO}};

mp4_sl_config_t read_sl_config(byte_reader body) {
    const int predefined = body.u8();
    // Only 0 spells out the fields further down; other values stand for ready-made settings.
    if (predefined == 1) return {.ts_resolution = 1000, .ts_len = 32};
    if (predefined) return {.use_ts = predefined == 2};
    const int flags = body.u8();
    mp4_sl_config_t sl{.au_start = bool(flags & 0x80),
                       .au_end = bool(flags & 0x40),
                       .random_accesspoint = bool(flags & 0x20),
                       .padding = bool(flags & 0x08),
                       .use_ts = bool(flags & 0x04),
                       .idle = bool(flags & 0x02),
                       .ts_resolution = body.be32()};
    body.skip(4);  // resolution of the clock reference
    for (int* width : {&sl.ts_len, &sl.ocr_len, &sl.au_len, &sl.instant_bitrate_len}) *width = body.u8();
    // Three widths of 4, 5 and 5 bits above two spare ones: 0x2410 gives 2, 8 and 4.
    const int widths = body.be16();
    sl.degr_len = widths >> 12;
    sl.au_seqnum_len = widths >> 7 & 0x1F;
    sl.packet_seqnum_len = widths >> 2 & 0x1F;
    return sl;
}

void parse_list(byte_reader list, mp4_streams& streams, mp4_es_descr_t* target, int depth);

void parse_object(int tag, byte_reader body, mp4_streams& streams, int depth) {
    const bool initial = tag == INITIAL_OBJECT;
    const size_t size = body.left();
    const int head = body.be16();
    mp_msg(MSGT_DEMUX, MSGL_V,
           initial ? "PARSE_MP4_IOD: len=%zu, IOD_ID=%d\n" : "PARSE_MP4_OBJECT_DESCRIPTOR: len=%zu, OD_ID=%d\n", size,
           head >> 6);
    if (head & 0x20) return mp_msg(MSGT_DEMUX, MSGL_V, "URL\n");  // it is elsewhere
    if (initial) body.skip(5);                                    // profiles
    // With no target, decoder and SL entries directly in an object are passed over; a stream must
    // hold them.
    parse_list(body, streams, nullptr, depth + 1);
    mp_msg(MSGT_DEMUX, MSGL_V, "%s, NOW i = %zu, j=%zu, LEN=%zu\n", initial ? "IOD" : "OBJD", size, body.left(), size);
}

void parse_stream(byte_reader body, mp4_streams& streams, int depth) {
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4ES: len=%zu\n", body.left());
    const int id = body.be16(), flags = body.u8();
    mp_msg(MSGT_DEMUX, MSGL_V, "MP4ES_ID: %d\n", id);
    // The optional fields come in this order, and each must be skipped for the nested list to
    // start at the right byte.
    if (flags & 0x80) body.skip(2);          // the stream that it depends on
    if (flags & 0x40) body.skip(body.u8());  // an address
    if (flags & 0x20) body.skip(2);          // the stream with its clock
    mp4_es_descr_t stream;
    parse_list(body, streams, &stream, depth + 1);
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4ES, types after parse_mp4_descriptors: 0x%x, 0x%x\n", stream.object_type,
           stream.stream_type);
    if (!stream.object_type || streams.size() >= MOST_STREAMS) return;
    // An id that comes again replaces the earlier stream, as long as the limit isn't reached.
    streams[id] = std::move(stream);
    mp_msg(MSGT_DEMUX, MSGL_V, "MP4ES_CNT: %zu, ID=%d\n", streams.size(), id);
}

void parse_decoder(byte_reader body, mp4_streams& streams, mp4_es_descr_t& target, int depth) {
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4_DECODER_CONFIG_DESCRIPTOR(%zu)\n", body.left());
    const int object = body.u8();
    target.stream_type = body.u8() >> 2;
    for (const auto& row : object_types)
        if (row.stream_type == target.stream_type && object >= row.first_object && object <= row.last_object)
            target.object_type = row.type;
    body.skip(11);  // buffer size and rates
    // The same target goes along, so setup bytes nested here end up in the stream around them.
    parse_list(body, streams, &target, depth + 1);
    mp_msg(MSGT_DEMUX, MSGL_V, "MP4DECODER(0x%x), object_type: 0x%x, stream_type: 0x%x\n", object, target.object_type,
           target.stream_type);
}

void parse_descriptor(int tag, byte_reader body, mp4_streams& streams, mp4_es_descr_t* target, int depth) {
    if (tag == OBJECT || tag == INITIAL_OBJECT) return parse_object(tag, body, streams, depth);
    if (tag == STREAM) return parse_stream(body, streams, depth);
    // Relies on DECODER, DECODER_SETUP and SL_CONFIG being neighbours; what passes here needs a
    // target.
    if (tag < DECODER || tag > SL_CONFIG) return mp_msg(MSGT_DEMUX, MSGL_V, "Unsupported mp4 descriptor 0x%x\n", tag);
    if (!target) return mp_msg(MSGT_DEMUX, MSGL_V, "argh! NULL elem passed, skip\n");
    if (tag == DECODER) return parse_decoder(body, streams, *target, depth);
    if (tag == SL_CONFIG) {
        mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4_SLCONFIG_DESCRIPTOR(%zu)\n", body.left());
        target->sl = read_sl_config(body);
        return;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4_DECODER_SPECIFIC_DESCRIPTOR(%zu)\n", body.left());
    target->setup.assign(body.rest().begin(), body.rest().end());
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "MP4 SPECIFIC INFO BYTES: \n");
    trace_bytes(MSGT_DEMUX, target->setup);
}

void parse_list(byte_reader list, mp4_streams& streams, mp4_es_descr_t* target, int depth) {
    const size_t whole = list.left();
    mp_msg(MSGT_DEMUX, MSGL_V, "PARSE_MP4_DESCRIPTORS, len=%zu\n", whole);
    while (list.left() && depth < DEEPEST_NESTING) {
        const int tag = list.u8();
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "PARSE_MP4_DESC_LEN(%zu), bytes: ", list.left());
        uint32_t size = 0;
        int digits = 0;
        for (int digit = 0x80; digits < 4 && digit & 0x80; digits++) {
            // Seven bits per byte, the top bit saying that more follow: 0x81 0x02 gives 1 << 7 | 2
            // = 130. Four bytes make 28 bits at most, which fits.
            size = size << 7 | ((digit = list.u8()) & 0x7F);
            mp_msg(MSGT_DEMUX, MSGL_DBG2, " %x ", digit);
        }
        mp_msg(MSGT_DEMUX, MSGL_DBG2, ", SIZE=%u\n", size);
        mp_msg(MSGT_DEMUX, MSGL_V, "TAG=%d (0x%x), DESCR_len=%u, len=%zu, j=%d\n", tag, tag, size, whole, digits);
        // Moves the list past the entry too, so a handler that leaves bytes unread doesn't upset
        // the next one.
        const byte_reader body = list.sub(size);
        if (list.failed()) return mp_msg(MSGT_DEMUX, MSGL_V, "descriptor is too long, exit\n");
        parse_descriptor(tag, body, streams, target, depth);
    }
}

// Of any width; the last 64 bits count.
uint64_t read_field(bit_reader& bits, int width) {
    // Widths come from a byte of the descriptor and may reach 255, so bits are taken singly and
    // the oldest fall out at the top. A width of 0 gives 0.
    uint64_t value = 0;
    while (width--) value = value << 1 | bits.get(1);
    return value;
}

// The fields of a packet that starts an access unit.
void read_unit_fields(const mp4_sl_config_t& sl, bit_reader& bits, sl_header& header) {
    bits.skip(size_t(sl.random_accesspoint + sl.au_seqnum_len));
    // The flags for both times stand before the values, so they are read first. A field that the
    // configuration lacks has no flag bit either, and then the && reads nothing.
    const bool has_dts = sl.use_ts && bits.flag(), has_cts = sl.use_ts && bits.flag();
    const bool has_rate = sl.instant_bitrate_len && bits.flag();
    if (has_dts) {
        bits.skip(size_t(sl.ts_len));
        mp_msg(MSGT_DEMUXER, MSGL_DBG2, "DTS: %d bits\n", sl.ts_len);
    }
    const uint64_t ticks = read_field(bits, has_cts ? sl.ts_len : 0);
    // The resolution is the divisor: 45000 ticks at 90000 make 0.5 seconds. Where it is 0, no time
    // is set.
    if (has_cts && sl.ts_len && sl.ts_resolution) {
        header.pts = double(ticks) / sl.ts_resolution;
        mp_msg(MSGT_DEMUXER, MSGL_DBG2, "CTS: %d bits, value: %llu/%u = %.3f\n", sl.ts_len,
               static_cast<unsigned long long>(ticks), sl.ts_resolution, *header.pts);
    }
    header.unit_size = uint32_t(read_field(bits, sl.au_len));
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "AU_LEN: %u (%d bits)\n", header.unit_size, sl.au_len);
    // The value isn't used, but must be passed for the header's size to come out right.
    if (has_rate) bits.skip(size_t(sl.instant_bitrate_len));
}

}  // namespace

void parse_mp4_descriptors(byte_reader list, mp4_streams& streams) {
    parse_list(list, streams, nullptr, 0);
}

void trace_bytes(int module, byte_span bytes) {
    if (!mp_msg_test(module, MSGL_DBG2)) return;
    for (const uint8_t byte : bytes) mp_msg(module, MSGL_DBG2, "%02x ", byte);
    mp_msg(module, MSGL_DBG2, "\n");
}

std::optional<sl_header> mp4_parse_sl_packet(const mp4_sl_config_t& sl, byte_span packet) {
    bit_reader bits(packet);
    sl_header header;
    if (sl.au_start) header.starts_unit = bits.flag();
    const bool ends_unit = !sl.au_end || bits.flag();
    const bool has_clock = sl.ocr_len && bits.flag(), idle = sl.idle && bits.flag();
    // Three bits follow a set padding flag; 0 there means that the packet holds nothing else. Such
    // packets and idle ones give no header.
    const bool only_padding = sl.padding && bits.flag() && !bits.get(3);
    if (idle || only_padding) return {};
    bits.skip(size_t(sl.packet_seqnum_len));
    if (sl.degr_len && bits.flag()) bits.skip(size_t(sl.degr_len));
    if (has_clock) {
        bits.skip(size_t(sl.ocr_len));
        mp_msg(MSGT_DEMUXER, MSGL_DBG2, "OCR: %d bits\n", sl.ocr_len);
    }
    mp_msg(MSGT_DEMUXER, MSGL_DBG2, "\nAU_START: %d, AU_END: %d\n", header.starts_unit, ends_unit);
    if (header.starts_unit) read_unit_fields(sl, bits, header);
    // The payload starts on a whole byte: 11 bits take 2. A header longer than its packet gives
    // nothing.
    header.size = (bits.position() + 7) / 8;
    return header.size <= packet.size() ? std::optional(header) : std::nullopt;
}

}  // namespace mpeg
