// The ways that use the system player, in the whole application.
#include <gtest/gtest.h>

#include <QDir>
#include <QThreadPool>
#include <cmath>
#include <random>

#include "app/convert/background_conversion.h"
#include "app/convert/converting_view_controller.h"
#include "app/data/arriving_files.h"
#include "app/data/file_settings_record.h"
#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/library/files/path_records.h"
#include "app/library/library_converter.h"
#include "app/playback/series_tracks.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "app/player/system_player_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "engine/base/player_bridge.h"
#include "platform/foundation/property_list.h"
#include "platform/net/file_server.h"
#include "platform/net/web_cookies.h"
#include "platform/ui/controls/label.h"
#include "tests/support/local_server.h"
#include "tests/support/running_app.h"
#include "tests/support/touch.h"

namespace {

bool eventually(const std::function<bool()>& condition) {
    return touch::waitFor(condition);
}

class WaysTest : public testing::Test {
  protected:
    void TearDown() override {
        // Or the next film plays the tracks that were chosen for this one.
        if (screen()) SeriesTracks::keep(session().url(), {});
        if (screen()) screen()->closeScreen();
        touch::settle();
        ResumeRecords::clear();
    }

    static QString inLibrary(const QString& name) { return LibraryFiles::libraryFolder() + '/' + name; }
    static QString film(const QString& sample, const QString& name = {}) {
        const QString path = inLibrary(name.isEmpty() ? sample.section('/', -1) : name);
        QFile::copy(VESMIRA_MEDIA "/" + sample, path);
        return path;
    }
    static void putSubtitles(const QString& name, const QByteArray& from = "00") {
        QFile file(inLibrary(name));
        file.open(QIODevice::WriteOnly);
        file.write("1\n00:00:" + from + ",000 --> 00:00:39,000\nBeside\n");
    }
    static PlaybackViewController* screen() { return RunningApp::delegate->playbackScreen(); }
    static PlaySession& session() { return screen()->session(); }
    static bool playsBy(Way way) {
        return eventually([way] { return screen() && session().isLoaded() && session().way() == way; });
    }

    void play(const PlayRequest& request) {
        PlaybackViewController::play(request);
        shown.clear();
        QObject::connect(&session(), &PlaySession::pictureReady, &watcher,
                         [this](const auto& picture) { shown.push_back(picture->pts); });
    }
    bool showsPast(double time) {
        return eventually([&] { return !shown.empty() && shown.back() >= time; });
    }
    void playInSlices(const QString& path, double start) {
        play({.playlist = {path}, .start = start, .conversionKind = ConversionKind::hybrid, .sliceLength = 1'500'000});
    }

