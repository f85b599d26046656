// Vorbis sound by Tremor, which needs no floating point.
#include <tremor/ivorbiscodec.h>

#include <algorithm>
#include <array>
#include <string_view>

#include "engine/audio/af.h"
#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/replay_gain.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

namespace {

// Holds the library's four structures. They start zeroed, so the destructor can clear the last two
// even when init gave up before setting them up.
struct tremor_priv {
    vorbis_info info{};
    vorbis_comment comments{};
    vorbis_dsp_state synthesis{};
    vorbis_block block{};
    int rg_scale_int = 64;  // in 64ths

    tremor_priv() {
        vorbis_info_init(&info);
        vorbis_comment_init(&comments);
    }
    ~tremor_priv() {
        // Taken down in reverse: the block refers to the synthesis and the synthesis to the info,
        // which therefore goes last.
        vorbis_block_clear(&block);
        vorbis_dsp_clear(&synthesis);
        vorbis_comment_clear(&comments);
        vorbis_info_clear(&info);
    }
};

// Which of a stream's channels goes to each of the engine's, by their number. A single one behind the listener (of
// seven) goes to both sides there.
constexpr std::string_view channel_order[AF_NCH + 1] = {"",      "0",      "01",       "021",     "0123",
                                                        "02341", "023415", "02551634", "02561734"};

using vorbis_headers = std::array<std::span<const uint8_t>, 3>;

// Splits the setup data into the three Vorbis headers. The first byte is the number of packets
// less one, then come the sizes of the first two; the third takes the rest.
bool unlace(byte_reader in, vorbis_headers& headers) {
    if (in.u8() != 2) return false;
    size_t sizes[2] = {};
    for (size_t& size : sizes) {
        // A size is a sum of bytes that ends with the first one below 255: 600 is written as 255,
        // 255, 90, and 255 itself as 255, 0.
        for (uint8_t part = 255; part == 255;) size += part = in.u8();
        mp_msg(MSGT_DEMUX, MSGL_V, "ad_vorbis, offset: %zu, length: %zu\n", in.position(), size);
    }
    // The order in the braces matters, and the language keeps it: each call to bytes moves the
    // reader on to the next header.
    headers = {in.bytes(sizes[0]), in.bytes(sizes[1]), in.rest()};
    mp_msg(MSGT_DEMUX, MSGL_V, "ad_vorbis, header sizes: %zu %zu %zu\n", sizes[0], sizes[1], in.left());
    return in.left();
}

bool read_headers(const sh_audio_t& sh, tremor_priv& priv) {
    std::span<const uint8_t> setup = sh.codecdata;  // where headers with a cover picture lie
    if (sh.wf.extra_size()) setup = {sh.wf.extra(), sh.wf.extra_size()};
    if (setup.empty()) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "ad_vorbis, extradata seems to be absent!%s exit\n", sh.wf ? "," : "");
        return false;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_V, "ad_vorbis, extradata seems is %zu bytes long\n", setup.size());
    vorbis_headers headers;
    if (!unlace(byte_reader(setup), headers)) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "ad_vorbis: Vorbis track does not contain valid headers.\n");
        return false;
    }
    // The headers must go in this order. Their first bytes are 1, 3 and 5, which is 2 * i + 1, and
    // the library accepts the first one only with b_o_s set.
    for (size_t i = 0; i < headers.size(); i++) {
        ogg_packet packet{
            .packet = const_cast<uint8_t*>(headers[i].data()), .bytes = long(headers[i].size()), .b_o_s = i == 0};
        // The library takes comments in any place, and would lose the memory of the first ones.
        const bool is_in_place = !headers[i].empty() && headers[i][0] == 2 * i + 1;
        if (!is_in_place || vorbis_synthesis_headerin(&priv.info, &priv.comments, &packet) < 0) {
            mp_msg(MSGT_DECAUDIO, MSGL_ERR, "OggVorbis: header n. %zu broken! len=%ld\n", i, packet.bytes);
            return false;
        }
    }
    // init and decode_audio use the number of channels as an index into channel_order, which ends
    // at AF_NCH.
    return priv.info.channels > 0 && priv.info.channels <= AF_NCH && priv.info.rate <= highest_sample_rate;
}

replay_gain read_loudness(const sh_audio_t& sh, const vorbis_comment& header) {
    std::vector<std::string> comments(header.user_comments, header.user_comments + header.comments);
    if (comments.empty())  // the reader of Ogg files takes them out of the header
        for (const auto& [key, value] : sh.ds->demuxer->info) comments.push_back(key + "=" + value);
    replay_gain loudness;
    for (const std::string& comment : comments) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "OggVorbisComment: %s\n", comment.c_str());
        loudness.read(comment.c_str());
    }
    return loudness;
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = 4096;
    return 1;
}

