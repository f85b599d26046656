// Audio decoding by FFmpeg.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/audio/af_format.h"
#include "engine/base/av_owned.h"
#include "engine/base/byte_reader.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/frame_samples.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/riff/codec_tags.h"

namespace {

constexpr AVRational microseconds{1, 1000000};
constexpr int most_damaged_packets = 50;            // in one call, so that a file of rubbish doesn't hold the engine
constexpr int largest_padded_frame = 5760 * 8 * 4;  // bytes: 120 ms of Opus in eight channels

struct output_t {
    int samplerate = 0, channels = 0, sample_format = 0;
    bool operator==(const output_t&) const = default;
};

struct ffmpeg_audio {
    av_owned<AVCodecContext> context;
    av_owned<AVFrame> frame{av_frame_alloc()};
    av_owned<AVPacket> packet{av_packet_alloc()};
    bool draining = false;

    // The frame that is being handed out.
    frame_samples samples;
    size_t taken = 0;  // bytes
    output_t output;
    double pts = MP_NOPTS_VALUE;

    int first_rate = 0;  // what the decoder said at its first frame
};

// The container's word on the sample rate counts, unless the stream changes its rate on the way. Of AAC and DTS it may
// tell the rate with an extension that isn't there, or the one without.
int output_rate(const sh_audio_t& sh, ffmpeg_audio& s) {
    const int decoded = s.frame->sample_rate, container = sh.wf ? int(sh.wf->nSamplesPerSec) : 0;
    if (!s.first_rate) s.first_rate = decoded;
    const AVCodecID codec = s.context->codec_id;
    if (codec == AV_CODEC_ID_AAC && decoded == 2 * container && sh.samplerate != decoded)
        mp_msg(MSGT_DECAUDIO, MSGL_WARN, "Ignoring broken container sample rate for AAC with SBR\n");
    const bool has_extensions = codec == AV_CODEC_ID_AAC || codec == AV_CODEC_ID_DTS;
    return !container || has_extensions || decoded != s.first_rate ? decoded : container;
}

bool convert_frame(const sh_audio_t& sh, ffmpeg_audio& s) {
    s.taken = 0;
    s.samples.bytes.clear();
    const int rate = output_rate(sh, s);
    if (rate < 1 || rate > highest_sample_rate || !s.samples.take(*s.frame)) return false;
    // Some decoders know of a delay that no container tells.
    if (const AVFrameSideData* side = av_frame_get_side_data(s.frame.get(), AV_FRAME_DATA_SKIP_SAMPLES))
        sh.ds->skip_start = std::max(sh.ds->skip_start, int(byte_reader({side->data, side->size}).le32()));
    s.output = {rate, s.samples.channels, s.samples.format};
    s.pts = s.frame->pts == AV_NOPTS_VALUE ? MP_NOPTS_VALUE : double(s.frame->pts) * av_q2d(microseconds);
    return true;
}

int64_t to_microseconds(double time) {
    return time == MP_NOPTS_VALUE ? AV_NOPTS_VALUE : std::llround(time * microseconds.den);
}

enum class sent { packet, damaged, end };

// Gives the decoder the next packet, or the end of the stream.
sent send_packet(sh_audio_t& sh, ffmpeg_audio& s) {
    AVPacket& packet = *s.packet;
    double pts = MP_NOPTS_VALUE;
    uint8_t* start = nullptr;
    int length = std::max(ds_get_packet_pts(sh.ds, &start, &pts), 0);
    const bool end = !start && sh.ds->eof;
    const int taken = length;
    // At the end the parser gives what it has kept for the last frame.
    const int consumed = ds_parse(sh.ds, &start, &length, pts, 0);
    if (consumed || length) sh.ds->buffer_pos -= taken - consumed;
    if (length <= 0) {
        if (!end) return sent::packet;
        if (s.draining) return sent::end;
        s.draining = true;
        avcodec_send_packet(s.context.get(), nullptr);
        return sent::packet;
    }
    if (s.draining) {  // more has come after all
        s.draining = false;
        avcodec_flush_buffers(s.context.get());
    }
    // FFmpeg's own packets need no copy, and may bring new setup data.
    const AVPacket* original = sh.ds->current ? sh.ds->current->av : nullptr;
    if (original && start == original->data && length == original->size) {
        av_packet_ref(&packet, original);
    } else {
        packet.data = start;
        packet.size = length;
    }
    // The decoder of TrueHD can't make out mono and stereo by itself.
    if (sh.parser && !s.context->ch_layout.nb_channels)
        av_channel_layout_copy(&s.context->ch_layout, &sh.avctx->ch_layout);
    packet.flags = AV_PKT_FLAG_KEY;
    packet.pts = packet.dts = sh.parser ? sh.parser->pts : to_microseconds(pts);
    const int result = avcodec_send_packet(s.context.get(), &packet);
    av_packet_unref(&packet);
    return result < 0 ? sent::damaged : sent::packet;
}

bool next_frame(sh_audio_t& sh, ffmpeg_audio& s) {
    for (int damaged = 0; damaged < most_damaged_packets;) {
        const int result = avcodec_receive_frame(s.context.get(), s.frame.get());
        if (result == 0 && s.frame->nb_samples == 0) continue;
        if (result == 0 && convert_frame(sh, s)) return true;
        sent next = sent::damaged;
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) next = send_packet(sh, s);
        if (next == sent::end) return false;
        if (next == sent::damaged) {
            mp_msg(MSGT_DECAUDIO, MSGL_V, "lavc_audio: error\n");
            damaged++;
        }
    }
    return false;
}

