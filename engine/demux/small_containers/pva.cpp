// PVA, as DVB cards record it: small packets with pieces of MPEG-2 video, or of MPEG audio in PES packets.
#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/headers/pes_header.h"
#include "engine/demux/mpeg/frame_cutter.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// Splits a PVA stream into MPEG-2 pictures and MPEG audio. Opening syncs to a packet head, surveys
// the first part for the tracks and the earliest time, and reads the tail for the length. After
// that each fill call takes one payload from `pva_get_payload`: picture bytes pass through the
// frame cutter, which queues whole pictures, while sound bytes are queued as they come. Everything
// reads through the one window in the private state, so a change of position in play goes through
// `jump`, which also drops what was half collected.
constexpr int VIDEO = 1, AUDIO = 2, PAYLOAD_START = 0x10;
constexpr size_t MARK_SIZE = 5, HEAD_SIZE = 8, LONGEST_SEARCH = 6144;
constexpr int64_t FIRST_PART = 1 << 20, SHORTEST_TAIL = 64 << 10, LONGEST_TAIL = 4 << 20;
constexpr double SOUND_PREROLL = 0.2;

struct pva_payload_t {
    int64_t offset;
    int type;
    double pts = MP_NOPTS_VALUE;  // of what begins with `bytes`
    byte_span pre_bytes = {};     // the end of the picture before
    byte_span bytes = {};
};

struct pva_demux_state_t {
    explicit pva_demux_state_t(stream_t* stream) : window(stream) {}

    byte_window window;
    // Set by the first time met and kept through seeks, so that all times count from the same
    // base.
    std::optional<int64_t> first_ticks;
    mpeg::video_traits traits;
    std::optional<mpeg::frame_cutter> cutter;  // from the first picture with a time on
    // Reused from call to call, and holds the bytes handed to the cutter with room behind them.
    std::vector<uint8_t> padded;
    bool has_sound_time = false;
    double last_time = 0;

    // The times of pictures have 32 bits, and start again every 13 hours; those of sound have one more.
    double seconds(int64_t ticks) {
        // Times up to 2^24 ticks before the first one count as earlier, not as a whole round
        // later.
        constexpr int64_t EARLIER = 1 << 24;
        // The cast drops the extra bit of sound times, so that either kind of time can set the
        // base.
        if (!first_ticks) first_ticks = uint32_t(ticks);
        // With a first time of 1000, 400 ticks stay 400. With a first time of 2^32 - 16, 16 ticks
        // become 2^32 + 16, since the 32-bit difference is 32 and the sum is done in 64 bits.
        return double(*first_ticks + uint32_t(ticks - *first_ticks + EARLIER) - EARLIER) / PES_CLOCK;
    }
};

bool is_head(byte_span bytes) {
    return bytes.size() >= MARK_SIZE && bytes[0] == 'A' && bytes[1] == 'V' && bytes[4] == 0x55;
}

bool pva_sync(byte_window& window) {
    // The extra bytes let a mark that begins at the last searched offset be seen whole.
    const byte_span bytes = window.peek(LONGEST_SEARCH + MARK_SIZE);
    for (size_t at = 0; at < std::min(bytes.size(), LONGEST_SEARCH); at++) {
        if (!is_head(bytes.subspan(at))) continue;
        window.skip(int64_t(at));
        return true;
    }
    // The window has not moved then, and the caller decides whether this is the end or damage.
    return false;
}

// Some recorders don't mark where a PES packet begins.
void read_sound(pva_demux_state_t& priv, pva_payload_t& payload, bool is_marked) {
    // When no valid PES header stands here, the payload continues the packet before: it keeps all
    // its bytes and gets no time.
    const pes_header header = parse_pes_header(payload.bytes);
    if (header.fault != pes_fault::none) return;
    if (!is_marked)
        mp_msg(MSGT_DEMUX, MSGL_V,
               "demux_pva: suspecting non signaled audio PES packet start. Maybe file by MultiDec?\n");
    if (header.pts)
        payload.pts = priv.seconds(*header.pts);
    else
        mp_msg(MSGT_DEMUX, MSGL_V, "Audio PES packet does not contain PTS. (pes_head_len=%d)\n", header.size - 9);
    // The header may claim more than this payload holds; the limit then leaves no bytes instead of
    // a span out of range.
    payload.bytes = payload.bytes.subspan(std::min(size_t(header.size), payload.bytes.size()));
}

