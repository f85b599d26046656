// Changes the sample rate without FFmpeg: by repeating and dropping samples, or by a polyphase filter.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/audio/filter_design.h"
#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

// Converts the sample rate in one of two ways, chosen at reinit from the setup, the input format
// and the distance between the rates. The simple way steps through the input with a fixed-point
// position and copies the frame it points at. The other reduces the rates to a ratio up/dn,
// designs one long low-pass filter and splits it into `up` phases of L taps; each output frame
// applies one phase to the newest L samples of every channel. Positions and queues live in the
// private state, so a block continues where the last one ended. The output rate must have been set
// by a command before the reinit.
constexpr int L = 8;         // taps of one phase
constexpr int L_MAX = 5000;  // phases, when the frequency needn't be exact

// The first three are exclusive and fit under the mask RSMP_TYPE, while RSMP_EXACT is a flag on
// top: 5 means integer and exact.
enum resample_setup { RSMP_SIMPLE = 0, RSMP_INT = 1, RSMP_FLOAT = 2, RSMP_TYPE = 3, RSMP_EXACT = 4 };

// The newest L samples of a channel, written twice so that they can always be read in one piece.
template <class Sample>
struct queue_t {
    Sample samples[2 * L] = {};
    // `at` must lie in 0 to L - 1. Writing the copy L places further on lets a read of L samples
    // run past the middle without wrapping.
    void put(int at, Sample sample) { samples[at] = samples[at + L] = sample; }
};

template <class Sample>
struct bank_t {
    std::vector<Sample> w;  // `up` rows of L taps
    queue_t<Sample> xq[AF_NCH];
};

struct resample_priv {
    bank_t<int16_t> ints;
    bank_t<float> floats;
    int xi = 0, wi = 0, i = 0;  // places in the queues and the bank; input still to take before the next output
    // The reduced ratio: 44100 to 48000 gives up 160 and dn 147. Zero in `up` marks the simple
    // mode, and play chooses by it.
    int dn = 0, up = 0;
    int designed = 0;           // processing type that the bank was made for
    uint64_t step = 0, pt = 0;  // simple mode: 32.32 input frames
    int setup = RSMP_INT;
};

// Rates less than 2 % apart use the simple mode unless exactness is asked for or the input is
// float: 48000 to 47500 differs by 500, below the limit of 960. Float input otherwise selects the
// float filter even when the integer one was set.
int processing_type(const resample_priv& s, const af_data_t& in, int out_rate) {
    const bool is_float = in.format == AF_FORMAT_FLOAT_NE;
    const int type = s.setup & RSMP_TYPE;
    const bool close = std::abs(out_rate - in.rate) < 0.02 * in.rate;
    if (type == RSMP_SIMPLE || (!(s.setup & RSMP_EXACT) && close && !is_float)) return RSMP_SIMPLE;
    return is_float || type == RSMP_FLOAT ? RSMP_FLOAT : RSMP_INT;
}

// What both rates are divided by. Where that leaves too many phases, the ratio is rounded.
int common_divisor(int out, int in, bool exact) {
    int d = std::gcd(out, in);
    if (exact || out / d <= L_MAX) return d;
    int m = 2, a = out / 2, b = in / 2;
    // For 48000 from 44101 the divisor starts at 1, which leaves too many phases. One round makes
    // d 150 and m 4, so 600 is returned, and the caller gets 80 phases and a dn of 73.
    while (out / (d * m) > L_MAX) {
        d = std::gcd(a, b);
        a /= 2;
        b /= 2;
        m *= 2;
    }
    return d * m;
}

// Only the bank of the given type is filled; the other is left empty.
bool design_filter(resample_priv& s, int type) {
    std::vector<float> prototype(size_t(s.up) * L);
    // The larger factor sets the cutoff, so the filter obeys the lower of the two rates: the
    // output's when going down, the input's when going up.
    const float fc = 1 / float(std::max(s.up, s.dn));
    if (af_filter_design_fir(unsigned(prototype.size()), prototype.data(), &fc,
                             unsigned(AF_FILTER_LP) | AF_WINDOW_KAISER, 10)) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[resample] Unable to design prototype filter.\n");
        return false;
    }
    s.ints.w.clear();
    s.floats.w.clear();
    for (int row = 0; row < s.up; row++) {
        for (int tap = 0; tap < L; tap++) {
            // Row r takes every up-th tap starting at r: with 160 phases, row 3 holds taps 3, 163
            // and so on to 1123. A row has only about 1/up of the prototype's total weight, and
            // the factor `up` restores the level.
            const float value = prototype[size_t(tap) * s.up + row] * float(s.up);
            if (type == RSMP_FLOAT) {
                s.floats.w.push_back(value);
            } else {
                // Weights are stored with 32767 standing for 1. The clamp keeps a value above 1
                // from wrapping to a negative weight.
                s.ints.w.push_back(int16_t(std::clamp(std::lround(32767 * value), -32768l, 32767l)));
            }
        }
    }
    s.designed = type;
    mp_msg(MSGT_AFILTER, MSGL_V, "[resample] New filter designed up: %i down: %i\n", s.up, s.dn);
    return true;
}

