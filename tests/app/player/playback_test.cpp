#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QThreadPool>
#include <future>
#include <set>

#include "app/convert/background_conversion.h"
#include "app/data/arriving_files.h"
#include "app/data/folder_locks.h"
#include "app/data/passcodes.h"
#include "app/data/passwords.h"
#include "app/data/resume_records.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/play_order.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/now_playing_bar.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/address.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "tests/app/player/player_test_screen.h"

namespace {

using Notice = player_notice;
using PlaybackTest = PlayerTestScreen;

std::string nameOf(const std::string& command) {
    return command.substr(command.rfind('/') + 1);
}

TEST_F(PlaybackTest, OpensPlaysAndCloses) {
    const QString path = film("a \"b\"\t;c.mkv");
    PlaybackViewController::play({.playlist = {path}});
    EXPECT_EQ(opened(), "loadfile " + path.toStdString() + " 0");
    EXPECT_EQ(load->file_size, 13u);
    notify(Notice::MovieLoadedDone);
    EXPECT_EQ(commands(), (std::vector<std::string>{"pausing_keep sub_delay -0 0", "af_del volnorm"}));
    screen = delegate->playbackScreen();
    EXPECT_TRUE(screen->session().isLoaded());
    touch::tap(screen->controls()->closeButton);
    EXPECT_FALSE(may_wait());
    EXPECT_EQ(command(), "stop");
    EXPECT_FALSE(delegate->playbackScreen());
    EXPECT_TRUE(touch::waitFor([&] { return !screen; }));
    notify(Notice::MoviePlayedDone);  // too late for anybody
}

// What follows the end of an item, by repeat mode: from each place in a list of three, and in a list of one.
TEST_F(PlaybackTest, GoesOnByTheRepeatMode) {
    constexpr int closes = -1;
    const struct {
        const char* mode;
        int after[3], alone;
    } cases[] = {
        {"Repeat Off", {1, 2, closes}, closes},
        {"Repeat Off - One", {closes, closes, closes}, closes},
        {"Repeat One", {0, 1, 2}, 0},
        {"Repeat All", {1, 2, 0}, 0},
        {"", {1, 2, 0}, 0},
    };
    for (const auto& [mode, after, alone] : cases) {
        for (int start = 0; start < 4; ++start) {
            const bool single = start == 3;
            PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", mode}});
            open(single ? QStringList{"0"} : QStringList{"0", "1", "2"}, single ? 0 : start);
            loaded();
            notify(Notice::MoviePlayedDone);
            const int expected = single ? alone : after[start];
            ASSERT_EQ(!delegate->playbackScreen(), expected == closes) << mode << start;
            if (expected != closes) {
                EXPECT_EQ(nameOf(opened()), std::to_string(expected) + " 0") << mode << start;
            }
            TearDown();
        }
    }
}

TEST_F(PlaybackTest, StepsAndShuffles) {
    open({"0", "1", "2", "3", "4"});
    loaded();
    screen->session().playPrev();
    EXPECT_EQ(nameOf(opened()), "4 0");
    screen->session().playNext();  // while it still opens
    EXPECT_EQ(nameOf(opened()), "0 0");

    // A quick hand ends where it wants to be, and sees where it is.
    for (const char* name : {"1", "2", "3"}) {
        screen->session().playNext();
        EXPECT_EQ(screen->title(), name);
    }
    EXPECT_EQ(nameOf(opened()), "3 0");

    PlayOrder nothing, order(4);
    EXPECT_FALSE(nothing.next(RepeatMode::all, 0) || nothing.previous(RepeatMode::random, 0));
    int playing = 0;
    for (int cycle = 0; cycle < 9; ++cycle) {
        std::set<int> seen;
        if (cycle == 0) seen.insert(playing);  // by hand
        for (size_t i = seen.size(); i < 4; ++i) {
            const int before = std::exchange(playing, *order.afterEnd(RepeatMode::random, playing));
            EXPECT_NE(playing, before);
            seen.insert(playing);
        }
        EXPECT_EQ(seen, (std::set<int>{0, 1, 2, 3}));
    }

    std::vector<int> heard{7};
    PlayOrder random(9);
    while (heard.size() < 6) heard.push_back(*random.next(RepeatMode::random, heard.back()));
    for (size_t i = 5; i > 0; --i) EXPECT_EQ(random.previous(RepeatMode::random, heard[i]), heard[i - 1]);
    for (size_t i = 0; i < 5; ++i) EXPECT_EQ(random.next(RepeatMode::random, heard[i]), heard[i + 1]);
}

TEST_F(PlaybackTest, PassesOverWhatIsLocked) {
    QDir().mkpath(LibraryFiles::libraryFolder() + "/Secret");
    PropertyList& locks = PropertyList::at(LibraryFiles::lockedFoldersFile());
    locks.setMap({{"/Secret", "1"}});
    SettingsStore::setOn("FolderPasswordOn", true);
    const auto unlock = qScopeGuard([&] { locks.setMap({}); });
    const QStringList all{film("0"), film("Secret/1"), film("Secret/2"), film("3")};

    // While the disk hasn't told yet, too.
    PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", "Repeat Off - One"}});
    const std::pair<int, void (PlaySession::*)()> steps[] = {{0, &PlaySession::playNext}, {3, &PlaySession::playPrev}};
    for (const auto& [start, step] : steps) {
        PlaySession session;
        QStringList named;
        for (const auto signal : {&PlaySession::itemChanged, &PlaySession::itemMoved})
            QObject::connect(&session, signal, [&] { named.append(session.title()); });
        session.play({.playlist = all, .index = start});
        (session.*step)();
        EXPECT_EQ(nameOf(opened()), start == 0 ? "3 0" : "0 0");
        named.removeAll(QString());
        EXPECT_EQ(named, start == 0 ? (QStringList{"0", "3"}) : (QStringList{"3", "0"}));
        EXPECT_TRUE(touch::waitFor([&] { return session.playlist() == QStringList{all[0], all[3]}; }));
        EXPECT_EQ(session.playlistIndex(), start == 0 ? 1 : 0);
        SettingsStore::setOn("FolderPasswordOn", false);
        FolderLocks::haveChanged();
        EXPECT_TRUE(touch::waitFor([&] { return session.playlist() == all; })) << "locked without a passcode";
        SettingsStore::setOn("FolderPasswordOn", true);
        session.close();
    }

    // A list of which nothing else is left ends.
    PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", "Repeat Off"}});
    PlaybackViewController::play({.playlist = all.mid(0, 3)});
    opened();
    screen = delegate->playbackScreen();
    EXPECT_TRUE(touch::waitFor([&] { return screen->controls()->itemNumberLabel->text() == "1 / 1"; }));
    loaded();
    notify(Notice::MoviePlayedDone);
    EXPECT_FALSE(delegate->playbackScreen());
}

TEST_F(PlaybackTest, WhoMaySeeAPreviewMaySeeItsFilm) {
    QDir().mkpath(LibraryFiles::libraryFolder() + "/Secret");
    PropertyList& locks = PropertyList::at(LibraryFiles::lockedFoldersFile());
    locks.setMap({{"/Secret", "1"}});
    Passcodes::set(PasscodeOf::folders, "1234");
    const auto unlock = qScopeGuard([&] {
        locks.setMap({});
        Passcodes::set(PasscodeOf::folders, {});
    });
    FolderPass pass;
    auto* gate = new PasscodeGateViewController([&](const FolderPass& given) { pass = given; });
    window.root()->present(gate);
    auto* field = gate->view()->findChild<TextField*>();
    field->setText("1234");
    emit field->returned();
    ASSERT_TRUE(pass.isGood());

    const QString whole = film("Secret/a.mp4");
    PlaySession session;
    session.play({.playlist = {film("Secret/a_Preview.mp4")}, .conversionKind = ConversionKind::preview}, pass);
    opened();
    emit BackgroundConversion::shared().completed(whole);
    opened();
    touch::settle(200);  // the disk would have told by now that it is locked
    EXPECT_EQ(session.url(), whole);
    EXPECT_EQ(session.playlist(), QStringList{whole});
    session.close();
}

TEST_F(PlaybackTest, IgnoresNoticesOfTheItemBefore) {
    open({"0", "1", "2"});
    loaded();
    screen->session().playNext();
    notify(Notice::MoviePlayedDone);  // of the first item
    opened();
    EXPECT_TRUE(commands().empty());
    EXPECT_EQ(screen->playlistIndex(), 1);
}

TEST_F(PlaybackTest, AFilmBehindASongIsOneFromItsFirstMoment) {
    open({"a.mp3", "b.mkv"});
    EXPECT_TRUE(soundIsMusic()) << "it sounds on during a call";
    engine_has_only_sound = true;
    loaded();
    EXPECT_TRUE(screen->session().isAudioOnly());
    screen->session().playNext();
    EXPECT_FALSE(screen->session().isAudioOnly()) << "or it would play on behind a photo";
    EXPECT_FALSE(soundIsMusic());
}

TEST_F(PlaybackTest, AnotherListChangesNothingOfTheFilmBefore) {
    open({"a"});
    for (const char* language : {"eng", "ger"}) addAudioTrack(language[0], language);
    loaded();
    screen->session().selectTrack(TrackKind::audio, 'g');
    PlaybackViewController::play({.playlist = {"/another/folder/b"}});
    EXPECT_EQ(ResumeRecords::find(film("a"))->sound, "[de]");
}

TEST_F(PlaybackTest, RemembersWhereItWasLeft) {
    open({"a", "b"});
    loaded(5400);
    playedTo(42.7);
    screen->session().setSubtitleDelay(1.5);
    screen->session().playNext();
    const QString a = film("a");
    ASSERT_TRUE(ResumeRecords::find(a));
    EXPECT_EQ(ResumeRecords::find(a)->position, 42);
    EXPECT_EQ(ResumeRecords::find(a)->end, 5400);
    EXPECT_EQ(ResumeRecords::find(a)->subDelay, -1.5);
    EXPECT_EQ(ResumeRecords::find(a)->shownSubtitleDelay, 1.5);

    screen->session().playPrev();  // before the second one has opened: that one was never seen
    EXPECT_FALSE(ResumeRecords::find(film("b")));
    opened();
    EXPECT_EQ(load->start, 39);

    // A file that can't be opened now may open tomorrow.
    notify(Notice::MoviePlayError, FailureCode::unknownFormat);
    EXPECT_TRUE(ResumeRecords::find(a));
    opened();
    loaded();
    screen->session().playPrev();
    opened();
    loaded();
    notify(Notice::MoviePlayedDone);
    EXPECT_FALSE(ResumeRecords::find(a));
}

TEST_F(PlaybackTest, TheEndOfHalfADownloadIsNotTheFilms) {
    ArrivingFiles::set({}, {"/a"});
    open({"a", "b"});
    loaded();
    playedTo(100);
    notify(Notice::MoviePlayedDone);
    ASSERT_EQ(nameOf(opened()), "b 0");
    ASSERT_TRUE(ResumeRecords::find(film("a")));
    EXPECT_EQ(ResumeRecords::find(film("a"))->position, 100);

    screen->session().playPrev();
    ASSERT_EQ(nameOf(opened()), "a 0");
    EXPECT_EQ(load->start, 97);
    loaded();
    playedTo(3600);
    notify(Notice::MoviePlayedDone);
    EXPECT_FALSE(ResumeRecords::find(film("a"))) << "the whole film may have come another way";
    ASSERT_EQ(nameOf(opened()), "b 0");

    // Some films tell the length of what is there.
    const qint64 size = QFileInfo(film("a")).size();
    for (const bool isWhole : {true, false}) {
        ArrivingFiles::set({}, {"/a"}, {{"/a", isWhole ? size : size + 1}});
        open({"a", "b"});
        loaded();
        playedTo(3600);
        notify(Notice::MoviePlayedDone);
        ASSERT_EQ(nameOf(opened()), "b 0");
        EXPECT_EQ(ResumeRecords::find(film("a")).has_value(), !isWhole);
    }
    screen->session().playPrev();
    ASSERT_EQ(nameOf(opened()), "a 0");
    EXPECT_EQ(load->start, 3597) << "there it goes on when more has come";
    ArrivingFiles::set({}, {"/a"});

    open({"a"});
    loaded();
    playedTo(100);
    ArrivingFiles::set({"/a"});
    notify(Notice::MoviePlayedDone);
    EXPECT_EQ(nameOf(opened()), "a 0") << "its download has gone on meanwhile";
    ArrivingFiles::set({}, {"/a"});
    loaded();
    screen->session().absoluteSeek(3000);
    playedTo(3000);
    notify(Notice::MoviePlayedDone);
    EXPECT_EQ(nameOf(opened()), "a 0") << "the end that is there is looked for, or it would never open again";
    EXPECT_EQ(load->start, 2997);
    loaded();
    screen->session().absoluteSeek(100);
    playedTo(200);
    notify(Notice::MoviePlayedDone);
    EXPECT_FALSE(delegate->playbackScreen()) << "its last seconds would be repeated";
    ASSERT_TRUE(ResumeRecords::find(film("a")));
    EXPECT_EQ(ResumeRecords::find(film("a"))->position, 200);
    ArrivingFiles::set({});
}

TEST_F(PlaybackTest, SongsBeginAtTheirBeginning) {
    open({"a.mp3", "b.mp3"});
    engine_has_only_sound = true;
    for (const int length : {200, 3600}) {
        loaded(length);
        playedTo(100);
        screen->session().playNext();
        opened();
        EXPECT_EQ(ResumeRecords::find(film("a.mp3")).has_value(), length == 3600) << "an audiobook";
        screen->session().playPrev();
        opened();
        EXPECT_EQ(load->start, length == 3600 ? 97 : 0);
    }
}

TEST_F(PlaybackTest, ASongThatFollowsByItselfBeginsAtItsBeginning) {
    const auto follows = [&](double from) {  // in the last seconds, the next one is looked up
        engine_has_only_sound = true;
        loaded(1000);
        playedTo(from);
        QThreadPool::globalInstance()->waitForDone();
        touch::settle();
        notify(Notice::MoviePlayedDone);
        opened();
        return load->start;
    };
    for (const double from : {100, 995}) {
        for (const char* next : {"b.mp3", "b.mkv"}) ResumeRecords::save(film(next), {100, 3600});
        open({"a.mp3", "b.mp3"});
        EXPECT_EQ(follows(from), 0);
        open({"a.mp3", "b.mkv"});
        EXPECT_EQ(follows(from), 97);
        open({"b.mp3"});
        EXPECT_EQ(load->start, 97) << "somebody wants to hear that one";
    }
}

TEST_F(PlaybackTest, WhatIsSetHoldsWhileAnItemIsRepeated) {
    for (const char* item : {"a.mp3", "a.mkv", "http://127.0.0.1/a.mp3"}) {
        open({item});
        loaded(3600);
        PlaySession& session = screen->session();
        EXPECT_EQ(session.adjustments().speed, 1) << "that was for another item";
        session.setSpeed(0.7);
        session.setAudioDelay(0.5);
        session.setSubtitleDelay(1.5);
        session.setBalance(-1);
        for (int round = 0; round < 2; round++) {
            playedTo(3595);
            QThreadPool::globalInstance()->waitForDone();
            touch::settle();
            notify(Notice::MoviePlayedDone);
            opened();
            notify(Notice::MovieLoadedDone);
            const std::vector<std::string> sent = commands();
            EXPECT_TRUE(std::ranges::count(sent, "pausing_keep balance -1 0")) << item;
            EXPECT_TRUE(std::ranges::count(sent, "pausing_keep sub_delay -1.5 0")) << item;
            EXPECT_EQ(session.adjustments().speed, 0.7f) << item;
            EXPECT_EQ(session.adjustments().audioDelay, 0.5) << item;
        }
    }
}

TEST_F(PlaybackTest, KeepsNothingOfAListsOtherFiles) {
    open({"a.m3u"});
    for (int file = 0; file < 2; ++file) {
        addAudioTrack(0, nullptr);
        loaded();
        playedTo(100);
        screen->session().keepPlace();
        EXPECT_EQ(ResumeRecords::find(film("a.m3u")).has_value(), file == 0);
        EXPECT_FALSE(screen->session().tracks().hasAudioChoice());
    }
}

TEST_F(PlaybackTest, SaysWhenAFileCantBePlayed) {
    open({"a"});
    setPreferredLanguage("ru");
    notify(Notice::MoviePlayError, {FailureCode::noServer, "a.b"});
    setPreferredLanguage("en");
    EXPECT_FALSE(delegate->playbackScreen());
    EXPECT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    const QList<Label*> labels = window.findChildren<Label*>();
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(),
                            [](const Label* label) { return label->text().endsWith("Сервера «a.b» нет."); }));
    touch::tap(touch::button(&window, "OK"));
}

