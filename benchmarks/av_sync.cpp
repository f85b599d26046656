// How exactly pictures are shown when their sound is heard: bench_av_sync FILE...
//
// The sound device tells when each sample is heard, and the bridge when each picture was shown. For files whose time
// stamps begin at 0.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <mutex>
#include <vector>

#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "tests/support/engine_bridge.h"

namespace {

// A steady clock doesn't jump when the system time is set. Sounds, pictures and the start of a
// file are all timed by it, so their times can be subtracted from each other.
double now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct moment {
    double time, position;
};
// Guards the two lists, which the listeners fill while the engine plays and play() reads at the
// end.
std::mutex mutex;
std::vector<moment> sounds, pictures;
double written;  // seconds of sound, from the start of the file

const ao_functions_t& sound_device() {
    const ao_functions_t* const* driver = audio_out_drivers;
    while (std::string((*driver)->info->short_name) != "null") driver++;
    return **driver;
}

// Sorts the caller's values in place and takes the one at that part of the way, rounded down: of
// 101 values, 0.95 gives index 95. Without values it gives 0.
double part_of(std::vector<double>& values, double part) {
    std::sort(values.begin(), values.end());
    return values.empty() ? 0 : values[size_t(part * double(values.size() - 1))];
}

void play(const char* file) {
    sounds.clear();
    pictures.clear();
    written = 0;
    reset_bridge();
    const double start = now();
    mp_input_queue_cmd(*mp_input_make_cmd("loadfile", {std::string(file)}));
    wait_for_bridge(600'000, [](const engine_bridge& bridge) {
        return !bridge.notices.empty() && bridge.notices.back().kind != player_notice::MovieLoadedDone;
    });
    std::lock_guard lock(mutex);
    std::vector<double> errors, steps;
    for (size_t i = 1; i < pictures.size(); i++) {
        const moment& shown = pictures[i];
        // How far the time between two pictures is from the time between their positions: 40 ms of
        // film shown after 43 ms count as 3.
        steps.push_back(std::abs(shown.time - pictures[i - 1].time - (shown.position - pictures[i - 1].position)) *
                        1e3);
        const auto later =
            std::find_if(sounds.begin(), sounds.end(), [&](const moment& heard) { return heard.time > shown.time; });
        if (later == sounds.end()) continue;
        // Reckons back from the next sound to the one heard with the picture. If position 2.000 is
        // shown at 10.000 s, and 2.050 is heard at 10.030 s, then 2.020 was heard with the
        // picture, which is 20 ms behind: -20.
        errors.push_back((shown.position - (later->position - (later->time - shown.time))) * 1e3);
    }
    std::printf("%s: %zu pictures, the first after %.0f ms\n", file, pictures.size(),
                pictures.empty() ? 0 : (pictures[0].time - start) * 1e3);
    std::printf("  ahead of the sound:   %6.2f ms, 5%% below %6.2f, 5%% above %6.2f\n", part_of(errors, 0.5),
                part_of(errors, 0.05), part_of(errors, 0.95));
    std::printf("  off the steady pace:  %6.2f ms, 5%% above %6.2f, 1%% above %6.2f, worst %6.2f\n",
                part_of(steps, 0.5), part_of(steps, 0.95), part_of(steps, 0.99), part_of(steps, 1));
}

}  // namespace

int main(int argc, char** argv) {
    picture_listener = [](const shown_picture& picture) {
        std::lock_guard lock(mutex);
        pictures.push_back({now(), picture.pts});
    };
    sound_listener = [](const void*, int length) {
        // Bytes divided by bytes per second give seconds. What the device still holds back is
        // taken off, which leaves the position heard now.
        written += double(length) / ao_data.bps;
        std::lock_guard lock(mutex);
        sounds.push_back({now(), written - sound_device().get_delay()});
    };
    start_engine({"-idle", "-quiet"});
    for (int i = 1; i < argc; i++) play(argv[i]);
    return !stop_engine();
}
