// Films that are offered in several qualities.
#include "engine/demux/lavf/qualities.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <span>

#include "engine/base/byte_reader.h"
#include "engine/stream/stream.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/local_server.h"
#include "tests/support/reader_checks.h"
#include "tests/support/turned_clock.h"

// Both texts describe the same two pictures, so one set of checks serves both. The HLS one also
// has commas inside quoted values, which must not split an attribute, and a variant without
// RESOLUTION, sound alone, which must not count as a quality.
TEST(Qualities, AreReadFromBothKindsOfLists) {
    const std::string hls = R"(#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="quiet",NAME="A, b",URI="quiet.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="loud",NAME="A",URI="loud.m3u8"
#EXT-X-STREAM-INF:BANDWIDTH=800000,RESOLUTION=640x360,CODECS="a,b",AUDIO="quiet"
low.m3u8
#EXT-X-STREAM-INF:BANDWIDTH=100000,CODECS="a"
sound.m3u8

#EXT-X-STREAM-INF:BANDWIDTH=4000000,RESOLUTION=1280x720,AUDIO="loud"
high.m3u8
)";
    const std::string dash = R"(<MPD type="static"><Period>
<AdaptationSet contentType="video"><Representation id="low" bandwidth="800000" width="640" height="360"/>
<Representation id="high" bandwidth="4000000" width="1280" height="720"><BaseURL>h</BaseURL></Representation>
</AdaptationSet><AdaptationSet mimeType="audio/mp4"><Representation id="quiet" bandwidth="64000"/>
<Representation id="loud" bandwidth="128000"></Representation></AdaptationSet></Period></MPD>)";
    for (const std::string& list : {hls, dash}) {
        const std::vector<film_quality> qualities = read_qualities(list);
        ASSERT_EQ(qualities.size(), 2u) << list;
        EXPECT_EQ(qualities[0].name, "720p");
        EXPECT_EQ(qualities[1].name, "360p");
        // The lists give bits a second and the rate is in bytes: 4,000,000 / 8 = 500,000.
        EXPECT_EQ(qualities[0].rate, 500'000);
        const std::string& best = qualities[0].list;
        // A quality's list keeps its own picture and the sound that goes with it: in HLS the group
        // named by AUDIO, in DASH the representation with the higher bandwidth.
        for (const char* kept : {"high", "loud"}) EXPECT_NE(best.find(kept), best.npos) << best;
        for (const char* other : {"low", "quiet", "sound"}) EXPECT_EQ(best.find(other), best.npos) << best;
        // By the longer side of the screen, and the speed of the link where that is known.
        EXPECT_EQ(best_quality(qualities, 1920, 0), 0u);
        EXPECT_EQ(best_quality(qualities, 1920, 600'000), 0u);
        // 300,000 bytes a second cannot carry the 500,000 of the first quality but can carry the
        // second, 800,000 / 8 = 100,000.
        EXPECT_EQ(best_quality(qualities, 1920, 300'000), 1u);
        // A screen 640 wide is filled by 640x360, so the larger picture is passed over although
        // the speed, 0, is unknown.
        EXPECT_EQ(best_quality(qualities, 640, 0), 1u);
    }
    // With a single variant there is nothing to choose from, and the result is empty.
    EXPECT_TRUE(read_qualities("#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,RESOLUTION=2x2\none\n").empty());
    EXPECT_TRUE(read_qualities("<MPD type=\"dynamic\"></MPD>").empty());
}

// hls_list_from drops the pieces that end before the given second. The three here last four
// seconds each and start at 0, 4 and 8.
TEST(Pieces, ListsAreShortened) {
    const std::string header = "#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:", map = "#EXT-X-MAP:URI=\"film\",BYTERANGE=\"9@0\"\n",
                      second = "#EXTINF:4,\n#EXT-X-BYTERANGE:20@109\nfilm\n", third = "#EXTINF:4,\nlast\n",
                      end = "#EXT-X-ENDLIST\n";
    // The second range has no offset and so continues the first: 9 + 100 = 109.
    const std::string list = header + "7\n" + map + "#EXTINF:4,\n#EXT-X-BYTERANGE:100@9\nfilm\n" +
                             "#EXTINF:4,\n#EXT-X-BYTERANGE:20\nfilm\n" + third + end;
    // 4.5 lies in the second piece, so one piece goes and the sequence number rises from 7 to 8.
    // The range must now spell out its offset, since the piece it continued is gone.
    EXPECT_EQ(hls_list_from(list, 4.5), header + "8\n" + map + second + third + end);
    EXPECT_EQ(hls_list_from(list, 8), header + "9\n" + map + third + end);
    // Past the end the last piece still stays in the list, but behind the end tag.
    EXPECT_EQ(hls_list_from(list, 99), header + "9\n" + map + end + third);
    const std::string master = "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nfilm.m3u8\n";
    // A master list names no pieces, so it comes back unchanged.
    EXPECT_EQ(hls_list_from(master, 5), master);
}

// Cuts a fragmented MP4 at its moof boxes. What comes before the first one goes into 0.m4s, which
// the list names as the map; each moof then opens a numbered piece.
TEST(Pieces, OfMp4CanBeSought) {
    const std::string folder = testing::TempDir() + "/mp4_pieces";
    std::filesystem::create_directory(folder);
    const byte_composer film = file_bytes(VESMIRA_MEDIA "/mov/fragments.mp4");
    std::ofstream list(folder + "/film.m3u8"), piece(folder + "/0.m4s");
    list << "#EXTM3U\n#EXT-X-VERSION:7\n#EXT-X-TARGETDURATION:1\n#EXT-X-MAP:URI=\"0.m4s\"\n";
    int pieces = 0;
    for (byte_reader boxes(film); boxes.left() >= 8;) {
        // The size is read through a second reader, so that boxes stays at the start of the box;
        // it counts the eight bytes of the box's own head.
        const std::span box = boxes.rest().first(byte_reader(boxes.rest()).be32());
        if (std::ranges::equal(box.subspan(4, 4), std::string_view("moof"))) {
            piece = std::ofstream(folder + "/" + std::to_string(++pieces) + ".m4s");
            list << "#EXTINF:1,\n" << pieces << ".m4s\n";
        }
        piece.write(reinterpret_cast<const char*>(box.data()), std::streamsize(box.size()));
        boxes.skip(box.size());
    }
    list << "#EXT-X-ENDLIST\n";
    // Both files are closed before the server starts, or the end of them might still sit in a
    // buffer.
    list.close();
    piece.close();
    ASSERT_EQ(pieces, 3);
    const local_server http("http", folder);
    opened_file file(http.url("film.m3u8"));
    ASSERT_TRUE(file);
    // Pieces start at whole seconds, so 2.8 must land on 2 and 1.7 on 1. Zero comes last because
    // the count below needs the whole film ahead: 3 seconds of 25 pictures.
    for (const float place : {2.8f, 1.7f, 0.f}) {
        ASSERT_TRUE(demux_seek(file, place, 0, SEEK_ABSOLUTE | SEEK_BACKWARD));
        ASSERT_TRUE(ds_fill_buffer(file->video));
        EXPECT_NEAR(file->video->current->pts, int(place), 0.1);
        EXPECT_NEAR(demuxer_get_time_length(file), 3, 0.1);
    }
    EXPECT_EQ(read_all(file->video).size(), 75u);
}

TEST(Qualities, OnlyTheChosenOneIsFetched) {
    const turned_clock clock;  // stands: the link of a busy machine may be slow
    const std::string folder = testing::TempDir() + "/qualities";
    std::filesystem::create_directory(folder);
    std::ofstream master(folder + "/film.m3u8");
    master << "#EXTM3U\n";
    // Both variants are copies of one film and claim the same bandwidth; the height in the list is
    // what tells them apart.
    for (const auto& [name, height] : {std::pair("low", 90), {"high", 180}}) {
        std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/" + name + ".ts",
                                   std::filesystem::copy_options::overwrite_existing);
        std::ofstream(folder + "/" + name + ".m3u8") << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n"
                                                     << name << ".ts\n#EXT-X-ENDLIST\n";
        master << "#EXT-X-STREAM-INF:BANDWIDTH=800000,RESOLUTION=160x" << height << "\n" << name << ".m3u8\n";
    }
    master.close();
    const local_server http("http", folder);
    // Fetches the server's log and looks for the name in it, at most 4000 bytes deep.
    const auto asked_for = [&](const std::string& name) {
        const stream_ptr log(open_stream(http.url("log")));
        std::string text(4000, 0);
        text.resize(size_t(stream_read(log.get(), text.data(), int(text.size()))));
        return text.find(name) != text.npos;
    };
    reset_bridge();
    opened_file film(http.url("film.m3u8"));
    ASSERT_TRUE(film);
    EXPECT_TRUE(asked_for("high.ts"));
    // The dot makes this cover low.m3u8 as well as low.ts: not even the list of the other quality
    // may be fetched.
    EXPECT_FALSE(asked_for("low."));
    with_bridge([](engine_bridge& bridge) {
        EXPECT_EQ(std::ranges::count(bridge.tracks, "180p", &engine_bridge::track::name), 1);
        EXPECT_EQ(std::ranges::count(bridge.tracks, "90p", &engine_bridge::track::name), 1);
    });
    const sh_common_t* const before = film->video->sh;
    // Track 1 is the lower quality. Its stream gets a header of its own, which shows as a changed
    // pointer.
    demuxer_switch_video(film, 1);
    ASSERT_NE(film->video->sh, before);
    EXPECT_TRUE(asked_for("low.ts"));
    with_bridge([](engine_bridge& bridge) { EXPECT_EQ(bridge.tracks.back().name, "90p"); });
    int pictures = 0;
    while (ds_fill_buffer(film->video)) pictures++;
    // Nothing was taken from the film before the switch, so all 3 seconds of 25 pictures must
    // still come.
    EXPECT_EQ(pictures, 75);
}
