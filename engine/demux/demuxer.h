// An opened container and its three packet queues. Engine thread only.
#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "engine/base/m_option.h"
#include "engine/base/private_data.h"
#include "engine/demux/stheader.h"
#include "engine/stream/stream.h"

struct AVPacket;

inline constexpr int MAX_A_STREAMS = 256, MAX_V_STREAMS = 256, MAX_S_STREAMS = 256;
inline constexpr int MP_INPUT_BUFFER_PADDING_SIZE = 64;  // zero bytes behind every payload
inline constexpr int MAX_PACKET_SIZE = 256 << 20;        // more is damage

enum demuxer_ctrl {
    DEMUXER_CTRL_GET_TIME_LENGTH = 10,  // double*
    DEMUXER_CTRL_GET_PERCENT_POS = 11,  // int*
    DEMUXER_CTRL_SWITCH_AUDIO = 12,     // int*, in and out
    DEMUXER_CTRL_RESYNC = 13,
    DEMUXER_CTRL_SWITCH_VIDEO = 14,      // int*, in and out
    DEMUXER_CTRL_IDENTIFY_PROGRAM = 15,  // demux_program_t*
    DEMUXER_CTRL_CORRECT_PTS = 16,
    DEMUXER_CTRL_GET_START_TIME = 17,  // double*: the time stamp that seeks count from
    // double*, in and out: a time stamp, and when the latest subtitle up to it begins in the selected track. For
    // containers whose index knows, and whose seeks don't find it by themselves. Asked after a seek.
    DEMUXER_CTRL_GET_SUBTITLE_START = 18
};
enum demuxer_ctrl_answer {
    DEMUXER_CTRL_NOTIMPL = -1,
    DEMUXER_CTRL_DONTKNOW = 0,
    DEMUXER_CTRL_OK = 1,
    DEMUXER_CTRL_GUESS = 2
};
// SEEK_BACKWARD: rather land before the wanted place than behind it; the player leaves out what is too early.
enum demuxer_seek_flags { SEEK_ABSOLUTE = 1, SEEK_FACTOR = 2, SEEK_BACKWARD = 4 };

struct demux_program_t {
    int progid, aid, vid, sid;
};

enum demux_packet_flags {
    DP_FLAG_KEY = 1,
    DP_FLAG_HIDDEN = 2  // only decoded for others that refer to it: the film was cut to begin later
};

struct demux_packet_t {
    int len = 0;
    double pts = MP_NOPTS_VALUE;
    double endpts = MP_NOPTS_VALUE;  // subtitles
    double stream_pts = MP_NOPTS_VALUE;
    int64_t pos = 0;
    uint8_t* buffer = nullptr;     // `len` bytes and MP_INPUT_BUFFER_PADDING_SIZE zeros; null when empty
    int flags = 0;                 // demux_packet_flags
    std::shared_ptr<void> memory;  // keeps `buffer` alive; clones share it
    const AVPacket* av = nullptr;  // as FFmpeg read it: side data, and bytes that decoders take without a copy
    // Sound: samples that only exist for the codec's sake, and aren't played. Those at the start count from this
    // packet's first one, which `pts` is the time of, and may reach into later packets; those at the end are its own.
    int skip_start = 0, skip_end = 0;
    // Where recordings were joined, a track may go on in another codec. From readers that notice, these are what the
    // stream header had to say for this packet; else 0.
    uint32_t format = 0;
    int av_codec = 0;
};
using demux_packet_ptr = std::unique_ptr<demux_packet_t>;

demux_packet_ptr new_demux_packet(int64_t len);  // null above MAX_PACKET_SIZE, and when there is no memory
demux_packet_ptr clone_demux_packet(const demux_packet_t& packet);
// Smaller, or larger by a copy; zeros behind it again. False, and nothing changes, when there can't be such a packet.
bool resize_demux_packet(demux_packet_t& packet, int64_t len);

struct demuxer_t;