int init(sh_audio_t& sh) {
    auto& priv = sh.context.make<tremor_priv>();
    if (!read_headers(sh, priv)) return 0;
    const replay_gain loudness = read_loudness(sh, priv.comments);
    // Whole 64ths, rounded down: a scale of 0.5 becomes 32, and 1 leaves the sound as it is.
    priv.rg_scale_int = int(loudness.scale() * 64);

    const vorbis_info& info = priv.info;
    const bool constant = info.bitrate_lower == info.bitrate_nominal && info.bitrate_upper == info.bitrate_nominal;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "OggVorbis: Bitstream is %d channel%s, %ldHz, %ldbit/s %cBR\n", info.channels,
           info.channels > 1 ? "s" : "", info.rate, info.bitrate_nominal, constant ? 'C' : 'V');
    if (loudness.gain != 0 || loudness.peak != 0)
        mp_msg(MSGT_DECAUDIO, MSGL_V, "OggVorbis: Gain = %+.2f dB, Peak = %.4f, Scale = %.2f\n", loudness.gain,
               loudness.peak, loudness.scale());
    mp_msg(MSGT_DECAUDIO, MSGL_V, "OggVorbis: Encoded by: %s\n", priv.comments.vendor ? priv.comments.vendor : "");

    // The length of the order, not the stream's own count: seven channels give eight, as number 5
    // appears twice.
    sh.channels = int(channel_order[info.channels].size());
    sh.samplerate = int(info.rate);
    sh.samplesize = 2;
    sh.sample_format = AF_FORMAT_S16_NE;
    // An unset rate can be stored as all ones, which a 64-bit long holds as 4294967295. The cast
    // makes it -1, so that the fallback of 16000 bytes a second applies.
    const auto nominal = int32_t(info.bitrate_nominal);
    sh.i_bps = nominal < 1 ? 16000 : nominal / 8;
    // The block is tied to the synthesis, so the synthesis has to be set up first.
    if (vorbis_synthesis_init(&priv.synthesis, &priv.info) || vorbis_block_init(&priv.synthesis, &priv.block)) return 0;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "OggVorbis: Init OK!\n");
    return 1;
}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_RESYNC_STREAM) return CONTROL_UNKNOWN;
    vorbis_synthesis_restart(&sh.context.get<tremor_priv>().synthesis);  // or the old place would fade into the new
    return CONTROL_TRUE;
}

// False at the end and before a gap.
bool decode_packet(sh_audio_t& sh, tremor_priv& priv) {
    // Asks for the time of the next packet before taking it, so that a packet behind a gap stays
    // in the queue.
    if (audio_gap(sh, ds_get_next_pts(sh.ds))) return false;
    // -1 tells the library that the position is unknown; the 0 of a field left out would count as
    // a real position.
    ogg_packet packet{.granulepos = -1};
    double pts = MP_NOPTS_VALUE;
    packet.bytes = ds_get_packet_pts(sh.ds, &packet.packet, &pts);
    if (packet.bytes < 0) return false;
    note_audio_time(sh, pts);
    // An empty or broken packet is passed over and still gives true, so decode_audio goes on to
    // the next one.
    if (packet.bytes && vorbis_synthesis(&priv.block, &packet) == 0)
        vorbis_synthesis_blockin(&priv.synthesis, &priv.block);
    return true;
}

// One packet a call, so that the encoder's padding can be cut off.
int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int maxlen) {
    if (minlen <= 0) return 0;
    auto& priv = sh.context.get<tremor_priv>();
    ogg_int32_t** planes = nullptr;
    int available;
    // Samples left over from the last call go out before another packet is read. The loop is
    // needed because a packet may yield nothing: the first one after a start or a restart only
    // supplies the half that the next overlaps with.
    while ((available = vorbis_synthesis_pcmout(&priv.synthesis, &planes)) <= 0)
        if (!decode_packet(sh, priv)) return 0;
    // Frames for which there is no room stay in the synthesis for the next call.
    const int frames = std::min(available, maxlen / (2 * sh.channels));
    const std::string_view order = channel_order[priv.info.channels];
    auto* out = reinterpret_cast<int16_t*>(buffer);
    bool clipped = false;
    // Fills one channel at a time. out moves on by one sample after each, and the step of
    // sh.channels leaves the gaps for the others.
    for (const char channel : order) {
        const bool is_shared = std::ranges::count(order, channel) > 1;
        // 45/64 is about 0.703, close to the square root of a half, so two speakers together give
        // the power of one: a scale of 64 becomes 45 on each side.
        const int scale = is_shared ? priv.rg_scale_int * 45 / 64 : priv.rg_scale_int;  // as loud from both as from one
        for (int i = 0; i < frames; i++) {
            // Tremor's samples have 9 more bits than the output and the scale adds 6, hence the
            // shift by 15: 512000 at a scale of 64 gives 1000. The product can exceed 32 bits.
            const int64_t value = int64_t(planes[channel - '0'][i]) * scale >> 15;
            int16_t& sample = out[i * sh.channels];
            sample = int16_t(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
            clipped |= sample != value;
        }
        out++;
    }
    if (clipped) mp_msg(MSGT_DECAUDIO, MSGL_DBG2, "Clipping in frame %ld\n", long(priv.synthesis.sequence));
    mp_msg(MSGT_DECAUDIO, MSGL_DBG2, "\n[decoded: %d / %d ]\n", frames, available);
    // Tells the library how much was used. Without it the next call would get the same samples
    // again.
    vorbis_synthesis_read(&priv.synthesis, frames);
    const int samples = frames * sh.channels;
    sh.pts_bytes += samples * 2;
    return samples * 2;
}

const mp_codec_info_t info = {"Ogg/Vorbis audio decoder", "tremor", "", "", ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_libvorbis = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
