// Codes surround sound as AC-3, for a receiver behind a digital link. lavcac3enc=BURSTS:KBITS:FEWEST_CHANNELS
#include "engine/audio/filters/filter_support.h"
#include "engine/audio/reorder_ch.h"
#include "engine/base/av_owned.h"
#include "engine/base/lavc.h"
#include "engine/base/mp_msg.h"

namespace {

// Gathers 16-bit samples until a frame of 1536 per channel is complete, then codes it as AC-3,
// bare or wrapped in a burst of fixed size. The command line sets the options, from which reinit
// derives the input it wants, the output it announces and the encoder. In play, the samples go to
// the pending list, full frames go through encode and append into the output buffer, and the rest
// waits for the next block. So reinit must succeed before play, which relies on its encoder.
constexpr int frame_samples = 1536, burst_size = 6144, largest_frame = 3840, most_channels = 6;
constexpr int kilobits[] = {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 448, 512, 576, 640};
// Indexed by channel count, like the layouts below; entry 0 merely fills the place.
constexpr int default_kilobits[most_channels + 1] = {0, 96, 192, 256, 384, 448, 448};
constexpr uint64_t layouts[most_channels + 1] = {0,
                                                 AV_CH_LAYOUT_MONO,
                                                 AV_CH_LAYOUT_STEREO,
                                                 AV_CH_LAYOUT_SURROUND,
                                                 AV_CH_LAYOUT_2_2,
                                                 AV_CH_LAYOUT_5POINT0,
                                                 AV_CH_LAYOUT_5POINT1};

struct lavcac3enc_priv {
    int bursts = 0;  // of IEC 61937, instead of bare frames
    // The rate is in bits per second once command_line has run; 0 selects the default for the
    // channel count.
    int bit_rate = 0, fewest_channels = 0;
    av_owned<AVCodecContext> encoder;
    // Interleaved samples that do not yet fill a frame.
    std::vector<int16_t> pending;
};

int command_line(af_instance_t& af, const char* text) {
    auto& s = af.setup.get<lavcac3enc_priv>();
    mp_msg(MSGT_AFILTER, MSGL_DBG2, "af_lavcac3enc cmdline: %s.\n", text);
    af_read_arguments(af, text, {&s.bursts, &s.bit_rate, &s.fewest_channels});
    // Small numbers are taken as kilobits: 448 becomes 448000, while 448000 stays.
    if (s.bit_rate > -1000 && s.bit_rate < 1000) s.bit_rate *= 1000;
    if (!s.fewest_channels) s.fewest_channels = 5;
    // The remainder is tested too, since 448500 / 1000 would otherwise match 448 in the list.
    if (s.bit_rate && (s.bit_rate % 1000 || !std::ranges::count(kilobits, s.bit_rate / 1000))) {
        mp_msg(MSGT_AFILTER, MSGL_WARN,
               "af_lavcac3enc unable set unsupported bitrate %d, use default bitrate (check manpage to see supported "
               "bitrates).\n",
               s.bit_rate);
        s.bit_rate = 0;
    }
    mp_msg(MSGT_AFILTER, MSGL_V, "af_lavcac3enc config spdif:%d, bitrate:%d, minchnum:%d.\n", s.bursts, s.bit_rate,
           s.fewest_channels);
    return AF_OK;
}

bool open_encoder(lavcac3enc_priv& s, int channels, int rate) {
    const int bit_rate = s.bit_rate ? s.bit_rate : default_kilobits[channels] * 1000;
    // An encoder that already fits is kept, so a reinit without changes does not open it again.
    if (s.encoder && s.encoder->ch_layout.nb_channels == channels && s.encoder->sample_rate == rate &&
        s.encoder->bit_rate == bit_rate)
        return true;
    s.encoder.reset(avcodec_alloc_context3(avcodec_find_encoder_by_name("ac3_fixed")));
    if (s.encoder) {
        av_channel_layout_from_mask(&s.encoder->ch_layout, layouts[channels]);
        s.encoder->sample_rate = rate;
        s.encoder->sample_fmt = AV_SAMPLE_FMT_S32P;
        s.encoder->bit_rate = bit_rate;
        if (avcodec_open2(s.encoder.get(), nullptr, nullptr) >= 0) return true;
    }
    mp_msg(MSGT_AFILTER, MSGL_ERR, "Couldn't open codec %s, br=%d.\n", "ac3", bit_rate);
    // An encoder that failed to open must not stay, or the comparison above would take it for a
    // ready one next time.
    s.encoder.reset();
    return false;
}

int reinit(af_instance_t& af, af_data_t* in) {
    auto& s = af.setup.get<lavcac3enc_priv>();
    // Already coded sound, or sound with too few channels, passes without this filter. The floor
    // of 1 covers a missing command line, which leaves fewest_channels at 0.
    if ((in->format & AF_FORMAT_SPECIAL_MASK) >= AF_FORMAT_AC3 || in->nch < std::max(s.fewest_channels, 1))
        return AF_DETACH;
    // AC-3 is coded here at 32000, 44100 or 48000 Hz; another rate, such as 96000, asks for 48000.
    // Channels beyond six are not coded.
    const int channels = std::min(in->nch, most_channels),
              rate = in->rate == 44100 || in->rate == 32000 ? in->rate : 48000;
    const int frame_size = channels * frame_samples * 2;
    s.pending.clear();
    af.delay = 0;
    // Output bytes for each input byte. Six channels fill 6 * 1536 * 2 = 18432 bytes, so a burst
    // gives 6144 / 18432, a third. Bare frames are reckoned at their largest size.
    af.mul = double(s.bursts ? burst_size : largest_frame) / frame_size;
    mp_msg(MSGT_AFILTER, MSGL_DBG2, "af_lavcac3enc reinit: %d, %d, %f, %d.\n", in->nch, in->rate, af.mul, frame_size);
    // First the PCM wanted as input, for af_test_output to compare, and then the coded output. In
    // the other order the input would be compared with the coded format.
    af.data = {.rate = rate, .nch = channels, .format = AF_FORMAT_S16_NE, .bps = 2};
    const int result = af_test_output(af, in);
    af.data.format = s.bursts ? AF_FORMAT_IEC61937_BE : AF_FORMAT_AC3_BE, af.data.nch = 2;
    return open_encoder(s, channels, rate) ? result : AF_ERROR;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    if (command == AF_CONTROL_REINIT) return reinit(af, static_cast<af_data_t*>(argument));
    if (command != AF_CONTROL_COMMAND_LINE) return AF_UNKNOWN;
    return command_line(af, static_cast<const char*>(argument));
}

av_owned<AVPacket> encode(AVCodecContext& encoder, int16_t* samples) {
    const int channels = encoder.ch_layout.nb_channels;
    // Reorders in place, so the pending samples themselves change; play drops them after coding.
    // The length counts samples of all channels.
    reorder_channel_nch(samples, AF_CHANNEL_LAYOUT_ENGINE, AF_CHANNEL_LAYOUT_LAVC, channels, channels * frame_samples,
                        2);
    const av_owned<AVFrame> frame(av_frame_alloc());
    av_owned<AVPacket> packet(av_packet_alloc());
    if (!frame || !packet) return nullptr;
    // Sample count, format and layout must be set before av_frame_get_buffer, which sizes the
    // planes from them.
    frame->nb_samples = frame_samples, frame->format = encoder.sample_fmt;
    if (av_channel_layout_copy(&frame->ch_layout, &encoder.ch_layout) < 0 || av_frame_get_buffer(frame.get(), 0) < 0)
        return nullptr;
    for (int channel = 0; channel < channels; channel++) {
        auto* const plane = reinterpret_cast<int32_t*>(frame->data[channel]);
        // Splits the interleaved samples into planes and moves the 16 bits to the upper half of
        // 32.
        for (int i = 0; i < frame_samples; i++) plane[i] = samples[i * channels + channel] * 65536;
    }
    // One frame in must give one packet out at once; an encoder that asks for more input counts as
    // a failure.
    if (avcodec_send_frame(&encoder, frame.get()) < 0 || avcodec_receive_packet(&encoder, packet.get()) < 0)
        return nullptr;
    return packet;
}

void append(std::vector<uint8_t>& out, const AVPacket& packet, bool as_burst) {
    const size_t start = out.size();
    // Burst headers give the length in bits: 1792 bytes are 14336 bits, stored as 0x38 0x00. The
    // mask keeps the result within 16 bits.
    const int bits = (packet.size & 0x1FFF) * 8;
    if (as_burst)
        out.insert(out.end(),
                   {0xF8, 0x72, 0x4E, 0x1F, uint8_t(packet.data[5] & 7), 1, uint8_t(bits >> 8), uint8_t(bits)});
    out.insert(out.end(), packet.data, packet.data + packet.size);
    // Zeros fill the burst up to 6144 bytes, the size of 1536 stereo frames of 16 bits, so it
    // lasts as long as the sound it codes. Counting from start leaves earlier bursts in the buffer
    // alone.
    if (as_burst) out.resize(start + burst_size);
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<lavcac3enc_priv>();
    const std::span<int16_t> samples = af_samples<int16_t>(data);
    s.pending.insert(s.pending.end(), samples.begin(), samples.end());
    // In samples, while reinit counts the frame in bytes.
    const size_t frame_size = size_t(data->nch * frame_samples);
    size_t used = 0;
    af.buffer.clear();
    // With six channels a frame is 9216 samples: of 10000 pending, one frame is coded and 784
    // stay, a delay of 1568 bytes. Too few samples give an empty output.
    for (; s.pending.size() - used >= frame_size; used += frame_size) {
        const av_owned<AVPacket> packet = encode(*s.encoder, &s.pending[used]);
        if (!packet) return nullptr;
        mp_msg(MSGT_AFILTER, MSGL_DBG2, "avcodec_encode_audio got %d, pending %d.\n", packet->size,
               int((s.pending.size() - used - frame_size) * sizeof(int16_t)));
        append(af.buffer, *packet, s.bursts);
    }
    // Erased once after the loop, because the offsets in it count from the unchanged start.
    s.pending.erase(s.pending.begin(), s.pending.begin() + ptrdiff_t(used));
    af.delay = double(s.pending.size() * sizeof(int16_t));
    mp_msg(MSGT_AFILTER, MSGL_DBG2, "play return size %d, pending %d\n", int(af.buffer.size()), int(af.delay));
    return af_give_buffer(af, data, int(af.buffer.size()));
}

int open(af_instance_t& af) {
    init_avcodec();
    // Looked up before the setup is made, so a library without this encoder is refused at open and
    // not at the first reinit.
    if (avcodec_find_encoder_by_name("ac3_fixed")) return af_open_with<lavcac3enc_priv, control, play>(af);
    mp_msg(MSGT_AFILTER, MSGL_ERR, "Audio LAVC, couldn't find encoder for codec %s.\n", "ac3_fixed");
    return AF_ERROR;
}

}  // namespace

extern const af_info_t af_info_lavcac3enc = {.info = "runtime encode to ac3 using libavcodec",
                                             .name = "lavcac3enc",
                                             .author = "",
                                             .comment = "",
                                             .flags = AF_FLAGS_REENTRANT,
                                             .open = open};
