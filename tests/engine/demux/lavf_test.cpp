// What the FFmpeg reader makes of a film with everything in it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/base/demuxer_type.h"
#include "engine/base/load_record.h"
#include "engine/control/engine.h"
#include "tests/support/local_server.h"
#include "tests/support/probe.h"
#include "tests/support/reader_checks.h"

namespace {

const std::string film = VESMIRA_MEDIA "/film.mkv";

double next_pts(demux_stream_t* ds) {
    uint8_t* start;
    double pts;
    return ds_get_packet_pts(ds, &start, &pts) < 0 ? -1 : pts;
}

}  // namespace

TEST(Lavf, TellsTracksChaptersTagsAndFonts) {
    opened_file file(film);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->type, DEMUXER_TYPE_LAVF_PREFERRED);
    EXPECT_NEAR(demuxer_get_time_length(file), 3, 0.05);
    EXPECT_EQ(*demux_info_get(file, "title"), "A short film");
    ASSERT_EQ(file->chapters.size(), 2u);
    EXPECT_EQ(file->chapters[1].name, "Second");
    EXPECT_EQ(file->chapters[1].start, 1000u);
    ASSERT_EQ(file->attachments.size(), 1u);
    EXPECT_EQ(file->attachments[0].name, "letters.ttf");
    EXPECT_EQ(file->attachments[0].type, "application/x-truetype-font");
    EXPECT_EQ(file->attachments[0].data.size(), std::filesystem::file_size(VESMIRA_MEDIA "/texts/english.srt"));

    auto* video = static_cast<sh_video_t*>(file->video->sh);
    ASSERT_TRUE(video);
    EXPECT_EQ(video->disp_w, 320);
    EXPECT_EQ(video->fps, 25);
    EXPECT_EQ(video->format, video->bih->biCompression);
    EXPECT_EQ(demuxer_default_audio_track(file), 1);
    EXPECT_EQ(file->a_streams[2]->name, "Deutsch");
    EXPECT_EQ(file->s_streams[3]->type, 't');
    EXPECT_EQ(file->s_streams[4]->type, 'a');
    EXPECT_FALSE(file->s_streams[4]->extradata.empty());
}

TEST(Lavf, FilmsOnAServerDontWaitForTheirFonts) {
    const stream_info_t server{.remote = true};
    stream_t* stream = open_stream(film);
    stream->info = &server;
    opened_file file(stream);
    ASSERT_TRUE(file);
    EXPECT_TRUE(file->attachments.empty());
    EXPECT_EQ(file->chapters.size(), 2u);
    EXPECT_EQ(read_all(file->video).size(), 75u);
}

TEST(Lavf, TellsHowAPhoneWasHeld) {
    opened_file file(VESMIRA_MEDIA "/portrait.mp4");
    ASSERT_TRUE(file);
    EXPECT_EQ(file->v_streams[0]->rotation, 90);
}

TEST(Lavf, TellsWhatACutFilmMustNotShow) {
    opened_file file(VESMIRA_MEDIA "/cut.mp4");
    ASSERT_TRUE(file);
    while (ds_fill_buffer(file->video))
        EXPECT_EQ(bool(file->video->flags & DP_FLAG_HIDDEN), file->video->current->pts < -0.001);
    EXPECT_EQ(file->video->pack_no, 75);
}

TEST(Lavf, SwitchesTracks) {
    opened_file file(film);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->audio->id, 1);
    for (int slot : {2, -2, 1}) {  // on, off, and from the start
        EXPECT_EQ(demuxer_switch_audio(file, -1), slot);
        EXPECT_EQ(file->audio->sh, slot < 0 ? nullptr : file->a_streams[slot]);
    }
    EXPECT_EQ(demuxer_switch_audio(file, 0), 1);  // it is that one already
    EXPECT_EQ(demuxer_switch_audio(file, 1), 2);
    EXPECT_GE(next_pts(file->audio), -0.03);  // from the start, where an encoder may have put its padding
}

