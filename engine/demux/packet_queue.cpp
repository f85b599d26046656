// Packets and the queues between a container reader and its consumers.
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "engine/base/engine_thread.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"

namespace {

// Reaching either of these two limits makes a queue full. They are tested before a read, so one
// read may still carry a queue past them.
constexpr int MAX_PACKS = 4096;
constexpr int64_t MAX_PACK_BYTES = 256 << 20;
// Pictures can be minutes apart, decoders hold some back, and some sound has a thousand packets a second: so much of it
// may gather before the next picture. Where bytes come slowly, seconds of it count.
constexpr int64_t MOST_SOUND_BYTES = 64 << 20;
constexpr double MOST_SOUND_SECONDS = 90;

// Null when it is too much, or there is no memory.
std::shared_ptr<void> padded_memory(int64_t len) {
    // Zeros follow the data because FFmpeg's bit readers may read past its end. The memory is
    // freed with its last owner, so packets can share it.
    if (len > MAX_PACKET_SIZE) return nullptr;
    auto* bytes = static_cast<uint8_t*>(malloc(size_t(len) + MP_INPUT_BUFFER_PADDING_SIZE));
    if (!bytes) return nullptr;
    memset(bytes + len, 0, MP_INPUT_BUFFER_PADDING_SIZE);
    return {bytes, free};
}

bool is_full(const demux_stream_t& ds) {
    return ds.packs >= MAX_PACKS || ds.bytes >= MAX_PACK_BYTES;
}

// Asked only about a full queue, which is why front() and back() may be used without a test.
bool may_take_more_sound(const demux_stream_t& sound) {
    // The packet structures count too, otherwise thousands of tiny packets would seem to take
    // almost nothing.
    if (sound.bytes + sound.packs * int64_t(sizeof(demux_packet_t)) >= MOST_SOUND_BYTES) return false;
    if (is_local_file(sound.demuxer->stream)) return true;
    // At a thousand packets a second, 4096 of them last only some four seconds, so a slow source
    // may go on until 90 are held. Without times at both ends that can't be told, and the answer
    // is no.
    const double first = sound.queue.front()->pts, last = sound.queue.back()->pts;
    return first != MP_NOPTS_VALUE && last != MP_NOPTS_VALUE && last - first < MOST_SOUND_SECONDS;
}

void report_full(const demux_stream_t& ds, const char* kind) {
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "\nToo many %s packets in the buffer: (%d in %lld bytes).\n", kind, ds.packs,
           static_cast<long long>(ds.bytes));
    mp_msg(MSGT_DEMUXER, MSGL_HINT,
           "Maybe you are playing a non-interleaved stream/file or the codec failed?\n"
           "For AVI files, try to force non-interleaved mode with the -ni option.\n");
}

// Reads on for the sake of `ds`. False when the container has no more, or another queue is too full to go on.
bool fill_more(demux_stream_t* ds) {
    demuxer_t* demuxer = ds->demuxer;
    const demux_stream_t &audio = *demuxer->audio, &video = *demuxer->video;
    // A read for one queue can fill the others, so a full one stops everybody. The exception is a
    // wait for pictures while the sound still has its extra allowance.
    const bool much_sound = is_full(audio) && !(ds == &video && may_take_more_sound(audio));
    // `held_up` tells a refusal from a real end, so that ds_fill_buffer can try again later. The
    // old value limits the report to the first refusal in a row.
    const bool was_held_up = std::exchange(ds->held_up, much_sound || is_full(video));
    if (!ds->held_up) return demux_fill_buffer(demuxer, ds) != 0;
    if (!was_held_up) much_sound ? report_full(audio, "audio") : report_full(video, "video");
    return false;
}

