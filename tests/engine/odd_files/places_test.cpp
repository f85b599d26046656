// Whatever a film is made of: it plays whole, and from every place with what stands on the screen there.
#include <gtest/gtest.h>

#include <cmath>

#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "tests/support/engine_bridge.h"

TEST(Places, ShowWhatStandsThereAndAllThatFollows) {
    const struct {
        const char *file, *reader;
        double seconds, pictures_a_second, brightness_a_second;
        double first_picture = 0;  // behind the beginning of the sound
        float sound_delay = 0;
    } films[] = {
        {"many_packets.mkv", "", 20, 25, 10},   {"many_packets.mkv", "mkv", 20, 25, 10},
        {"slides.mkv", "", 200, 0.05, 1},       {"slides.mkv", "mkv", 200, 0.05, 1},
        {"slides.mp4", "", 200, 0.05, 1},       {"slides.mp4", "mov", 200, 0.05, 1},
        {"one_key.mkv", "", 200, 10, 1},        {"one_key.mkv", "mkv", 200, 10, 1},
        {"one_key.mp4", "", 200, 10, 1},        {"one_key.mp4", "mov", 200, 10, 1},
        {"one_key.ts", "", 200, 10, 1, 0.021},  {"many_packets.mkv", "", 20, 25, 10, 0, 0.3F},
        {"one_key.mkv", "", 200, 10, 1, 0, -2},
    };
    fast_mode = true;
    for (const auto& film : films) {
        for (const double share : {0.0, 0.155, 0.333, 0.62, 0.98}) {
            const double place = share * film.seconds;
            SCOPED_TRACE(std::string(film.file) + " " + film.reader + " from " + std::to_string(place));
            int pictures = 0, brightness = 0;
            double sound = 0;
            picture_listener = [&](const shown_picture& picture) {
                if (!pictures++) brightness = picture.planes[0][0];
            };
            sound_listener = [&](const void*, int length) { sound += double(length) / ao_data.bps; };
            default_load.demuxer_name = film.reader;
            default_load.start = place;
            default_load.audio_delay = film.sound_delay;
            EXPECT_EQ(tovarin_main({"-quiet", std::string(VESMIRA_MEDIA "/places/") + film.file}), 0);
            const double seen = std::max(place - film.first_picture, 0.0);
            const double before = std::floor(seen * film.pictures_a_second + 0.001);
            EXPECT_NEAR(brightness, 16 + before / film.pictures_a_second * film.brightness_a_second, 2);
            EXPECT_EQ(pictures, std::lround(film.seconds * film.pictures_a_second - before));
            EXPECT_NEAR(sound, film.seconds - place - (place ? film.sound_delay : 0), 0.1);
        }
    }
    picture_listener = nullptr;
    sound_listener = nullptr;
    default_load.demuxer_name.clear();
    default_load.start = default_load.audio_delay = 0;
}