TEST(Lavf, SeeksWhereItIsTold) {
    for (const char* name : {"/film.mkv", "/containers/film.mp4", "/containers/film.ts", "/containers/film.avi"}) {
        SCOPED_TRACE(name);
        opened_file file(open_stream(VESMIRA_MEDIA + std::string(name)), "lavf");
        ASSERT_TRUE(file);
        double start = next_pts(file->video);  // transport streams don't begin at 0
        ASSERT_EQ(demux_seek(file, 0.5, 0, SEEK_ABSOLUTE | SEEK_FACTOR), 1);
        EXPECT_NEAR(next_pts(file->video) - start, 1.5, 0.6);  // a key frame each second
        EXPECT_NEAR(next_pts(file->audio) - start, 1.5, 0.7);
        demux_seek(file, -10, 0, 0);
        EXPECT_NEAR(next_pts(file->video), start, 0.01);
        demux_seek(file, 0, 0, SEEK_ABSOLUTE);
        EXPECT_NEAR(next_pts(file->video), start, 0.01);
        demux_seek(file, 1, 0, SEEK_ABSOLUTE | SEEK_FACTOR);
        EXPECT_GE(next_pts(file->video) - start, 1.9);
    }
}

TEST(Lavf, FindsThePictureJustBeforeALateSound) {
    const std::string path = testing::TempDir() + "/late" + std::to_string(getpid()) + ".ogv";
    const std::string make =
        "ffmpeg -nostdin -v error -y -f lavfi -i testsrc2=s=32x32:r=25 -itsoffset 2 -f lavfi "
        "-i sine -t 6 -c:v libtheora -c:a libvorbis ";
    ASSERT_EQ(std::system((make + path).c_str()), 0);
    opened_file file(path);
    ASSERT_TRUE(file);
    demux_seek(file, 1.5, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    EXPECT_NEAR(next_pts(file->video), 1.44, 0.001);
    EXPECT_NEAR(next_pts(file->audio), 2, 0.03);
}

// Its index names places of pictures only.
TEST(Lavf, FindsTheSoundOfAFilmWithoutItsPictures) {
    opened_file file(open_stream(VESMIRA_MEDIA "/matroska/two_languages.mkv"), "lavf", -1, -2);
    ASSERT_TRUE(file);
    const auto heard_at = [&](float place) { return demux_seek(file, place, 0, SEEK_ABSOLUTE), next_pts(file->audio); };
    EXPECT_NEAR(heard_at(20), 20, 0.2);
    EXPECT_EQ(demuxer_switch_audio(file, 1), 2);
    EXPECT_NEAR(next_pts(file->audio), 20, 0.5);
    for (float place : {3.f, 29.5f, 0.f, 12.f}) EXPECT_NEAR(heard_at(place), place, 0.2);
}

// As RTMP servers do it: bytes only go forward, but the server can be told to go on from another time.
TEST(Lavf, ServersMayJumpToATime) {
    struct server {
        std::string bytes;
        size_t position = 0;
    };
    stream_t* stream = open_stream(VESMIRA_MEDIA "/containers/film.flv");
    ASSERT_TRUE(stream);
    std::string bytes(size_t(stream->end_pos), 0);
    stream_read(stream, bytes.data(), int(bytes.size()));
    stream_seek(stream, 0);
    stream->priv.make<server>(server{bytes});
    stream->end_pos = stream->flags = 0;
    stream->seek = nullptr;
    stream->fill_buffer = [](stream_t& source, uint8_t* buffer, int size) {
        auto& from = source.priv.get<server>();
        const size_t count = from.bytes.copy(reinterpret_cast<char*>(buffer), size_t(size), from.position);
        from.position += count;
        return int(count);
    };
    stream->control = [](stream_t& source, int command, void* argument) {
        if (command != STREAM_CTRL_SEEK_TO_TIME) return -1;
        auto& [from, position] = source.priv.get<server>();
        const auto number = [&, &from = from](size_t at) {
            return uint8_t(from[at]) << 16 | uint8_t(from[at + 1]) << 8 | uint8_t(from[at + 2]);
        };
        // Behind the file's header: kind, size, time; then the payload, which tells key frames.
        for (size_t tag = 13; tag + 15 < from.size(); tag += size_t(number(tag + 1)) + 15)
            if (from[tag] == 9 && from[tag + 11] == 0x17 && number(tag + 4) <= *static_cast<double*>(argument) * 1000)
                position = tag;
        return 1;
    };
    opened_file file(stream);
    ASSERT_TRUE(file);
    for (double place : {2.5, 1.2, 0.0}) {
        ASSERT_TRUE(demux_seek(file, float(place), 0, SEEK_ABSOLUTE | SEEK_BACKWARD));
        EXPECT_NEAR(next_pts(file->video), std::floor(place), 0.09) << place;
        EXPECT_TRUE(file->video->flags & DP_FLAG_KEY);
        EXPECT_NEAR(next_pts(file->audio), std::floor(place), 0.2);
    }
}

// FFmpeg alone would fetch all of the film up to the place.
TEST(Lavf, FindsPlacesInAFlashFilmOnAServer) {
    const std::string path = testing::TempDir() + "/filled.flv";
    const std::string make =
        "ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=64x64:r=10:d=80 -f lavfi -i sine=d=80 -c:v libx264 "
        "-preset ultrafast -x264-params keyint=50:scenecut=0:nal-hrd=cbr:filler=1:bitrate=1500:vbv-maxrate=1500:"
        "vbv-bufsize=1500 -c:a mp3 " +
        path;
    ASSERT_EQ(std::system(make.c_str()), 0);
    static int64_t fetched;
    static decltype(stream_t::fill_buffer) fetch;
    const stream_info_t server{.remote = true};
    for (const bool has_picture : {true, false}) {
        stream_t* stream = open_stream(path);
        ASSERT_TRUE(stream);
        stream->info = &server;
        fetch = std::exchange(stream->fill_buffer, [](stream_t& source, uint8_t* buffer, int size) {
            fetched += size;
            return fetch(source, buffer, size);
        });
        const opened_file file(stream, "lavf", -1, has_picture ? -1 : -2);
        ASSERT_TRUE(file);
        for (const float place : {62.f, 21.f, 44.9f, 79.f}) {
            fetched = 0;
            ASSERT_TRUE(demux_seek(file, place, 0, SEEK_ABSOLUTE | SEEK_BACKWARD));
            const double landed = has_picture ? std::floor(place / 5) * 5 : place;  // there is a key frame every 5 s
            EXPECT_NEAR(next_pts(has_picture ? file->video : file->audio), landed, 0.3);
            EXPECT_NEAR(next_pts(file->audio), landed, 0.3);
            EXPECT_LT(fetched, 5 << 20) << place << ": there are 14 MB";
        }
    }
    std::filesystem::remove(path);
}

TEST(Lavf, FilmsInPiecesHaveOneClock) {
    const std::string list = testing::TempDir() + "/pieces.m3u8", film = VESMIRA_MEDIA "/containers/film.ts",
                      advertisement = testing::TempDir() + "/advertisement.ts";
    // Without pictures that refer to later ones, and far ahead.
    const std::string make = "ffmpeg -nostdin -v error -y -i " + film +
                             " -c:v libx264 -preset ultrafast -bf 0 -c:a copy -output_ts_offset 600 " + advertisement;
    ASSERT_EQ(std::system(make.c_str()), 0);
    for (const std::string& piece : {film, advertisement}) {
        std::ofstream(list) << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n"
                            << film << "\n#EXT-X-DISCONTINUITY\n#EXTINF:3,\n"
                            << piece << "\n#EXT-X-ENDLIST\n";
        opened_file file(list);
        ASSERT_TRUE(file);
        std::vector<probed_packet> pictures = read_all(file->video), sounds = read_all(file->audio);
        ASSERT_EQ(pictures.size(), 150u);
        for (size_t i = 1; i < pictures.size(); i++) EXPECT_NEAR(pictures[i].pts, pictures[i - 1].pts, 0.25) << i;
        EXPECT_NEAR(pictures.back().pts - pictures[0].pts, 5.9, 0.1);
        EXPECT_NEAR(sounds.back().pts, pictures.back().pts, 0.1);
    }
}

TEST(Lavf, SlidesInPiecesKeepTheirTimes) {
    const std::string list = testing::TempDir() + "/slides.m3u8";
    const std::string make =
        "ffmpeg -nostdin -v error -y -f lavfi -i testsrc2=s=64x64:r=1 -t 20 -c:v libx264 "
        "-preset ultrafast -bf 3 -b_strategy 0 " +
        list;
    ASSERT_EQ(std::system(make.c_str()), 0);
    opened_file file(list);
    ASSERT_TRUE(file);
    const std::vector<probed_packet> pictures = read_all(file->video);
    ASSERT_EQ(pictures.size(), 20u);
    const auto [first, last] = std::ranges::minmax_element(pictures, {}, &probed_packet::pts);
    EXPECT_NEAR(last->pts - first->pts, 19, 0.01);
}

TEST(Lavf, PiecesSeeTheCookiesOfTheirOwnServer) {
    const std::string folder = testing::TempDir() + "/member";
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/film.ts",
                               std::filesystem::copy_options::overwrite_existing);
    const local_server http("http", folder);
    const auto plays = [&](const std::string& server) {
        std::ofstream(folder + "/film.m3u8") << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n"
                                             << server << "/member/film.ts\n#EXT-X-ENDLIST\n";
        return bool(opened_file(http.url("redirect/film.m3u8")));
    };
    EXPECT_TRUE(plays(""));
    EXPECT_FALSE(plays("http://localhost:" + std::to_string(http.port())));
}