// One codec goes by several tags, depending on the container. AV_CODEC_ID_NONE means that no
// parser is opened and ds_parse passes the data on unchanged.
AVCodecID parsed_codec(uint32_t format) {
    switch (format) {
        case 0x2000:
        case MKTAG('A', 'C', '-', '3'):
        case MKTAG('a', 'c', '-', '3'):
        case MKTAG('s', 'a', 'c', '3'):
        case 0x20736D:
            return AV_CODEC_ID_AC3;
        case MKTAG('e', 'c', '-', '3'):
        case MKTAG('E', 'A', 'C', '3'):
            return AV_CODEC_ID_EAC3;
        case 0x2001:
        case 0x86:
        case MKTAG('D', 'T', 'S', ' '):
        case MKTAG('d', 't', 's', ' '):
        case MKTAG('d', 't', 's', 'b'):
        case MKTAG('d', 't', 's', 'c'):
            return AV_CODEC_ID_DTS;
        case 0x55:
        case 0x5500736D:
        case 0x55005354:
        case MKTAG('.', 'm', 'p', '3'):
        case MKTAG('M', 'P', '3', ' '):
        case MKTAG('L', 'A', 'M', 'E'):
            return AV_CODEC_ID_MP3;
        case 0x50:
        case 0x5000736D:
        case MKTAG('.', 'm', 'p', '1'):
        case MKTAG('.', 'm', 'p', '2'):
            return AV_CODEC_ID_MP2;
        case 0x1600:
        case MKTAG('M', 'P', '4', 'A'):
            return AV_CODEC_ID_AAC;
        case 0x1602:
        case MKTAG('M', 'P', '4', 'L'):
            return AV_CODEC_ID_AAC_LATM;
        case MKTAG('f', 'L', 'a', 'C'):
            return AV_CODEC_ID_FLAC;
        case 0x38:
        case 0x57:
        case MKTAG('s', 'a', 'm', 'r'):
            return AV_CODEC_ID_AMR_NB;
        case 0x58:
        case MKTAG('s', 'a', 'w', 'b'):
            return AV_CODEC_ID_AMR_WB;
        case MKTAG('M', 'L', 'P', ' '):
            return AV_CODEC_ID_MLP;
        case MKTAG('T', 'R', 'H', 'D'):
            return AV_CODEC_ID_TRUEHD;
        default:
            return AV_CODEC_ID_NONE;
    }
}

// Opens the parser on first use and keeps it for later calls. A failure frees the context again,
// so `parser` and `avctx` are either both set or both null.
bool open_parser(sh_common_t& sh) {
    if (sh.parser) return true;
    AVCodecID id = parsed_codec(sh.format);
    if (id == AV_CODEC_ID_NONE) return false;
    init_avcodec();
    sh.avctx = avcodec_alloc_context3(nullptr);
    sh.parser = sh.avctx ? av_parser_init(id) : nullptr;
    if (!sh.parser) {
        avcodec_free_context(&sh.avctx);
        return false;
    }
    // av_parser_parse2 gets this context with each call and expects it to name a codec that the
    // parser handles.
    sh.avctx->codec_id = id;
    return true;
}

// True when the next queued packet belongs to another codec than the one in the track's header. A
// packet with `av_codec` 0 names none and counts as no change.
bool changes_codec(const demux_stream_t& ds) {
    const int next = ds.packs ? ds.queue.front()->av_codec : 0;
    return next && ds.sh && next != ds.sh->av_codec;
}

// An unknown time must stay exactly MP_NOPTS_VALUE; shifted, it would pass for a real one.
void shift_times(const demux_stream_t& ds, demux_packet_t& packet) {
    for (double* time : {&packet.pts, &packet.endpts})
        if (*time != MP_NOPTS_VALUE) *time += ds.time_shift;
}

}  // namespace

// A length of 0 or less gives a packet without memory, not a failure. Null means too long or out
// of memory.
demux_packet_ptr new_demux_packet(int64_t len) {
    auto packet = std::make_unique<demux_packet_t>();
    if (len <= 0) return packet;
    packet->memory = padded_memory(len);
    if (!packet->memory) return nullptr;
    packet->buffer = static_cast<uint8_t*>(packet->memory.get());
    packet->len = int(len);
    return packet;
}

// The copy shares the payload through `memory`; only the fields are its own. Writing into the
// bytes of one therefore changes the other.
demux_packet_ptr clone_demux_packet(const demux_packet_t& packet) {
    return std::make_unique<demux_packet_t>(packet);
}

// Keeps the first bytes and fills any growth with zeros. False leaves the packet as it was.
// `buffer` may point to new memory afterwards, so don't hold on to the old pointer.
bool resize_demux_packet(demux_packet_t& packet, int64_t wanted) {
    if (wanted > MAX_PACKET_SIZE) return false;
    const int len = int(std::max<int64_t>(wanted, 0));
    if (!len) {
        packet.memory.reset();
        packet.av = nullptr;
        packet.buffer = nullptr;
        packet.len = 0;
    } else if (len < packet.len && packet.memory.use_count() == 1 && !packet.av) {
        // Shrinks in place, for a sole owner only: the new padding overwrites bytes that a clone
        // would still read. A shared packet cut from 100 to 60 bytes is copied below, and its
        // clone keeps all 100.
        packet.len = len;
        memset(packet.buffer + len, 0, MP_INPUT_BUFFER_PADDING_SIZE);
    } else if (len != packet.len) {
        auto memory = padded_memory(len);
        if (!memory) return false;
        auto* buffer = static_cast<uint8_t*>(memory.get());
        int kept = std::min(len, packet.len);
        if (kept) memcpy(buffer, packet.buffer, kept);
        memset(buffer + kept, 0, len - kept);
        // Comes after the copy, since letting go of the old memory may free the bytes `buffer`
        // still points to.
        packet.memory = std::move(memory);
        packet.av = nullptr;
        packet.buffer = buffer;
        packet.len = len;
    }
    return true;
}

