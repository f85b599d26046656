// The engine thread as the application uses it: commands in, notices and pictures out.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "engine/audio/af_format.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/codecs/dec_audio.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/control/options.h"
#include "engine/control/player.h"
#include "engine/stream/cache.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/local_server.h"
#include "tests/support/turned_clock.h"

namespace {

constexpr int patience = 60;  // seconds; it only ends a test that hangs

class Playback : public testing::Test {
  protected:
    static void SetUpTestSuite() { start_engine({"-idle", "-quiet"}); }
    static void TearDownTestSuite() {
        EXPECT_TRUE(stop_engine(30'000));
        idle_mode = false;
    }
    void SetUp() override { reset_bridge(); }
    void TearDown() override { stop_playing(); }

    static unsigned load(const std::string& place, load_record_t record = {}, const char* command = "loadfile") {
        record.serial = next_load_serial();
        auto cmd = mp_input_make_cmd(command, {place});
        cmd->load = std::make_shared<load_record_t>(record);
        EXPECT_TRUE(mp_input_queue_cmd(*cmd));
        return record.serial;
    }
    static void send(const char* line) {
        const auto cmd = mp_input_parse_cmd(line);
        ASSERT_TRUE(cmd) << line;
        mp_input_queue_cmd(*cmd);
    }
    // Waits for this notice of this load. Nothing of an earlier load may come in between.
    static std::optional<engine_bridge::notice> notice(player_notice kind, unsigned serial, int seconds = patience) {
        std::optional<engine_bridge::notice> found;
        wait_for(seconds, [&](const engine_bridge& bridge) {
            for (const engine_bridge::notice& notice : bridge.notices)
                if (notice.kind == kind && notice.serial == serial) found = notice;
            return found.has_value();
        });
        return found;
    }
    static bool wait_for(int seconds, const std::function<bool(const engine_bridge&)>& done) {
        return wait_for_bridge(seconds * 1000, done);
    }
    static double last_pts() {
        return with_bridge([](engine_bridge& bridge) { return bridge.last_pts; });
    }
};

// Times in Matroska files begin with the sound, a little before the first picture.
bool near(double pts, double position) {
    return std::abs(pts - position) < 0.03;
}

const std::string film = VESMIRA_MEDIA "/film.mkv";

// Of four seconds in CD quality.
constexpr uint8_t wave_header[] = {'R', 'I', 'F', 'F', 0x64, 0xC4, 0x0A, 0,   'W', 'A',  'V',  'E',  'f',  'm',  't',
                                   ' ', 16,  0,   0,   0,    1,    0,    2,   0,   0x44, 0xAC, 0,    0,    0x10, 0xB1,
                                   2,   0,   4,   0,   16,   0,    'd',  'a', 't', 'a',  0x40, 0xC4, 0x0A, 0};

}  // namespace

TEST_F(Playback, PlaysAFileToItsEnd) {
    const std::string name = testing::TempDir() + "/ it's\n\"a\"\tstop %20\\ \xFF?.mkv";  // names may hold anything
    unlink(name.c_str());
    ASSERT_EQ(symlink(film.c_str(), name.c_str()), 0);
    const auto start = std::chrono::steady_clock::now();
    const unsigned serial = load(name);
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    unlink(name.c_str());
    EXPECT_NEAR(engine_length, 3, 0.1);
    EXPECT_FALSE(engine_has_only_sound);
    ASSERT_TRUE(notice(player_notice::MoviePlayedDone, serial));
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    EXPECT_GT(took.count(), 2.9);
    with_bridge([](engine_bridge& bridge) {
        EXPECT_NEAR(bridge.last_pts, 2.96, 0.03);
        EXPECT_EQ(bridge.selected_audio, 1) << "the track marked as default";
        EXPECT_EQ(bridge.notices.size(), 2u);
        EXPECT_GE(bridge.slider_updates, 4);
    });
}

TEST_F(Playback, SeeksWhilePaused) {
    const auto shows = [](double position) {
        return wait_for(patience, [=](const engine_bridge& bridge) { return near(bridge.last_pts, position); });
    };
    turned_clock clock;  // stands: a slow player gives up on its way to a place
    const unsigned serial = load(film, {.start = 1});
    send("pause");  // while it still opens
    ASSERT_TRUE(shows(1));
    EXPECT_GE(last_pts(), 1);
    for (int i = 0; i < 3; i++) send("pausing_keep seek 0.4 0");
    ASSERT_TRUE(shows(2.2)) << "steps add up, however quickly they come";
    const int told = with_bridge([](engine_bridge& bridge) { return bridge.slider_updates; });
    send("pausing_keep seek 0 2");
    EXPECT_TRUE(wait_for(patience, [=](const engine_bridge& bridge) { return bridge.slider_updates > told; }));
    send("pausing_keep seek 2.999 2");
    ASSERT_TRUE(shows(2.999)) << "the last picture";
    send("pausing_keep seek 2 2");
    ASSERT_TRUE(shows(2));
    clock.run(1);
    EXPECT_FALSE(notice(player_notice::MoviePlayedDone, serial, 1)) << "it is paused";
    EXPECT_TRUE(near(last_pts(), 2));
    send("pause");
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, serial));
}