// FFmpeg does so through us, wherever the list says that they are.
TEST(Lavf, PiecesOfDashAreAskedForLikeTheirList) {
    const std::string folder = testing::TempDir() + "/dash", list = folder + "/film.mpd";
    std::filesystem::create_directories(folder);
    const std::string make =
        "ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=64x36:d=2 -map 0 -map 0 -s:v:1 32x18 "
        "-c:v libx264 -adaptation_sets id=0,streams=v -f dash " +
        list;
    ASSERT_EQ(std::system(make.c_str()), 0);
    const byte_composer whole = file_bytes(list);
    const std::string text(whole.begin(), whole.end());
    const local_server http("http", folder);
    const std::string host = "//127.0.0.1:" + std::to_string(http.port());
    for (const std::string& place :
         {std::string("member/"), std::string("/member/"), host + "/member/", "http:" + host + "/member/"}) {
        for (const bool is_live : {false, true}) {
            std::string changed = text;
            changed.insert(changed.find("<Period"), "<BaseURL>" + place + "</BaseURL>");
            if (is_live) changed.replace(changed.find("\"static"), 7, "\"dynamic");
            std::ofstream(list) << changed;
            EXPECT_FALSE(opened_file(http.url("film.mpd"))) << place;
            EXPECT_TRUE(opened_file(http.url("redirect/film.mpd"))) << place << ", with the cookie that it sets";
        }
    }
}