TEST_F(PlaybackTest, StepsOverBrokenFilesTheWayItWasGoing) {
    PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", "Repeat One"}});
    open({"0", "broken", "2"}, 1);
    notify(Notice::MoviePlayError, FailureCode::emptyFile);
    EXPECT_EQ(nameOf(opened()), "2 0");
    const QList<Label*> labels = window.findChildren<Label*>();
    EXPECT_TRUE(std::any_of(labels.begin(), labels.end(), [](const Label* label) {
        return label->isVisible() && label->text() == "broken\nThis file is empty.";
    }));
    loaded();

    screen->session().playPrev();
    EXPECT_EQ(nameOf(opened()), "broken 0");
    notify(Notice::MoviePlayError, FailureCode::emptyFile);
    EXPECT_EQ(nameOf(opened()), "0 0");
    loaded();
    notify(Notice::MoviePlayError, FailureCode::connectionLost);  // once it has played, the list goes forward again
    EXPECT_EQ(nameOf(opened()), "broken 0");
}

TEST_F(PlaybackTest, DeletedFilesAreNotOpenedOneByOne) {
    open({"0", "1", "2", "3"});
    for (const char* gone : {"1", "2"}) QFile::remove(film(gone));
    loaded();
    notify(Notice::MoviePlayError, FailureCode::noFile);
    ASSERT_TRUE(touch::waitFor([&] { return screen->playlistIndex() == 3; }));
    EXPECT_EQ(nameOf(opened()), "3 0");
    for (const char* gone : {"0", "3"}) QFile::remove(film(gone));
    notify(Notice::MoviePlayError, FailureCode::noFile);
    EXPECT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    EXPECT_EQ(commands(), std::vector<std::string>{"stop"});
    touch::tap(touch::button(&window, "OK"));
}

