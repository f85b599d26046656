// Films with a subtitle file beside them, as somebody sees them who opens them.
#include <gtest/gtest.h>

#include <QFile>

#include "app/data/library_files.h"
#include "app/playback/series_tracks.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/playback_view_controller.h"
#include "platform/foundation/text_encoding.h"
#include "tests/support/local_server.h"
#include "tests/support/running_app.h"
#include "tests/support/touch.h"

// One screen serves all the films up to the end: each later play() puts a new film into it, so the
// pointer and the reference to its tracks, both taken at the first film, stay in use.
TEST(SubtitledFilmTest, ShowsWhatIsSaid) {
    SharedState& delegate = *RunningApp::delegate;
    const QString text = QString::fromUtf8("Где ключ? Я ждал тебя здесь всю ночь."),
                  folder = LibraryFiles::libraryFolder();
    // A failed ASSERT in here leaves only this lambda, and the test goes on without the file.
    const auto write = [&](const char* name, const QByteArray& bytes) {
        QFile file(folder + '/' + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    };
    const auto shows = [&](const QString& words) {
        return touch::waitFor([&] { return delegate.playbackScreen()->subtitleLabel()->text() == words; }, 10'000);
    };

    // The file is found by the film's name. Nobody tells its encoding, so it has to be recognised,
    // and the tag in braces mustn't appear in the text.
    write("film one.srt",
          "1\n00:00:00,000 --> 00:00:09,000\n" + *TextEncodings::encode("{\\an8}" + text, "windows-1251") + "\n");
    QFile::copy(VESMIRA_MEDIA "/film.mkv", folder + "/film one.mkv");
    PlaybackViewController* screen = PlaybackViewController::play({.playlist = {folder + "/film one.mkv"}});
    EXPECT_TRUE(shows(text));
    EXPECT_TRUE(screen->subtitleLabel()->isVisible());
    ASSERT_TRUE(touch::waitFor([&] { return screen->session().isLoaded(); }));
    const PlayerTracks& tracks = screen->session().tracks();
    EXPECT_EQ(tracks.nameOf(TrackKind::audio, tracks.selectedAudioID), "English") << "though the film prefers German";
    screen->session().togglePause();
    screen->session().absoluteSeek(0.5);
    // The seek empties the label at once. The line lasts from 0 to 9 s, so it is due again at the
    // new place.
    EXPECT_EQ(screen->subtitleLabel()->text(), "");
    EXPECT_TRUE(shows(text)) << "also after a seek within it";

    // Several languages: one is shown, the others are there.
    const auto says = [](const char* text) { return "1\n00:00:00,000 --> 00:00:09,000\n" + QByteArray(text) + '\n'; };
    write("two.ru.srt", says("\x84\xE0"));  // in an alphabet that nobody guesses
    write("two.en.srt", says("Café"));
    QFile::copy(VESMIRA_MEDIA "/film.mkv", folder + "/two.mkv");
    PlaybackViewController::play({.playlist = {folder + "/two.mkv"}});
    screen->session().togglePause();
    EXPECT_TRUE(shows("Café"));
    const auto place = [&](const char* name) { return screen->session().tracks().subtitleTracks.indexOf(name); };
    const auto choose = [&](const char* name) {
        ASSERT_TRUE(touch::waitFor([&] { return screen->session().isLoaded() && place(name) > 0; }));
        // Each name in the list follows its id, so a name at index 3 has its id at index 2. That
        // is why place() has to be above 0.
        screen->session().selectTrack(TrackKind::subtitles,
                                      screen->session().tracks().subtitleTracks[place(name) - 1].toInt());
    };
    ASSERT_TRUE(touch::waitFor([&] { return place("two.ru.srt") > 0; }));
    // The other file joining the list mustn't change what is shown.
    EXPECT_TRUE(shows("Café"));
    choose("two.ru.srt");
    // Read this way, the bytes 84 E0 are the two letters expected below.
    screen->session().readSubtitlesIn("Cyrillic (Mac)");
    EXPECT_TRUE(shows("Да"));
    screen->session().switchTo(Way::engine, 0);
    EXPECT_TRUE(shows("Да")) << "when the film is opened anew";
    EXPECT_TRUE(touch::waitFor([&] { return screen->session().subtitleLoader().encoding() == "Cyrillic (Mac)"; }));
    // The encoding chosen for the Russian file is left behind in two ways, by another file and by
    // no subtitles at all. After reopening, the English file must still be read in its own.
    for (const char* next : {"two.en.srt", "Disabled"}) {
        choose("two.ru.srt");
        screen->session().readSubtitlesIn("Cyrillic (Mac)");
        EXPECT_TRUE(shows("Да"));
        choose(next);
        PlaybackViewController::play({.playlist = {folder + "/two.mkv"}});
        screen->session().togglePause();
        choose("two.en.srt");
        EXPECT_TRUE(shows("Café")) << "that encoding was for the other file";
    }

    write("far.ssa", "Dialogue: 0,0:00:00.00,0:00:09.00,Default,,0,0,0,,From afar\n");
    QFile::copy(VESMIRA_MEDIA "/film.mkv", folder + "/far.mkv");
    const local_server server("http", folder.toStdString());
    PlaybackViewController::play({.playlist = {QString::fromStdString(server.url("far.mkv"))}});
    screen->session().togglePause();
    EXPECT_TRUE(shows("From afar"));
    const auto there = [&](const char* name) { return QString::fromStdString(server.url(name)); };
    PlaybackViewController::play(
        {.playlist = {there("two.mkv")}, .subtitles = {there("two.ru.srt"), there("two.en.srt")}});
    screen->session().togglePause();
    EXPECT_TRUE(shows("Café")) << "of those that the server's list showed";

    // The length is given because the first byte is a zero, at which a plain C string would end.
    write("far.sub", QByteArray("\0\0\1\xBA", 4));
    write("far.idx", "id: de, index: 0\ntimestamp: 00:00:01:000, filepos: 000000000\n");
    PlaybackViewController::play({.playlist = {there("far.mkv")}, .subtitles = {there("far.sub")}});
    // The .sub holds pictures and the .idx their times, so the choice falls on a drawn track
    // instead of a text one.
    EXPECT_TRUE(touch::waitFor([&] { return tracks.selectedSubID == PlayerTracks::firstDrawn; }));
    EXPECT_FALSE(tracks.hasExternalTextSub) << "pictures have no encoding";

    // The remembered choice for this film is a French file, but far.fr.srt was never written, so
    // the server can't deliver it and the film's French track has to step in.
    SeriesTracks::keep(there("far.mkv"), {{}, "file:[fr]"});
    PlaybackViewController::play({.playlist = {there("far.mkv")}, .subtitles = {there("far.fr.srt")}});
    const auto read = [&] { return tracks.nameOf(TrackKind::subtitles, tracks.selectedSubID); };
    EXPECT_TRUE(touch::waitFor([&] { return read() == "French"; })) << "the film's own, since the file is gone";
    delegate.playbackScreen()->closeScreen();
}