std::string log_of(const local_server& http) {
    const stream_ptr answer(open_stream(http.url("log")));
    std::string log(1 << 16, 0);
    log.resize(answer ? size_t(stream_read(answer.get(), log.data(), int(log.size()))) : 0);
    return log;
}

// Where it leads to may be open for a while only.
TEST(Lavf, ListsOfLiveFilmsAreAskedForWhereTheFilmWasOpened) {
    const std::string folder = testing::TempDir() + "/live";
    std::filesystem::create_directories(folder);
    const std::string make = "cd " + folder +
                             " && ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=64x36:d=2 -c:v libx264 -f dash "
                             "-media_seg_name 'at$Time$' film.mpd && sed -i s/static/dynamic/ film.mpd";
    ASSERT_EQ(std::system(make.c_str()), 0);
    const local_server http("http", folder);
    ASSERT_TRUE(opened_file(http.url("on/film.mpd")));
    const std::string log = log_of(http);
    const auto asked = [&](const std::string& path) {
        int count = 0;
        for (size_t at = 0; (at = log.find(path, at)) != log.npos; at++) count++;
        return count;
    };
    EXPECT_EQ(asked("/film.mpd "), 2 * asked("/on/film.mpd ")) << log;
}

// However they are named, also beside others, and however short. The list grows meanwhile, and then the broadcast is
// over.
TEST(Lavf, PiecesOfLiveDashFollowEachOther) {
    const std::string folder = testing::TempDir() + "/growing";
    std::filesystem::create_directories(folder);
    const local_server http("http", folder);
    for (const std::string name : {"$Number$", "$Time$"}) {
        const std::string make =
            "cd " + folder +
            " && ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=64x36:d=5 -c:v libx264 -preset ultrafast -g 15 "
            "-f dash -seg_duration 0.6 -media_seg_name '10" +
            name +
            "' whole.mpd && sed -i 's/startNumber=\"1\"/startNumber=\"101\"/; s/10$Number/$Number/; "
            "s|</Period>|<AdaptationSet contentType=\"image\"><SegmentTemplate "
            "media=\"$Time$.jpg\"/></AdaptationSet>&|' "
            "whole.mpd && sed 's/\"static\"/\\x27dynamic\\x27/; s/r=\"7\"/r=\"2\"/; /<S d/d' whole.mpd >film.mpd";
        ASSERT_EQ(std::system(make.c_str()), 0);
        opened_file file(http.url("film.mpd"));
        ASSERT_TRUE(file) << name;
        std::filesystem::rename(folder + "/whole.mpd", folder + "/film.mpd");
        const std::vector<probed_packet> pictures = read_all(file->video);
        ASSERT_EQ(pictures.size(), 125u) << name;
        for (size_t i = 0; i < pictures.size(); i++) ASSERT_NEAR(pictures[i].pts, double(i) * 0.04, 0.001) << name;
        EXPECT_TRUE(file->stream->error.empty()) << file->stream->error.text();
    }
}

