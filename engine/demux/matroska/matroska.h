// What the files of the Matroska reader share. Times are seconds from the first cluster on, unless said otherwise.
#pragma once
#include <map>
#include <set>

#include "engine/demux/matroska/block_walker.h"
#include "engine/demux/real/audio_header.h"
#include "engine/demux/seek_points.h"

extern int dvd_last_chapter;  // the last one to play, counted from 1; 0: all

namespace mkv {

enum track_type { TRACK_VIDEO = 1, TRACK_AUDIO = 2, TRACK_SUBTITLE = 17 };
enum encoding_scope { SCOPE_FRAMES = 1, SCOPE_PRIVATE_DATA = 2 };
enum compression { ZLIB = 0, LZO = 2, STRIPPED_HEADER = 3 };

struct mkv_encoding_t {
    uint32_t order = 0, type = 0, scope = SCOPE_FRAMES, algorithm = ZLIB;
    std::vector<uint8_t> settings;
};

struct mkv_track_entry_t {
    uint32_t number = 0;  // also the slot of its header
    uint32_t type = 0;
    std::string name, codec_id, language = "eng";
    uint32_t is_default = 1;
    double default_duration = 0, codec_delay = 0;
    std::vector<uint8_t> private_data;
    std::vector<mkv_encoding_t> encodings;  // by their order
    bool is_readable = true;                // neither damaged, encrypted nor compressed in a way that we don't know

    uint32_t width = 0, height = 0, display_width = 0, display_height = 0;
    uint32_t color_space = 2, color_range = 0, color_curve = 2, field_order = 0;
    uint32_t channels = 0, bit_depth = 0;
    double sampling_frequency = 0;

    sh_common_t* sh = nullptr;  // null when it can't be played
    key_index cues;             // key frames and their clusters, as the file lists them
    key_index found_keys;       // the same, as seeks have come across them

    bool is_real_video = false;
    int64_t real_key_base = 0;
    std::optional<real_audio_header> real_audio;
    std::optional<real_deinterleaver> rows;
    double last_real_audio_time = MP_NOPTS_VALUE;

    bool estimates_bitrate = false;
    double previous_time = MP_NOPTS_VALUE;

    // For a player that wants times in rising order: pictures wait here until none can come before them.
    bool reorders_times = false;
    std::vector<demux_packet_ptr> cached;
    double highest_cached_time = 0;
};

struct mkv_priv_t {
    explicit mkv_priv_t(stream_t* stream) : blocks(stream) {}

    int64_t segment_start = 0;
    uint64_t timecode_scale = 1'000'000;  // nanoseconds of a tick
    int64_t first_timecode = 0;           // ticks
    int64_t first_cluster = NO_END;
    double duration = 0;
    std::vector<mkv_track_entry_t> tracks;
    std::set<int64_t> unread_cues;  // positions; they are read at the first seek

    block_walker blocks;
    double last_time = 0;
    double stop_time = 0;  // 0: none
    // After a seek, until the key frame has come.
    double skip_to_time = 0;
    bool video_skips_to_key = false, audio_skips_to_key = false;

    double seconds(double ticks) const { return ticks * double(timecode_scale) * 1e-9; }
    double time_of(int64_t ticks) const { return std::max(seconds(double(ticks) - double(first_timecode)), 0.0); }
    mkv_track_entry_t* track(uint64_t number) {
        for (mkv_track_entry_t& entry : tracks)
            if (entry.number == number) return &entry;
        return nullptr;
    }
    mkv_track_entry_t* track_of(const demux_stream_t* ds) { return ds->sh ? track(uint64_t(ds->id)) : nullptr; }
};

// segment.cpp: all that describes the file, also behind the clusters. Afterwards `blocks` is at the first of those.
void read_segment(demuxer_t& demuxer, mkv_priv_t& priv);
void demux_mkv_read_cues(stream_t* stream, mkv_priv_t& priv, const ebml_element& cues);

// track_entries.cpp
void demux_mkv_read_tracks(stream_t* stream, mkv_priv_t& priv, const ebml_element& tracks);

// stream_headers.cpp. False when the file is declined.
bool display_create_tracks(demuxer_t& demuxer, mkv_priv_t& priv);

// encodings.cpp: undoes those of this scope; the packet itself when there are none. Null after a message.
demux_packet_ptr demux_mkv_decode(const mkv_track_entry_t& track, demux_packet_ptr packet, encoding_scope scope);

// packets.cpp
int demux_mkv_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
void restart_track(mkv_track_entry_t& track);  // its next block is from elsewhere

// seeking.cpp
void demux_mkv_seek(demuxer_t& demuxer, float x, float audio_delay, int flags);

}  // namespace mkv
