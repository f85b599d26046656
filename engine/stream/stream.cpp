// The buffered side of a stream: what demuxers and subtitle readers call.
#include "engine/stream/stream.h"

#include <algorithm>
#include <cinttypes>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/stream/backends.h"
#include "engine/stream/cache.h"
#include "engine/stream/source.h"

namespace {

// End, failure and abort all give 0 and set eof. Otherwise pos moves on with the source, so it
// always belongs to the byte after the buffer, not to the next one the reader gets.
int read_source(stream_t& stream, uint8_t* destination, int size) {
    const int count = stream.source->read(destination, size);
    if (count <= 0) {
        stream.eof = true;
        return 0;
    }
    stream.pos += count;
    stream.error.clear();  // whatever it was, it is over
    return count;
}

void clear_buffer(stream_t& stream) {
    stream.buf_pos = stream.buf_len = 0;
}

// Writes one to four bytes without a check for room; 0x20AC becomes E2 82 AC.
uint8_t* append_utf8(uint8_t* out, uint32_t c) {
    if (c < 0x80) {
        *out++ = uint8_t(c);
    } else if (c < 0x800) {
        *out++ = uint8_t(0xC0 | c >> 6);
        *out++ = uint8_t(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
        *out++ = uint8_t(0xE0 | c >> 12);
        *out++ = uint8_t(0x80 | (c >> 6 & 0x3F));
        *out++ = uint8_t(0x80 | (c & 0x3F));
    } else {
        *out++ = uint8_t(0xF0 | c >> 18);
        *out++ = uint8_t(0x80 | (c >> 12 & 0x3F));
        *out++ = uint8_t(0x80 | (c >> 6 & 0x3F));
        *out++ = uint8_t(0x80 | (c & 0x3F));
    }
    return out;
}

}  // namespace

// Once eof is set the source isn't asked again, until a seek, a reset or a jump clears it.
int cache_stream_fill_buffer(stream_t* stream) {
    clear_buffer(*stream);
    if (stream->eof) return 0;
    stream->buf_len = unsigned(read_source(*stream, stream->buffer, STREAM_BUFFER_SIZE));
    return int(stream->buf_len);
}

bool cache_stream_seek_long(stream_t* stream, int64_t position) {
    clear_buffer(*stream);
    if (!stream->source->seek(position)) {
        stream->eof = true;  // who doesn't look at the result must not take other bytes for the wanted ones
        return false;
    }
    stream->eof = false;
    stream->pos = position;
    // A seek beyond a known end is carried out but reported as false; without a known end, any
    // position that the source accepts will do.
    return stream->end_pos <= 0 || position <= stream->end_pos;
}

bool stream_seek(stream_t* stream, int64_t position) {
    if (position < 0) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Invalid seek to negative position %" PRIx64 "!\n", uint64_t(position));
        position = 0;
    }
    // The buffer covers the bytes from pos - buf_len up to pos. With pos 10000 and 2048 bytes
    // buffered it starts at 7952, so a seek to 8000 only sets buf_pos to 48. A seek to pos itself
    // leaves the buffer used up, and the next read fills it.
    const int64_t first = stream->pos - stream->buf_len;
    if (position < first || position > stream->pos) return cache_stream_seek_long(stream, position);
    stream->buf_pos = unsigned(position - first);
    stream->eof = false;
    return true;
}

bool stream_skip(stream_t* stream, int64_t length) {
    // Going back needs a seek, and a long way forward is worth one if the backend can do it.
    // Anything else is read and dropped, which works on linear streams, too.
    if (length < 0 || (length > 4096 && stream->flags & MP_STREAM_SEEK_FW)) {
        return stream_seek(stream, stream_tell(stream) + length);
    }
    while (length > 0) {
        if (stream->buf_pos >= stream->buf_len && !cache_stream_fill_buffer(stream)) return false;
        const int64_t count = std::min<int64_t>(length, stream->buf_len - stream->buf_pos);
        stream->buf_pos += unsigned(count);
        length -= count;
    }
    return true;
}

// Fills the buffer at most once, and only when it is used up, so it may give less than was asked
// for without being at the end.
int stream_read_some(stream_t* stream, void* destination, int length) {
    if (stream->buf_pos >= stream->buf_len && !cache_stream_fill_buffer(stream)) return 0;
    return stream_read(stream, destination, std::min<int>(length, int(stream->buf_len - stream->buf_pos)));
}