// The queue of one kind of stream, and the place where its consumer reads.
struct demux_stream_t {
    int buffer_pos = 0, buffer_size = 0;  // in the current packet
    uint8_t* buffer = nullptr;
    double pts = 0;                // last time that a packet told
    int64_t pts_bytes = 0;         // taken since then, that packet included
    bool eof = false;              // packets that come later are delivered all the same
    bool held_up = false;          // this isn't the end: the reader can't go on before another queue has room
    int64_t pos = 0, dpos = 0;     // position of the current packet; bytes taken in all
    int pack_no = 0;               // packets taken in all
    int flags = 0;                 // of the current packet
    bool non_interleaved = false;  // read from a file of its own
    bool correct_pts = false;      // each packet comes with its time; otherwise frames are counted
    double time_shift = 0;         // added to the times of what is queued from now on
    int packs = 0;                 // in the queue
    int64_t bytes = 0;
    std::deque<demux_packet_ptr> queue;
    demux_packet_ptr current;
    int id = -1;      // slot of the header it carries; -1 the first found, -2 none
    int wanted = -1;  // id of the track that it shall carry, once the reader has found that; -1 any, -2 none
    demuxer_t* demuxer = nullptr;
    demux_packet_ptr unfinished;      // for readers that put packets together from pieces
    unsigned ss_mul = 0, ss_div = 0;  // compressed size of samples, for QuickTime's MACE
    sh_common_t* sh = nullptr;
    int skip_start = 0, skip_end = 0;  // of the packets taken, until the decoding front end has cut them off
    // An elementary video stream while it is cut at its start codes, see video_units.h.
    std::unique_ptr<uint8_t[]> videobuffer;
    int videobuf_len = 0;
    int next_nal = -1;     // last byte of a start code that was found but isn't in the buffer yet; a flush forgets it
    private_data cutting;  // what video_frames.cpp knows of the stream
};

// How packets of video become frames: each is one, or they are cut out of an elementary stream of the named kind.
enum class video_frames {
    packets,
    mpeg12,
    mpeg4,
    h264,
    by_format,  // cut out if the stream's format is one of these
    television  // cut out if its format is that of a television recording
};
// How long a frame is shown: the times of packets tell where the frame rate can't be trusted.
enum class frame_lengths {
    by_rate,
    until_next,
    always_until_next,  // even if that is no time at all
    since_last,
    until_next_if_odd  // only when the rate can't be one
};

// One container reader. Operations that it lacks are null.
struct demuxer_desc_t {
    const char* info;
    const char* name;
    const char* shortdesc;
    const char* author;
    const char* comment;
    int type;
    int safe_check;  // 1: the check is strict enough to run before the file name's extension counts
    // 0 not this format, `type` accepted, another type: try that one, DEMUXER_TYPE_PLAYLIST: its entries are queued as
    // packets of the video queue.
    int (*check_file)(demuxer_t& demuxer);
    int (*fill_buffer)(demuxer_t& demuxer, demux_stream_t& ds);  // queues what comes next, for any queue; 0 at the end
    demuxer_t* (*open)(demuxer_t& demuxer);                      // reads the headers; null on failure
    void (*close)(demuxer_t& demuxer);
    void (*seek)(demuxer_t& demuxer, float x, float audio_delay, int flags);
    int (*control)(demuxer_t& demuxer, int command, void* argument);

    // What is peculiar to its packets.
    video_frames frames = video_frames::packets;
    frame_lengths lengths = frame_lengths::by_rate;
    bool times_in_decoding_order = false;  // of reordered pictures; else each has its own
    // And to the reader.
    bool seeks_alone = false;      // asks streams that know time by itself, since it holds bytes from before
    bool chooses_tracks = false;   // by language, from those that belong together
    bool replaces_tracks = false;  // takes another one when the wanted one isn't there
    const char* why_unseekable = "Cannot seek in this file.";
};
extern const demuxer_desc_t* const demuxer_list[];  // ended by null

struct demux_chapter_t {
    uint64_t start = 0, end = 0;  // milliseconds; end 0 when not given
    std::string name;
};
struct demux_attachment_t {
    std::string name, type;
    std::vector<uint8_t> data;
};

struct demuxer_t {
    const demuxer_desc_t* desc = nullptr;
    int64_t filepos = -1, movi_start = 0, movi_end = 0;
    bool ends_with_file = false;  // `movi_end` is where the file ended when it was opened, see follow_growth()
    int64_t measured_size = 0;    // of the file when its end told the length; 0 when headers tell it
    stream_t* stream = nullptr;   // not owned
    const load_record_t* load = &default_load;
    double stream_pts = MP_NOPTS_VALUE;
    double reference_clock = MP_NOPTS_VALUE;
    std::string filename;
    int synced = 0;
    int type = 0, file_format = 0;
    bool seekable = true;
    bool forced = false;       // the user named this reader: it does its best with any file of its format
    bool declined = false;     // see demux_decline()
    bool joined = false;       // recordings in one file, each with times of its own, which only this reader makes one
    bool hr_mp3_seek = false;  // frame by frame, even where a frame's place could be worked out
    // Seconds, set by the reader when it knows them: the first time stamp, which positions count from, and the length.
    // They answer the controls that ask for them, unless the reader does.
    double start_time = MP_NOPTS_VALUE, duration = 0;
    // Time stamps around the last stretch of a recording without pictures and sound, as when the signal was gone.
    double hole_start = MP_NOPTS_VALUE, hole_end = MP_NOPTS_VALUE;
    demux_stream_t *audio = nullptr, *video = nullptr, *sub = nullptr;
    std::array<sh_audio_t*, MAX_A_STREAMS> a_streams{};
    std::array<sh_video_t*, MAX_V_STREAMS> v_streams{};
    std::array<sh_sub_t*, MAX_S_STREAMS> s_streams{};
    int tracks_told = 0;  // so far: some begin late
    void* teletext = nullptr;
    int num_titles = 0;
    std::vector<demux_chapter_t> chapters;
    std::vector<demux_attachment_t> attachments;
    private_data priv;
    std::vector<std::pair<std::string, std::string>> info;
};