TEST_F(PlaybackTest, ASongWaitsForItsDisk) {
    const QTemporaryDir disk("/dev/shm/XXXXXX");  // another one than the library's
    const QString stick = LibraryFiles::libraryFolder() + "/stick";
    ASSERT_TRUE(QFile::link(disk.path(), stick));
    const auto remove = qScopeGuard([&] { QFile::remove(stick); });
    open({"stick/0", "stick/1"});
    loaded();
    playedTo(100);
    QThreadPool::globalInstance()->waitForDone();
    touch::settle();
    QFile::remove(stick);
    notify(Notice::MoviePlayError, {FailureCode::readingFailed, "I/O"});
    ASSERT_TRUE(touch::waitFor([&] { return screen->session().awaitsServer(); }));
    ASSERT_TRUE(QFile::link(disk.path(), stick));
    screen->session().setPaused(false);
    EXPECT_EQ(nameOf(opened()), "0 0");
    EXPECT_EQ(load->start, 100);

    loaded();
    playedTo(200);
    QThreadPool::globalInstance()->waitForDone();
    touch::settle();
    notify(Notice::MoviePlayError, {FailureCode::readingFailed, "I/O"});
    EXPECT_EQ(nameOf(opened()), "0 0") << "the disk is back already";
    EXPECT_EQ(load->start, 200);
    loaded();
    notify(Notice::MoviePlayError, {FailureCode::readingFailed, "I/O"});
    EXPECT_EQ(nameOf(opened()), "1 0") << "it is the file that is broken";
}