// Goes on until everything is there; fewer bytes than `length` mean that the source gave no more.
int stream_read(stream_t* stream, void* destination, int length) {
    auto* out = static_cast<uint8_t*>(destination);
    int left = length;
    if (stream->buf_pos > stream->buf_len) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "stream_read: WARNING! s->buf_pos>s->buf_len\n");
        stream->buf_pos = stream->buf_len;
    }
    while (left > 0) {
        if (stream->buf_pos == stream->buf_len) {
            if (left >= int(STREAM_BUFFER_SIZE)) {  // large reads need no copy in between
                // The buffer must be empty before pos moves on without it, or a later seek would
                // take its old bytes for those just before pos.
                clear_buffer(*stream);
                const int count = stream->eof ? 0 : read_source(*stream, out, left);
                if (!count) break;
                out += count;
                left -= count;
                continue;
            }
            if (!cache_stream_fill_buffer(stream)) break;
        }
        const int count = std::min<int>(left, int(stream->buf_len - stream->buf_pos));
        memcpy(out, stream->buffer + stream->buf_pos, size_t(count));
        stream->buf_pos += unsigned(count);
        out += count;
        left -= count;
    }
    return length - std::max(left, 0);
}

// Reads up to and including the terminator, which stays in the text, and converts UTF-16 to UTF-8.
// Null means that nothing could be read; an empty line still gives its terminator.
uint8_t* stream_read_until(stream_t* stream, uint8_t* destination, int max, uint8_t terminator, int text_mode) {
    uint8_t* out = destination;
    // The last byte is set aside for the closing 0.
    uint8_t* const end = destination + max - 1;
    bool any = false;
    if (text_mode == STREAM_TEXT_BYTES) {
        while (out < end) {
            const int c = stream_read_char(stream);
            if (c < 0) break;
            *out++ = uint8_t(c);
            if (c == terminator) break;
        }
        any = out > destination;
    } else {
        // Room for the two characters that a broken surrogate pair may give: nothing read is ever put back.
        uint32_t high = 0;
        while (high || end - out >= 6) {
            const int a = stream_read_char(stream), b = stream_read_char(stream);
            // A single byte left at the end makes no unit and is dropped.
            if (b < 0) break;
            any = true;
            const uint32_t unit = uint32_t(text_mode == STREAM_TEXT_UTF16LE ? a | b << 8 : a << 8 | b);
            const bool is_low = unit >= 0xDC00 && unit < 0xE000;
            if (high && is_low) {
                // D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
                out = append_utf8(out, 0x10000 + ((high - 0xD800) << 10) + (unit - 0xDC00));
                high = 0;
                continue;
            }
            if (high) out = append_utf8(out, 0xFFFD);
            // The first half of a pair waits for the next unit. A half without its partner becomes
            // U+FFFD.
            high = unit >= 0xD800 && unit < 0xDC00 ? unit : 0;
            if (!high) out = append_utf8(out, is_low ? 0xFFFD : unit);
            // The whole unit is compared, so 0x010A isn't taken for a line feed.
            if (unit == terminator) break;
        }
        if (high) out = append_utf8(out, 0xFFFD);
    }
    if (!any) return nullptr;
    *out = 0;
    return destination;
}

// Lets reading go on after an end was met, for instance when the source has more by now. Bytes
// still buffered are kept unless eof was set.
void stream_reset(stream_t* stream) {
    if (stream->eof) {
        clear_buffer(*stream);
        stream->eof = false;
    }
    stream_control(stream, STREAM_CTRL_RESET, nullptr);
}

int stream_control(stream_t* stream, int command, void* argument) {
    const int result = stream->control ? stream->control(*stream, command, argument) : -1;
    // After a jump the backend stands elsewhere, so the source has to take over its position
    // first; only then can pos follow, and the buffered bytes no longer fit.
    if (result == 1 && stream_control_jumps(command)) {
        stream->source->jumped();
        stream->pos = stream->source->position();
        clear_buffer(*stream);
        stream->eof = false;
    }
    return result;
}

stream_t::stream_t() : cancel(engine_abort_token()) {}
stream_t::~stream_t() {
    priv.reset();  // what it closes asks the stream whether to wait
}

void free_stream(stream_t* stream) {
    if (stream && stream->cache) stream->cache->leave();
    delete stream;
}
