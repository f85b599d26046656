// MPEG audio by the engine's own decoder.
#include <cstring>
#include <deque>
#include <utility>

#include "engine/audio/af_format.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"
#include "engine/mpegaudio/decoder.h"
#include "engine/mpegaudio/frame_search.h"

namespace {

constexpr int sample_bytes = 4;  // both channels
constexpr int most_samples = 1152;
constexpr size_t look_ahead = 65536;  // bytes in which the first frame must lie
constexpr size_t convincing_frames = 3;
constexpr int64_t most_video_ahead = 32 << 20;  // bytes that may pile up meanwhile

struct packet_time {
    int64_t start;  // among the bytes that wait; negative once it has begun
    double pts;
};

struct mpeg_audio {
    mpegaudio::decoder decoder;
    std::vector<uint8_t> input;
    size_t used = 0;      // of the input
    size_t MP3_fpos = 0;  // bytes since the start or the last seek
    std::deque<packet_time> times;
    std::optional<mp3_header> previous;  // none after junk

    std::span<const uint8_t> waiting() const { return std::span(input).subspan(used); }
    void drop(size_t count) {
        used += count;
        MP3_fpos += count;
        for (packet_time& time : times) time.start -= int64_t(count);
        while (times.size() > 1 && times[1].start <= 0) times.pop_front();
    }
    // A packet's time is that of the first frame that begins in it.
    double* due_time() { return !times.empty() && times[0].start <= 0 ? &times[0].pts : nullptr; }
};

bool take_packet(sh_audio_t& sh, mpeg_audio& s) {
    uint8_t* start = nullptr;
    double pts = MP_NOPTS_VALUE;
    const int length = ds_get_packet_pts(sh.ds, &start, &pts);
    if (length < 0) return false;
    s.input.erase(s.input.begin(), s.input.begin() + long(std::exchange(s.used, 0)));
    s.times.push_back({int64_t(s.input.size()), pts});
    s.input.insert(s.input.end(), start, start + length);
    return true;
}

// Leaves the frame at the start of the bytes that wait. Its size is 0 at the end.
mpegaudio::found_frame next_frame(sh_audio_t& sh, mpeg_audio& s) {
    for (bool at_end = false;; at_end = !take_packet(sh, s)) {
        const auto frame = mpegaudio::find_frame(s.waiting(), s.previous, at_end && sh.ds->eof);
        s.drop(frame.junk);
        if (frame.junk) s.previous.reset();
        if (frame.size) s.previous = frame.header;
        if (frame.size || at_end) return frame;
    }
}

// One frame a call, so that the front end finds the padding at its ends.
int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    auto& s = sh.context.get<mpeg_audio>();
    const auto [junk, size, header] = next_frame(sh, s);
    const int length = header.samples_per_frame * sample_bytes;
    if (!size || length > maxlen) return -1;
    if (header.samplerate != sh.samplerate) {
        sh.samplerate = header.samplerate;
        sh.o_bps = sh.samplerate * sample_bytes;
        return 0;  // the filters must hear of it before the first sample
    }
    if (double* pts = s.due_time()) {
        if (audio_gap(sh, *pts)) return -1;
        note_audio_time(sh, std::exchange(*pts, MP_NOPTS_VALUE));
    }
    if (int(size) < mp_get_mp3_header(s.waiting().data(), nullptr))
        mp_msg(MSGT_DECAUDIO, MSGL_V, "\nBroken frame at 0x%zX\n", s.MP3_fpos);
    using enum mpegaudio::heard_channels;
    int16_t samples[2 * most_samples];
    s.decoder.decode(header, s.waiting().first(size),
                     heard_channel == 1   ? left
                     : heard_channel == 2 ? right
                                          : both,
                     samples);
    s.drop(size);
    memcpy(buffer, samples, size_t(length));
    sh.pts_bytes += length;
    return length;
}

const demux_packet_t* peek_packet(demux_stream_t& ds, size_t index) {
    while (ds.queue.size() <= index) {
        if (ds.demuxer->video->bytes > most_video_ahead || !demux_fill_buffer(ds.demuxer, &ds)) return nullptr;
    }
    return ds.queue[index].get();
}