TEST_F(PlaybackTest, AListOfBrokenFilesComesToRest) {
    open({"0", "1"});
    loaded();  // headers are there, and nothing behind them
    notify(Notice::MoviePlayError, FailureCode::unknownFormat);
    opened();
    loaded();
    notify(Notice::MoviePlayError, FailureCode::unknownFormat);
    EXPECT_FALSE(delegate->playbackScreen());
    EXPECT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    touch::tap(touch::button(&window, "OK"));
}

// It isn't the film's fault: it stays, keeps its place, and plays on when somebody asks for it.
TEST_F(PlaybackTest, WaitsForAServerThatIsAway) {
    screen = PlaybackViewController::play({.playlist = {"http://127.0.0.1/a.mkv", "http://127.0.0.1/b.mkv"}});
    ASSERT_EQ(nameOf(opened()), "a.mkv 0");
    loaded();
    playedTo(100);
    notify(Notice::MoviePlayError, FailureCode::serverLost);
    EXPECT_TRUE(screen->session().isPaused());
    const QList<Label*> labels = window.findChildren<Label*>();
    const auto message = std::ranges::find_if(labels, [](const Label* label) {
        return label->isVisible() && label->text() == "The connection to the server was lost.";
    });
    ASSERT_NE(message, labels.end());
    const int height = (*message)->height();
    window.resize(300, 640);
    touch::settle();
    EXPECT_GT((*message)->height(), height) << "all of it is seen";
    touch::tap(screen->controls()->playPauseButton);
    ASSERT_EQ(nameOf(opened()), "a.mkv 0");
    EXPECT_EQ(load->start, 100);
    notify(Notice::MoviePlayError, FailureCode::notOnServer);  // as when its disk isn't there yet
    touch::settle(100);
    EXPECT_TRUE(commands().empty()) << "it has a moment of peace";
    ASSERT_EQ(nameOf(opened()), "a.mkv 0") << "without anybody's help";
    EXPECT_EQ(load->start, 100);
    loaded();
    EXPECT_FALSE(screen->session().isPaused());

    notify(Notice::MoviePlayError, FailureCode::wrongLogin);
    EXPECT_EQ(nameOf(opened()), "b.mkv 0");
}

