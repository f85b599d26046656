// MPEG-4 Systems inside a transport stream: descriptors that say what a stream is, and the header of its SL packets.
#pragma once
#include <map>
#include <optional>

#include "engine/demux/mpeg/elementary.h"

namespace mpeg {

// Which fields the header of an SL packet has, and their widths in bits.
struct mp4_sl_config_t {
    bool au_start = false, au_end = false, random_accesspoint = false, padding = false, use_ts = false, idle = false;
    uint32_t ts_resolution = 0;
    int ts_len = 0, ocr_len = 0, au_len = 0, instant_bitrate_len = 0;
    int degr_len = 0, au_seqnum_len = 0, packet_seqnum_len = 0;
};

struct mp4_es_descr_t {
    es_type object_type = ES_NONE;  // ES_DATA: a stream of further descriptors
    int stream_type = 0;
    std::vector<uint8_t> setup;  // for the decoder
    mp4_sl_config_t sl;
};
using mp4_streams = std::map<int, mp4_es_descr_t>;  // by ES id

void parse_mp4_descriptors(byte_reader list, mp4_streams& streams);
void trace_bytes(int module, byte_span bytes);  // as a line of hexadecimal numbers, for who listens to traces

struct sl_header {
    size_t size = 0;
    bool starts_unit = true;
    std::optional<double> pts;
    uint32_t unit_size = 0;  // 0: not told
};
std::optional<sl_header> mp4_parse_sl_packet(const mp4_sl_config_t& config, byte_span packet);  // nothing: unusable

}  // namespace mpeg
