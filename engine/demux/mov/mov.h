// What the files of the QuickTime and MP4 reader share. Times are in their track's units unless said otherwise.
#pragma once
#include <optional>
#include <vector>

#include "engine/demux/chunks.h"

namespace mov {

using byte_span = std::span<const uint8_t>;

enum class track_type { unknown = 0, video = 1, audio = 2, generic = 4 };

// One packet: a sample, or a run of them where sound has one for each instant.
struct mov_sample_t {
    int64_t dts, pos;
    uint32_t size;
    int32_t shown_later;  // than it is decoded

    int64_t pts() const { return dts + shown_later; }
};

// The rows of a table as the file has them, all of which are there.
struct table {
    byte_span bytes;
    size_t row_size = 4;

    size_t size() const { return bytes.size() / row_size; }
    byte_reader row(size_t index) const { return byte_reader(bytes.subspan(index * row_size, row_size)); }
};

struct mov_editlist_t {
    int64_t duration = 0;     // in the movie's units
    int64_t media_time = -1;  // below 0: nothing is shown for so long
    // The samples that it needs, those of them that are shown, and what puts them on the movie's time line.
    size_t first_sample = 0, end_sample = 0;
    int64_t media_end = 0, pts_offset = 0;
};

// How many instants of sound make how many bytes, where the tables don't tell.
struct sound_packing {
    uint32_t samples = 0, bytes = 0;
};

struct mov_track_t {
    int id = 0;  // its place in the movie; also its header's slot and id
    track_type type = track_type::unknown;
    uint32_t media_handler = 0;
    uint32_t timescale = 0;
    int64_t length = 0;  // once indexed, where it ends on the movie's time line
    std::string language, title;
    int disposition = 0;  // FFmpeg's flags

    // From the track header.
    uint32_t number = 0;
    bool enabled = true;
    int32_t matrix[9] = {};
    int display_width = 0, display_height = 0;

    // These point into the movie header.
    uint32_t fourcc = 0;
    byte_span desc_data;  // the last sample description, behind its size and code
    uint32_t samplesize = 0;
    table sizes, chunks, chunkmap, durmap, offsets, sync_samples;

    sound_packing packing;
    int64_t priming = 0;  // sound at the start that isn't played, where no edit list says so
    std::vector<mov_sample_t> samples;
    std::vector<uint32_t> keyframes;       // rising; empty: all are
    std::vector<mov_editlist_t> editlist;  // once indexed, only those that have samples
    std::vector<uint8_t> stream_header;    // for the decoder, in front of the first packet that it gets

    sh_common_t* sh = nullptr;
    size_t editlist_pos = 0, pos = 0;  // the next packet
    bool sent_header = false;

    bool at_end() const { return editlist_pos >= editlist.size(); }
    double seconds(int64_t time) const { return double(time) / timescale; }
    double next_time() const { return seconds(samples[pos].dts + editlist[editlist_pos].pts_offset); }
    uint32_t first_duration() const { return durmap.size() ? uint32_t(durmap.row(0).be64()) : 1; }
    bool is_key(size_t sample) const;
    size_t key_at_or_before(size_t sample) const;  // 0 when all are later
};

struct mov_priv_t {
    std::vector<std::vector<uint8_t>> headers;  // the movie atom's payload, and what was compressed in it
    uint32_t timescale = 0;
    std::vector<mov_track_t> tracks;
    std::vector<uint32_t> chapter_tracks;  // their numbers; they aren't played
    bool has_fragments = false;
    int64_t priming = 0;
    size_t spare_samples = 6'000'000;  // that tracks may still claim without a row in the file for each
    double last_time = 0;              // seconds, of the packet read last

    mov_track_t* track_of(const demux_stream_t* ds) {
        return ds->id >= 0 && size_t(ds->id) < tracks.size() ? &tracks[size_t(ds->id)] : nullptr;
    }
};

// probe.cpp
int mov_check_file(demuxer_t& demuxer);

// subtitles.cpp
bool is_subtitles(const mov_track_t& track);
sh_sub_t* announce_subtitles(demuxer_t& demuxer, const mov_track_t& track);
demux_packet_ptr as_caption_triplets(const demux_packet_t& sample);  // as video carries them; null when it has none

// movie_atoms.cpp and track_atoms.cpp. `level` is how deep these atoms lie.
inline constexpr int DEEPEST_LEVEL = 32;
void lschunks(demuxer_t& demuxer, mov_priv_t& priv, byte_reader atoms, int level);
void lschunks_intrak(mov_priv_t& priv, mov_track_t& track, byte_reader atoms, int level);
std::string code_text(uint32_t code);
void report_unknown_atom(uint32_t id, uint64_t size);

// video_header.cpp and sound_header.cpp. False when the description is too short.
bool gen_sh_video(sh_video_t& sh, mov_track_t& track);
bool gen_sh_audio(sh_audio_t& sh, mov_track_t& track);

// sample_index.cpp: once the track's description has been read.
void mov_build_index(mov_priv_t& priv, mov_track_t& track);

// packets.cpp
int demux_mov_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
// To the key frame at or before a time of the movie, or to the next one behind that; its time. Both in seconds.
std::optional<double> mov_seek_track(mov_track_t& track, double time, bool behind = false);
void demux_seek_mov(demuxer_t& demuxer, float x, float audio_delay, int flags);

}  // namespace mov
