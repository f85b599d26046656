/*
 * Configurations are written to temporary files and parsed, and the tests look at the rows that
 * end up in the shared lists video_codecs and audio_codecs. The first tests check the syntax: what
 * a row holds, how a search maps one format to another, and that one mistake discards everything.
 * The later ones take the built-in rows and compare them with FFmpeg's decoders and with the
 * engine's own drivers. Parsing replaces the shared lists, so the built-in rows are loaded again
 * after each test.
 */
#include "engine/codecs/codec_cfg.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <string>

#include "engine/base/lavc.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/video/img_format.h"

namespace {

class codec_file : public testing::Test {
  protected:
    // The file is gone when this returns, but its rows stay in the shared lists. The result is
    // what the parser returned: 0 for a rejected text.
    int read(const std::string& text) {
        const std::string path =
            testing::TempDir() + "codecs.conf." + std::to_string(getpid());  // tests run side by side
        std::ofstream(path) << text;
        const int result = parse_codec_cfg(path.c_str());
        std::remove(path.c_str());
        return result;
    }
    // The lists belong to the whole process, so the rows of one test must not reach the next.
    void TearDown() override { parse_codec_cfg(nullptr); }
};

// head is the least that a valid file needs. row adds a codec that is valid by itself and ends
// with a space, so a test can go on with further lines of that codec.
const std::string head = "# comment\nrelease 20111012\n", row = head + "videocodec x\n driver ffmpeg\n ";

TEST_F(codec_file, reads_rows) {
    ASSERT_TRUE(read(row + "fourcc div3 DIV3\n fourcc 'dv  ,DVSD' ; rest\n format 0x10 020\n"
                           " out YV12,444P10 flip,static\n status Buggy flags align16 info 'A film' cpuflags mmx,sse\n"
                           "audiocodec x driver pcm format 1"));
    ASSERT_EQ(video_codecs.size(), 1u);
    const codecs_t& x = video_codecs[0];
    EXPECT_EQ(x.info, "A film");
    EXPECT_EQ(x.status, 0);
    EXPECT_EQ(x.flags, CODECS_FLAG_ALIGN16);
    EXPECT_EQ(x.cpuflags, 3);
    // The flags behind the list of formats must hold for its second entry too, not just for the
    // first.
    EXPECT_EQ(x.outfmt[1], IMGFMT_444P10);
    EXPECT_EQ(x.outflags[1], CODECS_FLAG_FLIP | CODECS_FLAG_STATIC);
    uint32_t map = 0;
    EXPECT_EQ(find_video_codec(imgfmt_fourcc('d', 'i', 'v', '3'), &map, nullptr, false), &x);
    // A second list in the same line gives the format that the decoder is told, here capitals for
    // small letters.
    EXPECT_EQ(map, imgfmt_fourcc('D', 'I', 'V', '3'));
    EXPECT_TRUE(find_video_codec(imgfmt_fourcc('d', 'v', ' ', ' '), &map, nullptr, false));
    EXPECT_TRUE(find_video_codec(0x10, &map, nullptr, false));
    // 020 is read as octal, so it means 16.
    EXPECT_EQ(map, 16u);
    EXPECT_FALSE(find_video_codec(1, nullptr, nullptr, false));
    // With true as the last argument a row is found even for a format that no row has.
    EXPECT_EQ(find_video_codec(1, nullptr, nullptr, true), &x);
    // A row passed in is where the search goes on, so behind the last match there is nothing.
    EXPECT_FALSE(find_video_codec(0x10, &map, &x, false));
    EXPECT_EQ(audio_codecs.size(), 1u);
}

TEST_F(codec_file, may_be_empty) {
    EXPECT_TRUE(read("# nothing\n\n"));
    EXPECT_TRUE(read(head));
    EXPECT_TRUE(video_codecs.empty());
    EXPECT_FALSE(parse_codec_cfg("/there/is/none"));
}

TEST_F(codec_file, with_a_mistake_is_rejected_whole) {
    for (const std::string& text :
         {std::string("release 20111011"), std::string("videocodec x driver ffmpeg"), head + "driver ffmpeg",
          head + "videocodec x", head + "videocodec x-y driver ffmpeg", row + "videocodec x driver raw",
          row + "fourcc DIVX,divx,DIVX", row + "fourcc DIV", row + "fourcc DIVX.divx", row + "format ten",
          row + "out YV1", row + "out YV12 turned", row + "status fine", row + "info a info b", row + "info 'open",
          row + "dll", row + "guid 1, 2, 3", row + "what"}) {
        EXPECT_FALSE(read(text)) << text;
        // The rows that were read before the mistake must be gone as well.
        EXPECT_TRUE(video_codecs.empty());
    }
    std::string many = row;
    // The loop runs to the limit inclusive, which is one format more than a row can hold.
    for (int i = 0; i <= CODECS_MAX_FOURCC; i++) many += "format " + std::to_string(i) + "\n";
    EXPECT_FALSE(read(many));
}

TEST_F(codec_file, is_what_the_help_lists) {
    codecs_file = testing::TempDir() + "listed.conf." + std::to_string(getpid());
    std::ofstream(codecs_file) << row << "info Mine";
    // The lists are emptied so that the help can't show the built-in rows but has to read the file
    // named above.
    video_codecs.clear();
    audio_codecs.clear();
    testing::internal::CaptureStdout();
    list_codecs(false);
    // What is still in the buffer of stdout would be missing from the captured text.
    fflush(stdout);
    EXPECT_TRUE(testing::internal::GetCapturedStdout().ends_with("Mine\n"));
    std::remove(codecs_file.c_str());
    // Later tests would otherwise go on with the path of a file that no longer exists.
    codecs_file.clear();
}

// Every codec that FFmpeg decodes must end up at its decoder, or at no row at all: then FFmpeg is asked.
TEST_F(codec_file, built_in_rows_lead_to_the_right_decoder) {
    ASSERT_TRUE(parse_codec_cfg(nullptr));
    // The decoders of their relatives take these, or they are frames inside the process.
    const std::set<std::string> others = {"jpegls", "h263p", "wrapped_avframe", "mp1", "adpcm_zork", "vnull", "anull"};
    const AVCodecDescriptor* codec = nullptr;
    int listed = 0;
    while ((codec = avcodec_descriptor_next(codec))) {
        const bool audio = codec->type == AVMEDIA_TYPE_AUDIO;
        if ((!audio && codec->type != AVMEDIA_TYPE_VIDEO) || !avcodec_find_decoder(codec->id)) continue;
        if (others.contains(codec->name)) continue;
        const uint32_t tag = mp_codec_id2tag(codec->id, 0, audio);
        // Both searches have the same signature, so the rest of the loop serves sound and pictures
        // alike.
        const auto find = audio ? find_audio_codec : find_video_codec;
        const codecs_t* row = find(tag, nullptr, nullptr, false);
        if (!row || row->drv == "null") {
            // FFmpeg is asked by the tag alone here, so the tag has to lead back to the codec that
            // it came from.
            EXPECT_EQ(mp_tag2codec_id(tag, audio), codec->id) << codec->name;
            continue;
        }
        // Not every FFmpeg is built with other people's decoders.
        const auto is_missing = [](const std::string& name) {
            return name.starts_with("lib") && !avcodec_find_decoder_by_name(name.c_str());
        };
        while (row && (row->drv != "ffmpeg" || is_missing(row->dll))) row = find(tag, nullptr, row, false);
        // The search went past the rows of other drivers and of libraries that this FFmpeg lacks,
        // and found no further one.
        if (!row) continue;  // the engine's own
        listed++;
        const AVCodec* const decoder = avcodec_find_decoder_by_name(row->dll.c_str());
        ASSERT_TRUE(decoder) << row->name;
        // The name in the row is checked by the codec that its decoder opens, as one codec can
        // have several decoders.
        EXPECT_EQ(decoder->id, codec->id) << codec->name << " opens " << row->name;
    }
    // Without this the test would also pass if the loop skipped everything.
    EXPECT_GT(listed, 200);
    EXPECT_EQ(mp_tag2codec_id(0x50, true), AV_CODEC_ID_MP2) << "not its rare relative";
}

// Either half alone decodes nothing. Rows without a format only keep the place of a driver that there isn't.
TEST_F(codec_file, built_in_rows_and_drivers_know_each_other) {
    ASSERT_TRUE(parse_codec_cfg(nullptr));
    // The lists of video and audio drivers have different types but both end with a null pointer,
    // so one generic function walks through either.
    const auto compare = [](auto driver, const std::vector<codecs_t>& rows) {
        std::set<std::string> drivers, in_rows;
        // The names from the rows are collected first, because the loop over the drivers already
        // asks for them.
        for (const codecs_t& row : rows) in_rows.insert(row.drv);
        for (; *driver; driver++) {
            drivers.insert((*driver)->info->short_name);
            EXPECT_TRUE(in_rows.contains((*driver)->info->short_name)) << (*driver)->info->short_name << " has no row";
        }
        for (const codecs_t& row : rows)
            EXPECT_TRUE(row.fourcc[0] == CODECS_EMPTY || drivers.contains(row.drv)) << "there is no driver " << row.drv;
    };
    compare(mpcodecs_vd_drivers, video_codecs);
    compare(mpcodecs_ad_drivers, audio_codecs);
}

}  // namespace