// FFmpeg ends with the first of its tracks, seeks nowhere before the first line of one, and refuses films with TTML
// files.
TEST(Lavf, DashFilmsGoOnBehindTheirSubtitles) {
    const std::string folder = testing::TempDir() + "/spoken", cue = "\n00:03.000 --> 00:04.000\nGood evening\n";
    std::filesystem::create_directories(folder);
    const auto text = [](const std::string& type, const std::string& name) {
        return "<AdaptationSet contentType=\"text\"><Representation id=\"" + name + "\" bandwidth=\"9\" mimeType=\"" +
               type + "\"><BaseURL>" + name + "</BaseURL></Representation></AdaptationSet>";
    };
    std::ofstream(folder + "/signs.vtt") << "WEBVTT\n" << cue;
    std::ofstream(folder + "/words.vtt") << "WEBVTT\n\n00:01.000 --> 00:02.000\nGood morning\n" << cue;
    std::ofstream(folder + "/words.ttml") << "<?xml version=\"1.0\"?>\n<tt><body><p>Good evening</p></body></tt>";
    const std::string make =
        "cd " + folder +
        " && ffmpeg -nostdin -v error -y -i words.vtt -c:s mov_text words.mp4"
        " && ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=64x36:d=5 -c:v libx264 -g 25 -seg_duration 1"
        " -f dash film.mpd && sed -i 's|</Period>|" +
        text("text/vtt", "signs.vtt") + text("application/ttml+xml", "words.ttml") + text("text/vtt", "words.vtt") +
        text("application/mp4", "words.mp4") + "&|' film.mpd";
    ASSERT_EQ(std::system(make.c_str()), 0);
    const local_server http("http", folder);
    opened_file file(http.url("film.mpd"));
    ASSERT_TRUE(file);
    for (const int place : {2, 0}) {
        ASSERT_TRUE(demux_seek(file, float(place), 0, SEEK_ABSOLUTE | SEEK_BACKWARD));
        EXPECT_NEAR(ds_get_next_pts(file->video), place, 0.001);
    }
    for (const auto& [track, packs] : {std::pair(2, 2), {3, 4}}) {  // MP4 has the pauses, too
        file->sub->id = track;
        EXPECT_EQ(read_all(file->video).size(), 125u) << track;
        EXPECT_TRUE(file->stream->error.empty()) << file->stream->error.text();
        EXPECT_EQ(file->sub->packs, packs) << track;
        ASSERT_TRUE(demux_seek(file, 0, 0, SEEK_ABSOLUTE | SEEK_BACKWARD));
    }
}

TEST(Lavf, QualitiesLieWhereRedirectionsLead) {
    const std::string folder = testing::TempDir() + "/qualities",
                      variant = "#EXT-X-STREAM-INF:BANDWIDTH=900000,RESOLUTION=";
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/film.ts",
                               std::filesystem::copy_options::overwrite_existing);
    std::ofstream(folder + "/film.m3u8") << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\nfilm.ts\n#EXT-X-ENDLIST\n";
    std::ofstream(folder + "/all.m3u8") << "#EXTM3U\n"
                                        << variant << "320x180\nfilm.m3u8\n"
                                        << variant << "64x36\nfilm.m3u8\n";
    const local_server http("http", folder);
    EXPECT_TRUE(opened_file(http.url("on/all.m3u8")));
    const std::string text = log_of(http);
    EXPECT_NE(text.find("/film.m3u8"), text.npos);
    EXPECT_EQ(text.find("/on/film.m3u8"), text.npos) << text;
}