TEST_F(PlaybackTest, ARefusedLoginIsNotTriedForTheWholeList) {
    Passwords::keep({"ftp", "nas:21", "ann"}, "falsch");
    PlaybackViewController::play({.playlist = {"ftp://ann@nas:21/0", "ftp://ann@nas:21/1", "ftp://ann@nas:21/2",
                                               "ftp://ben@nas:21/3", "ftp://ben@nas:21/4"}});
    ASSERT_EQ(nameOf(opened()), "0 0");
    notify(Notice::MoviePlayError, FailureCode::wrongLogin);
    ASSERT_EQ(nameOf(opened()), "3 0");
    loaded();
    notify(Notice::MoviePlayError, FailureCode::noAccess);
    EXPECT_EQ(nameOf(opened()), "4 0") << "it may have been about that file alone";
    EXPECT_TRUE(Passwords::isRefused({"ftp", "nas:21", "ann"}) && !Passwords::isRefused({"ftp", "nas:21", "ben"}));
    EXPECT_TRUE(Passwords::isRefused({"ftp", "nas:21", "ben"}, "ftp://ben@nas:21/3"));
}

TEST_F(PlaybackTest, AsksForAPasswordThatNobodyHasKept) {
    const std::pair<const char*, const char*> films[] = {
        {"smb://cleo@nas/a.mkv", "loadfile smb://cleo:geheim@nas/a.mkv 0"},
        {"ftp://cleo@nas:21/a.mkv", "loadfile ftp://cleo:geheim@nas:21/a.mkv 0"},
        {"http://cleo@nas/a.mkv", "loadfile http://cleo:geheim@nas/a.mkv 0"},
    };
    const auto type = [this](const char* password) {
        ASSERT_TRUE(touch::waitFor([&] { return touch::button(&window, "Connect"); }));
        EXPECT_FALSE(delegate->playbackScreen()) << "nothing else plays";
        window.findChild<TextField*>()->setText(password);
        touch::tap(touch::button(&window, "Connect"));
    };
    // A link may name somebody without any password.
    PlaybackViewController::play({.playlist = {"http://cleo@nas/a.mkv", film("b")}});
    EXPECT_EQ(opened(), "loadfile http://cleo@nas/a.mkv 0");
    notify(Notice::MoviePlayError, FailureCode::wrongLogin);
    EXPECT_EQ(nameOf(opened()), "b 0");
    delegate->playbackScreen()->closeScreen();
    touch::settle();
    commands();
    for (const auto& [address, command] : films) {
        PlaybackViewController::play({.playlist = {address, film("b")}});
        type("geheim");
        EXPECT_EQ(opened(), command);
        delegate->playbackScreen()->closeScreen();
        touch::settle();
        commands();
    }
    PlaybackViewController::play({.playlist = {"smb://dora@nas/a.mkv"}});
    type("");
    EXPECT_EQ(opened(), "loadfile smb://dora@nas/a.mkv 0");
    PlaybackViewController::play({.playlist = {"smb://dora@nas/b.mkv"}});
    EXPECT_EQ(opened(), "loadfile smb://dora@nas/b.mkv 0") << "she has none";
    PlaybackViewController::play({.playlist = {"ftp://anonymous@nas/a.mkv"}});
    EXPECT_EQ(opened(), "loadfile ftp://anonymous@nas/a.mkv 0");
}

TEST_F(PlaybackTest, ShowsThatAFilmWaitsForItsServer) {
    screen = PlaybackViewController::play({.playlist = {"http://127.0.0.1/a.mkv"}});
    ASSERT_EQ(nameOf(opened()), "a.mkv 0");
    loaded();
    playedTo(100);
    const auto* sign = screen->view()->findChild<ActivityIndicator*>();
    EXPECT_FALSE(sign->isRunning());
    screen->session().absoluteSeek(900);
    EXPECT_TRUE(touch::waitFor([&] { return sign->isRunning(); }));
    playedTo(900);
    EXPECT_FALSE(sign->isRunning());
    screen->session().setSpeed(PlaySession::slowest);
    touch::settle(2500);
    EXPECT_FALSE(sign->isRunning()) << "it only moves more slowly";
    screen->session().setPaused(true);
    touch::settle(2500);
    EXPECT_FALSE(sign->isRunning());

    open({"a.mkv"});
    loaded();
    playedTo(100);
    EXPECT_TRUE(touch::waitFor([&] { return sign->isRunning(); })) << "disks fall silent, too";
}

