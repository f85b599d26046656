// Delays each channel by up to a second. delay=MS:MS:...
#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

// The wish is kept in milliseconds because the ring's length depends on rate and sample size, and
// each reinit has to work it out anew.
struct delay_priv {
    float wanted[AF_NCH] = {};  // milliseconds
    struct queue {
        std::vector<uint8_t> bytes;  // the samples that wait, in a ring
        size_t place = 0;
    } queues[AF_NCH];
};

int set_delays(af_instance_t& af, const float* milliseconds) {
    auto& s = af.setup.get<delay_priv>();
    int samples[AF_NCH];
    if (af_from_ms(AF_NCH, milliseconds, samples, af.data.rate, 0, 1000) != AF_OK) return AF_ERROR;
    for (int i = 0; i < AF_NCH; i++) {
        // On a reinit `milliseconds` is s.wanted itself, which works because each entry is read
        // before it is written.
        s.wanted[i] = std::clamp(milliseconds[i], 0.0f, 1000.0f);
        // Bytes, not samples: 10 ms at 48000 Hz and 16 bits are 480 samples or 960 bytes. The new
        // ring is full of zeros and starts at place 0, so what was waiting is lost and the delay
        // begins with zeros.
        s.queues[i] = {std::vector<uint8_t>(size_t(samples[i] * af.data.bps))};
        mp_msg(MSGT_AFILTER, MSGL_DBG2, "[delay] Channel %i delayed by %0.3fms\n", i, double(s.wanted[i]));
        mp_msg(MSGT_AFILTER, MSGL_DBG3, "[delay] Channel %i delayed by %i samples\n", i, samples[i]);
    }
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<delay_priv>();
    switch (command) {
        case AF_CONTROL_REINIT:
            // Must come first, as set_delays() takes rate and sample size from af.data.
            af.data = *static_cast<af_data_t*>(argument);
            return set_delays(af, s.wanted);
        case AF_CONTROL_COMMAND_LINE: {
            // Only noted here; the rings are made at reinit, when the format is known.
            float* const ms = s.wanted;
            af_read_arguments(af, argument, {ms, ms + 1, ms + 2, ms + 3, ms + 4, ms + 5, ms + 6, ms + 7});
            return AF_OK;
        }
        case AF_CONTROL_DELAY_LEN:
            return set_delays(af, static_cast<const float*>(argument));
        case AF_CONTROL_DELAY_LEN | AF_CONTROL_GET: {
            int samples[AF_NCH];
            // The sample size may still be 0 before the first reinit, hence the lower limit of 1.
            for (int i = 0; i < AF_NCH; i++) samples[i] = int(s.queues[i].bytes.size()) / std::max(af.data.bps, 1);
            return af_to_ms(AF_NCH, samples, static_cast<float*>(argument), af.data.rate);
        }
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    const int frame = data->nch * data->bps;
    for (int channel = 0; channel < data->nch; channel++) {
        auto& [waiting, place] = af.setup.get<delay_priv>().queues[channel];
        // A delay of 0 has an empty ring, and the channel passes untouched. The second condition
        // stops before a sample that the block doesn't hold in full.
        for (int at = channel * data->bps; !waiting.empty() && at + data->bps <= data->len; at += frame) {
            // One exchange takes out the oldest sample and stores the new one in its place. With a
            // ring of three samples, a b c d comes out as 0 0 0 a.
            std::swap_ranges(data->audio + at, data->audio + at + data->bps, &waiting[place]);
            // The ring holds a whole number of samples, so `place` wraps exactly to 0.
            place = (place + size_t(data->bps)) % waiting.size();
        }
    }
    return data;
}

}  // namespace

extern const af_info_t af_info_delay = {.info = "Delay audio filter",
                                        .name = "delay",
                                        .author = "",
                                        .comment = "",
                                        .flags = AF_FLAGS_REENTRANT,
                                        .open = af_open_with<delay_priv, control, play>};
