// What a logical stream holds, as its header packets tell.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "engine/demux/demuxer.h"

struct vorbis_info;

// OGM has picture, sound and text of any codec, behind a header of its own or one of DirectShow.
enum class ogg_mapping { unknown, vorbis, opus, speex, flac, ogm };

class ogg_stream_format {
  public:
    using packet_bytes = std::span<const uint8_t>;

    ogg_stream_format() = default;
    ogg_stream_format(packet_bytes first_packet, int index);  // `index` is for the message about an unknown kind

    bool is_header(packet_bytes packet) const;
    void take_header(packet_bytes packet);  // the first one too
    // Granules that a packet covers, 0 when nothing tells. It must see the packets of a run in their order.
    double length_of(packet_bytes packet);
    void restart() { previous_block_ = speex_headers_left_ = 0; }

    ogg_mapping mapping = ogg_mapping::unknown;
    const char* codec_name = "";
    double rate = 0;     // granules in a second
    double lead_in = 0;  // granules in front of the recording, which only warm the decoder up
    // One of the three, unless the mapping is unknown. They aren't announced.
    std::optional<sh_audio_t> audio;
    std::optional<sh_video_t> video;
    bool is_text = false;
    std::vector<uint8_t> comments;  // for read_vorbis_comments()
    std::vector<std::vector<uint8_t>> vorbis_headers;

    bool is_complete() const { return mapping != ogg_mapping::vorbis || vorbis_headers.size() == 3; }

  private:
    void read_opus_header(packet_bytes packet);
    void read_speex_header(packet_bytes packet);
    void read_flac_blocks(packet_bytes packet);
    void fixup_vorbis_wf();

    std::shared_ptr<vorbis_info> vorbis_;  // null unless its headers are sound
    long previous_block_ = 0;
    int speex_headers_left_ = 0;
    double speex_packet_samples_ = 0;
};

// ogm.cpp: true when the packet is such a header; `format` stays unknown when its type is.
bool read_ogm_header(ogg_stream_format& format, std::span<const uint8_t> packet, int index);
bool read_directshow_header(ogg_stream_format& format, std::span<const uint8_t> packet, int index);
bool is_directshow_sound(std::span<const uint8_t> packet);

struct ogm_packet {
    std::span<const uint8_t> payload;  // empty when the packet is too short
    uint64_t length;                   // granules; 0: not told
    bool is_key;
};
ogm_packet split_ogm_packet(std::span<const uint8_t> packet);