// Gives the packet the same shift as queued ones get, so that subtitles kept aside stay on the
// common time line.
void pass_over_subtitle(const demux_stream_t& ds, sh_sub_t& stream, demux_packet_t& packet) {
    shift_times(ds, packet);
    keep_unselected_subtitle(stream, packet);
}

void ds_add_packet(demux_stream_t* ds, demux_packet_ptr packet) {
    // A picture that was left out: the one before it stays. To decoders it would be the end of the film.
    if (!packet->len && ds == ds->demuxer->video) return;
    // The shift is added once, here on entry; readers hand in the container's own times.
    shift_times(*ds, *packet);
    ds->packs++;
    // `packs` and `bytes` must match the queue's contents, because the limits and the consumers go
    // by them and not by the queue itself.
    ds->bytes += packet->len;
    ds->queue.push_back(std::move(packet));
}

bool ds_read_packet(demux_stream_t* ds, stream_t* stream, int64_t len, double pts, int64_t pos, int flags) {
    if (len < 0) return false;
    demux_packet_ptr packet = new_demux_packet(len);
    if (!packet) return false;
    // A short read leaves a shorter packet, still queued and reported as success. If nothing at
    // all came, ds_add_packet drops it for video.
    if (len > 0) resize_demux_packet(*packet, stream_read(stream, packet->buffer, packet->len));
    packet->pts = pts;
    packet->pos = pos;
    packet->flags = flags;
    ds_add_packet(ds, std::move(packet));
    return true;
}

void ds_free_packs(demux_stream_t* ds) {
    ds->queue.clear();
    ds->unfinished.reset();
    ds->packs = 0;
    ds->bytes = 0;
    ds->current.reset();
    ds->buffer = nullptr;
    // Position equal to size means nothing is left, so the next reader asks for a packet instead
    // of touching the null buffer.
    ds->buffer_pos = ds->buffer_size;
    ds->pts = 0;
    ds->pts_bytes = 0;
    ds->skip_start = ds->skip_end = 0;
    ds->next_nal = -1;
    ds->held_up = false;
}

// Keeps the last timed packet at or before `time`, with the untimed ones after it. With times 1,
// none, 2, 3 and `time` 2.5, the first two go and 2 leads the queue. If no later packet has a
// time, nothing is dropped.
void ds_drop_before(demux_stream_t* ds, double time) {
    while (!ds->queue.empty()) {
        const auto later = std::find_if(ds->queue.begin() + 1, ds->queue.end(),
                                        [](const auto& packet) { return packet->pts != MP_NOPTS_VALUE; });
        if (later == ds->queue.end() || (*later)->pts > time) return;
        // The sizes must be subtracted before erase() destroys the packets.
        for (auto packet = ds->queue.begin(); packet != later; ++packet) ds->bytes -= (*packet)->len;
        ds->packs -= int(later - ds->queue.begin());
        ds->queue.erase(ds->queue.begin(), later);
    }
}

void demux_flush(demuxer_t* demuxer) {
    for (demux_stream_t* ds : {demuxer->video, demuxer->audio, demuxer->sub}) ds_free_packs(ds);
}

// The reader may add packets to any queue, or to none, and still return nonzero. Callers must look
// at their own queue again.
int demux_fill_buffer(demuxer_t* demuxer, demux_stream_t* ds) {
    assert_engine_thread();
    return demuxer->desc->fill_buffer(*demuxer, *ds);
}