TEST_F(PlaybackTest, SaysThatAFilmWaitsForItsDownload) {
    ArrivingFiles::set({"/a.mkv"});
    open({"a.mkv"});
    loaded();
    playedTo(100);
    const auto saysSo = [this] {
        const auto labels = screen->view()->findChildren<Label*>();
        return std::ranges::any_of(labels, [](Label* label) { return label->text() == "Waiting for the download."; });
    };
    EXPECT_FALSE(saysSo());
    EXPECT_TRUE(touch::waitFor(saysSo));
    playedTo(101);
    EXPECT_FALSE(saysSo());
    ArrivingFiles::set({});
}

TEST_F(PlaybackTest, StepsThroughThePlaylistThatWasOpened) {
    open({"0", "radio.m3u", "2"}, 1);
    takePlaylist({{"Rain", {"http://127.0.0.1/a"}}, {"", {"http://127.0.0.1/b", "http://127.0.0.1/c"}}},
                 FailureCode::longPlaylist);
    EXPECT_EQ(nameOf(opened()), "a 0");
    const QList<Label*> labels = window.findChildren<Label*>();
    EXPECT_TRUE(std::ranges::count(labels, "This playlist is too long.", &Label::text)) << "its beginning plays";
    EXPECT_EQ(screen->session().title(), "Rain");
    EXPECT_EQ(screen->controls()->itemNumberLabel->text(), "2 / 4");
    screen->session().playNext();
    EXPECT_EQ(nameOf(opened()), "b 0");
    EXPECT_EQ(screen->session().title(), "b");
    EXPECT_EQ(load->other_places, std::vector<std::string>{"http://127.0.0.1/c"});

    // It is still the one item that is repeated.
    for (const char* next : {"a 0", "b 0"}) {
        PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", "Repeat One"}});
        loaded();
        notify(Notice::MoviePlayedDone);
        EXPECT_EQ(nameOf(opened()), next);
    }
    PropertyList::at(LibraryFiles::uiStateFile()).setMap({{"RepeatModeKey", "Repeat Off - One"}});
    loaded();
    notify(Notice::MoviePlayedDone);
    EXPECT_FALSE(delegate->playbackScreen());
}

TEST_F(PlaybackTest, DoesntWaitForAnAddressThatNeverOpened) {
    screen = PlaybackViewController::play({.playlist = {"http://127.0.0.1/a.mkv"}});
    ASSERT_EQ(nameOf(opened()), "a.mkv 0");
    notify(Notice::MoviePlayError, FailureCode::connectionRefused);
    EXPECT_FALSE(delegate->playbackScreen());
    EXPECT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    touch::tap(touch::button(&window, "OK"));
}

TEST_F(PlaybackTest, AServerThatIsNotInReachIsAskedOnce) {
    PlaybackViewController::play({.playlist = {"smb://nas/0", "smb://nas/1", film("b")}});
    ASSERT_EQ(nameOf(opened()), "0 0");
    notify(Notice::MoviePlayError, FailureCode::serverSilent);
    EXPECT_EQ(nameOf(opened()), "b 0");
}

TEST_F(PlaybackTest, LeavesOutAStationThatIsOff) {
    screen = PlaybackViewController::play({.playlist = {"http://127.0.0.1:8000/a", "http://127.0.0.1:8010/b"}});
    ASSERT_EQ(nameOf(opened()), "a 0");
    notify(Notice::MoviePlayError, FailureCode::connectionRefused);
    EXPECT_EQ(nameOf(opened()), "b 0");
}

TEST_F(PlaybackTest, APauseOrAJumpKeepsThePlace) {
    open({"a"});
    loaded();
    playedTo(100);
    screen->session().togglePause();
    const auto keeps = [](int place) {
        constexpr int soon = 20'000;  // it would be kept after 30 seconds anyway
        return touch::waitFor([&] { return ResumeRecords::find(film("a")).value_or(ResumeRecord()).position == place; },
                              soon);
    };
    EXPECT_TRUE(keeps(100));
    for (const int place : {900, 1800}) {
        screen->session().absoluteSeek(place);
        EXPECT_TRUE(keeps(place));
        screen->session().setPaused(false);
    }
    screen->session().relativeSeek(-1000);
    screen->session().relativeSeek(-1000);
    EXPECT_EQ(screen->session().position(), 0);
}

TEST_F(PlaybackTest, LeavesTheServerThatOwesItSubtitles) {
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    open({QString("http://127.0.0.1:%1/a.mkv").arg(silent.serverPort())});
    loaded();
    ASSERT_TRUE(touch::waitFor([&] { return silent.hasPendingConnections(); }));
    const QTcpSocket* asked = silent.nextPendingConnection();
    screen->closeScreen();
    constexpr int soon = 20'000;  // it would give up after 45 seconds anyway
    EXPECT_TRUE(touch::waitFor([&] { return asked->state() == QAbstractSocket::UnconnectedState; }, soon));
}

