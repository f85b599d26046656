// A stream of bytes from a file, a network protocol or memory, read through one small buffer and, for slow sources,
// through a read-ahead cache with a thread of its own. Everything here runs on the thread that opened the stream.
#pragma once
#include <atomic>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>

#include "engine/base/demuxer_type.h"
#include "engine/base/private_data.h"
#include "engine/base/web_origin.h"
#include "engine/stream/film_cookies.h"
#include "platform/failures/failure.h"

struct load_record_t;
extern load_record_t default_load;

enum stream_type {
    STREAMTYPE_FILE = 0,
    STREAMTYPE_VCD = 1,
    STREAMTYPE_STREAM = 2,  // can't seek by itself
    STREAMTYPE_DVD = 3,
    STREAMTYPE_MEMORY = 4,
    STREAMTYPE_PLAYLIST = 6,
    STREAMTYPE_DS = 8,  // over the packets of a demux stream
    STREAMTYPE_DVDNAV = 14,
    STREAMTYPE_MF = 18
};

enum stream_flags { MP_STREAM_SEEK_BW = 2, MP_STREAM_SEEK_FW = 4, MP_STREAM_SEEK = 6 };

enum stream_ctrl {
    STREAM_CTRL_RESET = 0,
    STREAM_CTRL_GET_TIME_LENGTH = 1,      // double*
    STREAM_CTRL_SEEK_TO_CHAPTER = 2,      // int*
    STREAM_CTRL_GET_CURRENT_CHAPTER = 3,  // int*
    STREAM_CTRL_GET_NUM_CHAPTERS = 4,     // int*
    STREAM_CTRL_GET_CURRENT_TIME = 5,     // double*
    STREAM_CTRL_SEEK_TO_TIME = 6,         // double*
    STREAM_CTRL_GET_NUM_ANGLES = 9,       // int*
    STREAM_CTRL_GET_ANGLE = 10,           // int*
    STREAM_CTRL_SET_ANGLE = 11,           // int*
    STREAM_CTRL_GET_LANG = 13             // stream_lang_req*
};

struct stream_lang_req {
    int kind;  // 0 audio, 1 subtitles
    int id;
    char name[40];
};

inline constexpr unsigned STREAM_BUFFER_SIZE = 8192;

class cancel_token;
struct stream_t;
class stream_source;  // the backend as buffer and cache see it
class stream_cache;   // the read-ahead cache

// One protocol.
struct stream_info_t {
    const char* info;
    const char* name;
    const char* const* protocols;  // ended by null; "" stands for plain file names
    bool remote;                   // may make us wait: opened and read on a thread of its own
    // Opens stream.url. True on success; sets the operations below, and `file_format` (a demuxer type) when known.
    bool (*open)(stream_t& stream, int& file_format);
};

struct stream_t {
    stream_t();
    ~stream_t();

    const stream_info_t* info = nullptr;
    // Operations of the backend. fill_buffer: bytes read, 0 at the end, negative on failure. Absent ones are null.
    int (*fill_buffer)(stream_t& stream, uint8_t* buffer, int size) = nullptr;
    bool (*seek)(stream_t& stream, int64_t position) = nullptr;
    int (*control)(stream_t& stream, int command, void* argument) = nullptr;  // 1 done, 0 failed, -1 not known

    int type = STREAMTYPE_FILE;
    int flags = 0;
    bool keeps_head = false;  // slow or linear: its first 2 MiB stay at hand, so probing may jump back to the start
    int64_t pos = 0;          // position of the buffer's end
    int64_t start_pos = 0;    // first byte
    int64_t end_pos = 0;      // 0 when there is no known end
    bool eof = false;         // set only by a read that got nothing
    std::string url;
    web_origin origin;
    film_cookies cookies;
    bool rtsp_over_tcp = true, mms_over_http = false;  // the user's choice
    // When set, the stream has no bytes: FFmpeg's demuxer opens this address itself (HLS, DASH, RTSP), and is read
    // through an avformat_input, which is `priv` meanwhile. `file_format` is then DEMUXER_TYPE_LAVF.
    std::string avformat_url;
    Failure error;                          // why opening or reading failed
    private_data priv;                      // the backend's
    std::atomic<bool> interrupted = false;  // ends what the backend is waiting for, like `cancel`
    std::shared_ptr<cancel_token> cancel;   // never null; the abort flag unless open_stream() made the stream
    std::unique_ptr<stream_source> source;
    std::shared_ptr<stream_cache> cache;