    std::vector<double> shown;
    QObject watcher;
};

TEST_F(WaysTest, CaptionsInsideThePicturesAreOfferedAndTakeTheEngine) {
    // ffmpeg writes only private messages among the pictures. This one holds captions, and gets their type here.
    QFile file(film("convert/message.mp4"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray bytes = file.readAll().replace("\x05\x12\xB5", "\x04\x12\xB5");
    ASSERT_TRUE(file.seek(0) && file.write(bytes) == bytes.size() && file.flush());

    for (const Way way : {Way::system, Way::mixed, Way::hybrid}) {
        SCOPED_TRACE(int(way));
        if (way == Way::hybrid)
            playInSlices(file.fileName(), 0);
        else
            play({.playlist = {file.fileName()}});
        if (way == Way::mixed) {
            ASSERT_TRUE(eventually([] { return session().isLoaded(); }));
            session().switchTo(way, 0);
        }
        ASSERT_TRUE(playsBy(way));
        ASSERT_TRUE(eventually([] { return session().tracks().subtitleTracks.contains("CC"); }));
        session().selectTrack(TrackKind::subtitles, PlayerTracks::captions);
        ASSERT_TRUE(playsBy(Way::engine));
        EXPECT_TRUE(eventually([] { return session().tracks().selectedSubID == PlayerTracks::captions; }));
        screen()->closeScreen();
    }
}

TEST_F(WaysTest, EachFileFindsItsWay) {
    const std::pair<QString, Way> cases[] = {
        {film("convert/tracks.mp4"), Way::system},
        {film("convert/ac3.mp4"), Way::mixed},
        {film("convert/film.mkv", "misnamed.mp4"), Way::engine},
        {film("convert/film.mkv"), Way::engine},
    };
    for (const auto& [path, way] : cases) {
        SCOPED_TRACE(path.toStdString());
        play({.playlist = {path}, .start = 7});
        ASSERT_TRUE(playsBy(way));
        ASSERT_TRUE(showsPast(7.3));
        EXPECT_GT(shown.front(), 5.9);
        EXPECT_NEAR(session().length(), 40, 0.1);
        EXPECT_FALSE(session().isAudioOnly());
        EXPECT_TRUE(eventually([key = session().fileKey()] {
            const auto record = FileSettingsRecord::load(key);
            return record && (*record)[FileSettingsRecord::videoFourcc] == "H264" &&
                   (*record)[FileSettingsRecord::audioFourcc] != "0";
        })) << "File Details says so";
        screen()->closeScreen();
    }
}

TEST_F(WaysTest, TheButtonKeepsPlacePauseAndTracks) {
    const QString path = film("convert/tracks.mp4");
    SeriesTracks::keep(path, {"[de]", {}});
    play({.playlist = {path}, .start = 13});
    session().setPaused(true);
    ASSERT_TRUE(playsBy(Way::system));
    const auto soundName = [] {
        const PlayerTracks& tracks = session().tracks();
        return tracks.soundTracks.value(tracks.soundTracks.indexOf(QString::number(tracks.selectedAudioID)) + 1);
    };
    EXPECT_EQ(soundName(), "German") << "from its first moment";
    for (const Way way : {Way::engine, Way::system}) {
        screen()->controls()->hardwareButton->click();
        ASSERT_TRUE(playsBy(way));
        EXPECT_EQ(soundName(), "German");
        EXPECT_TRUE(session().tracks().soundTracks.contains("Director's commentary"));
        EXPECT_TRUE(session().isPaused());
        EXPECT_LT(std::abs(session().position() - 13), 2);
    }
    session().selectTrack(TrackKind::audio, session().tracks().soundTracks[4].toInt());  // AC-3
    ASSERT_TRUE(playsBy(Way::mixed));
    EXPECT_EQ(session().tracks().selectedAudioID, session().tracks().soundTracks[4].toInt());
    screen()->controls()->hardwareButton->click();
    session().absoluteSeek(30);
    EXPECT_TRUE(playsBy(Way::engine));
    EXPECT_TRUE(eventually([this] { return std::abs(shown.back() - 30) < 1; }));
}

TEST_F(WaysTest, SubtitlesComeFromTheFilmAndFromBesideIt) {
    for (const auto& [sample, way] : {std::pair("tracks", Way::system), {"ac3", Way::mixed}}) {
        putSubtitles(sample + QString(".srt"));
        play({.playlist = {film(QString("convert/%1.mp4").arg(sample))}, .start = 21});
        ASSERT_TRUE(playsBy(way));
        EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "Beside"; }));
        if (way == Way::system) {
            session().setPaused(true);
            session().selectTrack(TrackKind::subtitles, session().tracks().subtitleTracks[2].toInt());
            session().setSubtitleDelay(20);
            session().absoluteSeek(21);
            EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "Good morning."; }));
            session().setSubtitleDelay(0);
            session().absoluteSeek(2);
            EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "It is late."; }));
        }
        screen()->closeScreen();
    }
}

TEST_F(WaysTest, NoInnerLineStaysWhileTheFileBesideTheFilmSaysNothing) {
    putSubtitles("quiet.srt", "30");
    play({.playlist = {film("convert/tracks.mp4", "quiet.mp4")}, .start = 2});
    session().setPaused(true);
    ASSERT_TRUE(playsBy(Way::system));
    const auto shows = [](const char* text) {
        return eventually([text] { return screen()->subtitleLabel()->text() == text; });
    };
    EXPECT_TRUE(shows(""));
    session().selectTrack(TrackKind::subtitles, session().tracks().subtitleTracks[2].toInt());
    EXPECT_TRUE(shows("It is late."));
    session().readSubtitlesIn("Unicode (UTF-8)");
    EXPECT_TRUE(shows(""));
}