TEST_F(Playback, StepsBackOverAHoleInARecording) {
    const std::string path = testing::TempDir() + "/hole.ts", chosen = "select='lt(t,4)+gt(t,24)'\"";
    const struct {
        std::string sound;
        double start, place;
    } films[] = {{"a" + chosen, 3, 1}, {"anull\"", 23, 21}};  // in the second a picture stands while the sound goes on
    for (const auto& film : films) {
        const std::string make = "ffmpeg -nostdin -v error -y -f lavfi -i \"testsrc=s=32x32:d=28," + chosen +
                                 " -f lavfi -i \"sine=d=28," + film.sound + " -vsync passthrough -c:v mpeg2video " +
                                 path;
        ASSERT_EQ(std::system(make.c_str()), 0);
        const unsigned serial = load(path, {.start = film.start});
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
        ASSERT_TRUE(wait_for(patience, [](auto&) { return engine_position > 24; }));
        send("seek -3 0");
        EXPECT_TRUE(wait_for(patience, [](auto&) { return engine_position < 24; }));
        EXPECT_NEAR(engine_position, film.place, 4);
    }
    std::filesystem::remove(path);
}

// The brightness of these films tells the time.
TEST_F(Playback, SeeksExactlyHoweverFarAwayPicturesAndKeyFramesAre) {
    const struct {
        const char* file;
        double place, brightness;
    } cases[] = {
        {"slides.mkv", 31, 36}, {"slides.mp4", 31, 36}, {"one_key.mkv", 124, 140}, {"many_packets.mkv", 13, 146}};
    turned_clock clock;
    std::atomic<int> brightness = 0;
    picture_listener = [&](const shown_picture& picture) { brightness = picture.planes[0][0]; };
    for (const auto& [file, place, wanted] : cases) {
        SCOPED_TRACE(file);
        clock.run(0);
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(std::string(VESMIRA_MEDIA "/places/") + file)));
        for (const auto& [to, shown] : {std::pair(place, wanted), {0, 16}, {place, wanted}}) {
            send(("seek " + std::to_string(to) + " 2").c_str());
            EXPECT_TRUE(wait_for(patience, [&, shown = shown](auto&) { return std::abs(brightness - shown) < 3; }));
        }
        clock.run(1);
        EXPECT_TRUE(wait_for(patience, [&](auto&) { return engine_position > place + 0.1; })) << "it plays on";
        EXPECT_LT(engine_position, place + 5);
        stop_playing();
    }
    with_bridge([](engine_bridge&) { picture_listener = nullptr; });  // the last film may not have stopped yet
}

TEST_F(Playback, TheFilmGoesOnUntilItsSoundBeginsHoursLater) {
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(VESMIRA_MEDIA "/places/late_sound.mkv")));
    EXPECT_TRUE(wait_for(patience, [](auto&) { return engine_position > 0.5; }));
}

TEST_F(Playback, TellsWhatAFileHolds) {
    for (const load_record_t& record :
         {load_record_t{.settings_key = "whole"}, load_record_t{.settings_key = "half", .only_play_audio = true}}) {
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(film, record)));
        stop_playing();
    }
    with_bridge([](engine_bridge& bridge) {
        for (const auto& [key, expected] :
             {std::pair("whole", std::tuple("H264", "ffaac", 320, 180)), {"half", {"", "ffaac", 0, 0}}}) {
            const auto& [video, audio, width, height] = bridge.files[key];
            EXPECT_EQ(std::tuple(video, audio, width, height), expected) << key;
        }
    });
}