    unsigned buf_pos = 0, buf_len = 0;
    uint8_t buffer[STREAM_BUFFER_SIZE];
};

// Null on failure; why goes to `error` when given, else to the user. `file_format` gets a demuxer type, 0 when the
// protocol has none. Any thread. Only `cancel` ends the opening and later reads early: what belongs to the file that
// the engine plays passes engine_abort_token(), all else goes on when the engine is stopped.
stream_t* open_stream(const std::string& url, int* file_format = nullptr, Failure* error = nullptr,
                      std::shared_ptr<cancel_token> cancel = nullptr, const load_record_t& load = default_load);
void free_stream(stream_t* stream);
// Starts the read-ahead cache and waits until `min` bytes are there; all sizes in bytes. Jumps ahead by up to
// `seek_limit` wait for the data instead of asking the source anew. False when it failed or was aborted, true also for
// streams that need no cache.
bool stream_enable_cache(stream_t* stream, int64_t size, int64_t min, int64_t seek_limit);
// Can so much be read without waiting for the source? Of films in pieces the seconds count. True also at its end, when
// a server has been silent for too long, and without a cache.
bool stream_is_ready(const stream_t* stream, int64_t bytes, double seconds = 0.3);

stream_t* new_memory_stream(const uint8_t* data, int length);  // holds a copy of its own

int cache_stream_fill_buffer(stream_t* stream);  // bytes now in the buffer, 0 at the end
bool cache_stream_seek_long(stream_t* stream, int64_t position);
void stream_reset(stream_t* stream);
int stream_control(stream_t* stream, int command, void* argument);  // -1: the backend can't answer

int stream_read(stream_t* stream, void* destination, int length);       // fewer only at the end
int stream_read_some(stream_t* stream, void* destination, int length);  // what is there, but waits for the first byte
bool stream_skip(stream_t* stream, int64_t length);
bool stream_seek(stream_t* stream, int64_t position);

enum stream_text { STREAM_TEXT_BYTES = 0, STREAM_TEXT_UTF16LE = 1, STREAM_TEXT_UTF16BE = 2 };
// Reads up to and with `terminator`, at most max - 1 bytes, as UTF-8 for the 16-bit modes. Null at the end.
uint8_t* stream_read_until(stream_t* stream, uint8_t* destination, int max, uint8_t terminator, int text_mode);

inline int64_t stream_tell(const stream_t* stream) {
    return stream->pos + stream->buf_pos - stream->buf_len;
}
inline bool stream_eof(const stream_t* stream) {
    return stream->eof;
}

// One byte, -256 when no more come. Wider numbers are put together from bytes, so past the end only `eof` tells.
inline int stream_read_char(stream_t* stream) {
    if (stream->buf_pos < stream->buf_len || cache_stream_fill_buffer(stream)) return stream->buffer[stream->buf_pos++];
    return -256;
}

template <int Bytes>
uint64_t stream_read_be(stream_t* stream) {
    uint64_t value = 0;
    for (int i = 0; i < Bytes; i++) value = (value << 8) | uint64_t(int64_t(stream_read_char(stream)));
    return value;
}

template <int Bytes>
uint64_t stream_read_le(stream_t* stream) {
    uint64_t value = 0;
    for (int i = 0; i < Bytes; i++) value |= uint64_t(int64_t(stream_read_char(stream))) << (8 * i);
    return value;
}

inline unsigned stream_read_word(stream_t* stream) {
    return unsigned(stream_read_be<2>(stream));
}
inline unsigned stream_read_dword(stream_t* stream) {
    return unsigned(stream_read_be<4>(stream));
}
inline unsigned stream_read_word_le(stream_t* stream) {
    return unsigned(stream_read_le<2>(stream));
}
inline unsigned stream_read_dword_le(stream_t* stream) {
    return unsigned(stream_read_le<4>(stream));
}
inline uint64_t stream_read_qword_le(stream_t* stream) {
    return stream_read_le<8>(stream);
}

struct stream_deleter {
    void operator()(stream_t* stream) const { free_stream(stream); }
};
using stream_ptr = std::unique_ptr<stream_t, stream_deleter>;