TEST(Lavf, ListsOpenNothingInAClosedFolder) {
    const std::string folder = testing::TempDir() + "/lists", closed = folder + "/closed";
    std::filesystem::create_directories(closed);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", closed + "/film.ts",
                               std::filesystem::copy_options::overwrite_existing);
    const std::string pieces = "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n";
    const std::pair<std::string, std::string> lists[] = {
        {"/trip.avi", "ffconcat version 1.0\nfile closed/film.ts\n"},
        {"/walk.m3u8", pieces + "closed/film.ts\n#EXT-X-ENDLIST\n"},
        {"/swim.m3u8", pieces + "file://" + closed + "/film.ts\n#EXT-X-ENDLIST\n"},
        {"/closed/own.m3u8", pieces + "film.ts\n#EXT-X-ENDLIST\n"},
    };
    for (const auto& [name, text] : lists) {
        std::ofstream(folder + name) << text;
        EXPECT_TRUE(opened_file(folder + name)) << name;
        default_load.closed_folders = {closed};
        EXPECT_EQ(bool(opened_file(folder + name)), name.starts_with("/closed/")) << name;
        default_load.closed_folders.clear();
    }
}

// FFmpeg alone can't.
TEST(Lavf, SeeksInFilmsOfMp4Pieces) {
    const std::string folder = testing::TempDir() + "/pieces", make = "ffmpeg -nostdin -v error -y -i ";
    std::filesystem::create_directory(folder);
    ASSERT_EQ(std::system((make + film +
                           " -map 0:v -map 0:a:0 -c copy -f hls -hls_time 1 -hls_playlist_type vod "
                           "-hls_segment_type fmp4 " +
                           folder + "/film.m3u8")
                              .c_str()),
              0);
    std::ofstream(folder + "/all.m3u8") << "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=900000\non/film.m3u8\n";
    const local_server http("http", folder);
    for (const std::string& place :
         {folder + "/film.m3u8", http.url("film.m3u8"), http.url("on/film.m3u8"), http.url("all.m3u8")}) {
        opened_file file(place);
        ASSERT_TRUE(file);
        for (const double time : {2.7, 1.6, 0.0, 2.6}) {
            ASSERT_TRUE(demux_seek(file, float(time), 0, SEEK_ABSOLUTE | SEEK_BACKWARD)) << place;
            EXPECT_NEAR(next_pts(file->video), std::floor(time), 0.1) << place;
            EXPECT_NEAR(next_pts(file->audio), std::floor(time), 0.2) << place;
        }
        EXPECT_NEAR(demuxer_get_time_length(file), 3, 0.1);
    }
    EXPECT_EQ(log_of(http).find("/on/film1.m4s"), std::string::npos) << "pieces lie where the list does";
}

TEST(Lavf, SongsWithACoverHaveNoPicture) {
    opened_file file(VESMIRA_MEDIA "/cover.m4a");
    ASSERT_TRUE(file);
    EXPECT_EQ(file->video->id, -2);
    EXPECT_EQ(file->video->sh, nullptr);
    ASSERT_EQ(file->attachments.size(), 1u);
    EXPECT_GT(file->attachments[0].data.size(), 100u);
    EXPECT_GT(read_all(file->audio).size(), 10u);
}

