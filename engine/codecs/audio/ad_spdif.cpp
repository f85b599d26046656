// Passes compressed sound on as it is, wrapped into IEC 61937 bursts for a receiver that decodes it.
#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/audio/af_format.h"
#include "engine/base/av_owned.h"
#include "engine/base/bit_reader.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr int io_buffer = 65536;

// One kind of sound that can be passed on, found by the dll name of the codec entry. Rate and
// channels are those of the link that carries the bursts, not of the coded sound: DTS goes out as
// 8 channels at 192000 Hz whatever it decodes to.
struct pass_through {
    const char* dll;
    AVCodecID codec;
    int burst;                          // bytes
    int sample_format, rate, channels;  // rate 0: that of the stream
};
constexpr pass_through formats[] = {
    {"aac", AV_CODEC_ID_AAC, 16384, AF_FORMAT_IEC61937_LE, 0, 2},
    {"ac3", AV_CODEC_ID_AC3, 6144, AF_FORMAT_IEC61937_LE, 0, 2},
    {"dca", AV_CODEC_ID_DTS, 32768, AF_FORMAT_IEC61937_LE, 192000, 8},
    {"eac3", AV_CODEC_ID_EAC3, 24576, AF_FORMAT_IEC61937_LE, 192000, 2},
    {"mpa", AV_CODEC_ID_MP3, 4608, AF_FORMAT_MPEG2, 0, 2},
    {"thd", AV_CODEC_ID_TRUEHD, 61440, AF_FORMAT_IEC61937_LE, 192000, 8},
};

// Keeps the muxer between calls. The muxer holds a pointer to this object for write_packet, so the
// object must stay where it is as long as lavf_ctx lives.
struct spdif_priv {
    AVFormatContext* lavf_ctx = nullptr;
    int iec61937_packet_size = 0;
    bool started = false;
    int64_t frames = 0;
    // A copy, because the data that next_frame returns belong to the queue and init ends before
    // they are used.
    std::vector<uint8_t> first;  // frame, read to learn about the stream
    // Where the muxer writes to during a call.
    uint8_t* out_buffer = nullptr;
    int out_buffer_len = 0, out_buffer_size = 0;

    ~spdif_priv() {
        if (!lavf_ctx) return;
        // A trailer may only follow a header that was written. Whatever it produces is dropped by
        // write_packet, as out_buffer_size is 0 outside decode_audio.
        if (started) av_write_trailer(lavf_ctx);
        // The buffer is freed through pb, since libavformat may have replaced the one it was
        // given. It has to go before its context, and neither is freed by avformat_free_context.
        if (lavf_ctx->pb) av_freep(&lavf_ctx->pb->buffer);
        avio_context_free(&lavf_ctx->pb);
        avformat_free_context(lavf_ctx);
    }
};

// FFmpeg has made the data constant at some time.
int write_packet(void* opaque, auto* data, int length) {
    auto& s = *static_cast<spdif_priv*>(opaque);
    // Zero or negative when there is no room, and then nothing is copied. What doesn't fit is
    // dropped, yet the full length is returned, so that the muxer doesn't take it for a write
    // error.
    const int taken = std::min(length, s.out_buffer_size - s.out_buffer_len);
    if (taken > 0) {
        memcpy(s.out_buffer + s.out_buffer_len, data, size_t(taken));
        s.out_buffer_len += taken;
    }
    return length;
}

