// Takes out one steady tone, such as the hum of the mains. sinesuppress=HZ:DECAY
#include <numbers>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

struct sinesuppress_priv {
    // Decay is the share of the sums forgotten with every sample: 0.0001 makes a memory of about
    // 10000 samples, near 0.2 s at 48 kHz.
    float frequency = 50, decay = 0.0001f;
    double real = 0, imaginary = 0, reference = 0, phase = 0;
};

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<sinesuppress_priv>();
    switch (command & ~AF_CONTROL_GET) {
        case AF_CONTROL_REINIT:
            // Asks for one channel, since a single phase and one set of sums serve the whole
            // stream.
            return af_work_in(af, argument, AF_FORMAT_S16_NE, 1);
        case AF_CONTROL_COMMAND_LINE:
            af_read_arguments(af, argument, {&s.frequency, &s.decay});
            return AF_OK;
        case AF_CONTROL_SS_FREQ:
            return af_set_or_get(command, argument, s.frequency);
        case AF_CONTROL_SS_DECAY:
            return af_set_or_get(command, argument, s.decay);
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<sinesuppress_priv>();
    const double kept = 1.0 - s.decay, step = 2 * std::numbers::pi * s.frequency / data->rate;
    for (int16_t& sample : af_samples<int16_t>(data)) {
        const double cosine = std::cos(s.phase), sine = std::sin(s.phase);
        // The sums match the sound against a cosine and a sine of the frequency. Reference gathers
        // the squared cosine with the same forgetting, so a sum divided by it is the strength of
        // that part of the tone. It has to grow before the division: at phase 0 the cosine is 1,
        // so a first sample of 1000 becomes 1000 - 1000 * 1 / 1 = 0.
        s.real += cosine * sample, s.imaginary += sine * sample, s.reference += cosine * cosine;
        sample = af_to_16_bits(sample - (s.real * cosine + s.imaginary * sine) / s.reference);
        s.real *= kept, s.imaginary *= kept, s.reference *= kept;
        s.phase += step;
    }
    // The sums have all shrunk by the same factor, so their quotient is still the amplitude last
    // taken out.
    mp_msg(MSGT_AFILTER, MSGL_V, "[sinesuppress] f:%8.2f: amp:%8.2f\n", double(s.frequency),
           std::hypot(s.real, s.imaginary) / s.reference);
    return data;
}

}  // namespace

extern const af_info_t af_info_sinesuppress = {.info = "Sine Suppress",
                                               .name = "sinesuppress",
                                               .author = "",
                                               .comment = "",
                                               .flags = AF_FLAGS_REENTRANT,
                                               .open = af_open_with<sinesuppress_priv, control, play>};
