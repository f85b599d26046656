// Makes four channels from matrix-coded stereo; the rear ones are late and without high tones. surround=MS
#include "engine/audio/filters/filter_support.h"
#include "engine/audio/filters/sample_ring.h"
#include "engine/base/mp_msg.h"

namespace {

constexpr unsigned tap_count = 32;
// Each rear channel is mostly a difference of left and right. Equal inputs of 1 nearly cancel, to
// -0.195 and 0.195, while 1 and -1 give 0.98 in both.
constexpr float front_gain = 0.707f, rear_matrix[2][2] = {{0.3928f, -0.5878f}, {0.5878f, -0.3928f}};

struct surround_priv {
    float milliseconds = 20;
    unsigned delay = 0;  // samples
    float taps[tap_count] = {};
    sample_ring rears[2];
};

int reinit(af_instance_t& af, af_data_t* in) {
    auto& s = af.setup.get<surround_priv>();
    if (in->nch != 2) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[surround] Only stereo input is supported.\n");
        return AF_DETACH;
    }
    // Divided by the rate, so that the same tones are cut whatever the rate is.
    const float cut_off = 14000.0f / float(in->rate);
    if (af_filter_design_fir(tap_count, s.taps, &cut_off, unsigned(AF_FILTER_LP) | AF_WINDOW_HAMMING, 0)) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[surround] Unable to design low-pass filter.\n");
        return AF_ERROR;
    }
    int samples = 0;
    // 20 ms at 48000 Hz make 960 samples.
    af_from_ms(1, &s.milliseconds, &samples, in->rate, 0, 1000);
    s.delay = unsigned(samples);
    // The filter reads tap_count samples starting at the delay, so the oldest lies delay + 31
    // back, just inside this length. New rings hold silence, and a reinit drops what was still on
    // its way to the rear.
    for (sample_ring& ring : s.rears) ring = sample_ring(s.delay + tap_count);
    const int result = af_work_in(af, in, AF_FORMAT_FLOAT_NE);
    // Set after af_work_in, which fills in the channels of the input. The output has four for two,
    // hence the factor of 2 in size.
    af.data.nch = 4;
    af.mul = 2;
    return result;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    if (command == AF_CONTROL_REINIT) return reinit(af, static_cast<af_data_t*>(argument));
    if (command != AF_CONTROL_COMMAND_LINE) return AF_UNKNOWN;
    double milliseconds = 0;
    af_read_arguments(af, argument, {&milliseconds});
    // Both ends are allowed, and the stored delay changes only when the value passes.
    if (milliseconds < 0 || milliseconds > 1000) {
        mp_msg(MSGT_AFILTER, MSGL_ERR,
               "[surround] Invalid delay time, valid time values are 0ms to 1000ms current value is %0.3f ms\n",
               milliseconds);
        return AF_ERROR;
    }
    af.setup.get<surround_priv>().milliseconds = float(milliseconds);
    return AF_OK;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<surround_priv>();
    // The result is twice as long as the input and can't be written over it.
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    auto* out = reinterpret_cast<float*>(af.buffer.data());
    af_each_frame<float>(data, [&](const float* frame) {
        for (int side = 0; side < 2; side++) {
            out[side] = front_gain * frame[side];
            // Read before this frame is pushed, which adds one sample to the delay: with 960, the
            // newest sample that the filter sees is 961 frames old. Frames go out as front left,
            // front right, rear left, rear right.
            out[2 + side] = s.rears[side].filtered(s.taps, tap_count, s.delay);
            s.rears[side].push(rear_matrix[side][0] * frame[0] + rear_matrix[side][1] * frame[1]);
        }
        out += 4;
    });
    // Input and output are both floats, so twice the channels is twice the bytes.
    return af_give_buffer(af, data, 2 * data->len);
}

}  // namespace

extern const af_info_t af_info_surround = {.info = "Surround decoder filter",
                                           .name = "surround",
                                           .author = "",
                                           .comment = "",
                                           .flags = AF_FLAGS_NOT_REENTRANT,
                                           .open = af_open_with<surround_priv, control, play>};