inline const load_record_t& load_of(const sh_common_t& sh) {
    if (sh.ds && sh.ds->demuxer) return *sh.ds->demuxer->load;
    return default_load;
}

demuxer_t* alloc_demuxer(stream_t* stream, int type, const std::string& filename);
demuxer_t* new_demuxer(stream_t* stream, int type, int a_id, int v_id, int s_id, const std::string& filename);
void free_demuxer(demuxer_t* demuxer);
// For `check_file` and `open`, before any stream header is made: this file would play better by FFmpeg's reader. True:
// return 0 or null now, and the choice goes on there. False: the reader was forced, and goes on as well as it can.
[[nodiscard]] bool demux_decline(demuxer_t& demuxer, const char* why);

// Queues. Bytes that they give out stay valid until the next packet is taken.
void ds_add_packet(demux_stream_t* ds, demux_packet_ptr packet);
// Reads straight into a new packet, a shorter one at the end of the stream. False when `len` is impossible.
bool ds_read_packet(demux_stream_t* ds, stream_t* stream, int64_t len, double pts, int64_t pos, int flags);
void ds_free_packs(demux_stream_t* ds);
void demux_flush(demuxer_t* demuxer);
void ds_drop_before(demux_stream_t* ds, double time);  // what is over by then, as far as the packets' times tell
int demux_fill_buffer(demuxer_t* demuxer, demux_stream_t* ds);
// Makes the next packet current; 0 at the end, and where the codec changes: decoders see both alike.
int ds_fill_buffer(demux_stream_t* ds);
// There, puts the new codec into the stream header and goes on: a decoder for it may begin. False at the true end.
bool ds_enter_next_codec(demux_stream_t* ds);
// The unread rest of the current packet, or the next one; its length, -1 at the end.
int ds_get_packet(demux_stream_t* ds, uint8_t** start);
int ds_get_packet_pts(demux_stream_t* ds, uint8_t** start, double* pts);
// Subtitles that are due at the time in `pts`, which gets theirs. Never reads on in the file; -1 when there are none.
int ds_get_packet_sub(demux_stream_t* ds, uint8_t** start, double* pts, double* endpts);
int demux_read_data(demux_stream_t* ds, uint8_t* destination, int len);
// Reads until these three bytes (the upper ones of `pattern`) have passed. False when they don't come within `maxlen`.
int read_to_start_code(demux_stream_t* ds, uint8_t* destination, int maxlen, int* read, uint32_t pattern);
double ds_get_next_pts(demux_stream_t* ds);  // takes nothing
// Does the film go on while there is no sound? Else its time stamps have jumped, and another recording begins.
bool is_gap_in_sound(const demuxer_t& demuxer, double from, double to);
// Passes bytes through the header's parser when it needs one: how many were consumed, and a whole frame or nothing.
int ds_parse(demux_stream_t* ds, uint8_t** buffer, int* len, double pts, int64_t pos);
void ds_clear_parser(sh_common_t* sh);
inline int64_t ds_tell_pts(const demux_stream_t* ds) {
    return ds->pts_bytes - ds->buffer_size + ds->buffer_pos;
}

