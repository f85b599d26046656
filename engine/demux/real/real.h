// What the files of the RealMedia reader share.
#pragma once
#include <map>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/real/audio_header.h"
#include "engine/demux/real/video_assembly.h"
#include "engine/demux/seek_points.h"

inline constexpr int REAL_DATA_HEAD_SIZE = 18;

struct real_video_header {
    uint32_t codec = 0;
    int width = 0, height = 0;
    float fps = 0;
    std::vector<uint8_t> extra;
};

struct real_track {
    int number = 0;
    uint32_t bitrate = 0;
    std::optional<real_audio_header> audio;  // one of the two
    std::optional<real_video_header> video;

    int64_t first_packet = 0;  // of the data that it is in
    int64_t next = 0;          // its packets before this position have been queued, or aren't wanted
    key_index keys;            // without a gap from the start on
    bool notes_keys = true;    // what is read follows the last one of them

    std::optional<real_deinterleaver> rows;
    bool waits_for_key = false;
    int64_t last_timestamp = -1;
    real_video_assembly frames;

    bool begins_anywhere() const { return audio && !rows; }
};

struct real_demux_state_t {
    explicit real_demux_state_t(stream_t* stream) : window(stream) {}

    byte_window window;
    std::map<int, real_track> tracks;  // by number, which is also their slot and id
    // Several encodings of one film, each with data of its own. Otherwise all tracks share the data.
    bool multirate = false;
    int64_t index_chunk_offset = 0;  // 0 also once it has been read
    double last_time = MP_NOPTS_VALUE;
    const bool traces = mp_msg_test(MSGT_DEMUX, MSGL_DBG2);  // asked once, for messages about every packet

    real_track* track_of(const demux_stream_t* ds) {
        const auto found = tracks.find(ds->id);
        return ds->sh && found != tracks.end() ? &found->second : nullptr;
    }
};

// header.cpp: reads up to the first packet, announces and selects tracks. False when the file is declined.
bool read_real_header(demuxer_t& demuxer, real_demux_state_t& state);

// packets.cpp
// The window stays at its head. Unless `in_step` it may be within a packet now, which is passed over.
std::optional<real_packet_head> find_real_packet(real_demux_state_t& state, bool in_step = true);
void note_real_key(real_track& track, const real_packet_head& head);
int demux_real_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
void restart_real_track(real_track& track, int64_t position);

// seeking.cpp
seek_point real_key_before(const demuxer_t& demuxer, real_track& track, double time);  // moves the window
double last_real_time(real_demux_state_t& state);                                      // likewise
void demux_seek_real(demuxer_t& demuxer, float x, float audio_delay, int flags);
