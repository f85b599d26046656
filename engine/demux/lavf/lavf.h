// Containers that FFmpeg reads. It gets our stream for its input; its packets go on to the decoders without a copy.
// This header is shared by the files of this folder.
#pragma once
#include <cstring>
#include <map>
#include <span>

#include "engine/base/lavc.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/joined_times.h"
#include "engine/demux/lavf/dash_courier.h"
#include "engine/demux/lavf/qualities.h"
#include "engine/stream/avformat_input.h"

class frame_walk;

namespace lavf {

// Without an index: times are found by looking into the file here and there.
inline constexpr const char* searched_formats[] = {"mpegts", "mpeg"};

// Their headers describe everything.
inline constexpr const char* described_formats[] = {"matroska,webm", "mov,mp4,m4a,3gp,3g2,mj2"};

// Packets to use again, since FFmpeg's allocator is slow with small things.
class packet_pool {
  public:
    packet_pool() = default;
    packet_pool(const packet_pool&) = delete;
    ~packet_pool() {
        for (AVPacket* packet : free_) av_packet_free(&packet);
    }
    AVPacket* take() {
        if (free_.empty()) return av_packet_alloc();
        AVPacket* packet = free_.back();
        free_.pop_back();
        return packet;
    }
    void give_back(AVPacket* packet) {
        av_packet_unref(packet);
        free_.push_back(packet);
    }

  private:
    std::vector<AVPacket*> free_;
};

// Streams of one kind. A track's number (what users select) is its place here, the value FFmpeg's stream index.
using track_list = std::vector<int>;

struct stream_traits {
    AVRational time_base;
    AVMediaType kind;
};

// Of the tracks that aren't selected, where there is no way back to them should the selected one turn out to be empty.
struct passed_over_packets {
    std::map<int, std::vector<demux_packet_ptr>> by_stream;
    int64_t bytes = 0;
};

struct lavf_priv {
    const AVInputFormat* avif = nullptr;  // null: FFmpeg finds out while it opens the input
    AVFormatContext* avfc = nullptr;
    AVIOContext* pb = nullptr;              // over our stream; null when FFmpeg opened the address itself
    std::unique_ptr<avformat_input> input;  // only then. Its thread may be at `avfc`: see hold()
    std::vector<film_quality> qualities;    // that the server offers, if there is a choice
    size_t quality = 0;                     // the present one
    AVIOContext* list = nullptr;            // ours, in the place of the film's own: of this quality, or from list_begin
    decltype(AVFormatContext::io_open) open_default = nullptr;
    std::unique_ptr<dash_courier> courier;  // for DASH films from the web
    std::string given;                      // the further address that was opened last
    Failure refusal;                        // why the server gives nothing since then, not even that
    bool seeks_by_list = false;             // see shortened_list.cpp
    double list_begin = 0;                  // seconds; while the film is being opened there
    int64_t attachments = -1;               // where they begin in a Matroska file that FFmpeg shall read without them
    bool missed_bytes = false;              // the container wanted to go back, and the stream couldn't
    AVPacket* packet = nullptr;             // read last
    bool packet_waits = false;              // it was read ahead, and is still to be delivered
    bool has_delivered = false;             // a picture or sound of the selected tracks
    std::shared_ptr<packet_pool> pool = std::make_shared<packet_pool>();  // outlives the packets that came from it
    track_list audio, video, subs;
    int64_t search_end = 0;                 // of what may be read while a place is looked for; 0: everything
    int64_t start_time = 0;                 // of the first packet, in microseconds
    int64_t last_pts = 0;                   // of the packet read last
    int64_t last_picture = AV_NOPTS_VALUE;  // likewise; none after a seek
    joined_times joined;
    int cur_program = 0;
    unsigned nb_streams_last = 0;                    // streams that have their headers
    std::vector<stream_traits> streams;              // of those
    std::map<int, int> moved;                        // of a broadcast, with the track that they go on with
    std::optional<passed_over_packets> passed_over;  // until the film begins
    std::shared_ptr<frame_walk> unfinished_count;    // of the frames of a large AAC file
    std::map<int64_t, int64_t> places;  // positions by time, as learnt while seeking in a file without an index

