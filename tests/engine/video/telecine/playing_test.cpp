// Filters that drop, hold back or add pictures, in the player: when the rest are shown, and that the sound is whole.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "engine/base/globals.h"
#include "engine/control/engine.h"
#include "engine/video/vf.h"
#include "tests/support/engine_bridge.h"

// Some filters come back to a picture later: the address sanitizer, which reads this, tells when it is gone by then.
extern "C" const char* __asan_default_options() {
    // Lets the sanitizer report a pointer to a local that is used after its function has returned.
    // Without the sanitizer nothing calls this.
    return "detect_stack_use_after_return=1";
}

namespace {

struct played {
    std::vector<double> times;
    uintmax_t sound_bytes = 0;
};

played play(const std::string& film, const std::string& filter) {
    const std::string sound = testing::TempDir() + "filtered" + std::to_string(getpid());
    played result;
    picture_listener = [&](const shown_picture& picture) { result.times.push_back(picture.pts); };
    fast_mode = true;
    EXPECT_EQ(tovarin_main({"-ao", "pcm:fast:file=" + sound, "-vf", filter, VESMIRA_MEDIA "/telecine/" + film}), 0);
    // These globals outlive the run and must be put back, or the next play starts with this
    // filter. The listener refers to result, a local, and has to go before the return.
    fast_mode = false;
    picture_listener = {};
    vf_settings.clear();
    if (std::filesystem::exists(sound)) result.sound_bytes = std::filesystem::file_size(sound);
    std::filesystem::remove(sound);
    return result;
}

TEST(filters_in_the_player, space_their_pictures_evenly_and_leave_the_sound_alone) {
    constexpr double film_step = 1001.0 / 24000;
    // The first 25 pictures are left out of the check of the steps, to give a filter time to find
    // the pattern.
    constexpr size_t settled = 25;
    const struct {
        const char *film, *filter;
        double step;
    } cases[] = {{"film.ts", "pullup", film_step},   {"film.ts", "filmdint", film_step},
                 {"film.ts", "detc", film_step},     {"film.ts", "ivtc", film_step},
                 {"fast.nut", "tfields", 1.0 / 120}, {"fast.nut", "yadif=1", 1.0 / 120}};
    for (const auto& [film, filter, step] : cases) {
        SCOPED_TRACE(filter);
        const played plain = play(film, "harddup"), filtered = play(film, filter);
        // More than 50 pictures, so that at least 26 steps are compared below.
        ASSERT_GT(filtered.times.size(), 2 * settled);
        for (size_t i = settled; i < filtered.times.size(); i++)
            ASSERT_NEAR(filtered.times[i] - filtered.times[i - 1], step, 0.0002) << i;
        EXPECT_NEAR(filtered.times.back(), plain.times.back(), 0.05);
        EXPECT_NEAR(double(filtered.sound_bytes), double(plain.sound_bytes), double(plain.sound_bytes) / 20);
    }
}

TEST(filters_in_the_player, lose_neither_sound_nor_film_when_they_drop_pictures_for_long) {
    const played filtered = play("still.nut", "decimate");
    // For 30 seconds no new picture is shown, yet the sound has to hold at least 40 seconds of
    // 8000 samples of 2 bytes, 640000 bytes.
    EXPECT_EQ(filtered.times, (std::vector<double>{0, 30}));
    EXPECT_GE(filtered.sound_bytes, 40u * 8000 * 2);
}

TEST(filters_in_the_player, play_on_and_stop_while_an_overlay_is_half_written) {
    const std::string pipe = testing::TempDir() + "overlay" + std::to_string(getpid());
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // Opened for both ways, the pipe does not wait for a reader on Linux, and it keeps a writer
    // until the close below, so the filter meets no end of file.
    const int writer = open(pipe.c_str(), O_RDWR);
    // The header announces 100 x 100 x 4 = 40000 bytes, and 16 follow.
    dprintf(writer, "RGBA32 100 100 0 0 0 0\nonly these bytes");
    reset_bridge();
    start_engine({"-idle", "-ao", "null", "-vf", "bmovl=0:0:" + pipe, VESMIRA_MEDIA "/telecine/still.nut"});
    EXPECT_TRUE(wait_for_bridge(30'000, [](const engine_bridge& seen) { return seen.pictures_shown > 2; }));
    EXPECT_TRUE(stop_engine(15'000));
    close(writer);
    unlink(pipe.c_str());
}

}  // namespace