TEST_F(PlaybackTest, AnotherWayGoesOnAsItWas) {
    open({"a"});
    loaded();
    PlaySession& session = screen->session();
    session.setAudioDelay(0.5);
    session.setPaused(true);
    session.switchTo(Way::engine, 61.5);
    opened();
    EXPECT_EQ(load->start, 61.5);
    EXPECT_EQ(session.position(), 61.5);
    notify(Notice::MovieLoadedDone);
    EXPECT_EQ(commands(), (std::vector<std::string>{"pausing_keep sub_delay -0 0", "af_del volnorm",
                                                    "pausing_keep audio_delay -0.5 0", "pause"}));
}

TEST_F(PlaybackTest, LendsItsPictureUntilItCloses) {
    View television;
    television.resize(1920, 1080);
    television.show();
    open({"a"});
    loaded();
    screen->lendPicture(&television);
    window.resize(360, 720);
    touch::settle();
    EXPECT_EQ(screen->playerView()->geometry(), television.rect());
    EXPECT_TRUE(screen->playerView()->isVisible());
    EXPECT_EQ(screen->subtitleLabel()->width(), 1920);
    EXPECT_EQ(view_size(1), 1920);
    screen->closeScreen();
    EXPECT_FALSE(television.findChild<PlayerView*>());
}

TEST_F(PlaybackTest, SkipsTheEnding) {
    SettingsStore::set("VideoSkipEnding", 1);
    SettingsStore::set("VideoSkipEndingTime", 30);
    const struct {
        double length, position;
        bool ends, isSong = false;
    } cases[] = {
        {3600, 3569, false}, {3600, 3570, true}, {0, 100, false}, {25, 5, false}, {200, 195, false, true},
    };
    for (const auto& [length, position, ends, isSong] : cases) {
        open({"a", "b"});
        engine_has_only_sound = isSong;
        loaded(length);
        playedTo(position);
        EXPECT_EQ(screen->playlistIndex() == 1, ends) << length;
        TearDown();
    }
}

TEST_F(PlaybackTest, PlaysWhatIsShorterThanTheSkippedBeginning) {
    ResumeRecords::save(film("other"), {});
    SettingsStore::file().setValues({{"VideoSkipBeginning", 1}, {"VideoSkipBeginningTime", 93}});
    const struct {
        double length;
        int ending;
        double start;
    } cases[] = {{3600, 30, 90}, {60, 0, 0}, {110, 30, 0}, {100, 120, 90}, {0, 30, 90}};
    for (const auto& [length, ending, start] : cases) {
        SettingsStore::file().setValues({{"VideoSkipEnding", int(ending > 0)}, {"VideoSkipEndingTime", ending}});
        ResumeRecords::remove(film("a"));
        open({"a"});
        loaded(length);
        EXPECT_EQ(screen->session().position(), start) << length;
        TearDown();
    }
}

TEST_F(PlaybackTest, DeletesOnlyTheFileThatWasAskedAbout) {
    open({"a", "b"});
    loaded();
    touch::tap(screen->controls()->deleteButton);
    ASSERT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    EXPECT_TRUE(screen->session().isPaused()) << "a short clip would end before it is answered";
    notify(Notice::MoviePlayedDone);
    ASSERT_TRUE(touch::waitFor([&] { return !touch::button(&window, "OK"); }));
    EXPECT_TRUE(touch::waitFor([&] { return !screen->session().isPaused(); }));

    opened();
    loaded();
    const QStringList files = screen->playlist();
    screen->controls()->deleteButton->click();
    ASSERT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    touch::tap(touch::button(&window, "OK"));
    EXPECT_TRUE(QFile::exists(files[0]));
    EXPECT_TRUE(touch::waitFor([&] { return !QFile::exists(files[1]); }));
}

TEST_F(PlaybackTest, LeavesTheWindowAsItWas) {
    for (const auto leave : {&PlaybackViewController::closeScreen, &PlaybackViewController::showPlaylist}) {
        open({"a"});
        QTest::keyClick(window.windowHandle(), Qt::Key_F);
        ASSERT_TRUE(window.isFullScreen());
        (screen->*leave)();
        EXPECT_FALSE(window.isFullScreen());
        TearDown();

        window.showMaximized();
        open({"a"});
        EXPECT_TRUE(window.isFullScreen()) << "a maximised window gives a film the whole screen";
        (screen->*leave)();
        EXPECT_EQ(window.windowState(), Qt::WindowMaximized);
        window.setWindowState(Qt::WindowMaximized | Qt::WindowFullScreen);  // granted when nobody wants it any longer
        EXPECT_TRUE(touch::waitFor([&] { return window.windowState() == Qt::WindowMaximized; }));
        TearDown();
        window.showNormal();
    }

    // Phones maximise it late.
    open({"a"});
    window.setWindowState(Qt::WindowMaximized);
    EXPECT_TRUE(window.isFullScreen());
    QTest::keyClick(window.windowHandle(), Qt::Key_F);
    EXPECT_EQ(window.windowState(), Qt::WindowMaximized) << "as the user wants it";
    window.setWindowState(Qt::WindowNoState);  // some desktops go this way
    window.setWindowState(Qt::WindowMaximized);
    EXPECT_FALSE(window.isFullScreen());
}