// Stream headers. `slot` is the place in the demuxer's table and what a queue's `id` names; the last number is the
// track's id for users. They report their track to the screen, and return the one that is there already. Null when the
// slot is out of range.
sh_video_t* new_sh_video_vid(demuxer_t* demuxer, int slot, int vid);
sh_audio_t* new_sh_audio_aid(demuxer_t* demuxer, int slot, int aid, const char* lang, const char* title = nullptr);
sh_sub_t* new_sh_sub_sid(demuxer_t* demuxer, int slot, int sid, const char* lang, const char* title = nullptr);
// Rotation and mirroring from a display matrix as QuickTime has it: nine numbers, row by row.
void set_orientation(sh_video_t& sh, const int32_t matrix[9]);
// Does it go with the selected pictures? A recording may hold several programs.
bool is_in_playing_program(const demuxer_t& demuxer, const sh_common_t& sh);
void free_sh_audio(demuxer_t* demuxer, int slot);
void free_sh_video(demuxer_t* demuxer, int slot);
void free_sh_sub(demuxer_t* demuxer, int slot);
int demuxer_default_audio_track(demuxer_t* demuxer);
int demuxer_default_sub_track(demuxer_t* demuxer);
int demuxer_audio_track_by_lang(demuxer_t* demuxer, const std::string& langs);
int demuxer_sub_track_by_lang(demuxer_t* demuxer, const std::string& langs);
int demuxer_audio_lang(demuxer_t* demuxer, int slot, std::string& lang);
int demuxer_sub_lang(demuxer_t* demuxer, int slot, std::string& lang);
std::string name_on_screen(
    const sh_common_t& sh);  // by its title with the language behind it, as in "Commentary [eng]"
// Wanted: a track's id, -1 the next one, -2 none. The result is what the reader selected.
int demuxer_switch_audio(demuxer_t* demuxer, int id);
int demuxer_switch_video(demuxer_t* demuxer, int id);

// Choice of the reader.
// `load` must outlive the demuxer.
demuxer_t* demux_open(stream_t* stream, int file_format, int audio_id, int video_id, int sub_id,
                      const std::string& filename, const load_record_t& load = default_load);
int demuxer_type_by_filename(const std::string& filename);
void demuxer_help();
// Options. Names are those of the table, see `demuxer_name`.
extern std::string audio_demuxer_name, sub_demuxer_name;
extern std::string audio_stream, sub_stream;  // separate files for the sound and the subtitles
extern int audio_stream_cache;                // KiB, 0 none
extern int extension_parsing;                 // may the file name's extension help?
extern int hr_mp3_seek;                       // see demuxer_t
extern const m_option_t lavfdopts_conf[], demux_rawaudio_opts[], vivoopts_conf[];  // of the readers by these names

// Seeking, control, clip information.
int demux_seek(demuxer_t* demuxer, float x, float audio_delay, int flags);  // 0 when it can't
int demux_control(demuxer_t* demuxer, int command, void* argument);
int64_t bytes_per_second(const sh_video_t* video, const sh_audio_t* audio);  // 0 when not known
double demuxer_get_time_length(demuxer_t* demuxer);
int demuxer_get_percent_pos(demuxer_t* demuxer);
double demuxer_get_current_time(demuxer_t* demuxer);
int demuxer_add_chapter(demuxer_t* demuxer, const std::string& name, uint64_t start, uint64_t end);
int demuxer_get_current_chapter(demuxer_t* demuxer);
// Where to seek for a chapter (mode 1: its index, else relative to the current one); `seek_pts` -1: done already. The
// chapter reached, or -1.
int demuxer_seek_chapter(demuxer_t* demuxer, int chapter, int mode, float* seek_pts, int* num_chapters,
                         std::string* chapter_name);
std::string demuxer_chapter_display_name(demuxer_t* demuxer, int chapter);
int demuxer_angles_count(demuxer_t* demuxer);
int demuxer_get_current_angle(demuxer_t* demuxer);
int demuxer_set_angle(demuxer_t* demuxer, int angle);
int demux_info_add(demuxer_t* demuxer, const std::string& key, const std::string& value);  // in any charset
const std::string* demux_info_get(const demuxer_t* demuxer, const std::string& key);
void demux_info_print(const demuxer_t* demuxer);
int demuxer_add_attachment(demuxer_t* demuxer, const std::string& name, const std::string& type, const uint8_t* data,
                           size_t size);

// Frames for the decoder (video_frames.cpp).
int video_read_properties(sh_video_t* sh_video);  // once, before the decoder is chosen; 0 when it can't be played
// Length of the next frame, -1 at the end, and how long it is shown.
int video_read_frame(sh_video_t* sh_video, float* frame_time, uint8_t** start, int force_fps);

stream_t* new_ds_stream(demux_stream_t* ds);  // its packets as bytes: a container inside another one

// Readers hand on the packets of subtitle tracks that aren't selected, so that the present text is there at once when
// one is. `ds` is the stream that would take them.
void pass_over_subtitle(const demux_stream_t& ds, sh_sub_t& stream, demux_packet_t& packet);
// The play loop puts the subtitles' own function here; until then such packets are dropped.
extern void (*keep_unselected_subtitle)(sh_sub_t& stream, const demux_packet_t& packet);