int reinit(af_instance_t& af, af_data_t& in) {
    auto& s = af.setup.get<resample_priv>();
    // The wanted output rate was put here by AF_CONTROL_RESAMPLE_RATE; zero means that none was
    // set, and the filter detaches.
    const int rate = af.data.rate;
    if (rate == in.rate || rate == 0) return AF_DETACH;
    if (in.rate <= 0) return AF_ERROR;
    const int type = processing_type(s, in, rate);
    af.data.nch = in.nch;
    af.data.format = type == RSMP_FLOAT ? AF_FORMAT_FLOAT_NE : AF_FORMAT_S16_NE;
    af.data.bps = type == RSMP_FLOAT ? 4 : 2;
    af.delay = 0;
    af.mul = double(rate) / in.rate;

    if (type == RSMP_SIMPLE) {
        s.pt = 0;
        // Input frames per output frame, with 32 fraction bits: 44100 to 48000 is 0.91875. The
        // added 1 makes up for the truncated division, so the step is never below the true ratio.
        s.step = (uint64_t(in.rate) << 32) / uint64_t(rate) + 1;
        mp_msg(MSGT_AFILTER, MSGL_V, "[resample] Using linear interpolation. \n");
        mp_msg(MSGT_AFILTER, MSGL_DBG2, "[resample] Linear interpolation step: 0x%016llX.\n",
               static_cast<unsigned long long>(s.step));
        // No real ratio has zero for `up`, so a later return to the filter mode always designs a
        // new bank.
        s.up = s.dn = 0;
    } else {
        mp_msg(MSGT_AFILTER, MSGL_V, "[resample] Using %s processing and %s frequecy conversion.\n",
               type == RSMP_FLOAT ? "floating point" : "integer", s.setup & RSMP_EXACT ? "exact" : "inexact");
        const int d = common_divisor(rate, in.rate, s.setup & RSMP_EXACT), up = rate / d, dn = in.rate / d;
        for (int c = 0; c < AF_NCH; c++) {
            s.ints.xq[c] = {};
            s.floats.xq[c] = {};
        }
        s.xi = 0;
        // An unchanged ratio and type keep the bank and the place in it. Otherwise `wi` must
        // restart, since it could point beyond the rows of a smaller bank.
        if (up != s.up || dn != s.dn || type != s.designed) {
            s.up = up;
            s.dn = dn;
            s.wi = s.i = 0;
            if (!design_filter(s, type)) return AF_ERROR;
        }
        // A rounded ratio differs from that of the rates, so the size factor follows what the
        // filter really does.
        af.mul = double(s.up) / s.dn;
    }
    if (in.format == af.data.format && in.bps == af.data.bps) return AF_OK;
    in.format = af.data.format;
    in.bps = af.data.bps;
    return AF_FALSE;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<resample_priv>();
    switch (command) {
        case AF_CONTROL_REINIT:
            return reinit(af, *static_cast<af_data_t*>(argument));
        case AF_CONTROL_POST_CREATE:
            if (static_cast<af_cfg_t*>(argument)->force & AF_FORCE_FLOAT) s.setup = RSMP_FLOAT;
            return AF_OK;
        case AF_CONTROL_COMMAND_LINE: {
            // The rate starts at 0, which the range check refuses, so the command line has to name
            // one.
            int rate = 0, sloppy = 1, type = RSMP_INT;
            af_read_arguments(af, argument, {&rate, &sloppy, &type});
            s.setup = (sloppy ? 0 : RSMP_EXACT) | std::clamp(type, int(RSMP_SIMPLE), int(RSMP_FLOAT));
            return control(af, AF_CONTROL_RESAMPLE_RATE, &rate);
        }
        case AF_CONTROL_RESAMPLE_RATE: {
            const int rate = *static_cast<int*>(argument);
            if (rate < 8000 || rate > 192000) {
                mp_msg(MSGT_AFILTER, MSGL_ERR,
                       "[resample] The output sample frequency must be between 8kHz and 192kHz. Current value is %i \n",
                       rate);
                return AF_ERROR;
            }
            // Only the target is stored; step, ratio and bank follow at the next reinit.
            af.data.rate = rate;
            mp_msg(MSGT_AFILTER, MSGL_V, "[resample] Changing sample rate to %iHz\n", rate);
            return AF_OK;
        }
    }
    return AF_UNKNOWN;
}