// One frame a call, so that the front end finds the padding at its ends.
int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    auto& s = sh.context.get<ffmpeg_audio>();
    if (s.taken == s.samples.bytes.size() && !next_frame(sh, s)) return -1;
    if (s.output != output_t{sh.samplerate, sh.channels, sh.sample_format}) {
        sh.samplerate = s.output.samplerate;
        sh.channels = s.output.channels;
        sh.sample_format = s.output.sample_format;
        sh.samplesize = af_fmt2bits(sh.sample_format) / 8;
        sh.o_bps = sh.samplerate * sh.channels * sh.samplesize;
        return 0;  // the filters must hear of it before the first sample
    }
    if (s.taken == 0) {
        if (audio_gap(sh, s.pts)) return -1;
        note_audio_time(sh, s.pts);
    }
    const int frame_size = sh.channels * sh.samplesize;
    const int count = std::min(int(s.samples.bytes.size() - s.taken), maxlen / frame_size * frame_size);
    if (count <= 0) return -1;
    memcpy(buffer, s.samples.bytes.data() + s.taken, size_t(count));
    s.taken += size_t(count);
    sh.pts_bytes += count;
    return count;
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = largest_padded_frame;
    return 1;
}

void copy_setup_data(const sh_audio_t& sh, AVCodecContext& context) {
    const uint8_t* data = sh.codecdata.data();
    size_t size = sh.codecdata.size();
    if (sh.wf && sh.wf->cbSize && sh.wf.extra_size()) {
        data = sh.wf.extra();
        size = std::min<size_t>(sh.wf->cbSize, sh.wf.extra_size());
    }
    if (!size) return;
    context.extradata = static_cast<uint8_t*>(av_mallocz(size + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata) return;
    memcpy(context.extradata, data, size);
    context.extradata_size = int(size);
}

int init(sh_audio_t& sh) {
    mp_msg(MSGT_DECAUDIO, MSGL_V, "FFmpeg's libavcodec audio codec\n");
    init_avcodec();
    const std::string& name = sh.codec->dll;  // none: whatever the stream needs
    const AVCodecID id = mp_stream_codec_id(sh, true);
    const AVCodec* codec = name.empty() ? avcodec_find_decoder(id) : avcodec_find_decoder_by_name(name.c_str());
    if (!codec) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "Cannot find codec '%s' in libavcodec...\n", name.c_str());
        return 0;
    }
    // Phones put several frames into a packet, and the decoder only takes the first.
    if (codec->id == AV_CODEC_ID_AMR_NB || codec->id == AV_CODEC_ID_AMR_WB) sh.needs_parsing = 1;
    auto& s = sh.context.make<ffmpeg_audio>();
    s.context.reset(avcodec_alloc_context3(codec));
    if (!s.context || !s.frame || !s.packet) return 0;
    AVCodecContext& context = *s.context;
    int channels = sh.channels;
    context.sample_rate = sh.samplerate;
    context.bit_rate = int64_t(sh.i_bps) * 8;
    if (sh.wf) {
        channels = sh.wf->nChannels;
        context.sample_rate = int(sh.wf->nSamplesPerSec);
        context.bit_rate = int64_t(sh.wf->nAvgBytesPerSec) * 8;
        // 1 is what containers say without blocks; but WMA always has them, and silence fits into one byte.
        const bool has_blocks =
            sh.wf->nBlockAlign > 1 || codec->id == AV_CODEC_ID_WMAV1 || codec->id == AV_CODEC_ID_WMAV2;
        context.block_align = has_blocks ? sh.wf->nBlockAlign : 0;
        context.bits_per_coded_sample = sh.wf->wBitsPerSample;
    }
    if (channels > 0) context.ch_layout = {.order = AV_CHANNEL_ORDER_UNSPEC, .nb_channels = channels};
    if (const uint32_t speakers = speakers_of(sh)) av_channel_layout_from_mask(&context.ch_layout, speakers);
    context.codec_tag = sh.format;
    context.pkt_timebase = microseconds;
    context.flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;  // the front end cuts the padding off
    copy_setup_data(sh, context);

    AVDictionary* options = nullptr;
    av_dict_set(&options, "drc_scale", std::to_string(drc_level).c_str(), 0);
    const bool opened = avcodec_open2(&context, codec, &options) >= 0;
    av_dict_free(&options);
    if (!opened) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "Could not open codec.\n");
        return 0;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_V, "INFO: libavcodec \"%s\" init OK!\n", codec->name);

    // MACE packs six samples into two bytes, or into one.
    if (sh.wf && (sh.format == MKTAG('M', 'A', 'C', '3') || sh.format == MKTAG('M', 'A', 'C', '6'))) {
        sh.ds->ss_div = sh.format == MKTAG('M', 'A', 'C', '3') ? 6 : 12;
        sh.ds->ss_mul = 2u * sh.wf->nChannels;
    }

    sh.sample_format = AF_FORMAT_NOT_SET;
    for (int tries = 0; tries < 6 && sh.a_buffer_len <= 0; tries++) {
        sh.a_buffer_len = std::max(0, decode_audio(sh, sh.a_buffer.data(), 1, int(sh.a_buffer.size())));
    }
    sh.i_bps = int(context.bit_rate / 8);
    if (sh.wf && sh.wf->nAvgBytesPerSec) sh.i_bps = int(sh.wf->nAvgBytesPerSec);
    return sh.a_buffer_len > 0;
}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_RESYNC_STREAM) return CONTROL_UNKNOWN;
    auto& s = sh.context.get<ffmpeg_audio>();
    avcodec_flush_buffers(s.context.get());
    s.draining = false;
    s.samples.bytes.clear();
    s.taken = 0;
    ds_clear_parser(&sh);
    return CONTROL_TRUE;
}

const mp_codec_info_t info = {
    .name = "FFmpeg/libavcodec audio decoders", .short_name = "ffmpeg", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_ffmpeg = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