// Makes the next packet current, reading from the container until this queue has one. It returns 0
// at the end, when another queue is too full, and before a change of codec; ds_enter_next_codec
// gets past the last.
int ds_fill_buffer(demux_stream_t* ds) {
    demuxer_t* demuxer = ds->demuxer;
    // This may free the memory behind pointers that earlier calls handed out.
    ds->current.reset();
    // Once `eof` is set, only packets already queued come out. It doesn't count while `held_up` is
    // set, for then the container may well have more.
    do {
        if (changes_codec(*ds)) break;
        if (ds->packs) {
            ds->current = std::move(ds->queue.front());
            ds->queue.pop_front();
            const demux_packet_t& packet = *ds->current;
            ds->packs--;
            ds->bytes -= packet.len;
            ds->buffer = packet.buffer;
            ds->buffer_pos = 0;
            ds->buffer_size = packet.len;
            ds->pos = packet.pos;
            ds->dpos += packet.len;
            ds->pack_no++;
            // `pts` is the last known time and `pts_bytes` what was delivered since, this packet
            // included. After 100 bytes at 2.0 and 50 without a time they are 2.0 and 150.
            if (packet.pts != MP_NOPTS_VALUE) {
                ds->pts = packet.pts;
                ds->pts_bytes = 0;
            }
            ds->pts_bytes += packet.len;
            if (packet.stream_pts != MP_NOPTS_VALUE) demuxer->stream_pts = packet.stream_pts;
            ds->flags = packet.flags;
            // The start value is replaced while the end values add up, held at INT_MAX so that the
            // sum can't overflow.
            if (packet.skip_start > 0) ds->skip_start = packet.skip_start;
            if (packet.skip_end > 0)
                ds->skip_end = int(std::min<int64_t>(int64_t(ds->skip_end) + packet.skip_end, INT_MAX));
            ds->eof = false;
            return 1;
        }
    } while ((!ds->eof || ds->held_up) && fill_more(ds));
    ds->buffer_pos = ds->buffer_size = 0;
    ds->buffer = nullptr;
    mp_msg(MSGT_DEMUXER, MSGL_V, "ds_fill_buffer: EOF reached (stream: %s)  \n",
           ds == demuxer->audio ? "audio" : "video");
    ds->eof = true;
    return 0;
}

// Call this after ds_fill_buffer has stopped at the change. The old parser has to go, because
// open_parser would otherwise keep using it; clearing `eof` lets reading continue.
bool ds_enter_next_codec(demux_stream_t* ds) {
    if (!changes_codec(*ds)) return false;
    const demux_packet_t& next = *ds->queue.front();
    ds_clear_parser(ds->sh);
    ds->sh->format = next.format;
    ds->sh->av_codec = next.av_codec;
    ds->eof = false;
    return true;
}

// Hands out what is left of the current packet, or the whole next one, and -1 when there is none.
// A length of 0 is possible and isn't the end. The pointer holds until the next packet is fetched.
int ds_get_packet(demux_stream_t* ds, uint8_t** start) {
    if (ds->buffer_pos >= ds->buffer_size && !ds_fill_buffer(ds)) {
        *start = nullptr;
        return -1;
    }
    int len = ds->buffer_size - ds->buffer_pos;
    *start = ds->buffer + ds->buffer_pos;
    ds->buffer_pos += len;
    return len;
}

// If demux_read_data took 10 bytes of a packet before, the rest comes without a time, since the
// packet's time belongs to its first byte.
int ds_get_packet_pts(demux_stream_t* ds, uint8_t** start, double* pts) {
    *pts = MP_NOPTS_VALUE;
    int len = ds_get_packet(ds, start);
    if (len >= 0 && len == ds->buffer_size) *pts = ds->current->pts;  // the rest was the whole
    return len;
}

int ds_get_packet_sub(demux_stream_t* ds, uint8_t** start, double* pts, double* endpts) {
    // `pts` works both ways: on entry the time up to which subtitles are due, on return the
    // packet's own start.
    double due = pts ? *pts : MP_NOPTS_VALUE;
    if (pts) *pts = MP_NOPTS_VALUE;
    if (endpts) *endpts = MP_NOPTS_VALUE;
    *start = nullptr;
    // Fetches only if something is queued, so a wait for subtitles never drives the container
    // forward.
    if (ds->buffer_pos >= ds->buffer_size && (!ds->packs || !ds_fill_buffer(ds))) return -1;
    if (!ds->buffer_pos) {
        if (endpts) *endpts = ds->current->endpts;
        if (pts) *pts = ds->current->pts;
        // Due at 5.0 with a packet for 7.0: -1, but `pts` says 7.0. The position stays 0, so a
        // later call offers the same packet again.
        if (due != MP_NOPTS_VALUE && ds->current->pts != MP_NOPTS_VALUE && due < ds->current->pts) return -1;
    }
    int len = ds->buffer_size - ds->buffer_pos;
    *start = ds->buffer + ds->buffer_pos;
    ds->buffer_pos += len;
    return len;
}