// Each film here comes from a reader of another make.
TEST_F(Playback, OnlyTheFilmThatWantsItIsTurnedAndCutDown) {
    for (const char* name : {"film.mkv", "containers/film.avi", "containers/film.ts"}) {
        SCOPED_TRACE(name);
        const auto first_picture = [&](const load_record_t& record) {
            std::vector<uint8_t> corners;
            int pictures = 0;
            const auto look = [&](const shown_picture& picture) {
                if (pictures++) return;
                const uint8_t* const luma = picture.planes[0];
                const int right = picture.width - 1, bottom = (picture.height - 1) * picture.strides[0];
                corners = {luma[0], luma[right], luma[bottom], luma[bottom + right]};
            };
            // Not sooner: one of the film before may still be on its way.
            with_bridge([&](engine_bridge& bridge) { bridge.when_loaded = [&] { picture_listener = look; }; });
            fast_mode = true;
            EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(VESMIRA_MEDIA "/" + std::string(name), record)));
            fast_mode = false;
            picture_listener = nullptr;
            return std::pair(corners, pictures);
        };
        const auto [corners, pictures] = first_picture({});
        const auto [turned, fewer] = first_picture({.is_mirrored = 1, .is_flipped = 1, .skip_frames = "nonkey"});
        EXPECT_LT(fewer, pictures);
        EXPECT_EQ(first_picture({.skip_frames = "nonkey", .skips_for_width = 1, .skips_for_height = 1}),
                  std::pair(corners, pictures))
            << "that was chosen for another film";
        EXPECT_EQ(first_picture({}), std::pair(corners, pictures));
        ASSERT_EQ(turned.size(), 4u);
        for (size_t i = 0; i < 4; i++) EXPECT_EQ(turned[i], corners[3 - i]) << i;
    }
}

TEST_F(Playback, ChangesSpeedAndTracksInFullFlight) {
    std::atomic<double> sound = 0;  // seconds
    sound_listener = [&](const void*, int length) { sound = sound + double(length) / ao_data.bps; };
    with_bridge([](engine_bridge& bridge) { bridge.when_loaded = [] { set_speed(2); }; });
    const unsigned serial = load(film);
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    // It stands while it has no sound, however long a busy machine needs to notice.
    for (const auto& [command, id] :
         {std::pair("pausing_keep switch_audio 0", 0), {"pausing switch_audio -2", -2}, {"switch_audio 1", 1}}) {
        send(command);
        ASSERT_TRUE(wait_for(patience, [id = id](const engine_bridge& bridge) { return bridge.selected_audio == id; }));
    }
    ASSERT_TRUE(notice(player_notice::MoviePlayedDone, serial));
    stop_playing();
    sound_listener = nullptr;
    EXPECT_GT(sound, 1.2);
    EXPECT_LT(sound, 2);
}

TEST_F(Playback, InABroadcastTheSoundGoesWithThePictures) {
    const auto choose_last = [](const std::vector<listed_track>& sounds, int) { return sounds.back().id; };
    const struct {
        std::string reader;
        int sound, other_pictures, other_sound;
    } readers[] = {{"mpegts", 0x101, 0x102, 0x103}, {"lavf", 0, 1, 1}};
    for (const auto& [reader, sound, other_pictures, other_sound] : readers) {
        SCOPED_TRACE(reader);
        const auto selects = [](int id) {
            return wait_for(patience, [=](const engine_bridge& bridge) { return bridge.selected_audio == id; });
        };
        reset_bridge();
        ASSERT_TRUE(
            notice(player_notice::MovieLoadedDone,
                   load(VESMIRA_MEDIA "/mpeg/programs.ts", {.demuxer_name = reader, .choose_sound = choose_last})));
        EXPECT_TRUE(selects(sound));
        send(("switch_video " + std::to_string(other_pictures)).c_str());
        EXPECT_TRUE(selects(other_sound));
        stop_playing();
    }
}