TEST_F(WaysTest, SlicesJoinWithoutALostOrRepeatedPicture) {
    for (const char* sample : {"convert/film.mkv", "convert/open_groups.ts", "convert/film.avi"}) {
        SCOPED_TRACE(sample);
        playInSlices(film(sample), 0);
        ASSERT_TRUE(playsBy(Way::hybrid));
        // Pictures that come too late jump to where the sound is. Then a busy machine gets more time.
        const auto jumps = [](double a, double b) { return std::abs(b - a) > 1.5; };
        double speed = 2;
        do {
            session().setSpeed(speed);
            shown.clear();
            session().absoluteSeek(15);  // in a slice of its own, to 26
            ASSERT_TRUE(showsPast(15));
            session().absoluteSeek(25);
            ASSERT_TRUE(showsPast(25));
            shown.clear();
            ASSERT_TRUE(showsPast(30.5));
        } while (std::ranges::adjacent_find(shown, jumps) != shown.end() && (speed /= 2) > 0.2);
        EXPECT_EQ(session().way(), Way::hybrid);
        EXPECT_EQ(std::ranges::adjacent_find(shown, [](double a, double b) { return b < a + 0.03; }), shown.end());
        // A busy machine leaves out pictures that no other builds on, but never those at the joints.
        for (const double joint : {26, 28, 30}) {
            const auto key = std::ranges::lower_bound(shown, joint - 0.005);
            if (key == shown.begin()) continue;
            EXPECT_LT(*key, joint + 0.035);
            if (!QString(sample).contains("open_groups")) {
                EXPECT_NEAR(*key - key[-1], 0.04, 0.003);
            }
        }
        session().absoluteSeek(39);
        EXPECT_TRUE(eventually([] { return !screen(); }));
        EXPECT_FALSE(QDir(inLibrary(".TempMP4Mov")).exists());
    }
}

TEST_F(WaysTest, AFilmThatGetsAnotherNameGoesOnInAllRespects) {
    const QString greek = "Greek (ISO 8859-7)";
    QFile subtitles(inLibrary("before.srt"));
    ASSERT_TRUE(subtitles.open(QIODevice::WriteOnly));
    subtitles.write("1\n00:00:00,000 --> 00:00:39,000\n\xE1\n");
    subtitles.close();
    const PathRecords::Moves moves{{film("convert/film.mkv", "before.mkv"), inLibrary("after.mkv")},
                                   {subtitles.fileName(), inLibrary("after.srt")}};
    playInSlices(moves[0].first, 15);
    ASSERT_TRUE(playsBy(Way::hybrid));
    ASSERT_TRUE(showsPast(15));
    ASSERT_TRUE(eventually([] { return FileSettingsRecord::load(session().fileKey()).has_value(); }));

    for (const auto& [from, to] : moves) ASSERT_TRUE(QFile::rename(from, to));
    PathRecords::follow(moves);
    ASSERT_TRUE(eventually([&] { return session().url() == moves[0].second; }));
    ArrivingFiles::set({}, {"/after.mkv"});
    EXPECT_TRUE(session().item().configuration.load.lacks_rest());
    ArrivingFiles::set({});
    session().absoluteSeek(1);
    EXPECT_TRUE(eventually([this] { return shown.back() < 10; }));
    session().readSubtitlesIn(greek);
    EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "\u03B1"; }));
    EXPECT_EQ((*FileSettingsRecord::load(session().fileKey()))[FileSettingsRecord::encodingMethod], greek);
}

TEST_F(WaysTest, PicturesGoOnWhenTheSoundIsOver) {
    const QString path = film("convert/short_sound.mp4");
    for (const Way way : {Way::mixed, Way::hybrid}) {
        SCOPED_TRACE(int(way));
        if (way == Way::hybrid)
            playInSlices(path, 0);
        else
            play({.playlist = {path}, .start = 0});
        if (way == Way::mixed) {
            ASSERT_TRUE(eventually([] { return session().isLoaded(); }));
            session().switchTo(way, 0);
        }
        ASSERT_TRUE(playsBy(way));
        EXPECT_TRUE(showsPast(2));
        EXPECT_TRUE(eventually([this] { return std::abs(session().position() - shown.back()) < 0.3; }));
        for (const double place : {25.0, 39.5}) {
            session().absoluteSeek(place);
            EXPECT_TRUE(showsPast(place + 0.3));  // by the way that goes on there
        }
        EXPECT_TRUE(eventually([] { return !screen() || session().position() < 39; })) << "it ends, and is repeated";
        if (screen()) screen()->closeScreen();
    }
}