// Sets up the muxer with write_packet as its output. On failure the context is left in s, where
// the destructor frees it.
bool open_muxer(spdif_priv& s, const pass_through& format, int rate) {
    init_avformat();
    if (avformat_alloc_output_context2(&s.lavf_ctx, nullptr, "spdif", nullptr) < 0) return false;
    auto* buffer = static_cast<uint8_t*>(av_malloc(io_buffer));
    s.lavf_ctx->pb = buffer ? avio_alloc_context(buffer, io_buffer, 1, &s, nullptr, write_packet, nullptr) : nullptr;
    if (!s.lavf_ctx->pb) {
        // No pb owns the buffer yet, so the destructor wouldn't find it.
        av_free(buffer);
        return false;
    }
    AVStream* stream = avformat_new_stream(s.lavf_ctx, nullptr);
    if (!stream) return false;
    stream->codecpar->codec_type = AVMEDIA_TYPE_AUDIO;
    stream->codecpar->codec_id = format.codec;
    stream->codecpar->sample_rate = rate;
    // This option belongs to the spdif muxer itself, hence priv_data, and must be set before the
    // header is written. The rate agrees with the table's row for DTS: 192000 * 8 / 2 = 768000
    // pairs of samples.
    if (format.codec == AV_CODEC_ID_DTS && av_opt_set_int(s.lavf_ctx->priv_data, "dtshd_rate", 768000, 0) < 0) {
        return false;
    }
    const int result = avformat_write_header(s.lavf_ctx, nullptr);
    if (result == AVERROR_PATCHWELCOME) {
        mp_msg(MSGT_DECAUDIO, MSGL_INFO, "This codec is not supported by spdifenc.\n");
    }
    s.started = result >= 0;
    return s.started;
}

// The next frame, as long as there is one. Its data belong to the queue.
struct frame_t {
    uint8_t* data = nullptr;
    int length = 0;
    double pts = MP_NOPTS_VALUE;
};

// Takes a packet, lets the parser cut a frame from it, and goes round until a frame comes out or
// the stream ends.
frame_t next_frame(sh_audio_t& sh) {
    while (true) {
        frame_t frame;
        const int taken = std::max(ds_get_packet_pts(sh.ds, &frame.data, &frame.pts), 0);
        // At the end the parser is still called, without data, to hand out what it holds; the
        // result is returned even if it is empty.
        const bool end = !frame.data && sh.ds->eof;
        frame.length = taken;
        const int consumed = ds_parse(sh.ds, &frame.data, &frame.length, frame.pts, 0);
        // Gives back what the parser left: of 1000 bytes with 400 consumed, the position goes back
        // by 600 and the next call starts there. When nothing was consumed and no frame came, the
        // packet is dropped, or the loop would read it forever.
        if (!end && (consumed || frame.length)) sh.ds->buffer_pos -= taken - consumed;
        mp_msg(MSGT_DECAUDIO, MSGL_V, "start[%p] pkt.size[%d] in_size[%d] consumed[%d] x[%d].\n",
               static_cast<void*>(frame.data), frame.length, taken, consumed, taken - consumed);
        if (frame.length > 0 || end) return frame;
    }
}

int preinit(sh_audio_t& sh) {
    sh.samplesize = 2;
    return 1;
}

int init(sh_audio_t& sh) {
    const pass_through* format = std::find_if(std::begin(formats), std::end(formats),
                                              [&](const pass_through& format) { return sh.codec->dll == format.dll; });
    if (format == std::end(formats)) return 0;
    auto& s = sh.context.make<spdif_priv>();
    // The frame is read before the muxer is opened because the parser learns the sample rate from
    // it. It is kept in s.first, so that playback doesn't lose it.
    const frame_t first = next_frame(sh);
    s.first.assign(first.data, first.data + first.length);
    note_audio_time(sh, first.pts);
    int rate = sh.parser ? sh.avctx->sample_rate : sh.samplerate;
    // A rate of 0, when none is known, is caught here as well.
    if (rate < 44100) {
        mp_msg(MSGT_DECAUDIO, MSGL_INFO, "This stream sample_rate[%d Hz] may be broken. Force reset 48000Hz.\n", rate);
        rate = 48000;
    }
    if (!open_muxer(s, *format, rate)) return 0;
    s.iec61937_packet_size = format->burst;
    // The rate of the coded stream, not of the bursts, which take more room.
    if (sh.parser && sh.avctx->bit_rate) sh.i_bps = int(sh.avctx->bit_rate / 8);
    sh.samplerate = format->rate ? format->rate : rate;
    sh.channels = format->channels;
    sh.sample_format = format->sample_format;
    return 1;
}