TEST_F(Playback, TracksThatBeginLateAreTakenUnlessSomebodyHasChosen) {
    const std::string recording = testing::TempDir() + "/late.ts", disc = testing::TempDir() + "/late.vob";
    const std::string make =
        "ffmpeg -nostdin -v error -f lavfi -i testsrc=s=32x32 -f lavfi -i sine -map 0 -map 1 "
        "-c:v mpeg2video -t 2 -f mpegts ";
    const std::string first = make + "pipe: > " + recording;
    const std::string second = make + "-map 1 -tables_version 1 -output_ts_offset 2 pipe: >> " + recording;
    ASSERT_EQ(std::system((first + " && " + second).c_str()), 0);
    constexpr char subtitle[] = "\0\0\1\xBD\0\x0C\x80\0\0\x20\0\x08\0\4\0\0\0\4";
    std::ofstream(disc, std::ios::binary) << std::ifstream(VESMIRA_MEDIA "/mpeg/mpeg2.vob", std::ios::binary).rdbuf()
                                          << std::string(subtitle, sizeof subtitle - 1);

    const load_record_t last{
        .choose_sound = [](const auto& sounds, int) { return sounds.back().id; },
        .choose_subtitles = [](const auto& all, int, auto&) { return all.empty() ? -1 : all.back().id; }};
    fast_mode = true;
    for (const bool has_chosen : {false, true}) {
        const auto choose = [=](const char* command) {
            with_bridge([&](engine_bridge& bridge) {
                bridge.when_loaded = [=] { send(has_chosen ? command : "af_del volnorm"); };
            });
        };
        choose("switch_audio 257");
        EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(recording, last)));
        with_bridge([=](engine_bridge& bridge) { EXPECT_EQ(bridge.selected_audio, has_chosen ? 257 : 258); });
        choose("sub_select -1");
        EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(disc, last)));
        with_bridge([=](engine_bridge& bridge) { EXPECT_EQ(bridge.selected_sub, has_chosen ? -1 : 0); });
    }
    fast_mode = false;
    for (const std::string& path : {recording, disc}) std::filesystem::remove(path);
}

TEST_F(Playback, PicturesWhoseSoundIsOverObeyAChangeOfSpeed) {
    const std::string path = testing::TempDir() + "/short_sound.mkv";
    const std::string make = "ffmpeg -nostdin -v error -y -f lavfi -i testsrc=s=32x32:r=1:d=300 -f lavfi -i sine=d=1 ";
    ASSERT_EQ(std::system((make + path).c_str()), 0);
    const unsigned serial = load(path);
    ASSERT_TRUE(wait_for(patience, [](auto&) { return engine_position > 2; }));
    set_speed(100);
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, serial));
    std::filesystem::remove(path);
}

TEST_F(Playback, PicturesGoByWhatIsHeard) {
    constexpr double most_queued = 1.5;
    static std::atomic<double> given = 0;  // to the device, in seconds
    // It stays: the engine plays on for a moment after it was told to stop.
    sound_listener = [](const void*, int length) { given = given + double(length) / ao_data.bps; };
    for (const float delay : {1.f, -1.f}) {
        SCOPED_TRACE(delay);
        given = 0;
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(VESMIRA_MEDIA "/long.mkv", {.audio_delay = delay})));
        const float ahead = std::max(delay, 0.f);  // else it begins with silence, which counts as well
        const auto queued = [&] { return given - (engine_position + ahead); };
        // A busy machine may tell the place a little late.
        ASSERT_TRUE(wait_for(patience, [&](auto&) {
            const double waiting = queued();
            return engine_position > 3 && waiting > 0.3 && waiting < most_queued;
        }));

        send("pause");
        usleep(1'000'000);  // nothing is heard meanwhile
        const double place = engine_position;
        const auto start = std::chrono::steady_clock::now();
        send("pause");
        ASSERT_TRUE(wait_for(patience, [&](auto&) { return engine_position > place; }));
        const double went = engine_position - place;
        EXPECT_LT(went, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() + 0.1);
        stop_playing();
    }
}

TEST_F(Playback, SoundThatNobodyCanDecodeGivesWayToAnotherTrack) {
    const std::string codec = "A_AAC", path = testing::TempDir() + "/unknown.mkv";
    std::ostringstream bytes;
    bytes << std::ifstream(film, std::ios::binary).rdbuf();
    const size_t first = bytes.str().find(codec), second = bytes.str().find(codec, first + 1);
    const auto selects = [](int id) {
        return wait_for(patience, [=](const engine_bridge& bridge) { return bridge.selected_audio == id; });
    };
    for (const auto& [place, left] : {std::pair(first, 1), {second, 0}}) {
        std::ofstream(path, std::ios::binary) << bytes.str().replace(place, codec.size(), "A_???");
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(path)));
        EXPECT_TRUE(selects(left));
        reset_bridge();
        send(("switch_audio " + std::to_string(1 - left)).c_str());
        EXPECT_TRUE(selects(left));
    }
}