TEST_F(WaysTest, PicturesDoNotJumpToASoundThatBeginsLate) {
    play({.playlist = {film("convert/late_sound.mp4")}, .start = 0});
    ASSERT_TRUE(playsBy(Way::mixed));
    for (const double place : {0.5, 2.0}) {
        session().absoluteSeek(place);
        ASSERT_TRUE(showsPast(place + 0.3));
        EXPECT_LT(shown.back(), 3.9);
    }
}

TEST_F(WaysTest, SubtitlesThatAreDrawnTakeTheEngine) {
    for (const bool drawn : {false, true}) {
        const QString path = film("convert/subtitled.mkv", drawn ? "drawn.mkv" : "written.mkv");
        if (drawn) {
            QFile file(path);
            ASSERT_TRUE(file.open(QIODevice::ReadWrite));
            const QByteArray bytes = file.readAll().replace("S_TEXT/UTF8", QByteArray("S_HDMV/PGS\0", 11));
            ASSERT_TRUE(file.seek(0) && file.write(bytes) == bytes.size() && file.flush());
        }
        playInSlices(path, 1);
        ASSERT_TRUE(playsBy(Way::hybrid));
        session().selectTrack(TrackKind::subtitles, session().tracks().subtitleTracks.value(2).toInt());
        if (drawn)
            EXPECT_TRUE(playsBy(Way::engine));
        else
            EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "It is late."; }));
        EXPECT_EQ(session().way(), drawn ? Way::engine : Way::hybrid);
        screen()->closeScreen();
        playInSlices(path, 1);
        EXPECT_TRUE(playsBy(drawn ? Way::engine : Way::hybrid)) << "they were chosen for this film";
        screen()->closeScreen();
    }
}

