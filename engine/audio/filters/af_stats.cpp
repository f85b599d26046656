// Tells at the end how loud the sound was.
#include <array>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

constexpr int quietest = 79;  // decibels below full scale

struct stats_priv {
    // Sizes run from 0 to 32768, one more than a positive 16-bit sample reaches, because of
    // -32768.
    std::vector<long long> counts = std::vector<long long>(32769);  // of samples by their size
};

int decibels_below(double power) {
    // Silence and tiny powers get the floor before log10 can meet a zero. The cast cuts off the
    // fraction: power 0.25 lies 6.02 dB below full scale and counts as 6.
    return power > 1 ? 0 : power <= 1e-8 ? quietest : std::min(int(-10 * std::log10(power)), quietest);
}

void report(const stats_priv& s) {
    std::array<long long, quietest + 1> histogram{};
    long long samples = 0;
    double sum = 0, highest = 0;
    for (size_t size = 0; size < s.counts.size(); size++) {
        const double power = std::pow(double(size) / 32768, 2);
        samples += s.counts[size], sum += power * double(s.counts[size]);
        histogram[size_t(decibels_below(power))] += s.counts[size];
        // Sizes rise through the loop, so the last one that occurs is the loudest.
        if (s.counts[size]) highest = power;
    }
    mp_msg(MSGT_AFILTER, MSGL_INFO, "stats: n_samples: %lld\n", samples);
    // The mean below divides by the number of samples.
    if (!samples) return;
    mp_msg(MSGT_AFILTER, MSGL_INFO, "stats: mean_volume: -%d dB\n", decibels_below(sum / double(samples)));
    mp_msg(MSGT_AFILTER, MSGL_INFO, "stats: max_volume: -%d dB\n", decibels_below(highest));
    long long told = 0;
    // Starts at the loudest level met and stops once more than a thousandth of the samples is
    // told: with 48000 samples, after the level that lifts the sum above 48. With fewer than 1000
    // the limit is 0, and the first level ends it.
    for (int level = decibels_below(highest); level <= quietest && told <= samples / 1000; level++) {
        mp_msg(MSGT_AFILTER, MSGL_INFO, "stats: histogram_%ddb: %lld\n", level, histogram[size_t(level)]);
        told += histogram[size_t(level)];
    }
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<stats_priv>();
    if (command == AF_CONTROL_PRE_DESTROY) {
        report(s);
        return AF_OK;
    }
    if (command != AF_CONTROL_REINIT) return AF_UNKNOWN;
    // Counting starts anew, so the report covers what played since the latest reinit.
    s = {};
    return af_work_in(af, argument, AF_FORMAT_S16_NE);
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<stats_priv>();
    // The loop variable is an int, so that the size of -32768 fits.
    for (const int sample : af_samples<int16_t>(data)) s.counts[size_t(std::abs(sample))]++;
    return data;
}

}  // namespace

extern const af_info_t af_info_stats = {.info = "Statistics audio filter",
                                        .name = "stats",
                                        .author = "",
                                        .comment = "",
                                        .flags = AF_FLAGS_REENTRANT,
                                        .open = af_open_with<stats_priv, control, play>};