// Takes nothing from the queue, so that another decoder can have all that this one doesn't know (free format).
std::optional<mp3_header> peek_first_header(demux_stream_t& ds) {
    std::vector<uint8_t> bytes;
    if (ds.buffer_pos < ds.buffer_size) bytes.assign(ds.buffer + ds.buffer_pos, ds.buffer + ds.buffer_size);
    std::optional<mp3_header> first, previous;
    for (size_t next = 0, start = 0, in_a_row = 0; start < look_ahead;) {
        if (mpegaudio::is_free_format(bytes)) return {};
        const auto frame = mpegaudio::find_frame(std::span(bytes).subspan(start), previous, false);
        start += frame.junk + frame.size;
        if (frame.junk) previous.reset();
        if (frame.size) {
            if (!previous) first = frame.header;
            in_a_row = previous ? in_a_row + 1 : 1;
            previous = frame.header;
            if (in_a_row == convincing_frames) return first;
        } else if (const demux_packet_t* packet = peek_packet(ds, next++)) {
            bytes.insert(bytes.end(), packet->buffer, packet->buffer + packet->len);
        } else {
            return previous ? first : std::nullopt;
        }
    }
    return {};
}

void MP3_PrintHeader(const mp3_header& header, std::span<const uint8_t> frame) {
    constexpr const char* versions[] = {"1.0", "2.0", "2.5"};
    constexpr const char* layers[] = {"???", "I", "II", "III"};
    constexpr const char* modes[] = {"Stereo", "Joint-Stereo", "Dual-Channel", "Single-Channel"};
    const auto answer = [](bool yes) { return yes ? "Yes" : "No"; };
    mp_msg(MSGT_DECAUDIO, MSGL_V, "\rMPEG %s, Layer %s, %d Hz %d kbit %s, BPF: %zu\n", versions[header.rate_index / 3],
           layers[header.layer], header.samplerate, header.bitrate, modes[header.mode], frame.size());
    mp_msg(MSGT_DECAUDIO, MSGL_V, "Channels: %d, copyright: %s, original: %s, CRC: %s, emphasis: %d\n", header.channels,
           answer(frame[3] & 8), answer(frame[3] & 4), answer(header.has_crc), frame[3] & 3);
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = most_samples * sample_bytes;
    return 1;
}

int init(sh_audio_t& sh) {
    const auto header = peek_first_header(*sh.ds);
    if (!header) return 0;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "mp3lib: using generic C decore!\n");
    auto& s = sh.context.make<mpeg_audio>();
    mp_msg(MSGT_DECAUDIO, MSGL_V, "MP3lib: init layer2&3 finished, tables done\n");
    if (const auto frame = next_frame(sh, s); frame.size) MP3_PrintHeader(frame.header, s.waiting().first(frame.size));
    sh.channels = sh.samplesize = 2;
    sh.sample_format = AF_FORMAT_S16_NE;
    sh.samplerate = header->samplerate;
    sh.o_bps = sh.samplerate * sample_bytes;
    // The container knows the mean of a variable rate.
    sh.i_bps = sh.wf && sh.wf->nAvgBytesPerSec ? int(sh.wf->nAvgBytesPerSec) : header->bitrate * 125;
    sh.a_buffer_len = std::max(0, decode_audio(sh, sh.a_buffer.data(), 1, int(sh.a_buffer.size())));
    return 1;
}

// It is decoded all the same: the next frame builds on it.
void skip_frame(sh_audio_t& sh, mpeg_audio& s) {
    const auto [junk, size, header] = next_frame(sh, s);
    if (!size) return;
    int16_t unheard[2 * most_samples];
    s.decoder.decode(header, s.waiting().first(size), mpegaudio::heard_channels::both, unheard);
    if (double* pts = s.due_time()) *pts = MP_NOPTS_VALUE;
    s.drop(size);
}

int control(sh_audio_t& sh, int command, void*) {
    if (command == ADCTRL_RESYNC_STREAM) {
        sh.context.get<mpeg_audio>() = {};
    } else if (command == ADCTRL_SKIP_FRAME) {
        skip_frame(sh, sh.context.get<mpeg_audio>());
    } else {
        return CONTROL_UNKNOWN;
    }
    return CONTROL_TRUE;
}

const mp_codec_info_t info = {
    .name = "MPEG layer-2, layer-3", .short_name = "mp3lib", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_mp3lib = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