TEST_F(Playback, SoundForAReceiverGivesWayToATrackThatIsDecoded) {
    const std::string path = testing::TempDir() + "/coded.mkv";
    const std::string make = "ffmpeg -nostdin -v error -y -f lavfi -i sine=d=20:sample_rate=48000 -map 0 -map 0 -ac 2 ";
    ASSERT_EQ(std::system((make + "-c:a:0 ac3 -c:a:1 flac " + path).c_str()), 0);
    audio_driver_families = {"spdif"};
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(path)));
    EXPECT_EQ(ao_data.format, AF_FORMAT_IEC61937_LE);
    for (const auto& [id, format] : {std::pair(1, AF_FORMAT_S16_LE), {0, AF_FORMAT_IEC61937_LE}}) {
        reset_bridge();
        send(("switch_audio " + std::to_string(id)).c_str());
        EXPECT_TRUE(wait_for(patience, [id = id](const engine_bridge& bridge) { return bridge.selected_audio == id; }));
        EXPECT_EQ(ao_data.format, format);
    }
    stop_playing();
    audio_driver_families.clear();
}

TEST_F(Playback, WithoutAClockSoundAndPicturesStayTogether) {
    fast_mode = true;
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(VESMIRA_MEDIA "/long.mkv")));
    fast_mode = false;
    EXPECT_EQ(with_bridge([](engine_bridge& bridge) { return bridge.pictures_shown; }), 5000);
}

// Two films, the first with an alternative because its first place is gone.
TEST_F(Playback, PlaysAListToItsEnd) {
    const std::string list = testing::TempDir() + "/films.asx";
    std::ofstream(list) << "<asx><entry><ref href='/gone.mkv'/><ref href='" << film << "'/></entry><entry><ref href='"
                        << film << "'/></entry></asx>";
    const unsigned serial = load(list, {.playback_speed = 4}, "loadlist");
    ASSERT_TRUE(notice(player_notice::MoviePlayedDone, serial));
    with_bridge([](engine_bridge& bridge) { EXPECT_EQ(bridge.notices.size(), 3u) << "two starts and one end"; });
}

TEST_F(Playback, SaysWhyAFileCannotPlay) {
    for (const char* place : {"/nowhere/film.mkv", VESMIRA_MEDIA "/texts/chapters.txt", "strange://film"}) {
        const auto failed = notice(player_notice::MoviePlayError, load(place));
        ASSERT_TRUE(failed) << place;
        EXPECT_FALSE(failed->text.empty());
    }
}

// Downloads that have reserved their size, and recordings that were interrupted.
TEST_F(Playback, AFilmOfHeadersOnlyHasNotBeenPlayed) {
    const std::pair<const char*, std::string> films[] = {{"film.mkv", "\x1F\x43\xB6\x75"},
                                                         {"containers/film.avi", "movi"}};
    for (const auto& [name, start] : films) {
        std::ifstream file(VESMIRA_MEDIA + std::string("/") + name, std::ios::binary);
        std::string bytes{std::istreambuf_iterator<char>(file), {}};
        const size_t headers = bytes.find(start) + start.size();
        ASSERT_LT(headers, bytes.size()) << name;
        std::fill(bytes.begin() + ptrdiff_t(headers), bytes.end(), '\0');
        const std::string place = testing::TempDir() + "/headers";
        std::ofstream(place, std::ios::binary) << bytes;
        const unsigned serial = load(place);
        const auto failed = notice(player_notice::MoviePlayError, serial);
        ASSERT_TRUE(failed) << name;
        EXPECT_FALSE(failed->text.empty());
        EXPECT_FALSE(notice(player_notice::MoviePlayedDone, serial, 0));
    }
}

// What films come in and where they lie are read by different code, which meets here.
TEST_F(Playback, FilmsFromTheWebArePlayedWhateverTheyComeIn) {
    const std::string folder = testing::TempDir() + "/web";
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/film.ts",
                               std::filesystem::copy_options::overwrite_existing);
    std::ofstream(folder + "/pieces.m3u8")
        << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\nfilm.ts\n#EXTINF:3,\nfilm.ts\n#EXT-X-ENDLIST\n";
    std::ofstream(folder + "/list.m3u") << "#EXTM3U\n#EXTINF:3,Film\nfilm.ts\n";
    setenv("SSL_CERT_FILE", (folder + "/certificate.pem").c_str(), 1);
    for (const char* kind : {"http", "https"}) {
        const local_server server(kind, folder);
        for (const auto& [name, length] : {std::pair("film.ts", 3), {"pieces.m3u8", 6}, {"list.m3u", 3}}) {
            reset_bridge();
            EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(server.url(name), {.playback_speed = 4})))
                << kind << ", " << name;
            EXPECT_NEAR(engine_position, length, 0.5) << kind << ", " << name;
        }
    }
    unsetenv("SSL_CERT_FILE");
}