    lavf_priv() = default;
    lavf_priv(const lavf_priv&) = delete;
    ~lavf_priv();
};

inline lavf_priv& priv_of(const demuxer_t& demuxer) {
    return demuxer.priv.get<lavf_priv>();
}

// Before `avfc` is touched while the film plays.
inline void hold(const lavf_priv& priv) {
    if (priv.input) priv.input->hold();
}

inline bool is_one_of(std::span<const char* const> names, const char* name) {
    for (const char* one : names)
        if (!strcmp(one, name)) return true;
    return false;
}

inline bool has_duration(const AVFormatContext* avfc) {
    return avfc->duration != AV_NOPTS_VALUE && avfc->duration > 0;
}

inline const char* tag(const AVDictionary* metadata, const char* key) {
    const AVDictionaryEntry* entry = av_dict_get(metadata, key, nullptr, 0);
    return entry ? entry->value : nullptr;
}

// open.cpp: recognises the container and opens it. False after a message.
int lavf_check_file(demuxer_t& demuxer);
int lavf_check_preferred_file(demuxer_t& demuxer);
bool open_input(demuxer_t& demuxer, lavf_priv& priv);
void reopen_input(demuxer_t& demuxer, lavf_priv& priv);  // back to the first packet; on failure nothing changes
bool make_input(demuxer_t& demuxer, lavf_priv& priv);    // priv.avfc reads our stream
bool is_whole_file(const lavf_priv& priv);               // all of the film is in our stream, and can be reached at will
bool is_playlist(const lavf_priv& priv);                 // FFmpeg opens its entries by itself
bool is_remote(const std::string& url);

inline constexpr int LIVE_PAUSES = 3;  // seconds that a live film may wait for its server

// further_addresses.cpp: FFmpeg's io_open.
int open_further(AVFormatContext* avfc, AVIOContext** io, const char* url, int flags, AVDictionary** options);

// quality_choice.cpp: films that are offered in several qualities.
void choose_quality(stream_t& stream, lavf_priv& priv);  // before the input is opened
void name_qualities(const lavf_priv& priv);              // to the screen
// The same film in this quality, from its server. On failure nothing changes.
bool open_again(demuxer_t& demuxer, lavf_priv& priv, size_t quality);
AVIOContext* input_of(const std::string& text);
bool change_quality(demuxer_t& demuxer, lavf_priv& priv,
                    size_t quality);  // the old header lives on; a seek must follow

// shortened_list.cpp: FFmpeg can't go on elsewhere in HLS films that are made of MP4 pieces. They are opened anew, by
// lists that begin where a seek leads.
bool is_hls_of_mp4(const AVFormatContext& avfc);
std::optional<std::string> shortened_list(AVIOContext* input, double begin);  // nothing when it is no list
void open_again_at(demuxer_t& demuxer, lavf_priv& priv, int64_t time);

// length.cpp: gives a local file that states no length the one that its time stamps tell.
void find_length(demuxer_t& demuxer, lavf_priv& priv);
void go_on_counting(const demuxer_t& demuxer, lavf_priv& priv);  // while the file plays, until its length is exact

// flash_places.cpp: where a seek to that time has to begin, if FFmpeg would have to read all of the film up to there.
std::optional<int64_t> find_flash_key_frame(const lavf_priv& priv, int64_t time);
// Without a length in the headers, FFmpeg takes the last time stamp for it.
bool is_length_last_flash_time(const lavf_priv& priv);

// tracks.cpp: makes headers for the streams that came since the last call, and has FFmpeg drop what nobody reads.
void map_new_streams(demuxer_t& demuxer, lavf_priv& priv);
int track_of(const lavf_priv& priv, int index);                        // whose packets come from that stream
bool has_been_left(const lavf_priv& priv, int index);                  // is its track elsewhere now?
void map_video_again(demuxer_t& demuxer, lavf_priv& priv, int index);  // it comes from another place now
char subtitle_letter(const AVCodecParameters& par);                    // 0 for kinds that can't be shown

// reader.cpp
void read_ahead(const demuxer_t& demuxer, const lavf_priv& priv);  // a film in pieces that was opened anew
bool read_packet(demuxer_t& demuxer, lavf_priv& priv);             // the next one, into priv.packet; false at the end
void deliver_packet(demuxer_t& demuxer, lavf_priv& priv);          // from there to the queue that wants it

// seek.cpp: the reader's seek operation.
void seek(demuxer_t& demuxer, float x, float audio_delay, int flags);

}  // namespace lavf
