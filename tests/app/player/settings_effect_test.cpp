// What people choose in the settings, seen where it counts.
#include <thread>

#include "app/playback/item_configuration.h"
#include "tests/app/player/player_test_screen.h"

namespace {

using SettingsEffectTest = PlayerTestScreen;

TEST_F(SettingsEffectTest, ChangeWhatTheEngineIsToldOfAnAddress) {
    const bool several = std::thread::hardware_concurrency() >= 2;
    const struct {
        const char *key, *value;
        std::function<QVariant(const ItemConfiguration&)> read;
        QVariant before, after;
    } cases[] = {
        {"CacheSizeKey", "40", [](auto& c) { return c.load.stream_cache_size; }, 20480, 40960},
        {"VideoMultiThread", "0", [](auto& c) { return c.load.one_decoder_thread; }, several ? 2 : 1, 1},
        {"VideoSkipLoopfilter", "1", [](auto& c) { return c.load.skip_loop_filter.c_str(); }, "", "all"},
        {"VideoSkipFrame", "1", [](auto& c) { return c.load.skip_frames.c_str(); }, "", "nonref"},
        {"FFmpegPluginOn", "1", [](auto& c) { return engineAddress("http://a", c); }, "http://a", "ffmpeg://http://a"},
        {"AutoDemuxerOnOffKey", "1", [](auto& c) { return c.load.demuxer_name.c_str(); }, "lavf", ""},
        {"RtspProtocolKey", "Use RTP over RTSP(UDP)", [](auto& c) { return c.load.rtsp_over_tcp; }, true, false},
        {"MMSProtocolKey", "Use HTTP", [](auto& c) { return c.load.mms_over_http; }, false, true},
        {"MaxVolumeKey", "1", [](auto& c) { return c.boostsSound; }, false, true},
        {"FlipHorKey", "1", [](auto& c) { return c.load.is_mirrored; }, 0, 1},
        {"FlipVerKey", "1", [](auto& c) { return c.load.is_flipped; }, 0, 1},
        {"SubtitleColor", "Yellow", [](auto& c) { return c.subtitleColor; }, QColor(Qt::white), QColor(Qt::yellow)},
        {"SubtitleBorderColor", "Blue", [](auto& c) { return c.subtitleBorderColor; }, QColor(Qt::black),
         QColor(Qt::blue)},
    };
    for (const auto& [key, value, read, before, after] : cases) {
        const auto now = [&] { return read(configurationOf("http://host/film.avi", false)); };
        EXPECT_EQ(now(), before) << key;
        SettingsStore::set(key, value);
        EXPECT_EQ(now(), after) << key;
    }
}

TEST_F(SettingsEffectTest, ChangeHowTheScreenAnswers) {
    const auto begin = [&] {
        open({"a.mkv"});
        loaded();
        playedTo(600);
        screen->toggleControls();
        touch::settle();
    };
    const auto slide = [&] {
        touch::drag(screen->view(), {300, 300}, {400, 300}, 40);
        return command();
    };
    SettingsStore::set("SeekGestureSelect", "Simple Seek");
    SettingsStore::set("SeekInterval", "30 SEC");
    SettingsStore::set("PauseOfGesture", "0");
    begin();
    EXPECT_EQ(slide(), "pausing_keep seek 30 0");
    touch::tap(screen->view(), {512, 668});
    EXPECT_FALSE(screen->session().isPaused());
    SettingsStore::set("PauseBackground", "1");  // counts at once
    emit delegate->enteredBackground();
    EXPECT_TRUE(screen->session().isPaused());

    // Also for what still opens, unless it turns out to be music or the user comes back before.
    for (const auto& [onlySound, comesBack] : {std::pair(false, false), {false, true}, {true, false}}) {
        TearDown();
        open({"a.mkv"});
        delegate->inBackground = true;
        emit delegate->enteredBackground();
        delegate->inBackground = !comesBack;
        engine_has_only_sound = onlySound;
        loaded();
        EXPECT_EQ(screen->session().isPaused(), !onlySound && !comesBack);
    }
    delegate->inBackground = engine_has_only_sound = false;

    TearDown();
    SettingsStore::set("SeekGestureSelect", "Disabled");
    begin();
    EXPECT_EQ(slide(), "");

    screen->showPlaylist();  // the same screen comes back with the next film
    touch::settle();
    SettingsStore::set("SeekGestureSelect", "Simple Seek");
    begin();
    EXPECT_EQ(slide(), "pausing_keep seek 30 0");
}

TEST_F(SettingsEffectTest, TellHowToReadSubtitleFiles) {
    QFile subtitles(LibraryFiles::storeFile("foreign.srt"));
    ASSERT_TRUE(subtitles.open(QIODevice::WriteOnly));
    subtitles.write("1\n00:00:01,000 --> 00:00:02,000\n\xeb\xe9\xee\xef\n");
    subtitles.close();
    for (const auto& [encoding, text] :
         {std::pair("Cyrillic (KOI8-R)", "КИНО"), std::pair("Western Europe (Windows-1252)", "ëéîï")}) {
        SettingsStore::set("SRTEncodingMethod", encoding);
        open({"foreign.mkv"});
        ASSERT_EQ(load->subtitle_files.size(), 1);
        QFile copy(QString::fromStdString(load->subtitle_files[0]));
        ASSERT_TRUE(copy.open(QIODevice::ReadOnly));
        EXPECT_TRUE(copy.readAll().contains(text)) << encoding;
        TearDown();
    }
}

TEST_F(SettingsEffectTest, ChooseBetweenTwoLayouts) {
    for (const bool simple : {false, true}) {
        SettingsStore::setOn("SimpleUI", simple);
        open({"a.mkv"});
        loaded();
        EXPECT_EQ(screen->controls()->isAtSide(screen->controls()->ratioButton), simple);
        TearDown();
    }
}

}  // namespace
