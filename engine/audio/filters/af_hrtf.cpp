// Mixes surround sound for headphones, as each ear would hear loudspeakers around it. At 48 kHz only.
// hrtf=s takes stereo as matrix-coded surround; hrtf=m finds a rear centre in the rear pair.
#include <numbers>

#include "engine/audio/filters/active_matrix.h"
#include "engine/audio/filters/filter_support.h"
#include "engine/audio/filters/head_responses.h"
#include "engine/base/mp_msg.h"

namespace {

// Turns each frame of 16-bit sound into two headphone samples. Every frame first goes through
// place_sources, which optionally decodes matrix surround and pushes the loudspeaker signals into
// ring buffers, and then through listen, which filters the rings into two ears. The rings live in
// the setup and carry their past from block to block. The bass filter must be designed in open
// before that, and reinit settles the mode from the channel count unless the command line has
// chosen matrix decoding.
constexpr int rate = 48000;
// The delays are in samples: at 48 kHz, 720 are 15 ms and 360 are 7.5 ms. The rings must be longer
// than the furthest look back, whether by a delay or by the filter taps.
constexpr unsigned ring_length = 1024, bass_tap_count = 193, matrix_rear_delay = 720, echo_delay = 360;
constexpr float bass_cut_off = 180, bass_cross_talk = 0.35f, echo_gain = 0.1414213562f, expansion = 0.07f;
constexpr float matrix_rear_gain = 0.8164965809f, lfe_gain = 0.7071067812f, output_gain = 0.4472136f;

// Plain stereo uses the front pair alone; matrix stereo derives centre and rear channels from two.
enum class decode_mode { discrete, stereo, matrix_stereo };

struct hrtf_priv {
    decode_mode mode = decode_mode::discrete;
    bool rear_matrix = false, tell_mode = true;
    // The front pair stands at 30 degrees, the rear one at 110.
    head_response front_centre{90, 3, 0.343}, front_own{60, 0, 0.536}, front_other{120, 12, 0.207};
    head_response rear_own{20, 0, 0.454}, rear_other{160, 18, 0.159}, rear_centre{90, 8, 0.365};
    float bass_taps[bass_tap_count];

