// Dumps of RIFF records.
#include "engine/demux/riff/riff.h"

#include <gtest/gtest.h>

#include "engine/base/mp_msg.h"

namespace {

// Runs the given printer at the information level and returns what it wrote to standard output.
template <class Print>
std::string printed(Print print) {
    testing::internal::CaptureStdout();
    print(MSGL_INFO);
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

bool has(const std::string& text, const std::string& part) {
    return text.find(part) != std::string::npos;
}

}  // namespace

// The size a record claims and the bytes it holds may differ, and a dump has to stop at the
// smaller: here 2 of the claimed 200.
TEST(Riff, DumpsNoMoreThanIsThere) {
    riff_record<WAVEFORMATEX> wave;
    wave.make(2).wFormatTag = 0x55;
    wave.extra()[0] = 0xAB;
    wave->cbSize = 200;  // more than the record holds
    EXPECT_TRUE(has(printed([&](int level) { print_wave_header(wave, level); }), "dump: [ab] [0] \n"));
    // Twelve extra bytes are what an MP3 format carries, so its fields are printed in place of a
    // dump. The byte 1 set below is the low half of wID.
    wave.make(12).wFormatTag = 0x55;
    wave->cbSize = 12;
    wave.extra()[0] = 1;
    std::string text = printed([&](int level) { print_wave_header(wave, level); });
    EXPECT_TRUE(has(text, "mp3.wID=1\n") && has(text, "mp3.nCodecDelay=0\n") && !has(text, "dump"));

    riff_record<BITMAPINFOHEADER> video;
    video.make(4).biSize = 40;
    EXPECT_FALSE(has(printed([&](int level) { print_video_header(video, level); }), "dump"));
    // 44 is the plain header of 40 and four bytes more; with 40 above, the same four stayed out.
    video->biSize = 44;
    EXPECT_TRUE(has(printed([&](int level) { print_video_header(video, level); }), "dump: [0] [0] [0] [0] \n"));
}

TEST(Riff, CountsEachStreamOfAnIndex) {
    auto fourcc = [](const char* text) { return uint32_t(text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24); };
    AVIINDEXENTRY rows[] = {{fourcc("00dc"), 0x10, 4, 100}, {fourcc("01wb"), 0, 8, 30}, {fourcc("00dc"), 0, 12, 50}};
    // A position beyond 32 bits has to be printed whole, and must not disturb the flags beside it.
    rows[2].set_position(0x123456789ABC);
    std::string text = printed([&](int level) { print_index(rows, level); });
    // The last row is the second of 00dc: 100 bytes and one chunk lie before it. The 30 bytes of
    // 01wb belong to another stream and are not counted.
    EXPECT_TRUE(has(text, "    2:  00dc     0  0000123456789ABC  len:    50  pos:    100->  0.005       1->  0.042\n"))
        << text;
}