TEST_F(WaysTest, RecordingsThatWerePutTogetherTakeTheEngine) {
    QFile file(film("mpeg/h264.ts"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray once = file.readAll();
    ASSERT_TRUE(file.write(once) == once.size() && file.flush());
    playInSlices(file.fileName(), 0);
    ASSERT_TRUE(playsBy(Way::engine));
    EXPECT_NEAR(session().length(), 12, 0.1);
}

TEST_F(WaysTest, TheLibraryConvertsAndPlays) {
    ViewController* list = RunningApp::delegate->rootController();
    LibraryConverter converter(list);
    converter.offer(film("convert/film.mkv"));
    ASSERT_TRUE(playsBy(Way::hybrid));
    EXPECT_EQ(session().title(), "film.mkv");
    EXPECT_FALSE(screen()->controls()->hardwareButton->isEnabled());
    screen()->closeScreen();
    ASSERT_TRUE(eventually([&] { return !list->presented(); }));

    SettingsStore::file().setValue("HybridDecoding", "0");
    converter.offer(film("convert/plain_sound.mkv"));
    ASSERT_TRUE(eventually([&] { return touch::button(list->view()->window(), "OK"); }));
    touch::button(list->view()->window(), "OK")->click();
    ASSERT_TRUE(playsBy(Way::system));
    EXPECT_TRUE(session().title().startsWith("plain_sound.m")) << "MP4 takes plain sound only with newer FFmpeg";
}

TEST_F(WaysTest, TheListOfConversionsFollowsTheOneThatRuns) {
    auto* list = new ConvertingViewController;
    RunningApp::delegate->rootController()->present(list);
    auto* table = list->view()->findChild<TableView*>();
    BackgroundConversion::shared().startConversion(film("convert/film.mkv", "long.mkv"),
                                                   std::make_shared<Preview>(inLibrary("long_Preview.mp4")));
    EXPECT_EQ(table->visibleRows().size(), 1);
    EXPECT_TRUE(eventually([&] { return table->visibleRows().isEmpty(); }));
    EXPECT_TRUE(QFile::remove(inLibrary("long.mp4")));
    list->dismiss();
}

TEST_F(WaysTest, TheLibrarySaysWhyItDoesNotConvert) {
    ViewController* list = RunningApp::delegate->rootController();
    QWidget* window = list->view()->window();
    const auto says = [window](const char* text) {
        return std::ranges::any_of(window->findChildren<Label*>(),
                                   [text](Label* label) { return label->isVisible() && label->text() == text; });
    };
    film("convert/tracks.mp4", "twice.mov");
    const std::tuple<QString, bool, const char*> cases[] = {
        {film("containers/film.avi", "mpeg4.avi"), true, "Only support H.264 video"},
        {film("convert/silent.mkv"), false, "No audio found"},
        {film("convert/film.mkv", "twice.mkv"), false, "exists."},
    };
    const auto files = [] {
        return QDir(inLibrary({})).entryList({"*.mp4", "*.mov", "*.part", ".Temp*"}, QDir::AllEntries | QDir::Hidden);
    };
    const QStringList before = files();
    LibraryConverter converter(list);
    for (const auto& [path, hybrid, message] : cases) {
        SettingsStore::setOn("HybridDecoding", hybrid);
        converter.offer(path);
        if (!hybrid) {
            ASSERT_TRUE(eventually([&] { return touch::button(window, "OK"); }));
            touch::button(window, "OK")->click();
        }
        ASSERT_TRUE(eventually([&, message = message] { return says(message) && !touch::button(window, "Cancel"); }))
            << message;
        touch::button(window, "OK")->click();
        ASSERT_TRUE(eventually([&] { return !touch::button(window, "OK"); }));
        EXPECT_TRUE(eventually([&] { return files() == before; }));
    }
    SettingsStore::setOn("HybridDecoding", true);
}

TEST_F(WaysTest, APreviewGivesWayToTheWholeFilm) {
    const auto playPreview = [this](const QString& path, double start = 9, bool holdsAll = false) {
        play({.playlist = {path},
              .start = start,
              .conversionKind = ConversionKind::preview,
              .convertedFrom = film("convert/film.mkv", "long.mkv"),
              .preview = std::make_shared<Preview>(path, holdsAll)});
        return playsBy(Way::system);
    };
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        const QString preview = film("convert/ac3.mp4", "long_Preview.mp4");
        ASSERT_TRUE(playPreview(preview));
        EXPECT_EQ(session().url(), inLibrary("long.mp4"));
        EXPECT_GE(session().position(), 8.9);
        EXPECT_TRUE(eventually([&] { return !QFile::exists(preview); }));
        EXPECT_TRUE(QFile::remove(inLibrary("long.mp4")));
    }

    // Left before that was ready: it says how far one has seen, but not how long the film is.
    const QString shortLived = film("convert/tracks.mp4", "left_Preview.mp4");
    ASSERT_TRUE(playPreview(shortLived));
    session().close();
    BackgroundConversion::shared().cancelConversion();
    EXPECT_TRUE(eventually([&] { return !QFile::exists(shortLived); })) << "it would refuse the next conversion";
    const auto left = ResumeRecords::find(inLibrary("left.mp4"));
    ASSERT_TRUE(left);
    EXPECT_GE(left->position, 8);
    EXPECT_EQ(left->end, 0);
    EXPECT_GE(configurationOf(film("convert/ac3.mp4", "left.mp4"), true).load.start, 5) << "the whole film";

    // Watched to its end before that was ready, by somebody who skips those of films.
    SettingsStore::file().setValues({{"VideoSkipEnding", 1}, {"VideoSkipEndingTime", 10}});
    ASSERT_TRUE(playPreview(film("convert/tracks.mp4", "ended_Preview.mp4"), 39));
    BackgroundConversion::shared().cancelConversion();
    ASSERT_TRUE(eventually([] { return !screen(); }));
    EXPECT_EQ(ResumeRecords::find(inLibrary("ended.mp4")).value_or(ResumeRecord()).position, 40);
    SettingsStore::setOn("VideoSkipEnding", false);

    ASSERT_TRUE(playPreview(film("convert/tracks.mp4", "short_Preview.mp4"), 39, true));
    BackgroundConversion::shared().cancelConversion();
    EXPECT_TRUE(eventually([] { return session().position() < 20; })) << "it begins again, as all films do";
    EXPECT_FALSE(ResumeRecords::find(inLibrary("short.mp4")));

    QDir(inLibrary({})).mkdir("Films");
    ASSERT_TRUE(playPreview(film("convert/tracks.mp4", "Films/moved_Preview.mp4")));
    BackgroundConversion::shared().cancelConversion();
    ASSERT_TRUE(QFile::rename(inLibrary("Films"), inLibrary("Seen")));
    PathRecords::follow({{inLibrary("Films"), inLibrary("Seen")}});
    ASSERT_TRUE(eventually([] { return session().url() == inLibrary("Seen/moved_Preview.mp4"); }));
    session().close();
    EXPECT_TRUE(eventually([] { return !QFile::exists(inLibrary("Seen/moved_Preview.mp4")); }));

    ASSERT_TRUE(playPreview(film("convert/tracks.mp4", "named_Preview.mp4")));
    BackgroundConversion::shared().cancelConversion();
    ASSERT_TRUE(QFile::rename(inLibrary("named_Preview.mp4"), inLibrary("Kept.mp4")));
    PathRecords::follow({{inLibrary("named_Preview.mp4"), inLibrary("Kept.mp4")}});
    ASSERT_TRUE(eventually([] { return session().url() == inLibrary("Kept.mp4"); }));
    const std::weak_ptr<const Preview> named = session().preview();
    session().close();
    EXPECT_TRUE(eventually([&] { return named.expired(); }));
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_TRUE(QFile::exists(inLibrary("Kept.mp4"))) << "who names it wants to keep it";

    const QString ofKilled = film("convert/tracks.mp4", "killed_Preview.mp4");
    static const Preview& neverEnds = *new Preview(ofKilled);
    EXPECT_TRUE(QFile::exists(neverEnds.path()));
    Preview::removeLeftover();
    EXPECT_TRUE(eventually([&] { return !QFile::exists(ofKilled); }));
}

TEST_F(WaysTest, AFilmThatIsStillCopiedGoesOnWithItsRest) {
    QFile file(film("convert/index_first.mp4"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    const QByteArray bytes = file.readAll();
    ASSERT_TRUE(file.resize(bytes.size() / 2));
    play({.playlist = {file.fileName()}, .start = 17});
    ASSERT_TRUE(playsBy(Way::system));
    ASSERT_TRUE(eventually([] { return session().way() == Way::engine; }));
    ASSERT_TRUE(file.seek(bytes.size() / 2) && file.write(bytes.mid(bytes.size() / 2)) > 0 && file.flush());
    EXPECT_TRUE(showsPast(23));
}

TEST_F(WaysTest, AFilmEndsWithItsLastPicture) {
    // Another sound is longer, or that picture stands for three seconds.
    for (const auto& [sample, end] : {std::pair("convert/longer_sound.mp4", 5), {"convert/two_slides.mp4", 6}}) {
        SCOPED_TRACE(sample);
        QFile file(film(sample));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.setFileTime(QDateTime::currentDateTime().addDays(-1), QFile::FileModificationTime));
        play({.playlist = {file.fileName()}, .start = 3.5});
        ASSERT_TRUE(playsBy(Way::system));
        double last = 0;
        ASSERT_TRUE(eventually([&] {
            last = std::max(last, session().position());
            return session().way() == Way::engine || (last > 3 && session().position() < 2);
        }));
        EXPECT_EQ(session().way(), Way::system) << "it is repeated";
        EXPECT_GT(last, end - 1);
        screen()->closeScreen();
    }
}

TEST_F(WaysTest, NoFilmBeginsWhereAnotherOneOfItsNameWasLeft) {
    const QString path = film("long.mkv", "video.mkv");
    play({.playlist = {path}, .start = 100});
    // The first picture is there before the clock, which tells where it is left.
    ASSERT_TRUE(eventually([] { return session().position() > 100; }));
    screen()->closeScreen();
    const auto startOf = [&](const char* sample) {
        QFile::remove(path);
        film(sample, "video.mkv");
        return configurationOf(path, true).load.start;
    };
    EXPECT_GE(startOf("long.mkv"), 97) << "a copy of it";
    EXPECT_EQ(startOf("film.mkv"), 0);
}

TEST_F(WaysTest, TheMoviePlayerScreenKeepsThePlaceAndPausesUnseen) {
    const QString path = film("convert/tracks.mp4");
    ResumeRecords::save(path, {20, 40});
    auto* player = SystemPlayerViewController::playBySystemPlayer(path, SystemPlayerViewController::Resume::yes);
    ASSERT_TRUE(eventually([&] { return player->session().position() > 21; }));
    for (const bool pauses : {false, true}) {
        SettingsStore::setOn("PauseBackground", pauses);
        emit RunningApp::delegate->enteredBackground();
        EXPECT_EQ(player->session().isPaused(), pauses);
    }
    const bool wasFull = AppWindow::main()->isFullScreen();  // as on a small screen
    QTest::keyClick(AppWindow::main()->windowHandle(), Qt::Key_F);
    EXPECT_NE(AppWindow::main()->isFullScreen(), wasFull);
    player->session().close();
    EXPECT_GE(ResumeRecords::find(path).value_or(ResumeRecord()).position, 21);
    EXPECT_FALSE(SystemPlayerViewController::playBySystemPlayer(film("convert/film.mkv")));
}

TEST_F(WaysTest, TheMoviePlayerScreenKeepsItsButtonsForTheMouse) {
    auto* player = SystemPlayerViewController::playBySystemPlayer(film("convert/tracks.mp4"));
    ASSERT_TRUE(eventually([&] { return player->session().position() > 0; }));
    const QWidget* pause = touch::button(player->view(), "Pause");
    ASSERT_TRUE(pause);
    touch::tap(player->view(), {300, 300});
    ASSERT_TRUE(eventually([&] { return !pause->isVisible(); }));
    {
        const touch::StoppedTime time;
        for (int x = 300; x < 304; ++x) QTest::mouseMove(player->view()->window()->windowHandle(), {x, 300});
    }
    EXPECT_TRUE(pause->isVisible());
    touch::tap(player->view(), {303, 300});
    touch::rest();
    EXPECT_TRUE(pause->isVisible()) << "after the click that follows the move";
    player->session().close();
}

TEST_F(WaysTest, AWindowThatIsHiddenForAMomentIsStillInFront) {
    SharedState& app = *RunningApp::delegate;
    const auto show = [&](bool shown) {
        app.window()->setVisible(shown);
        touch::settle();
    };
    show(true);
    for (const bool shown : {false, true}) {
        show(shown);
        EXPECT_FALSE(app.inBackground);
    }
    show(false);
    EXPECT_TRUE(touch::waitFor([&] { return bool(app.inBackground); }));
    show(true);
    EXPECT_FALSE(app.inBackground);
}

TEST_F(WaysTest, TheMoviePlayerScreenShowsSubtitleFilesAndPlaysOnce) {
    const QString path = film("convert/tracks.mp4", "once.mp4");
    putSubtitles("once.srt");
    const FileServer web(path, "video/mp4");
    for (const QString& address : {web.url(QHostAddress::LocalHost).toString(), path}) {
        const QPointer player = SystemPlayerViewController::playBySystemPlayer(address);
        ASSERT_TRUE(eventually([&] { return player->session().position() > 0.1; }));
        EXPECT_EQ(player->session().way(), Way::system);
        player->session().setPaused(true);
        EXPECT_FALSE(ResumeRecords::find(path));
        if (address == path) {
            const auto* subtitle = player->view()->findChild<SubtitleLabel*>();
            ASSERT_TRUE(eventually([&] { return subtitle->text() == "Beside"; }));
            touch::button(player->view(), "Subtitle")->click();
            ASSERT_TRUE(eventually([&] { return player->findChild<TracksViewController*>(); }));
            player->findChild<TracksViewController*>()->table()->tap({0, 0});
            EXPECT_EQ(subtitle->text(), "");
        }
        player->session().absoluteSeek(39.8);
        player->session().setPaused(false);
        EXPECT_TRUE(eventually([&] { return !player; }));
    }
}

TEST_F(WaysTest, ServersLearnWhichSiteLedToTheirFilms) {
    film("convert/tracks.mp4");
    putSubtitles("tracks.srt");
    const local_server web("http", LibraryFiles::libraryFolder().toStdString());
    const QString address = QString::fromStdString(web.url("guarded/tracks.mp4"));
    const QUrl page(QString::fromStdString(web.url("page.html?from=home")));
    play({.playlist = {address}, .remoteStreamType = otherAddress, .page = page});
    EXPECT_TRUE(playsBy(Way::engine));
    EXPECT_TRUE(eventually([] { return screen()->subtitleLabel()->text() == "Beside"; }));
    auto* player =
        SystemPlayerViewController::playBySystemPlayer(address, SystemPlayerViewController::Resume::no, {}, page);
    ASSERT_TRUE(eventually([&] { return player->session().isLoaded(); }));
    EXPECT_EQ(player->session().way(), Way::system);
    SystemPlayerViewController::closeIfShown();
}

TEST_F(WaysTest, AListOpensNothingWithTheCookiesOfTheWebBrowser) {
    film("convert/tracks.mp4");
    const local_server web("http", LibraryFiles::libraryFolder().toStdString());
    const QByteArray address = QByteArray::fromStdString(web.url("member/tracks.mp4"));
    WebCookies::keep(QNetworkCookie::parseCookies("member=anna; path=/; domain=127.0.0.1").first());
    play({.playlist = {address}, .remoteStreamType = otherAddress});
    EXPECT_TRUE(playsBy(Way::engine));

    QFile list(inLibrary("list.m3u"));
    ASSERT_TRUE(list.open(QIODevice::WriteOnly) && list.write(address) > 0 && list.flush());
    play({.playlist = {list.fileName()}});
    QString why;
    QObject::connect(&session(), &PlaySession::gaveUp, &watcher, [&](auto&, const QString& reason) { why = reason; });
    EXPECT_TRUE(eventually([&] { return !why.isEmpty(); }));
    EXPECT_EQ(why, "The server sent a web page instead of the file.");
}

TEST_F(WaysTest, TheMoviePlayerScreenTellsThatItsServerIsAway) {
    const QString path = film("convert/tracks.mp4");
    auto web = std::make_unique<FileServer>(path, "video/mp4");
    const QString address = web->url(QHostAddress::LocalHost).toString();
    const quint16 port = web->port();
    auto* player = SystemPlayerViewController::playBySystemPlayer(address);
    ASSERT_TRUE(eventually([&] { return player->session().isLoaded(); }));
    web.reset();
    player->session().switchTo(Way::system, 0);
    ASSERT_TRUE(eventually([&] { return player->session().awaitsServer(); }));
    const auto isTold = [player, absence = player->session().absence()] {
        return std::ranges::any_of(player->view()->findChildren<Label*>(),
                                   [&](const Label* label) { return label->isVisible() && label->text() == absence; });
    };
    EXPECT_TRUE(isTold());
    const FileServer back(path, "video/mp4", port);
    touch::button(player->view(), "Play")->click();
    ASSERT_TRUE(eventually([&] { return player->session().isLoaded(); }));
    EXPECT_FALSE(isTold());
    player->session().close();
}

// VESMIRA_STEPS asks for more of them.
TEST_F(WaysTest, NothingHangsOrBreaksInImpatientHands) {
    const QStringList films{film("convert/tracks.mp4"), film("convert/ac3.mp4"), film("convert/tone.mp3"),
                            film("convert/film.mkv", "misnamed.mp4"), film("portrait.mp4")};
    const QString sliced = film("convert/film.mkv");
    std::mt19937 random(11);
    const auto upTo = [&](int limit) { return int(random() % unsigned(limit)); };
    const std::function<void()> actions[] = {
        [&] { session().playNext(); },
        [&] { screen()->closeScreen(); },
        [&] { session().switchDecoder(); },
        [&] { session().switchDecoder(); },
        [&] { session().absoluteSeek(upTo(410) / 10.0); },
        [&] { session().absoluteSeek(upTo(410) / 10.0); },
        [&] { session().relativeSeek(upTo(21) - 10); },
        [&] { session().togglePause(); },
        [&] { session().setSpeed(0.1 + upTo(20) / 10.0); },
        [&] { session().setAudioDelay(upTo(5) - 2); },
        [&] { session().selectTrack(TrackKind(upTo(3)), upTo(5)); },
        [&] { touch::settle(200); },
    };
    for (int steps = qEnvironmentVariableIntValue("VESMIRA_STEPS") ?: 200; steps > 0; --steps) {
        if (screen())
            actions[upTo(std::size(actions))]();
        else if (upTo(2))
            playInSlices(sliced, upTo(30));
        else
            play({.playlist = films, .index = upTo(int(films.size()))});
        touch::settle(upTo(4) ? upTo(40) : 0);
    }
    if (screen()) screen()->closeScreen();
    playInSlices(sliced, 0);
    EXPECT_TRUE(showsPast(0.5));
    EXPECT_EQ(session().way(), Way::hybrid);
}

}  // namespace