TEST_F(PlaybackTest, GivesTheWindowTheNameOfTheFilm) {
    open({"a.mkv", "b.mkv"});
    EXPECT_EQ(window.windowTitle(), "a.mkv");
    screen->session().playNext();
    screen->showPlaylist();
    EXPECT_EQ(window.windowTitle(), "b.mkv");
    screen->closeScreen();
    EXPECT_EQ(window.windowTitle(), QGuiApplication::applicationDisplayName());
}

TEST_F(PlaybackTest, AppliesAPauseToTheNextItem) {
    open({"a", "b"});
    screen->session().togglePause();
    EXPECT_TRUE(commands().empty());
    notify(Notice::MovieLoadedDone);
    EXPECT_EQ(commands().back(), "pause");
    touch::tap(screen->controls()->playPauseButton);
    EXPECT_EQ(commands(), std::vector<std::string>{"pause"});
    EXPECT_FALSE(screen->session().isPaused());
}

TEST_F(PlaybackTest, AsksAboutIncompleteFilesButNeverForEver) {
    const auto ask = [] { return std::async(std::launch::async, ask_for_repair); };
    const auto answered = [](std::future<bool>& answer) {
        return touch::waitFor([&] { return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
    };
    std::future<bool> nobody = ask();
    ASSERT_TRUE(answered(nobody));
    EXPECT_TRUE(nobody.get());

    open({"a.avi"});
    for (const bool repair : {true, false}) {
        std::future<bool> answer = ask();
        ASSERT_TRUE(touch::waitFor([&] { return touch::button(&window, repair ? "OK" : "Cancel"); }));
        touch::tap(touch::button(&window, repair ? "OK" : "Cancel"));
        ASSERT_TRUE(answered(answer));
        EXPECT_EQ(answer.get(), repair);
    }

    std::future<bool> answer = ask();
    ASSERT_TRUE(touch::waitFor([&] { return touch::button(&window, "OK"); }));
    screen->closeScreen();
    EXPECT_TRUE(answered(answer));
}

TEST_F(PlaybackTest, PlaysOnInTheBackground) {
    open({"a.mkv", "b.mkv"});
    loaded();
    touch::tap(screen->controls()->playlistButton);
    EXPECT_TRUE(commands().empty());
    EXPECT_TRUE(touch::waitFor([&] { return !screen->isVisible(); }));
    auto* bar = window.findChild<NowPlayingBar*>();
    ASSERT_TRUE(bar && bar->isVisible());
    touch::tap(touch::button(bar, "Pause"));
    EXPECT_EQ(command(), "pause");

    touch::tap(bar, {80, 28});
    EXPECT_TRUE(touch::waitFor([&] { return screen->isVisible() && !window.findChild<NowPlayingBar*>(); }));
    EXPECT_TRUE(commands().empty());

    // Another film takes the place of the one in the background, which keeps its place.
    playedTo(100);
    touch::tap(screen->controls()->playlistButton);
    const QString next = film("c.mkv");
    EXPECT_EQ(PlaybackViewController::play({.playlist = {next}}), screen);
    EXPECT_EQ(opened(), "loadfile " + next.toStdString() + " 0");
    EXPECT_FALSE(screen->session().isPaused());
    EXPECT_EQ(ResumeRecords::find(film("a.mkv"))->position, 100);
}

TEST_F(PlaybackTest, FollowsTheThemeInTheBackground) {
    open({"a.mkv"});
    loaded();
    touch::tap(screen->controls()->playlistButton);
    const Palette before = Theme::current().palette();
    Palette other = before;
    other.accent = Qt::yellow;
    Theme::current().setPalette(other);
    EXPECT_EQ(ThemeColor(ColorRole::Accent).in(screen->controls()->seekView), QColor(Qt::yellow));
    Theme::current().setPalette(before);
}

TEST_F(PlaybackTest, KeepsAListOfWhatWasPlayed) {
    PropertyList& list = PropertyList::at(LibraryFiles::recentlyPlayedFile());
    PropertyList& locked = PropertyList::at(LibraryFiles::lockedFoldersFile());
    SettingsStore::setOn("FolderPasswordOn", true);
    locked.setMap({{"/Secret", "1"}});
    const QString root = LibraryFiles::libraryFolder();

    addToRecentPlayedList("hidden", root + "/Secret/Deep/a.mkv");
    EXPECT_TRUE(list.list().isEmpty());
    addToRecentPlayedList("web", "http://host/a.mkv");
    addToRecentPlayedList("server", "ftp://me:word@host:21/a.mkv");
    for (int i = 0; i < 20; ++i) addToRecentPlayedList(QString::number(i), root + "/film.mkv");
    addToRecentPlayedList("7", root + "/film.mkv");
    locked.setMap({});

    const QVariantList entries = list.list();
    ASSERT_EQ(entries.size(), 20);
    EXPECT_EQ(entries.first().toMap()["RecentPlayedName"], "0");
    EXPECT_EQ(entries.last().toMap()["RecentPlayedUrl"], "/film.mkv");
    EXPECT_EQ(withoutPassword("ftp://me:word@host:21/a:b@c.mkv"), "ftp://me@host:21/a:b@c.mkv");
    EXPECT_EQ(withStoredPassword("ftp://me@host:21/a.mkv"), "ftp://me:word@host:21/a.mkv");
}

}  // namespace
