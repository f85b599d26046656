// ASF files: WMV, WMA and DVR-MS. This header is shared by the files of this folder.
//
// The film is a row of packets of one size. Their payloads are pieces of objects, which are pictures or blocks of
// sound.
#pragma once
#include <map>
#include <optional>

#include "engine/demux/asf/guids.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/seek_points.h"

// Data that every payload of a track brings along.
struct asf_extension {
    asf_guid guid;
    uint16_t size;  // 0xFFFF: each payload tells
};

struct asf_track {
    std::optional<sh_video_t> video;  // one of the two
    std::optional<sh_audio_t> audio;
    std::vector<asf_extension> extensions;
    // Sound spread against losses: blocks of so many rows of so many chunks of so many bytes. 1: not spread.
    int scramble_span = 1, scramble_width = 1, scramble_chunk = 1;
    key_index index;  // the file's own, read at the first seek

    // Of the object that is being put together in the queue's `unfinished`.
    int64_t object = -1;  // its number
    int filled = 0;
    uint32_t object_size = 0;  // 0: it ends when the next one begins
    bool awaits_key = false;
    int64_t first_packet = 0;  // position: after a seek, what comes before it is passed over
};

struct asf_payload {
    int stream;
    uint32_t object, object_size, offset;
    double time;  // seconds; MP_NOPTS_VALUE when it tells none
    bool key;
    std::span<const uint8_t> extensions, data;
};

// Television recordings keep their times in payload extensions, and only key frames have true ones.
class dvr_ms_clock {
  public:
    // Give the payload its time; a picture's also gets its key flag, and offset 0 exactly where a frame begins.
    void stamp_video(const asf_track& track, asf_payload& payload);
    void stamp_audio(const asf_track& track, asf_payload& payload);
    bool started() const { return dvr_started; }  // nothing before the first key frame can be played

  private:
    bool dvr_started = false, frame_rate_known = false;
    int64_t last_video_object = -1, frames_since_key = 0;
    double avg_frame_time = 0, last_key_time = 0, last_audio_time = 0, audio_time_step = 0;
};

struct asf_priv_t {
    explicit asf_priv_t(stream_t* stream) : window(stream) {}

    uint32_t header_size = 0;         // of what follows the 30 bytes that the check has read
    std::map<int, asf_track> tracks;  // by stream number
    uint32_t packet_size = 0;
    double preroll = 0;       // seconds by which all times in the file are ahead
    double movie_length = 0;  // 0 when the header can't be believed
    bool dvr_ms = false;
    const char* foreign_trait = nullptr;  // something that FFmpeg's reader makes more of

    int64_t next_packet = 0;  // position
    byte_window window;
    std::vector<asf_payload> payloads;  // they point into the window
    dvr_ms_clock clock;
    double last_time = 0;
    bool index_was_read = false;
};

// header.cpp: describes the tracks and finds the packets; announces nothing. False after a message.
int asf_check_header(demuxer_t& demuxer);
bool read_asf_header(demuxer_t& demuxer, asf_priv_t& priv);
// The bodies of all objects of a kind, wherever in the header they stand; cut where it ends.
std::vector<byte_reader> asf_objects(std::span<const uint8_t> header, const asf_guid& guid);

// tags.cpp: tags, covers, chapters and the shape of pixels.
void read_asf_tags(demuxer_t& demuxer, asf_priv_t& priv, std::span<const uint8_t> header);
std::string get_ucs2str(std::span<const uint8_t> text);  // as UTF-8, up to its terminator
void set_pixel_shape(sh_video_t& track, double x, double y);

// payloads.cpp: reads the packet at this position into `payloads`, as far as it makes sense. False at the end.
bool read_asf_packet(demuxer_t& demuxer, asf_priv_t& priv, int64_t position);
byte_reader asf_extension_of(const asf_track& track, const asf_payload& payload, const asf_guid& guid);  // may be empty

// objects.cpp
int demux_asf_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);

// seeking.cpp
void demux_seek_asf(demuxer_t& demuxer, float x, float audio_delay, int flags);
double last_asf_time(demuxer_t& demuxer, asf_priv_t& priv);  // when the last packets end; 0 when they don't tell