// Receivers want the header that MP4 and Matroska keep apart from the frames. Empty when none is missing.
std::vector<uint8_t> adts_header(const sh_audio_t& sh, std::span<const uint8_t> frame) {
    const bool in_record = sh.wf.extra_size();
    // The fields read here are only meaningful for AAC; for other codecs the test of the dll below
    // discards them.
    bit_reader setup(in_record ? std::span<const uint8_t>(sh.wf.extra(), sh.wf.extra_size()) : sh.codecdata);
    unsigned type = setup.get(5);
    const unsigned rate = setup.get(4), channels = setup.get(4);
    if (type == 5 || type == 29) type = 2;  // the receiver finds the extensions by itself
    const size_t size = frame.size() + 7;
    // A frame that starts with 0xFF is taken to have its header already. The type minus one has
    // two bits in the header and the size thirteen, so larger values can't be written. An AAC
    // frame must not be empty, as its first byte is read.
    if (sh.codec->dll != "aac" || frame[0] == 0xFF || type < 1 || type > 4 || size >> 13) return {};
    // For type 2, rate index 3, 2 channels and a frame of 200 bytes the size is 207, and the
    // header becomes FF F1 4C 80 19 FF FC.
    return {0xFF,
            0xF1,
            uint8_t((type - 1) << 6 | rate << 2 | channels >> 2),
            uint8_t(channels << 6 | size >> 11),
            uint8_t(size >> 3),
            uint8_t(size << 5 | 0x1F),
            0xFC};
}

bool wrap(sh_audio_t& sh, spdif_priv& s, std::span<const uint8_t> frame) {
    const std::vector<uint8_t> header = adts_header(sh, frame);
    const av_owned<AVPacket> packet(av_packet_alloc());
    if (!packet || av_new_packet(packet.get(), int(header.size() + frame.size())) < 0) return false;
    std::ranges::copy(frame, std::ranges::copy(header, packet->data).out);
    // A plain count of frames, which gives the muxer rising timestamps; the real times go through
    // note_audio_time.
    packet->pts = packet->dts = s.frames++;
    const int before = s.out_buffer_len;
    const bool written = av_write_frame(s.lavf_ctx, packet.get()) >= 0;
    // Without this the burst could stay in the io_buffer and come out in a later call, or get lost
    // between calls.
    avio_flush(s.lavf_ctx->pb);
    // Counts what reached the buffer, which may be nothing for a frame the muxer holds back, and
    // which counts even if the write failed.
    sh.pts_bytes += s.out_buffer_len - before;
    return written;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int maxlen) {
    auto& s = sh.context.get<spdif_priv>();
    s.out_buffer = buffer;
    s.out_buffer_size = maxlen;
    s.out_buffer_len = 0;
    // Goes on until minlen is reached, but only while more than a whole burst has room, since
    // write_packet would cut one that doesn't fit. For AC-3 with a minlen of 8192 and enough room,
    // two bursts make 12288 bytes.
    while (s.out_buffer_len + s.iec61937_packet_size < maxlen && s.out_buffer_len < minlen) {
        if (!s.first.empty()) {
            // The exchange empties s.first, so the frame goes out once and the next round reads
            // from the queue. Its time was noted in init.
            if (!wrap(sh, s, std::exchange(s.first, {}))) break;
            continue;
        }
        const frame_t frame = next_frame(sh);
        if (frame.length <= 0) break;
        note_audio_time(sh, frame.pts);
        if (!wrap(sh, s, {frame.data, size_t(frame.length)})) break;
    }
    s.out_buffer_size = 0;  // nothing may be written between the calls
    return s.out_buffer_len;
}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_RESYNC_STREAM && command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    if (command == ADCTRL_RESYNC_STREAM) {
        // The frame kept by init and the bytes in the parser come from the old place. Both
        // commands then go on to drop one packet.
        sh.context.get<spdif_priv>().first.clear();
        ds_clear_parser(&sh);
    }
    uint8_t* start;
    double pts;
    ds_get_packet_pts(sh.ds, &start, &pts);
    return CONTROL_TRUE;
}

const mp_codec_info_t info = {.name = "libavformat/spdifenc audio pass-through decoder.",
                              .short_name = "spdif",
                              .maintainer = "",
                              .author = "",
                              .comment = "For ALL hardware decoders"};

}  // namespace

extern const ad_functions_t mpcodecs_ad_spdif = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
