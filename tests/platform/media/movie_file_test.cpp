#include "platform/media/movie_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

// MP3, silent and without a header that tells its length.
TEST(MovieFile, FindsPlacesInSoundWithoutAnIndex) {
    constexpr double frame = 576 / 22050.0;
    const std::atomic<bool> never = false;
    const std::string path = testing::TempDir() + "/song.mp3";
    for (const bool varies : {false, true}) {
        SCOPED_TRACE(varies);
        std::string bytes;
        std::vector<size_t> begins;
        double rest = 0;
        for (int i = 0; i < 6000; i++) {
            const int rate = varies && i > 2500 ? 8 : 4;  // thousands of bits a second, by eight
            rest += 72 * 8000 * rate / 22050.0 - 72 * 8000 * rate / 22050;
            const bool padded = rest >= 1;
            rest -= padded;
            begins.push_back(bytes.size());
            bytes += {'\xFF', '\xF3', char(rate << 4 | padded << 1), '\xC0'};
            bytes.resize(begins.back() + size_t(72 * 8000 * rate / 22050 + padded));
        }
        std::ofstream(path) << bytes;

        MovieFile file, again;
        ASSERT_TRUE(file.open({.address = path}, never) && again.open({.address = path}, never));
        file.choose(-1, 0);
        const auto seek = [&] {
            for (const double place : {150.0, 3.0, 70.0, 60.0}) {
                file.seek(place);
                const libav::Packet packet = file.read();
                ASSERT_TRUE(packet);
                const auto there = std::ranges::lower_bound(begins, size_t(packet->pos)) - begins.begin();
                EXPECT_NEAR(double(there) * frame, place - 0.2, 0.05);
                EXPECT_NEAR(file.seconds(0, packet->pts), double(there) * frame, 0.05);
            }
        };
        seek();
        const MovieFile::Measured measured = again.measure();
        EXPECT_NEAR(measured.length, 6000 * frame, 0.05);
        file.goBy(measured.places);
        seek();
    }
    std::filesystem::remove(path);
}

TEST(MovieFile, TellsTheSizeThatOnlyPicturesKnow) {
    const std::atomic<bool> never = false;
    MovieFile film;
    ASSERT_TRUE(film.open({.address = VESMIRA_MEDIA "/device/level.mov"}, never));
    EXPECT_EQ(film.info().width, 320);
    EXPECT_EQ(film.info().height, 240);
}

TEST(MovieFile, LeavesSongsToOthersWhoseLengthItCouldNotTell) {
    const std::atomic<bool> never = false;
    const std::pair<const char*, bool> songs[] = {
        {"containers/song.flac", true}, {"older/song.ogg", true},     {"older/lossless.oga", true},
        {"recorded.flac", false},       {"older/chained.ogg", false},
    };
    for (const auto& [name, takes] : songs)
        EXPECT_EQ(MovieFile().open({.address = std::string(VESMIRA_MEDIA "/") + name}, never), takes) << name;
}