// Valid until the next call. Nothing at the end, and where no packet follows.
std::optional<pva_payload_t> pva_get_payload(pva_demux_state_t& priv) {
    byte_window& window = priv.window;
    // When waiting isn't allowed, callers get the same answer as at the end, and their loops stop.
    if (!may_wait()) return {};
    if (const byte_span head = window.peek(HEAD_SIZE); head.size() < HEAD_SIZE) {
        mp_msg(MSGT_DEMUX, MSGL_V, "demux_pva: pva_get_payload() detected stream->eof!!!\n");
        return {};
    } else if (!is_head(head)) {
        mp_msg(MSGT_DEMUX, MSGL_V, "demux_pva: pva_get_payload() missed a SyncWord at %lld!! Trying to sync...\n",
               static_cast<long long>(window.tell()));
        if (!pva_sync(window)) {
            // With fewer bytes than a full search left, it is only the tail of the file and no
            // cause for an error message.
            if (window.peek(LONGEST_SEARCH).size() >= LONGEST_SEARCH)
                mp_msg(MSGT_DEMUX, MSGL_ERR, "demux_pva: couldn't sync! (broken file?)\n");
            return {};
        }
    }
    pva_payload_t payload{.offset = window.tell()};
    byte_reader head = window.read(HEAD_SIZE);
    // Behind the two letters come the type, two bytes that are passed over, the flags and the
    // 16-bit length of the body.
    head.skip(2);
    payload.type = head.u8();
    head.skip(2);
    const int flags = head.u8();
    byte_reader body = window.read(head.be16());
    if (payload.type == VIDEO && flags & PAYLOAD_START) {
        const uint32_t ticks = body.be32();
        // The low two flag bits count bytes that still belong to the picture before. With flags
        // 0x12 and a body of 100 bytes, 4 are the time, 2 go to `pre_bytes` and 94 are left for
        // `bytes`.
        payload.pre_bytes = body.bytes(flags & 3);
        // A body that is too short must not reach `seconds`, where it could set the base of all
        // times.
        if (!body.failed()) payload.pts = priv.seconds(ticks);
    }
    payload.bytes = body.rest();
    if (payload.type == AUDIO) read_sound(priv, payload, flags & PAYLOAD_START);
    return payload;
}

bool begins_key_picture(const pva_payload_t& payload) {
    if (payload.type != VIDEO || payload.pts == MP_NOPTS_VALUE) return false;
    const byte_span bytes = payload.bytes;
    // The first picture header decides. Its type is the three bits behind the 10-bit temporal
    // reference, so a byte of 0x0F at `at + 5` gives 1, an intra picture.
    for (size_t at = mpeg::find_start_code(bytes); at + 5 < bytes.size(); at = mpeg::find_start_code(bytes, at + 4))
        if (bytes[at + 3] == 0) return (bytes[at + 5] >> 3 & 7) == 1;
    return false;
}

void cut_pictures(pva_demux_state_t& priv, byte_span bytes, double pts) {
    // Without a cutter the bytes are dropped, which passes over pieces of a picture whose
    // beginning wasn't read.
    if (!priv.cutter || bytes.empty()) return;
    priv.padded.assign(bytes.begin(), bytes.end());
    // The padding is zeroed, and isn't counted in the span that goes to the cutter.
    priv.padded.resize(bytes.size() + MP_INPUT_BUFFER_PADDING_SIZE);
    priv.cutter->add({priv.padded.data(), bytes.size()}, pts);
}

void jump(pva_demux_state_t& priv, int64_t position) {
    priv.window.seek(position);
    // Pictures start again at the next payload with a time, and sound waits for a time of its own.
    priv.cutter.reset();
    priv.has_sound_time = false;
}

struct first_part {
    // Larger than any time, so `std::min` takes the first one; if it stays, no time was met.
    double start = HUGE_VAL;
    bool has_sound = false;
};

// Reads until both tracks are known, and goes back.
first_part survey(pva_demux_state_t& priv) {
    first_part found;
    const int64_t start = priv.window.tell();
    // The pictures are thrown away: this cutter only serves to fill `traits`.
    priv.cutter.emplace(mpeg::ES_MPEG2, priv.traits, [](demux_packet_ptr) {});
    while (!(found.has_sound && priv.traits.width) && priv.window.tell() < start + FIRST_PART) {
        const auto payload = pva_get_payload(priv);
        if (!payload) break;
        // The earliest time of either kind, as sound and pictures needn't begin together.
        if (payload->pts != MP_NOPTS_VALUE) found.start = std::min(found.start, payload->pts);
        found.has_sound |= payload->type == AUDIO;
        if (payload->type == VIDEO && !priv.traits.width) cut_pictures(priv, payload->bytes, payload->pts);
    }
    priv.cutter->finish();
    jump(priv, start);
    return found;
}

void find_length(demuxer_t& demuxer, pva_demux_state_t& priv) {
    const int leading = demuxer.v_streams[0] ? VIDEO : AUDIO;
    double last = MP_NOPTS_VALUE;
    // Tries the last 64 KiB, 256 KiB, 1 MiB and 4 MiB until one of them holds a time of the
    // leading track.
    for (int64_t size = SHORTEST_TAIL; size <= LONGEST_TAIL && last == MP_NOPTS_VALUE; size *= 4) {
        priv.window.seek(std::max(demuxer.movi_end - size, demuxer.movi_start));
        while (const auto payload = pva_get_payload(priv))
            if (payload->type == leading) last = std::max(last, payload->pts);
    }
    // The last picture is shown for one more frame: from 10 s to 69.96 s at 25 pictures a second
    // makes 60 s.
    if (last > demuxer.start_time)
        demuxer.duration = last - demuxer.start_time + (leading == VIDEO ? demuxer.v_streams[0]->frametime : 0);
    // A plain seek is enough here, since nothing was given to a cutter.
    priv.window.seek(demuxer.movi_start);
}