// As GStreamer writes Opus.
TEST(Lavf, FindsPlacesInASongWithoutKeyFrames) {
    const std::string path = testing::TempDir() + "/unmarked.webm", make = "ffmpeg -nostdin -v error -y -f lavfi -i ";
    ASSERT_EQ(std::system((make + "anullsrc=r=48000:cl=mono -t 60 -c:a libopus " + path).c_str()), 0);
    byte_composer song = file_bytes(path);
    constexpr uint8_t silence[] = {0x80, 0xF8, 0xFF, 0xFE};  // behind the mark of a key frame
    for (auto block = song.begin(); (block = std::ranges::search(song, silence).begin()) != song.end();) *block = 0;
    opened_file file(song.stream());
    ASSERT_TRUE(file);
    for (const float place : {50.f, 0.f, 7.f}) {
        demux_seek(file, place, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        EXPECT_NEAR(next_pts(file->audio), place, 0.3);
    }
}

TEST(Lavf, HeadersAloneAreNoFilm) {
    std::ifstream input(film, std::ios::binary);
    std::string bytes(std::istreambuf_iterator<char>(input), {});
    bytes.resize(bytes.find("\x1F\x43\xB6\x75"));  // where the packets begin
    EXPECT_FALSE(opened_file(new_memory_stream(reinterpret_cast<const uint8_t*>(bytes.data()), int(bytes.size()))));
}

TEST(Lavf, StopsWhenAborted) {
    opened_file file(film);
    ASSERT_TRUE(file);
    abort_engine_waits();
    demux_seek(file, 2, 0, SEEK_ABSOLUTE);
    EXPECT_LT(read_all(file->video).size(), 75u);
    allow_engine_waits();
}

TEST(Choice, FollowsTheUserThenTheContent) {
    std::string text = testing::TempDir() + "/notes.avi";
    std::ofstream(text) << "These are not the pictures you are looking for.";
    EXPECT_FALSE(opened_file(text));
    for (auto [name, opens] : {std::pair("lavf", true), {"35", true}, {"+lavfpref", true}, {"99", true}, {"", true}}) {
        default_load.demuxer_name = name;
        EXPECT_EQ(bool(opened_file(VESMIRA_MEDIA "/containers/film.avi")), opens) << name;
        EXPECT_FALSE(opened_file(text)) << name;
    }
    default_load.demuxer_name = "lavfpref";
    EXPECT_FALSE(opened_file(VESMIRA_MEDIA "/containers/film.avi"));  // not one that it prefers
    default_load.demuxer_name.clear();
    EXPECT_EQ(demuxer_type_by_filename("smb://a.b/film.RmVb"), DEMUXER_TYPE_REAL);
    EXPECT_EQ(demuxer_type_by_filename("film"), 0);
}

TEST(Choice, TakesPhotosFromServersAndNoTexts) {
    const std::string path = testing::TempDir() + "/photo.jpg", make = "ffmpeg -nostdin -v error -y -f lavfi -i ";
    ASSERT_EQ(std::system((make + "testsrc2=s=200x100,noise=alls=50 -frames:v 1 -q:v 2 " + path).c_str()), 0);
    const byte_composer photo = file_bytes(path);
    const auto pictures = [](const byte_composer& bytes, const char* address) {
        stream_t* stream = bytes.stream();
        stream->url = address;
        opened_file file(stream);
        return file ? read_all(file->video).size() : 0;
    };
    EXPECT_EQ(pictures(photo, "smb://nas/photo.jpg"), 1u);
    EXPECT_EQ(pictures(byte_composer(photo).add(photo), "smb://nas/photo.jpg"), 1u) << "phones append a smaller copy";
    EXPECT_EQ(pictures(bytes().fill(2000, 'x'), "/films/film.nfo"), 0u);
}

TEST(Choice, JoinsSeparateFiles) {
    audio_stream = VESMIRA_MEDIA "/containers/song.mp3";
    sub_stream = film;
    {
        opened_file file(VESMIRA_MEDIA "/containers/film.ts", 0, 0, 0);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->type, DEMUXER_TYPE_DEMUXERS);
        EXPECT_TRUE(file->audio->demuxer->hr_mp3_seek);
        EXPECT_FALSE(hr_mp3_seek) << "the next file would seek the slow way too";
        EXPECT_EQ(file->video->demuxer->audio->sh, nullptr);  // nobody would read what it queues
        double start = next_pts(file->video);                 // more than a second: all begin with the recording
        EXPECT_GT(start, 1);
        EXPECT_NEAR(next_pts(file->audio), start, 0.05);
        EXPECT_NEAR(next_pts(file->sub), start + 0.5, 0.05);
        demux_seek(file, 2.1f, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        double found = next_pts(file->video);
        EXPECT_GE(found, start + 1);
        EXPECT_NEAR(next_pts(file->audio), found, 0.25);
    }
    audio_stream = "/nowhere.mp3";
    EXPECT_FALSE(opened_file(film));
    audio_stream.clear();
    sub_stream.clear();
}