// Joins data across packets. A null destination just passes over it, and a result below `len`
// means no more could be had.
int demux_read_data(demux_stream_t* ds, uint8_t* destination, int len) {
    int done = 0;
    while (done < len) {
        int held = ds->buffer_size - ds->buffer_pos;
        if (held <= 0) {
            if (!ds_fill_buffer(ds)) break;
            continue;
        }
        int part = std::min(held, len - done);
        if (destination) memcpy(destination + done, ds->buffer + ds->buffer_pos, part);
        ds->buffer_pos += part;
        done += part;
    }
    return done;
}

// Reads up to and including the first three bytes of a start code, through as many packets as
// needed. The lowest byte of `pattern` is ignored.
int read_to_start_code(demux_stream_t* ds, uint8_t* destination, int maxlen, int* read, uint32_t pattern) {
    // The last three bytes sit in the upper 24 bits; all ones can't match too early. 00 00 01
    // leads through FFFF0000 and FF000000 to 00000100. The value outlives a packet, so a code
    // split between two is found.
    uint32_t seen = 0xFFFFFF00;
    pattern &= 0xFFFFFF00;
    int total = 0;
    while (seen != pattern && total < maxlen) {
        int held = std::min(ds->buffer_size - ds->buffer_pos, maxlen - total);
        if (held <= 0) {
            if (!ds_fill_buffer(ds)) break;
            continue;
        }
        const uint8_t* bytes = ds->buffer + ds->buffer_pos;
        int scanned = 0;
        while (scanned < held && seen != pattern) seen = (seen | bytes[scanned++]) << 8;
        // Copies and consumes just what was scanned. That is never more than the buffer holds, so
        // no new packet is fetched here.
        demux_read_data(ds, destination ? destination + total : nullptr, scanned);
        total += scanned;
    }
    if (read) *read = total;
    return seen == pattern;
}

// Looks ahead without consuming. It uses fill_more and not ds_fill_buffer, which would replace the
// current packet. An untouched current packet counts as the next one.
double ds_get_next_pts(demux_stream_t* ds) {
    while (!ds->packs && (!ds->current || ds->buffer_pos > 0))
        if (!fill_more(ds)) return MP_NOPTS_VALUE;
    return ds->current && !ds->buffer_pos ? ds->current->pts : ds->queue.front()->pts;
}

// Tells a real silence from a jump to doubt. Up to 30 seconds pass; from 100 to 150 needs a queued
// picture between 105 and 145.
bool is_gap_in_sound(const demuxer_t& demuxer, double from, double to) {
    constexpr double certain = 30;  // seconds; a longer gap must have pictures
    constexpr double margin = 5;    // tracks rarely end at the same moment
    constexpr double lead = 3;      // pictures are sent before the sound of their time
    // With a hole from 200 to 260, a jump from 198 to 260 lies within it and isn't taken for
    // silence.
    const bool went_with_pictures = to > demuxer.hole_start && from > demuxer.hole_start - lead;
    if (went_with_pictures && to < demuxer.hole_end + 1) return false;
    return to - from <= certain || std::ranges::any_of(demuxer.video->queue, [&](const demux_packet_ptr& packet) {
               return packet->pts != MP_NOPTS_VALUE && packet->pts > from + margin && packet->pts < to - margin;
           });
}

// Returns how many input bytes were used, while `buffer` and `len` become the frame found, with
// `len` 0 if none is complete yet. Without a parser the whole input is the frame.
int ds_parse(demux_stream_t* ds, uint8_t** buffer, int* len, double pts, int64_t pos) {
    sh_common_t* sh = ds->sh;
    if (!sh || !sh->needs_parsing || !open_parser(*sh)) return *len;
    // In microseconds: the parser tells with each frame the time of the packet in which it began.
    const int64_t time = pts == MP_NOPTS_VALUE ? AV_NOPTS_VALUE : std::llround(pts * 1e6);
    // The parser writes through `buffer` and `len`, so a second call needs the input kept apart.
    const uint8_t* const input = *buffer;
    const int size = *len;
    const auto parse = [&] {
        return av_parser_parse2(sh->parser, sh->avctx, buffer, len, input, size, time, time, pos);
    };
    const int consumed = parse();
    return consumed || *len || !size ? consumed : parse();  // that of TrueHD only takes note of its first sync word
}

// Discards a half-gathered frame as well. The null pointers make a repeated call harmless and let
// ds_parse open a new parser.
void ds_clear_parser(sh_common_t* sh) {
    if (!sh) return;
    av_parser_close(sh->parser);
    sh->parser = nullptr;
    avcodec_free_context(&sh->avctx);
}
