#include "engine/demux/mpeg/mp4_systems.h"

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"

namespace mpeg {

namespace {

constexpr int DEEPEST_NESTING = 8;
constexpr size_t MOST_STREAMS = 256;

enum descriptor_tag { OBJECT = 1, INITIAL_OBJECT = 2, STREAM = 3, DECODER = 4, DECODER_SETUP = 5, SL_CONFIG = 6 };

constexpr struct {
    int stream_type, first_object, last_object;
    es_type type;
} object_types[] = {{1, 0x01, 0x01, ES_DATA},  {4, 0x6A, 0x6A, ES_MPEG1},      {4, 0x60, 0x65, ES_MPEG2},
                    {4, 0x20, 0x20, ES_MPEG4}, {4, 0x21, 0x21, ES_AVC},        {5, 0x40, 0x40, ES_AAC},
                    {5, 0x66, 0x68, ES_AAC},   {5, 0x69, 0x69, ES_MPEG_AUDIO}, {5, 0x6B, 0x6B, ES_MPEG_AUDIO}};

mp4_sl_config_t read_sl_config(byte_reader body) {
    const int predefined = body.u8();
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
    const int widths = body.be16();
    sl.degr_len = widths >> 12;
    sl.au_seqnum_len = widths >> 7 & 0x1F;
    sl.packet_seqnum_len = widths >> 2 & 0x1F;
    return sl;
}

void parse_list(byte_reader list, mp4_streams& streams, mp4_es_descr_t* target, int depth);

void parse_stream(byte_reader body, mp4_streams& streams, int depth) {
    const int id = body.be16(), flags = body.u8();
    if (flags & 0x80) body.skip(2);          // the stream that it depends on
    if (flags & 0x40) body.skip(body.u8());  // an address
    if (flags & 0x20) body.skip(2);          // the stream with its clock
    mp4_es_descr_t stream;
    parse_list(body, streams, &stream, depth + 1);
    if (stream.object_type && streams.size() < MOST_STREAMS) streams[id] = std::move(stream);
}

void parse_list(byte_reader list, mp4_streams& streams, mp4_es_descr_t* target, int depth) {
    while (list.left() && depth < DEEPEST_NESTING) {
        const int tag = list.u8();
        uint32_t size = 0;
        for (int digits = 0, digit = 0x80; digits < 4 && digit & 0x80; digits++)
            size = size << 7 | ((digit = list.u8()) & 0x7F);
        byte_reader body = list.sub(size);
        if (list.failed()) return mp_msg(MSGT_DEMUX, MSGL_V, "descriptor is too long, exit\n");
        if (tag == OBJECT || tag == INITIAL_OBJECT) {
            if (body.be16() & 0x20) continue;         // it is elsewhere
            if (tag == INITIAL_OBJECT) body.skip(5);  // profiles
            parse_list(body, streams, target, depth + 1);
        } else if (tag == STREAM) {
            parse_stream(body, streams, depth);
        } else if (tag == DECODER && target) {
            const int object = body.u8(), stream_type = body.u8() >> 2;
            for (const auto& row : object_types)
                if (row.stream_type == stream_type && object >= row.first_object && object <= row.last_object)
                    target->object_type = row.type;
            body.skip(11);  // buffer size and rates
            parse_list(body, streams, target, depth + 1);
        } else if (tag == DECODER_SETUP && target) {
            target->setup.assign(body.rest().begin(), body.rest().end());
        } else if (tag == SL_CONFIG && target) {
            target->sl = read_sl_config(body);
        } else {
            mp_msg(MSGT_DEMUX, MSGL_V, "Unsupported mp4 descriptor 0x%x\n", tag);
        }
    }
}

}  // namespace

void parse_mp4_descriptors(byte_reader list, mp4_streams& streams) {
    parse_list(list, streams, nullptr, 0);
}

std::optional<sl_header> mp4_parse_sl_packet(const mp4_sl_config_t& sl, byte_span packet) {
    bit_reader bits(packet);
    sl_header header;
    if (sl.au_start) header.starts_unit = bits.flag();
    if (sl.au_end) bits.skip(1);
    const bool has_clock = sl.ocr_len && bits.flag(), idle = sl.idle && bits.flag();
    const bool only_padding = sl.padding && bits.flag() && !bits.get(3);
    if (idle || only_padding) return {};
    bits.skip(size_t(sl.packet_seqnum_len));
    if (sl.degr_len && bits.flag()) bits.skip(size_t(sl.degr_len));
    if (has_clock) bits.skip(size_t(sl.ocr_len));
    if (header.starts_unit) {
        bits.skip(size_t(sl.random_accesspoint + sl.au_seqnum_len));
        const bool has_dts = sl.use_ts && bits.flag(), has_cts = sl.use_ts && bits.flag();
        const bool has_rate = sl.instant_bitrate_len && bits.flag();
        if (has_dts) bits.skip(size_t(sl.ts_len));
        uint64_t ticks = 0;
        for (int bit = 0; has_cts && bit < sl.ts_len; bit++) ticks = ticks << 1 | bits.get(1);
        if (has_cts && sl.ts_len && sl.ts_resolution) header.pts = double(ticks) / sl.ts_resolution;
        bits.skip(size_t(sl.au_len + (has_rate ? sl.instant_bitrate_len : 0)));
    }
    header.size = (bits.position() + 7) / 8;
    return header.size <= packet.size() ? std::optional(header) : std::nullopt;
}

}  // namespace mpeg
