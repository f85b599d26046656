#include "engine/audio/downmix.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "engine/audio/af.h"

namespace {

// Where the channels are heard: L R in front, C between them, l r behind, s t at the sides, B the bass, M everywhere.
constexpr std::string_view speakers[AF_NCH + 1] = {"",      "M",      "LR",      "LRC",     "LRlr",
                                                   "LRlrC", "LRlrCB", "LRlrCst", "LRlrCBst"};

// Most people have two loudspeakers.
constexpr const char* to_stereo[AF_NCH + 1] = {
    "",
    "",
    "",
    "pan=2:0.6:0:0:0.6:0.4:0.4",
    "pan=2:0.6:0:0:0.6:0.4:0:0:0.4",
    "pan=2:0.5:0:0:0.5:0.2:0:0:0.2:0.3:0.3",
    "pan=2:0.4:0:0:0.4:0.2:0:0:0.2:0.3:0.3:0.1:0.1",
    "pan=2:0.4:0:0:0.4:0.2:0:0:0.2:0.3:0.3:0.1:0:0:0.1",
    "pan=2:0.4:0:0:0.4:0.15:0:0:0.15:0.25:0.25:0.1:0.1:0.1:0:0:0.1",
};

// How loud a channel is at a loudspeaker, in the same proportions.
double level(char channel, char speaker, std::string_view present) {
    if (speaker == 'M') return channel == 'L' || channel == 'R' ? 1 : channel == 'C' ? 1.5 : 0.5;
    if (present.find(channel) != present.npos) return channel == speaker;
    if (channel == 'C' || channel == 'B') return speaker == 'L' || speaker == 'R' ? (channel == 'C' ? 0.75 : 0.25) : 0;
    const bool has_rear = present.find('l') != present.npos, left = channel == 'l' || channel == 's';
    return speaker == (has_rear ? (left ? 'l' : 'r') : (left ? 'L' : 'R')) ? 0.5 : 0;
}

}  // namespace

std::string downmix_filter(int channels, int wanted) {
    if (channels > AF_NCH || wanted < 1 || wanted >= channels) return "";
    if (wanted == 2) return to_stereo[channels];
    std::vector<double> levels, sums(size_t(wanted), 0);
    for (const char channel : speakers[channels])
        for (size_t i = 0; i < sums.size(); i++) {
            levels.push_back(level(channel, speakers[wanted][i], speakers[wanted]));
            sums[i] += levels.back();
        }
    std::string text = "pan=" + std::to_string(wanted);
    for (const double one : levels) text += ':' + std::to_string(one / std::ranges::max(sums));
    return text;
}
