// The ".ra" header, which begins old RealAudio files and describes sound in RealMedia files.
#pragma once
#include <optional>

#include "engine/base/byte_reader.h"
#include "engine/demux/real/real_packets.h"

inline constexpr uint32_t REAL_AUDIO_MAGIC = fourcc(".ra\xFD");

struct real_audio_header {
    int version = 0, flavor = 0;
    uint32_t codec = 0, interleaver = 0;
    int channels = 0, samplerate = 0, bits = 16;
    int sub_packet_h = 0, frame_size = 0, sub_packet_size = 0, coded_frame_size = 0;
    double byte_rate = 0;        // 0 when not told
    std::vector<uint8_t> extra;  // for the decoder

    int block_align() const;  // bytes of a packet for the decoder
    bool is_aac() const { return codec == fourcc("raac") || codec == fourcc("racp"); }
    bool is_playable() const;
    std::optional<real_audio_layout> layout() const;  // nothing when not interleaved, or in a way that can't be
    void describe(sh_audio_t& sh) const;
};

enum class real_audio_place { own_file, container };
// From behind the magic to behind the header; its texts become clip information. `bytes` fails when it is cut short.
real_audio_header read_real_audio_header(demuxer_t& demuxer, byte_reader& bytes, real_audio_place place);
// Puts a packet that isn't interleaved into the form that describe() announces.
void restore_byte_order(const real_audio_header& header, demux_packet_t& packet);