    active_matrix front_decoder, rear_decoder;
    using pair = std::vector<sample_ring>;
    // The other pairs are copied from fronts, which therefore has to be declared first.
    pair fronts{2, sample_ring(ring_length)}, rears = fronts, late_rears = fronts, basses = fronts;
    sample_ring centre{ring_length}, behind{ring_length};
};

// `in` has six channels in the engine's order; those that the sound lacks are silent.
void place_sources(hrtf_priv& s, const float* in) {
    // In the input, 2 and 3 are the rear pair and 4 is the centre, so the order changes here.
    active_matrix::channels now{in[0], in[1], in[4], in[2], in[3]};
    if (s.mode == decode_mode::matrix_stereo) {
        now = s.front_decoder.decode(in[0], in[1]);
        // The new sample is pushed before the old one is read. The decoded rears thus arrive 720
        // samples after the fronts.
        s.late_rears[0].push(now.rear_left), s.late_rears[1].push(now.rear_right);
        now.rear_left = s.late_rears[0].ago(matrix_rear_delay), now.rear_right = s.late_rears[1].ago(matrix_rear_delay);
    }
    if (s.rear_matrix) {
        const active_matrix::channels rear = s.rear_decoder.decode(now.rear_left, now.rear_right);
        now.rear_left = rear.left * matrix_rear_gain, now.rear_right = rear.right * matrix_rear_gain;
        // This ring is fed while rear_matrix is set, and listen reads it under the same condition.
        s.behind.push(rear.centre * matrix_rear_gain);
    }
    s.centre.push(now.centre);
    // A faint copy of the centre joins both front loudspeakers 360 samples later.
    const float echo = echo_gain * s.centre.ago(echo_delay);
    s.fronts[0].push(now.left + echo), s.fronts[1].push(now.right + echo);
    s.rears[0].push(now.rear_left), s.rears[1].push(now.rear_right);
    // Bass comes from the undecoded input: the left sum is front left, rear left and centre.
    for (size_t side = 0; side < 2; side++) s.basses[side].push(in[side] + in[2 + side] + in[4]);
}

// Reads the newest samples of the rings, so place_sources must have run for this frame.
void listen(const hrtf_priv& s, float lfe, int16_t* out) {
    const bool surround = s.mode != decode_mode::stereo;
    const float bass[2] = {s.basses[0].filtered(s.bass_taps, bass_tap_count),
                           s.basses[1].filtered(s.bass_taps, bass_tap_count)};
    float common = lfe * lfe_gain, ears[2];
    // With plain stereo input the centre and rears are silent, so their filters are skipped.
    if (surround) common += s.front_centre.of(s.centre) + (s.rear_matrix ? s.rear_centre.of(s.behind) : 0);
    // The second turn swaps the roles of the sides, so one set of responses serves both ears.
    for (size_t own = 0, other = 1; own < 2; own++, other--) {
        float heard = common + s.front_own.of(s.fronts[own]) + s.front_other.of(s.fronts[other]);
        if (surround) heard += s.rear_own.of(s.rears[own]) + s.rear_other.of(s.rears[other]);
        // Each ear gets 65 % of its own side's bass and 35 % of the other's.
        ears[own] = (heard + std::lerp(bass[own], bass[other], bass_cross_talk)) * output_gain;
    }
    // Widens the result: ears of 100 and 0 differ by 100, which moves them to 107 and -7.
    // Matrix-decoded sound is left as it is.
    const float wider = s.mode == decode_mode::matrix_stereo ? 0 : expansion * (ears[0] - ears[1]);
    out[0] = af_to_16_bits(ears[0] + wider), out[1] = af_to_16_bits(ears[1] - wider);
}

void tell_mode(const hrtf_priv& s) {
    if (s.mode == decode_mode::discrete)
        mp_msg(MSGT_AFILTER, MSGL_INFO, "[hrtf] Using HRTF to mix %s discrete surround into L, R channels\n",
               s.rear_matrix ? "5+1" : "5");
    else if (s.mode == decode_mode::stereo)
        mp_msg(MSGT_AFILTER, MSGL_INFO, "[hrtf] Using HRTF to mix stereo into L, R channels\n");
    else
        mp_msg(MSGT_AFILTER, MSGL_INFO,
               "[hrtf] Using active matrix to decode 2 channel input, HRTF to mix 3/2 matrix surround into L, R "
               "channels\n");
    if (s.rear_matrix) mp_msg(MSGT_AFILTER, MSGL_INFO, "[hrtf] Using active matrix to decode rear center channel\n");
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<hrtf_priv>();
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    // Told with the first block after a reinit or a command, when the mode is settled, and not
    // again for later blocks.
    if (std::exchange(s.tell_mode, false)) tell_mode(s);
    auto* out = reinterpret_cast<int16_t*>(af.buffer.data());
    af_each_frame<int16_t>(data, [&](const int16_t* frame) {
        // Starts at zero so that missing channels are silent; channels beyond the sixth are
        // ignored.
        float in[6] = {};
        std::copy_n(frame, std::min(data->nch, 6), in);
        place_sources(s, in);
        listen(s, in[5], out);
        out += 2;
    });
    // Bytes: 100 frames of five channels are 1000 bytes, and 1000 / 5 * 2 = 400 holds 100 stereo
    // frames.
    return af_give_buffer(af, data, data->len / data->nch * 2);
}

int reinit(af_instance_t& af, af_data_t* in) {
    auto& s = af.setup.get<hrtf_priv>();
    // The delays and the bass filter are counted in samples, so another rate would shift them in
    // time and pitch.
    if (in->rate != rate) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[hrtf] ERROR: Sampling rate is not 48000 Hz (%d)!\n", in->rate);
        return AF_ERROR;
    }
    // Two channels stay two; mono, three and four become five, and larger counts are kept.
    const int channels = in->nch == 2 ? 2 : std::max(in->nch, 5);
    if (s.mode != decode_mode::matrix_stereo) s.mode = channels == 2 ? decode_mode::stereo : decode_mode::discrete;
    const int result = af_work_in(af, in, AF_FORMAT_S16_NE, channels);
    // Blocks shrink from the input's channels to two, with five to 2 / 5 = 0.4. The output count
    // is set after af_work_in, which is given the input's.
    af.mul = 2.0 / channels;
    af.data.nch = 2;
    s.tell_mode = true;
    return result;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    if (command == AF_CONTROL_REINIT) return reinit(af, static_cast<af_data_t*>(argument));
    if (command != AF_CONTROL_COMMAND_LINE) return AF_UNKNOWN;
    auto& s = af.setup.get<hrtf_priv>();
    // The first character decides. 'm' and '0' switch the rear decoding and leave the mode alone,
    // so they can be combined with an earlier 's'.
    const char letter = *static_cast<const char*>(argument);
    if (letter == 's') {
        s.mode = decode_mode::matrix_stereo;
    } else if (letter == 'm' || letter == '0') {
        s.rear_matrix = letter == 'm';
    } else {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[hrtf] Mode is neither 'm', 's', nor '0' (%c).\n", letter);
        return AF_ERROR;
    }
    s.tell_mode = true;
    return AF_OK;
}

int open(af_instance_t& af) {
    af_open_with<hrtf_priv, control, play>(af);
    auto& taps = af.setup.get<hrtf_priv>().bass_taps;
    // As a fraction of half the sampling rate: 360 / 48000 = 0.0075.
    const float cut_off = 2 * bass_cut_off / rate;
    if (af_filter_design_fir(bass_tap_count, taps, &cut_off, unsigned(AF_FILTER_LP) | AF_WINDOW_KAISER,
                             4 * std::numbers::pi_v<float>)) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[hrtf] Unable to design low-pass filter.\n");
        return AF_ERROR;
    }
    // Scaling the taps once raises the bass without a multiplication for every sample.
    for (float& tap : taps) tap *= std::numbers::sqrt2_v<float>;
    return AF_OK;
}

}  // namespace

extern const af_info_t af_info_hrtf = {
    .info = "HRTF Headphone", .name = "hrtf", .author = "", .comment = "", .flags = AF_FLAGS_REENTRANT, .open = open};