// The shift undoes the scale of the weights: weights adding up to 32767 turn a steady 1000 into
// 32767000 >> 15 = 999. The clamp catches sums that overshoot the sample range.
int16_t convolve(const int16_t* w, const int16_t* x) {
    int32_t sum = 0;
    for (int i = 0; i < L; i++) sum += w[i] * x[i];
    return int16_t(std::clamp(sum >> 15, -32768, 32767));
}

float convolve(const float* w, const float* x) {
    return af_filter_fir(L, w, x);
}

// Returns the frames put out.
template <class Sample>
int filter(resample_priv& s, bank_t<Sample>& bank, const af_data_t& data, uint8_t* to) {
    const auto* in = reinterpret_cast<const Sample*>(data.audio);
    auto* out = reinterpret_cast<Sample*>(to);
    const int nch = data.nch, frames = data.len / int(sizeof(Sample)) / nch;
    const auto put = [&] {
        // After the step of `xi` below, xi + 1 is the newest sample, and older ones follow it, in
        // the order of the taps.
        for (int c = 0; c < nch; c++) *out++ = convolve(&bank.w[size_t(s.wi) * L], &bank.xq[c].samples[s.xi + 1]);
        s.wi = (s.wi + s.dn) % s.up;
    };
    for (int frame = 0; frame < frames; frame++) {
        for (int c = 0; c < nch; c++) bank.xq[c].put(s.xi, *in++);
        // The queue fills downwards, and from 0 it goes to 7. The mask works only because L is a
        // power of two.
        s.xi = (s.xi - 1) & (L - 1);
        if (s.up > s.dn) {
            // With up 160 and dn 147, an input frame gives two output frames when `wi` is below
            // 13, and one otherwise. Over 147 input frames that makes exactly 160.
            for (int i = s.up / s.dn + (s.wi < s.up % s.dn ? 1 : 0); i > 0; i--) put();
        } else if (--s.i <= 0) {
            const int next = s.dn / s.up;
            put();
            // Uses the phase that put has just moved on. With up 147 and dn 160, the next output
            // waits for two input frames when `wi` is below 13, else for one, which takes 160
            // inputs for 147 outputs.
            s.i = next + (s.wi < s.dn % s.up ? 1 : 0);
        }
    }
    return int(out - reinterpret_cast<Sample*>(to)) / nch;
}

int repeat(resample_priv& s, const af_data_t& data, uint8_t* to) {
    const auto* in = reinterpret_cast<const int16_t*>(data.audio);
    auto* out = reinterpret_cast<int16_t*>(to);
    const uint64_t end = uint64_t(data.len / 2 / data.nch) << 32;
    int frames = 0;
    // The whole part of the position picks the frame. A step of 0.91875 visits 0, 0.92, 1.84 and
    // 2.76, so frames 0, 0, 1 and 2 are copied; steps above 1 skip frames instead.
    for (; s.pt < end; s.pt += s.step, frames++) out = std::copy_n(in + (s.pt >> 32) * data.nch, data.nch, out);
    // What lies past the end becomes the start position in the next block, so no fraction is lost
    // between blocks.
    s.pt -= end;
    return frames;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    auto& s = af.setup.get<resample_priv>();
    // The simple mode is tested first, because it also has two bytes per sample and would
    // otherwise reach the integer filter with no phases.
    const int frames = !s.up              ? repeat(s, *data, af.data.audio)
                       : af.data.bps == 4 ? filter(s, s.floats, *data, af.data.audio)
                                          : filter(s, s.ints, *data, af.data.audio);
    data->audio = af.data.audio;
    data->len = frames * data->nch * af.data.bps;
    data->rate = af.data.rate;
    return data;
}

}  // namespace

extern const af_info_t af_info_resample = {.info = "Sample frequency conversion",
                                           .name = "resample",
                                           .author = "",
                                           .comment = "",
                                           .flags = AF_FLAGS_REENTRANT,
                                           .open = af_open_with<resample_priv, control, play>};
