// From files and packets to the screen: the right text at the right moment.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>

#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/control/commands.h"
#include "engine/control/engine.h"
#include "engine/control/system_player_subtitles.h"
#include "engine/demux/demuxer.h"
#include "engine/subtitles/subtitles.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/turned_clock.h"

namespace {

const std::string film = VESMIRA_MEDIA "/film.mkv";
constexpr double tolerance = 0.07;  // one picture, and the little by which containers shift all times

// One engine serves all tests of the suite, and what it reports gathers in the bridge. Each test
// therefore starts with an empty bridge and ends with playing stopped; globals such as fast_mode
// or sub_stream are for the test itself to put back.
class Subtitles : public testing::Test {
  protected:
    static void SetUpTestSuite() { start_engine({"-idle", "-ass", "-subcp", "UTF-8", "-quiet"}); }
    static void TearDownTestSuite() { EXPECT_TRUE(stop_engine(30'000)); }
    void SetUp() override { reset_bridge(); }
    void TearDown() override { stop_playing(); }

    // Commands leave a paused film paused unless the caller says otherwise, which the tests with a
    // standing film rely on.
    static void send(const char* name, std::vector<mp_cmd_arg_t> arguments, mp_pausing pausing = PAUSING_KEEP) {
        mp_input_queue_cmd(*mp_input_make_cmd(name, std::move(arguments), pausing));
    }
    // Gives the record a serial of its own and waits until the newest notice carries it, so a
    // notice from an earlier film isn't taken for this one. The character set passed in by a
    // caller is overwritten.
    static void load(const std::string& path, load_record_t record = {}) {
        record.serial = next_load_serial();
        record.sub_cp = "UTF-8";
        auto cmd = mp_input_make_cmd("loadfile", {path});
        cmd->load = std::make_shared<load_record_t>(record);
        mp_input_queue_cmd(*cmd);
        ASSERT_TRUE(reached([&](const engine_bridge& bridge) {
            return !bridge.notices.empty() && bridge.notices.back().serial == record.serial;
        }));
    }
    static bool reached(const std::function<bool(const engine_bridge&)>& done) { return wait_for_bridge(60'000, done); }
    // Counts exactly two notices, the one load() waits for and the end of the film. The bridge has
    // to be empty before loading, or this waits in vain.
    static bool played() {
        return reached([](const engine_bridge& bridge) {
            return bridge.notices.size() == 2 && bridge.notices.back().kind == player_notice::MoviePlayedDone;
        });
    }
    static std::string shown() {
        return with_bridge([](engine_bridge& bridge) {
            return bridge.subtitles.empty() ? "nothing yet" : bridge.subtitles.back().second;
        });
    }
    // Only the newest text counts. An empty one means that the screen was cleared, not that
    // nothing has been shown yet.
    static bool shows(const std::string& text) {
        return reached([&](const engine_bridge& bridge) {
            return !bridge.subtitles.empty() && bridge.subtitles.back().second == text;
        });
    }
    static std::string write(const std::string& name, const std::string& text) {
        const std::string path = testing::TempDir() + '/' + name;
        // The stream is a temporary and closes at the end of the statement, so the file is
        // complete before its path is handed out.
        std::ofstream(path) << text;
        return path;
    }

    // The engine takes these before the film begins.
    static void when_loaded(std::function<void()> commands) {
        with_bridge([&](engine_bridge& bridge) { bridge.when_loaded = std::move(commands); });
    }

    // What was shown, from the first text on.
    static void expect_texts(const std::vector<std::pair<double, std::string>>& expected) {
        with_bridge([&](engine_bridge& bridge) {
            auto& texts = bridge.subtitles;
            while (!texts.empty() && texts.front().second.empty()) texts.erase(texts.begin());
            // The loop below uses one index for both lists, so it must not run if their lengths
            // differ.
            ASSERT_EQ(texts.size(), expected.size()) << testing::PrintToString(texts);
            for (size_t i = 0; i < texts.size(); i++) {
                EXPECT_EQ(texts[i].second, expected[i].second);
                EXPECT_NEAR(texts[i].first, expected[i].first, tolerance) << expected[i].second;
            }
        });
    }
};

}  // namespace

TEST_F(Subtitles, OfAFilmAppearWithTheirPictures) {
    // SubRip and ASS in Matroska, timed text in MP4, WebVTT in WebM.
    for (const auto& [path, track] :
         {std::pair<std::string, int>(film, 0), {film, 1}, {"containers/film.mp4", 0}, {"film_vtt.webm", 0}}) {
        SCOPED_TRACE(path + " " + std::to_string(track));
        reset_bridge();
        fast_mode = true;
        // The track has to be chosen before the first picture, or the text at 0.5 s could be
        // missed.
        when_loaded([id = track] { send("sub_select", {id}); });
        load(path == film ? film : VESMIRA_MEDIA "/" + path);
        EXPECT_TRUE(played());
        // A global, which would otherwise speed up the tests that follow.
        fast_mode = false;
        // Empty texts mark the moments of clearing: the first line is on screen from 0.5 to 1.2 s.
        expect_texts({{0.5, "Good morning."}, {1.2, ""}, {1.5, "It is late."}, {2.5, ""}});
    }
}

TEST_F(Subtitles, OfASeparateSourceAreReadInTime) {
    sub_stream = VESMIRA_MEDIA "/texts/english.srt";
    fast_mode = true;
    load(film);
    EXPECT_TRUE(played());
    expect_texts({{0.5, "Good morning."}, {1.2, ""}, {1.5, "It is late."}, {2.5, ""}});
    reset_bridge();
    fast_mode = false;
    // The start lies within the second text, shown from 1.5 to 2.5 s, so the reader has to find an
    // entry that began before it.
    load(film, {.start = 2.2});
    // The film runs on and may have cleared the text already, so any place in the list will do.
    EXPECT_TRUE(reached([](const engine_bridge& bridge) {
        return std::ranges::any_of(bridge.subtitles, [](const auto& shown) { return shown.second == "It is late."; });
    }));
    stop_playing();
    sub_stream.clear();
}

TEST_F(Subtitles, FollowTheirDelayAndSeeks) {
    const turned_clock clock;  // stands: a slow player gives up on its way to a place
    when_loaded([] { send("pause", {}); });
    // The film stands at 0.2 s after the seek; with 0.4 added, the subtitles are at 0.6, within
    // the first text.
    load(film, {.sub_delay = 0.4f});  // earlier
    send("sub_select", {0});
    send("seek", {0.2f, 2});
    EXPECT_TRUE(shows("Good morning."));
    // The change is relative: 0.4 - 1 gives -0.6, and 0.2 - 0.6 lies before any text.
    send("sub_delay", {-1.f, 0});
    EXPECT_TRUE(shows(""));
    // 2.2 - 0.6 is 1.6, within the second text; the next seek leads to 1.8, within the same one.
    send("seek", {2.2f, 2});
    EXPECT_TRUE(shows("It is late."));
    // Without this the text from before the seek would satisfy the check at once.
    reset_bridge();
    send("seek", {2.4f, 2});
    EXPECT_TRUE(shows("It is late.")) << "the screen has cleared it, and is told again";
    send("set_property", {"sub_visibility", "0"});
    EXPECT_TRUE(shows(""));
    send("set_property", {"sub_visibility", "1"});
    EXPECT_TRUE(shows("It is late."));
    // The film stands still, so the earlier text can only come from the step.
    send("sub_step", {-1});
    EXPECT_TRUE(shows("Good morning."));
    send("sub_select", {-1});
    EXPECT_TRUE(shows(""));
}

TEST_F(Subtitles, ThatBeganLongBeforeASeekAreShown) {
    const turned_clock clock;
    const std::string texts = write("song.srt",
                                    "1\n00:00:01,000 --> 00:00:40,000\nLa la la\n\n"
                                    "2\n00:00:41,000 --> 00:00:42,000\nAmen\n\n"
                                    "3\n00:00:42,200 --> 00:00:42,400\nThanks\n");
    const std::string song = testing::TempDir() + "/song.mkv";
    // Puts the texts into a Matroska file beside the first 50 s of the film, since the test is
    // about tracks inside a container, not about separate files.
    const std::string make = "ffmpeg -nostdin -v error -y -i " VESMIRA_MEDIA "/long.mkv -i " + texts +
                             " -map 0 -map 1 -t 50 -c copy -c:s srt " + song;
    ASSERT_EQ(std::system(make.c_str()), 0);
    for (const auto& [reader, only_sound] : {std::pair("lavf", false), {"mkv", false}, {"lavf", true}}) {
        SCOPED_TRACE(reader);
        reset_bridge();
        load(song, {.demuxer_name = reader, .only_play_audio = only_sound});
        send("pause", {});
        send("sub_select", {0});
        // The text began at 1 s, 29 s before this place. Reading on from here would never meet it,
        // so it has to be looked for further back.
        send("seek", {30.f, 2});
        EXPECT_TRUE(shows("La la la"));
        send("sub_delay", {-6.f, 0});
        // 47.5 - 6 is 41.5, within "Amen". Once the delay is taken back, 47.5 lies after the last
        // text and the screen clears.
        send("seek", {47.5f, 2});
        EXPECT_TRUE(shows("Amen"));
        send("sub_delay", {6.f, 0});
        EXPECT_TRUE(shows(""));
        stop_playing();
    }
}

TEST_F(Subtitles, AStoppedEngineReadsThemForTheSystemPlayer) {
    load(film);
    stop_playing();
    const unsigned serial = next_load_serial();
    // The serial ties the following load to the system player; the notice awaited below has to
    // carry it.
    clear_system_player_subtitles(serial);
    const std::string path = write("system.txt", "{30}{60}one\n{90}{120}two\n");
    send("sub_load", {path});
    ASSERT_TRUE(reached([&](const engine_bridge& bridge) {
        return bridge.notices.back().kind == player_notice::SubLoadedSuccessful &&
               bridge.notices.back().serial == serial;
    }));
    // The frames count at 30 a second here, so the texts last from 1 to 2 s and from 3 to 4 s. The
    // start belongs to a text and the end doesn't: 1.999 still shows the first, 2 shows nothing.
    for (const auto& [seconds, count] : {std::pair(0.999, 0u), {1, 1}, {1.999, 1}, {2, 0}, {3.5, 1}})
        EXPECT_EQ(system_player_subtitles_at(0, seconds).size(), count) << seconds;
    EXPECT_TRUE(system_player_subtitles_at(1, 1).empty());

    EXPECT_FALSE(add_system_player_subtitles("/nowhere.srt", 30, true));
    EXPECT_TRUE(add_system_player_subtitles(path, 10, false));
    EXPECT_EQ(set_of_sub_size_hardwaredecoding(), 1);
    // At 10 frames a second the first text lasts from 3 to 6 s. The set read before would give
    // "two" at this moment, so it has been replaced.
    EXPECT_EQ(system_player_subtitles_at(0, 3.5).at(0).Text, "one");
}

TEST_F(Subtitles, OfAFileAppearInTime) {
    const std::string path = write("film.txt", "{10}{20}one\n{15}{30}two\n{1000}{}never\n");
    when_loaded([&] { send("sub_load", {path}); });
    fast_mode = true;
    load(film);
    ASSERT_TRUE(played());
    fast_mode = false;
    with_bridge([](engine_bridge& bridge) { EXPECT_EQ(bridge.tracks.back().name, "film.txt"); });
    // The film has 25 pictures a second. The texts overlap from frame 15 to 20 and share that
    // time, so the second begins at frame 18, which is 0.72 s. The third would begin at 40 s,
    // after the end of the film.
    expect_texts({{0.4, "one"}, {0.72, "two"}, {1.2, ""}});

    const std::string song =
        write("song.ass",
              "[Script Info]\nScriptType: v4.00+\n[V4+ Styles]\nFormat: Name, Fontname\n"
              "Style: D,Sans\n[Events]\nFormat: Start, End, Style, Text\n"
              "Dialogue: 0:00:00.70,0:00:02.00,D,la\nDialogue: 0:00:01.40,0:00:02.70,D,{\\i1}lala\n");
    reset_bridge();
    when_loaded([&] { send("sub_load", {song}); });
    load(VESMIRA_MEDIA "/containers/song.m4a", {.playback_speed = 0.5});
    std::vector<std::string> texts;
    EXPECT_TRUE(reached([&](const engine_bridge& bridge) {
        // The condition is tried again and again, each time on the whole list, so the texts have
        // to be gathered afresh.
        texts.clear();
        for (const auto& [time, text] : bridge.subtitles)
            if (!text.empty()) texts.push_back(text);
        return texts.size() == 3;
    }));
    // Both are visible from 1.4 to 2 s and come as one text, with a bar between the lines.
    EXPECT_EQ(texts, (std::vector<std::string>{"la", "la|lala", "lala"}));
    EXPECT_GT(engine_position, 1.7);
    EXPECT_TRUE(shows(""));
    // Neither can be used. Nothing is expected of them but that the engine goes on and can be
    // stopped afterwards.
    send("sub_load", {write("nothing.srt", "no subtitles\n")});
    send("sub_load", {"/nowhere.srt"});
}

TEST_F(Subtitles, OfASetThatComesLaterAreTheReaders) {
    write("set.idx",
          "langidx: 0\nid: en, index: 0\ntimestamp: 00:00:01:000, filepos: 000000000\n"
          "id: de, index: 1\ntimestamp: 00:00:01:000, filepos: 000000000\n");
    // Takes the German track once it is listed and the preferred one until then.
    const auto choose = [](const std::vector<listed_track>& tracks, int preferred, const std::string&) {
        const auto german = std::ranges::find(tracks, "de", &listed_track::name);
        return german == tracks.end() ? preferred : german->id;
    };
    load(film, {.choose_subtitles = choose});
    // The languages stand in set.idx, written above, so the tracks can be listed without making
    // sense of this file.
    send("sub_load", {write("set.sub", "not read here")});
    EXPECT_TRUE(reached([](const engine_bridge& bridge) { return bridge.selected_sub == 9001; }));
}
