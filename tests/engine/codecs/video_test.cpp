#include <gtest/gtest.h>

#include "engine/codecs/dec_video.h"
#include "tests/engine/codecs/film.h"

namespace {

struct sample {
    const char* file;
    double least_psnr = 99;  // 99: equal to the bit
    const char* options = "-pix_fmt yuv420p";
};

std::string name(const testing::TestParamInfo<sample>& info) {
    std::string text = info.param.file;
    for (char& c : text)
        if (!isalnum(uint8_t(c))) c = '_';
    return text;
}

class decoding : public testing::TestWithParam<sample> {};

TEST_P(decoding, gives_the_pictures_of_ffmpeg) {
    film film(GetParam().file);
    ASSERT_TRUE(film);
    const shown_pictures& shown = film.all();
    ASSERT_FALSE(shown.empty());
    const auto expected = reference_pictures(GetParam().file, *shown[0], GetParam().options);
    ASSERT_EQ(shown.size(), expected.size());
    double last = -1;
    for (size_t i = 0; i < shown.size(); i++) {
        EXPECT_GE(psnr(raw_planes(*shown[i]), expected[i]), GetParam().least_psnr) << "picture " << i;
        EXPECT_GT(shown[i]->pts, last) << "picture " << i;
        last = shown[i]->pts;
    }
}

INSTANTIATE_TEST_SUITE_P(files, decoding,
                         testing::Values(sample{"h264.mp4"}, sample{"h264_interlaced.mkv"}, sample{"hevc.mp4"},
                                         sample{"vp8.webm"}, sample{"vp9.webm"}, sample{"av1.mkv"}, sample{"mpeg2.mpg"},
                                         sample{"mpeg4.avi"}, sample{"theora.ogv"},
                                         sample{"mjpeg.avi", 99, "-pix_fmt yuvj420p"}, sample{"h264_422.mkv", 40},
                                         sample{"h264_10bit.mkv", 50}, sample{"hevc_10bit.mkv", 50},
                                         sample{"palette.avi", 50}),
                         name);

}  // namespace