TEST_F(Playback, ThePiecesThatHaveComeArePlayedBeforeASilentServerIsGivenUp) {
    const std::string folder = testing::TempDir() + "/dying";
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/1.ts",
                               std::filesystem::copy_options::overwrite_existing);
    std::ofstream(folder + "/film.m3u8")
        << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n1.ts\n#EXTINF:3,\n1.ts\n#EXTINF:3,\n1.ts\n"
           "#EXTINF:3,\nsilent/2.ts\n#EXT-X-ENDLIST\n";
    const local_server http("http", folder);
    turned_clock clock(1);
    const unsigned serial = load(http.url("film.m3u8"), {.playback_speed = 4});
    EXPECT_TRUE(wait_for(patience, [](auto&) { return engine_position > 8; }));
    clock.turn(stream_cache::longest_silence);
    EXPECT_TRUE(notice(player_notice::MoviePlayError, serial));
}

// FFmpeg would pass over the rest of the film in a moment.
TEST_F(Playback, PiecesAreAwaitedWhileTheirServerRefusesEverything) {
    const std::string folder = testing::TempDir() + "/unwell", piece = folder + "/film.ts", away = folder + "/away";
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", piece,
                               std::filesystem::copy_options::overwrite_existing);
    std::ofstream list(folder + "/film.m3u8");
    list << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n";
    for (int i = 0; i < 10; i++) list << "#EXTINF:3,\n" << (i == 3 ? "nowhere/" : "") << "film.ts\n";
    list << "#EXT-X-ENDLIST\n" << std::flush;
    const local_server http("http", folder);
    turned_clock clock(1);
    for (const bool comes_back : {true, false}) {
        const unsigned serial = load(http.url("film.m3u8"), {.playback_speed = 4});
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
        std::filesystem::rename(piece, away);
        usleep(500'000);  // in which it would be over
        comes_back ? std::filesystem::rename(away, piece) : clock.run(20);
        EXPECT_TRUE(notice(comes_back ? player_notice::MoviePlayedDone : player_notice::MoviePlayError, serial));
        EXPECT_TRUE(!comes_back || engine_position > 26.5) << "all but the piece that isn't there";
    }
}

TEST_F(Playback, ALiveFilmIsOverWhenItsListVanishes) {
    const std::string folder = testing::TempDir() + "/live", list = folder + "/live.m3u8";
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.ts", folder + "/film.ts",
                               std::filesystem::copy_options::overwrite_existing);
    std::ofstream(list) << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\nfilm.ts\n";
    const local_server http("http", folder);
    const unsigned serial = load(http.url("live.m3u8"));
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    std::filesystem::remove(list);
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, serial));
}

TEST_F(Playback, AFilmWhoseServerIsLostStandsWhereTheLastSeekLed) {
    const std::string folder = testing::TempDir() + "/stopped";
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(VESMIRA_MEDIA "/containers/film.webm", folder + "/film.webm",
                               std::filesystem::copy_options::overwrite_existing);
    const local_server http("http", folder);
    turned_clock clock(1);
    const unsigned serial = load(http.url("half/film.webm"));
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    for (const char* seek : {"seek 2.6 2", "seek 2.2 2", "seek 2.4 2"}) send(seek);
    clock.run(20);
    usleep(1'500'000);  // until it is lost; at that pace the player would take itself for slow, and begin elsewhere
    clock.run(1);
    EXPECT_TRUE(notice(player_notice::MoviePlayError, serial));
    EXPECT_NEAR(engine_position, 2.4, 0.1);
}

// Such a server just closes the connection at the end. So does one whose broadcast breaks off.
TEST_F(Playback, AFilmWhoseServerTellsNoLengthEndsWhereItsPicturesDo) {
    const std::string folder = testing::TempDir() + "/unsized", media = VESMIRA_MEDIA "/containers/film";
    std::filesystem::create_directory(folder);
    for (const char* name : {"/whole.mkv", "/cut.mkv", "/film.ts"})
        std::filesystem::copy_file(media + strrchr(name, '.'), folder + name,
                                   std::filesystem::copy_options::overwrite_existing);
    std::filesystem::resize_file(folder + "/cut.mkv", std::filesystem::file_size(folder + "/cut.mkv") / 2);
    const local_server http("http", folder);
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(http.url("unsized/whole.mkv"))));
    EXPECT_TRUE(notice(player_notice::MoviePlayError, load(http.url("unsized/cut.mkv"))));
    EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(http.url("unsized/film.ts"))));
    EXPECT_TRUE(notice(player_notice::MoviePlayError, load(http.url("channel/film.ts"))));
}

