// AVI and OpenDML files. This header is shared by the files of this folder.
//
// Chunks carry no times: a track's time is the count of what came before. All reading and seeking therefore goes by
// the rows of one index. Where the file has none, or it ends early, rows are added as the chunks are met.
#pragma once
#include <array>
#include <optional>

#include "engine/demux/chunks.h"
#include "engine/demux/ogg/in_avi.h"
#include "engine/demux/riff/riff.h"

// A place in a track.
struct avi_mark {
    size_t row = 0;
    int64_t units = 0;  // of the track before that row: frames, blocks or bytes
};

struct avi_subtitles {
    uint32_t format;
    std::string name;
    sh_sub_t* sh = nullptr;  // once announced
    size_t next = 0;         // of the track's entries
};

struct avi_track {
    AVIStreamHeader header{};
    std::optional<sh_video_t> video;  // one of the three once its format is read; none for other kinds
    std::optional<sh_audio_t> audio;
    std::optional<avi_subtitles> subtitles;
    std::shared_ptr<ogg_in_avi> ogg;  // sound whose chunks are pieces of an Ogg stream
    uint32_t sample_size = 0;         // sound of constant rate, whose units are bytes: so many make a tick
    uint32_t block_size = 0;          // other sound: a chunk is as many ticks as it has blocks; 0: one

    std::vector<avi_mark> entries;  // where a decoder can begin
    int64_t indexed_units = 0, indexed_bytes = 0;
    uint32_t largest_chunk = 0;
    avi_mark next;  // what comes before it has been read, or is passed over

    bool is_known() const { return video || audio || subtitles; }
    int64_t units_of(uint32_t length) const {
        return sample_size ? length : block_size ? (int64_t(length) + block_size - 1) / block_size : 1;
    }
    double time_at(int64_t units) const {
        return (header.dwStart + double(units) / (sample_size ? sample_size : 1)) * header.dwScale / header.dwRate;
    }
    double indexed_time() const { return time_at(indexed_units); }
};

// The chunk whose row was added last. Its first bytes have been looked at, and a pipe can't go back to them.
struct avi_chunk_head {
    int64_t position = -1;
    std::array<uint8_t, 128> bytes;
    int size = 0;
};

struct avi_priv_t {
    std::vector<avi_track> tracks;     // by stream number
    std::vector<AVIINDEXENTRY> index;  // positions count from `offset_base`
    int64_t offset_base = 0;
    int64_t unindexed = 0;  // position of the first chunk behind the rows
    bool index_is_whole = false;
    avi_chunk_head head;
    size_t read_row = 0;  // of interleaved reading
    double last_time = 0;
    bool unaligned_warned = false;

    bool finds_rows_on_the_way() const { return head.position >= 0 && !index_is_whole; }
    int64_t position_of(const AVIINDEXENTRY& row) const { return int64_t(row.position()) + offset_base; }
    avi_track* track_of(uint32_t ckid) {  // null for chunks that hold no picture, sound or subtitle
        const auto number = size_t(avi_stream_number(ckid));
        const uint32_t kind = ckid >> 16;
        if (number >= tracks.size() || kind == ('p' | 'c' << 8) || kind == ('i' | 'x' << 8)) return nullptr;
        return tracks[number].is_known() ? &tracks[number] : nullptr;
    }
};

inline constexpr uint32_t AVIIF_LIST = 0x01, AVIIF_KEYFRAME = 0x10;
inline constexpr int AVI_CHUNK_HEADER = 8, AVI_MOST_STREAMS = 100;
inline constexpr int AVI_INDEX_UNREACHABLE = -2;  // beside the values of `index_mode`

// What the headers tell beyond the tracks, and only opening needs.
struct avi_layout {
    int mode;                                          // as `index_mode`
    std::vector<std::vector<uint64_t>> super_indexes;  // OpenDML: where each track's standard indexes are
    bool has_segments = false;
    int64_t stated_end = 0;  // of the last "movi" list; 0 when its writer couldn't go back to tell
};

// header.cpp: tracks, tags, the rows of "idx1" and the bounds of the film. Announces nothing.
avi_layout read_avi_header(demuxer_t& demuxer, avi_priv_t& priv, int mode);

// index.cpp: the index from wherever it is best, and the length.
void build_avi_index(demuxer_t& demuxer, avi_priv_t& priv, const avi_layout& layout);
void count_avi_row(avi_priv_t& priv, size_t row);  // into its track's entries and sums

// index_file.cpp: for the options "loadidx" and "saveidx". Both tell the user how it went.
std::optional<std::vector<AVIINDEXENTRY>> load_avi_index(const std::string& path);
void save_avi_index(const std::string& path, std::span<const AVIINDEXENTRY> rows);

// scan.cpp: chunks that no index tells of.
bool go_to_avi_position(stream_t* stream, int64_t position);  // also forwards in a pipe
bool add_avi_row(demuxer_t& demuxer, avi_priv_t& priv);       // false at the end of the film
void scan_avi(demuxer_t& demuxer, avi_priv_t& priv);          // all the rest, while the screen shows the progress
double indexed_avi_length(const demuxer_t& demuxer, const avi_priv_t& priv);
double estimate_avi_length(demuxer_t& demuxer, avi_priv_t& priv);  // from a few looks into the file

// key_frames.cpp: by the first bytes of a picture. True for codecs of which we can't tell.
bool is_avi_key_frame(const sh_video_t& track, std::span<const uint8_t> head);
void report_avi_key_frame_rule(const sh_video_t& track);

// subtitles.cpp: they come along with the pictures.
void announce_avi_subtitles(demuxer_t& demuxer, avi_priv_t& priv);
void queue_avi_subtitles(demuxer_t& demuxer, avi_priv_t& priv, size_t last_row);
void place_avi_subtitles(avi_priv_t& priv, size_t row);  // so that the one that is visible there comes again

// packets.cpp
// Null for a dropped frame, and for a row that leads nowhere.
demux_packet_ptr read_avi_payload(demuxer_t& demuxer, avi_priv_t& priv, const AVIINDEXENTRY& row);
int demux_avi_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);     // in the order of the rows
int demux_avi_fill_buffer_ni(demuxer_t& demuxer, demux_stream_t& ds);  // each track by itself

// reader.cpp: from now on each track is read by itself.
void read_avi_tracks_apart(demuxer_t& demuxer, const avi_priv_t& priv);
