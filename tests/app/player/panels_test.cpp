/*
 * Opens the player's panels by touch and checks what a choice sends to the engine and what it
 * stores. The tests play the engine's part themselves: they open a film, announce its tracks,
 * report it as loaded, and only then tap rows and compare the queued commands. Reading the
 * commands empties the queue, so each comparison covers what happened since the last one. Choices
 * that outlast a film are checked through the stored records and the interface state file.
 */
#include "app/data/file_settings_record.h"
#include "app/player/panels/file_details_view_controller.h"
#include "app/player/panels/step_panel.h"
#include "app/player/panels/tracks_view_controller.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/app/player/player_test_screen.h"

namespace {

using Record = FileSettingsRecord;
using Commands = std::vector<std::string>;

class PanelsTest : public PlayerTestScreen {
  protected:
    // Searches each visible table row by row. A row is scrolled into view before its cell is read,
    // and a visible switch is tapped in place of its row. It returns right after the tap, since
    // that may replace the tables being walked through. A missing text is reported as a failure,
    // but the test goes on.
    void tapRow(const QString& text) {
        for (TableView* table : window.findChildren<TableView*>()) {
            if (!table->isVisible()) continue;
            for (RowIndex row; row.section < table->sectionCount(); ++row.section) {
                for (row.row = 0; row.row < table->rowCount(row.section); ++row.row) {
                    table->scrollToRow(row, false);
                    touch::settle();
                    if (touch::cell(table, row)->textLabel()->text() != text) continue;
                    if (SwitchControl* control = touch::cell(table, row)->switchControl();
                        control && control->isVisible())
                        touch::tap(control);
                    else
                        touch::tapRow(table, row);
                    return;
                }
            }
        }
        ADD_FAILURE() << "no row " << text.toStdString();
    }
    void closePopover() { touch::key(&window, Qt::Key_Escape); }
};

TEST_F(PanelsTest, ChooseTheEncodingOfTheSubtitleFile) {
    film("greek.srt");
    QFile subtitle(LibraryFiles::libraryFolder() + "/greek.srt");
    ASSERT_TRUE(subtitle.open(QIODevice::WriteOnly));
    // The four bytes are Greek letters in ISO 8859-7 and not valid UTF-8, so the file can only be
    // read properly once its encoding is chosen.
    subtitle.write("[10][20]\xC1\xE2\xE3\xE4\n");
    subtitle.close();
    open({"greek.mkv"});
    const QString key = QString::fromStdString(load->settings_key);
    // The empty change function leaves the values alone; the call is there to store a record with
    // the film's defaults.
    Record::change(
        key, [](Record&) {}, Record::defaultsFor("greek.mkv"));
    ASSERT_EQ(load->subtitle_files.size(), 1) << "the film begins with it";
    addTextSubTrack(10000, "greek.srt");
    notify(player_notice::MovieLoadedDone);
    touch::settle();
    touch::tap(screen->controls()->subtitleTrackButton);
    for (TableView* table : window.findChildren<TableView*>())
        if (table->isVisible()) touch::tapRow(table, {1, 0});
    tapRow("Greek (ISO 8859-7)");
    QString line;
    // Commands are taken one at a time until the one that loads subtitles appears; others may come
    // before it.
    EXPECT_TRUE(touch::waitFor([&] { return (line = QString::fromStdString(command())).contains("sub_load "); }));
    EXPECT_TRUE(line.endsWith(" 0")) << "it is read";
    // The engine is given a UTF-8 copy of the file, so this path must lead to converted text.
    QFile copy(QString::fromStdString(load->subtitle_files[0]));
    ASSERT_TRUE(copy.open(QIODevice::ReadOnly));
    EXPECT_EQ(QString::fromUtf8(copy.readAll()), QString::fromUtf8("[10][20]Αβγδ\n"));
    EXPECT_EQ((*Record::load(key))[Record::encodingMethod], "Greek (ISO 8859-7)");
    closePopover();

    // Whoever has switched subtitles off doesn't get them back when the film is opened in another way.
    screen->session().selectTrack(TrackKind::subtitles, -1);
    screen->session().switchTo(Way::engine, 10);
    opened();
    EXPECT_EQ(load->choose_subtitles({{10000, "greek.srt"}}, 10000, ""), -1) << "it is there to be chosen";
}

TEST_F(PanelsTest, ChooseTracks) {
    open({"a.mkv"});
    addVideoTrack(0, nullptr);
    addAudioTrack(1, "eng");
    addAudioTrack(2, "Commentary [deu]");
    // A track without a name is listed by number, here as "Subtitle 1", while a language code in
    // brackets becomes a word: "Commentary [deu]" reads "Commentary (German)".
    addSubTrack(3, nullptr);
    audioTrackSelected(1);
    loaded();
    PlayerControls* controls = screen->controls();

    touch::tap(controls->audioTrackButton);
    tapRow("Commentary (German)");
    tapRow("Left");
    EXPECT_EQ(commands(), (Commands{"pausing_keep switch_audio 2", "pausing_keep balance -1 0"}));
    closePopover();
    touch::tap(controls->subtitleTrackButton);
    tapRow("Subtitle 1");
    EXPECT_TRUE(controls->subtitleTrackButton->isActive());
    tapRow("Disabled");
    EXPECT_FALSE(controls->subtitleTrackButton->isActive());
    EXPECT_EQ(commands(), (Commands{"pausing_keep sub_select 3", "pausing_keep sub_select -1"}));
    closePopover();

    // The same file is announced twice, first under a provisional negative number. The row must
    // then select number 4, the one the engine knows.
    addTextSubTrack(-2, "a.srt");
    addTextSubTrack(4, "a.srt");  // the engine has it now
    touch::settle();
    touch::tap(controls->subtitleTrackButton);
    tapRow("a.srt");
    EXPECT_EQ(commands(), Commands{"pausing_keep sub_select 4"});
}

TEST_F(PanelsTest, StayAsHighAsTheyAreOnAPhone) {
    window.resize(360, 780);
    open({"a.mkv"});
    addSubTrack(3, "eng");
    loaded();
    touch::tap(screen->controls()->subtitleTrackButton);
    touch::settle();
    auto* list = screen->findChild<TracksViewController*>();
    // The height is taken before a choice and must be the same after it, or the list would jump
    // under the finger.
    const int height = list->view()->height();
    tapRow("English");
    EXPECT_EQ(list->view()->height(), height);
    closePopover();
}

// Episodes have their tracks in any order, and perhaps not all of them.
TEST_F(PanelsTest, ChooseForTheNextEpisodesToo) {
    open({"1.mkv", "2.mkv", "3.mkv"});
    using Begins = std::pair<int, int>;
    // Plays the engine's part in one start. Each language gets a sound numbered from 0 and a
    // subtitle numbered from 10, so {"eng", "ger"} gives sounds 0 and 1, subtitles 10 and 11. The
    // film's choices are asked for, reported back as selected, and played on to 600 of 3600
    // seconds. The subtitle choice also depends on the name of the chosen sound.
    const auto begin = [&](const std::vector<const char*>& languages) {
        std::vector<listed_track> sounds, subtitles;
        for (const char* language : languages) {
            addAudioTrack(sounds.emplace_back(int(sounds.size()), language).id, language);
            addSubTrack(subtitles.emplace_back(int(subtitles.size()) + 10, language).id, language);
        }
        const int sound = load->choose_sound(sounds, 0);
        const int text = load->choose_subtitles(subtitles, 10, sounds[size_t(sound)].name);
        audioTrackSelected(sound);
        subtitleTrackSelected(text);
        engine_length = 3600;
        notify(player_notice::MovieLoadedDone);
        playedTo(600);
        return Begins(sound, text);
    };
    PlaySession& session = screen->session();
    EXPECT_EQ(begin({"eng", "ger"}), Begins(0, 10));
    session.selectTrack(TrackKind::audio, 1);
    session.selectTrack(TrackKind::subtitles, 11);
    session.playNext();
    opened();
    // German was chosen as track 1, but is third here, so the language and not the number is
    // carried over: sound 2, subtitle 12.
    EXPECT_EQ(begin({"eng", "fre", "Director [ger]"}), Begins(2, 12));
    session.selectTrack(TrackKind::subtitles, -1);
    session.playNext();
    opened();
    // There is no German sound here, so the default 0 is taken; subtitles stay off.
    EXPECT_EQ(begin({"eng", "fre"}), Begins(0, -1));
    session.selectTrack(TrackKind::audio, 1);
    screen->closeScreen();
    touch::settle();

    open({"2.mkv"});
    EXPECT_EQ(begin({"eng", "fre", "ger"}), Begins(2, -1)) << "as it was left, whatever another one was seen in";
    screen->closeScreen();
    touch::settle();

    open({"4.mkv", "Vertigo.mkv"});
    // A new episode follows the last choice made by hand, French in 3.mkv, and not the German that
    // 2.mkv has just been reopened with.
    EXPECT_EQ(begin({"eng", "fre"}), Begins(1, -1));
    screen->session().playNext();
    opened();
    EXPECT_EQ(begin({"eng", "fre"}), Begins(0, 10)) << "another film has its subtitles";
}

TEST_F(PanelsTest, KeepTheControlsWhileTheyAreOpen) {
    open({"a.mkv"});
    loaded();
    PlayerControls* controls = screen->controls();
    touch::tap(controls->audioTrackButton);
    // The time to hide runs out while the panel is open. The controls must stay, then go once it
    // is closed.
    screen->hideControlsAfter(1);
    touch::settle(50);
    EXPECT_TRUE(controls->isVisible());
    closePopover();
    EXPECT_TRUE(touch::waitFor([&] { return !controls->isVisible(); }));

    screen->toggleControls();
    const QPoint pause = touch::inWindow(controls->playPauseButton, controls->playPauseButton->rect().center());
    QWindow* const window = screen->view()->window()->windowHandle();
    QPointingDevice* const fingers = QTest::createTouchDevice();
    // The press is sent without a release, so the finger stays down far longer than the hiding
    // time. The release then completes an ordinary tap, hence the single pause command.
    QTest::touchEvent(window, fingers).press(0, pause);
    screen->hideControlsAfter(1);
    touch::settle(500);
    EXPECT_TRUE(controls->isVisible()) << "a finger is on them";
    QTest::touchEvent(window, fingers).release(0, pause);
    EXPECT_EQ(commands(), Commands{"pause"});
}

TEST_F(PanelsTest, NudgeDelaysAndSpeed) {
    open({"a.mkv", "b.mkv"});
    addSubTrack(3, nullptr);
    loaded();
    const auto panel = [&] {
        for (StepPanel* one : window.findChildren<StepPanel*>())
            if (one->isVisible()) return one;
        // The cast gives both returns the same type, which a lambda without a declared return type
        // requires.
        return static_cast<StepPanel*>(nullptr);
    };
    const auto shows = [&](const char* text) {
        for (Label* label : panel()->findChildren<Label*>())
            if (label->text() == text) return true;
        return false;
    };
    touch::tap(screen->controls()->subtitleTrackButton);
    tapRow("Show Subtitle Delay Panel");
    closePopover();
    ASSERT_TRUE(panel());
    screen->session().togglePause();
    commands();
    // The panel and the engine count in opposite directions: three taps show -0.3 s, while each
    // sends a delay of +0.1. The film was paused before and must still be so.
    for (int i = 0; i < 3; ++i) touch::tap(panel()->step(0));
    EXPECT_TRUE(shows("-0.3 s"));
    EXPECT_EQ(commands(), Commands(3, "pausing_keep sub_delay 0.1 0"));
    EXPECT_TRUE(screen->session().isPaused());
    touch::tap(touch::button(panel(), "Close"));
    EXPECT_FALSE(panel());

    // One video track: speed is all there is to choose.
    touch::doubleTap(screen->controls()->videoTrackButton, {20, 20});
    ASSERT_TRUE(panel());
    // From 1.95, step(3) adds 0.01; step(2) then goes from 1.96 to exactly 2.00. Further down,
    // step(1) takes 0.15 to 0.10.
    screen->session().setSpeed(1.95);
    commands();
    touch::tap(panel()->step(3));
    EXPECT_TRUE(shows("1.96")) << "the longer arrow is the larger step";
    touch::tap(panel()->step(2));
    EXPECT_TRUE(shows("2.00"));
    EXPECT_TRUE(commands().back().starts_with("pausing_keep_force set_property speed 2.0"));
    screen->session().setSpeed(0.15);
    touch::tap(panel()->step(1));
    EXPECT_TRUE(shows("0.10"));
    // Speed belongs to one film: the next begins at 1.00, and the open panel has to follow.
    screen->session().playNext();
    EXPECT_TRUE(shows("1.00"));
}

TEST_F(PanelsTest, ChooseAspectAndRepeatMode) {
    PropertyList& state = PropertyList::at(LibraryFiles::uiStateFile());
    SettingsStore::set("VideoAspectRadio", "4:3");
    open({"a.mkv"});
    loaded();
    touch::tap(screen->controls()->ratioButton);
    // Opening the list must not change the stored value; only the tapped row does.
    EXPECT_EQ(state.value("VideoAspectRadio"), "4:3");
    tapRow("16:9");
    EXPECT_EQ(state.value("VideoAspectRadio"), "16:9");
    closePopover();
    touch::tap(screen->controls()->repeatModeButton);
    EXPECT_EQ(state.value("RepeatModeKey"), "Repeat All");
    tapRow("Repeat Random");
    EXPECT_EQ(state.value("RepeatModeKey"), "Repeat Random");
}

TEST_F(PanelsTest, FileSettingsKeepWhatOthersStore) {
    const QString path = film("my movie.avi"), key = "myQuendar%20movie.avi_13";
    // Starts from an empty store, so that a record found later can only come from this test.
    PropertyList::at(Record::storePath()).setMap({});
    window.root()->present(FileDetailsViewController::sheetFor(path, 13));
    touch::settle();
    EXPECT_FALSE(Record::load(key));  // looking changes nothing
    tapRow("Flip Horizontal");
    ASSERT_TRUE(Record::load(key));
    EXPECT_EQ((*Record::load(key))[Record::mirrorSet], "1");
    // The first change stores a whole record: the cache size has its default although only the
    // flip was touched.
    EXPECT_EQ((*Record::load(key))[Record::cacheSize], "2");

    // The engine plays the file meanwhile and stores what it has found.
    Record::change(key, [](Record& record) { record[Record::videoFourcc] = "H264"; });
    tapRow("Video Settings");
    tapRow("Cache Size");
    tapRow("40 MB");
    tapRow("Skip Frame");
    const Record record = *Record::load(key);
    EXPECT_EQ(record[Record::videoFourcc], "H264");
    EXPECT_EQ(record[Record::cacheSize], "40");
    EXPECT_TRUE(record.isOn(Record::skipsFrames) && record.isOn(Record::mirrorSet));
}

}  // namespace