// Where nobody tells the rate of the pictures, that of the sound is known mostly.
TEST_F(Playback, WhatASlowServerOwesIsPicturesAndSound) {
    const local_server http("http", VESMIRA_MEDIA "/mpeg");
    const double rate = double(std::filesystem::file_size(VESMIRA_MEDIA "/mpeg/h264.ts")) / 6;
    for (const char* way : {"", "plain/"}) {
        std::atomic<int64_t> owed = 0;
        file_listener = [&](const mp_context_t& player) { owed = bytes_for(player, 1); };
        EXPECT_TRUE(notice(player_notice::MoviePlayedDone, load(http.url(way + std::string("h264.ts")))));
        file_listener = nullptr;
        EXPECT_NEAR(double(owed), rate, rate / 5) << way;
    }
}

// Whether somebody has sought what isn't there yet, or the film was quicker than its download.
TEST_F(Playback, TheRestOfADownloadIsAwaited) {
    const auto wait_for_rest = [](const std::string& name, const char* seek) {
        SCOPED_TRACE(name + (seek ? " sought" : ""));
        const std::string whole = VESMIRA_MEDIA "/containers/" + name, path = testing::TempDir() + "/arriving_" + name;
        std::filesystem::copy_file(whole, path, std::filesystem::copy_options::overwrite_existing);
        std::filesystem::resize_file(path, std::filesystem::file_size(whole) / 2);
        const bool told_late = name == "film.webm";
        std::atomic<bool> arrives = !told_late;
        reset_bridge();
        const unsigned serial = load(path, {.still_arrives = [&] { return arrives.load(); }});
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
        arrives = true;
        const std::string now = told_late ? path : testing::TempDir() + "/renamed_" + name;
        std::filesystem::rename(path, now);
        if (seek) send(seek);
        EXPECT_FALSE(notice(player_notice::MoviePlayedDone, serial, seek ? 1 : 2));
        EXPECT_GT(engine_position, seek ? 2.4 : 0);
        EXPECT_LT(engine_position, seek ? 2.6 : 2);
        // Two come before the sound begins. A busy machine leaves out some of the others, but never all.
        const auto go_on = [](const engine_bridge& bridge) { return bridge.pictures_shown > 2; };
        EXPECT_TRUE(seek || wait_for(patience, go_on)) << "pictures beside the sound";
        std::ifstream rest(whole, std::ios::binary);
        rest.seekg(std::streamoff(std::filesystem::file_size(now)));
        std::ofstream(now, std::ios::binary | std::ios::app) << rest.rdbuf();
        const auto is_there = [](const engine_bridge& bridge) { return bridge.last_pts > 2.4; };
        EXPECT_TRUE(!seek || wait_for(patience, is_there)) << "more than this place has come";
        arrives = false;
        EXPECT_TRUE(notice(player_notice::MoviePlayedDone, serial));
        EXPECT_NEAR(engine_position, 3, 0.1);
        std::error_code closed;
        for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd"))
            EXPECT_NE(std::filesystem::read_symlink(open, closed), now) << "its disk couldn't be taken out";
    };
    for (const char* name : {"film.mkv", "film.webm"}) wait_for_rest(name, "seek 2.5 2");
    for (const char* name : {"film.mkv", "film.ts"}) wait_for_rest(name, nullptr);
}

TEST_F(Playback, TheRestOfWhatOthersWriteIsAwaitedToo) {
    const std::string whole = VESMIRA_MEDIA "/long.mkv", path = testing::TempDir() + "/copied.mkv";
    const auto half = std::filesystem::file_size(whole) / 2;
    std::filesystem::copy_file(whole, path, std::filesystem::copy_options::overwrite_existing);
    std::filesystem::resize_file(path, half);
    const unsigned serial = load(path);
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    send("seek 150 2");
    EXPECT_FALSE(notice(player_notice::MoviePlayedDone, serial, 1));
    std::ifstream rest(whole, std::ios::binary);
    rest.seekg(std::streamoff(half));
    std::ofstream(path, std::ios::binary | std::ios::app) << rest.rdbuf();
    EXPECT_TRUE(wait_for(patience, [](auto&) { return engine_position > 151; }));
}