int pva_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for PVA\n");
    // Zeroed, so that a short read can't look like a mark.
    uint8_t mark[MARK_SIZE] = {};
    stream_read(demuxer.stream, mark, sizeof mark);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, is_head(mark) ? "Success: PVA\n" : "Failed: PVA\n");
    return is_head(mark) ? DEMUXER_TYPE_PVA : 0;
}

demuxer_t* demux_open_pva(demuxer_t& demuxer) {
    stream_seek(demuxer.stream, demuxer.movi_start);
    auto& priv = demuxer.priv.make<pva_demux_state_t>(demuxer.stream);
    const first_part found = pva_sync(priv.window) ? survey(priv) : first_part();
    if (!priv.traits.width && !found.has_sound) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Not a PVA file.\n");
        return nullptr;
    }
    mp_msg(MSGT_DEMUXER, MSGL_INFO, "Opened PVA demuxer...\n");
    if (const mpeg::video_traits& traits = priv.traits; traits.width) {
        sh_video_t& sh = add_only_video(demuxer, mpeg::ES_MPEG2, traits.width, traits.height, traits.fps);
        sh.av_codec = AV_CODEC_ID_MPEG2VIDEO;
        sh.i_bps = traits.bytes_per_second;
    }
    // Payloads are cut by packet and not by audio frame, so the frames have to be found again.
    if (found.has_sound) add_only_audio(demuxer, mpeg::ES_MPEG_AUDIO).needs_parsing = 1;
    // A first relative seek thus counts from the start of the film.
    priv.last_time = demuxer.start_time = found.start == HUGE_VAL ? 0 : found.start;
    demuxer.seekable = is_seekable_file(demuxer.stream);
    if (demuxer.seekable) find_length(demuxer, priv);
    return &demuxer;
}

int demux_pva_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<pva_demux_state_t>();
    const auto payload = pva_get_payload(priv);
    if (!payload) {
        // At the end the cutter may still hold a picture. It is flushed and 1 returned; the next
        // call finds no cutter and returns 0.
        if (!priv.cutter) return 0;
        priv.cutter->finish();
        priv.cutter.reset();
        return 1;
    }
    demuxer.filepos = payload->offset;
    const bool has_time = payload->pts != MP_NOPTS_VALUE;
    if (has_time) priv.last_time = payload->pts;
    if (payload->type == VIDEO && demuxer.video->sh) {
        // These bytes complete the picture before, so they go in ahead of the new time.
        cut_pictures(priv, payload->pre_bytes, MP_NOPTS_VALUE);
        if (has_time && !priv.cutter)
            priv.cutter.emplace(mpeg::ES_MPEG2, priv.traits, [&demuxer](demux_packet_ptr picture) {
                ds_add_packet(demuxer.video, std::move(picture));
            });
        cut_pictures(priv, payload->bytes, payload->pts);
    } else if (payload->type == AUDIO && demuxer.audio->sh && (priv.has_sound_time |= has_time) &&
               !payload->bytes.empty()) {
        // Sound gets here only from the first payload with a time after a jump on.
        if (auto packet = packet_of(payload->bytes, payload->pts, payload->offset))
            ds_add_packet(demuxer.audio, std::move(packet));
    }
    return 1;
}

void demux_seek_pva(demuxer_t& demuxer, float x, float, int flags) {
    auto& priv = demuxer.priv.get<pva_demux_state_t>();
    const bool by_picture = demuxer.video->sh;
    // Finds the first place in [from, limit) where play can begin: a key picture, or sound with a
    // time when there are no pictures.
    const auto find = [&](int64_t from, int64_t limit) -> std::optional<seek_point> {
        priv.window.seek(from);
        if (!pva_sync(priv.window)) return {};
        while (const auto payload = pva_get_payload(priv)) {
            if (payload->offset >= limit) break;
            if (by_picture ? begins_key_picture(*payload) : payload->type == AUDIO && payload->pts != MP_NOPTS_VALUE)
                return seek_point{payload->pts, payload->offset};
        }
        return {};
    };
    priv.last_time = seek_target(demuxer, x, flags, priv.last_time);
    const seek_point first{demuxer.start_time, demuxer.movi_start},
        end{demuxer.start_time + demuxer.duration, demuxer.movi_end};
    // Sound alone starts 0.2 s early.
    const double target = priv.last_time - (by_picture ? 0 : SOUND_PREROLL);
    // The search moves the window about, so the jump comes last. A target at or before the start
    // needs no search.
    jump(priv, priv.last_time > first.time ? bisect_by_time(first, end, target, find).pos : first.pos);
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_pva = {
    .info = "PVA demuxer",
    .name = "pva",
    .shortdesc = "PVA",
    .author = "",
    .comment = "streams from DVB cards",
    .type = DEMUXER_TYPE_PVA,
    .safe_check = 0,
    .check_file = pva_check_file,
    .fill_buffer = demux_pva_fill_buffer,
    .open = demux_open_pva,
    .seek = demux_seek_pva,
    .control = control_timed_packets,
    .frames = video_frames::mpeg12,
};