TEST_F(Playback, NothingIsAwaitedFromADiskThatFails) {
    const std::string path = testing::TempDir() + "/on_a_stick.mkv";
    std::filesystem::copy_file(VESMIRA_MEDIA "/long.mkv", path, std::filesystem::copy_options::overwrite_existing);
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
    const unsigned serial = load(path);
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    const int unreadable = open(path.c_str(), O_WRONLY | O_CLOEXEC);
    for (int fd = 3; fd < unreadable; fd++) {
        std::error_code none;
        if (std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(fd), none) == path) dup2(unreadable, fd);
    }
    close(unreadable);
    send("seek 150 2");
    EXPECT_TRUE(notice(player_notice::MoviePlayError, serial, 5));
}

// Phones write it behind the pictures.
TEST_F(Playback, AFilmWhoseIndexIsStillToComeIsNotCalledDamaged) {
    const std::string whole = VESMIRA_MEDIA "/containers/film.mp4", path = testing::TempDir() + "/phone.mp4";
    const auto size = std::filesystem::file_size(whole);
    const struct {
        uintmax_t size;
        bool lacks_rest;
        FailureCode code;
    } cases[] = {{size / 2, true, FailureCode::restMissing},
                 {size - 9, true, FailureCode::restMissing},  // in the middle of the index
                 {size / 2, false, FailureCode::unknownFormat}};
    for (const auto& [so_far, lacks_rest, code] : cases) {
        std::filesystem::copy_file(whole, path, std::filesystem::copy_options::overwrite_existing);
        std::filesystem::resize_file(path, so_far);
        const auto failed =
            notice(player_notice::MoviePlayError, load(path, {.lacks_rest = [lacks = lacks_rest] { return lacks; }}));
        ASSERT_TRUE(failed);
        EXPECT_EQ(failed->text, Failure(code).text()) << so_far;
    }
    using namespace std::string_literals;
    std::ofstream(path) << "\0\0\0\20ftypisom\0\0\0\0\0\0\377\0moov\0\0\0lmvhd"s;  // it begins with the index
    const auto failed = notice(player_notice::MoviePlayError, load(path, {.lacks_rest = [] { return true; }}));
    ASSERT_TRUE(failed);
    EXPECT_EQ(failed->text, Failure(FailureCode::restMissing).text());
}

// A pipe whose writer pauses for longer than the sound device has something to play.
TEST_F(Playback, TheClockStandsWhileNoMoreSoundComes) {
    const std::string pipe = testing::TempDir() + "/slow";
    unlink(pipe.c_str());
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    std::atomic<bool> goes_on = false;
    const std::jthread writer([&] {
        std::ofstream out(pipe, std::ios::binary);
        std::string sound(std::begin(wave_header), std::end(wave_header));
        sound.append(2 * 176400, '\0');
        out << sound << std::flush;
        std::this_thread::sleep_for(std::chrono::seconds(4));
        goes_on = true;
        out << std::string(2 * 176400, '\0');
    });
    const unsigned serial = load(pipe);
    ASSERT_TRUE(notice(player_notice::MovieLoadedDone, serial));
    constexpr double corrected = 1.5;  // at most, on a busy machine
    double before = 0;
    for (double now = 0; !notice(player_notice::MoviePlayedDone, serial, 0); before = std::max(before, now)) {
        now = current_clock().position;
        ASSERT_GT(now, before - corrected);
        ASSERT_TRUE(goes_on || now < 2.01) << now;
        usleep(5000);
    }
    EXPECT_NEAR(current_clock().position, 4, corrected);
}

// Sources that are there and say nothing: a pipe, and the first piece of a film in pieces.
TEST_F(Playback, StopNeverWaits) {
    const std::string folder = testing::TempDir() + "/silent", pipe = folder + "/pipe";
    std::filesystem::create_directory(folder);
    unlink(pipe.c_str());
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const int writer = open(pipe.c_str(), O_RDWR);
    std::ofstream(folder + "/film.m3u8") << "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\nsilent/1.ts\n";
    const local_server http("http", folder);
    const turned_clock clock;  // stands, so nobody gives up by himself
    for (const std::string& place : {pipe, http.url("film.m3u8")}) {
        const unsigned stuck = load(place);
        usleep(500'000);
        const auto start = std::chrono::steady_clock::now();
        stop_playing();
        ASSERT_TRUE(notice(player_notice::MovieLoadedDone, load(film)));
        const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
        EXPECT_LT(took.count(), patience / 2) << "loading the next file included";
        EXPECT_FALSE(notice(player_notice::MoviePlayError, stuck, 0)) << "a stop is no error";
        stop_playing();
    }
    close(writer);
}
