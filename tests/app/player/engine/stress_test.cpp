// The playback screen with the real engine behind it, in the hands of somebody very impatient. Run it under the thread
// sanitizer too; VESMIRA_STEPS asks for more of them.
#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>
#include <QTcpServer>
#include <random>

#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/playback/picture/player_view.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "tests/support/running_app.h"
#include "tests/support/touch.h"

namespace {

// Puts four playable films and a broken one into the library and gives the test fresh access to
// whatever screen is open.
class ImpatientTest : public testing::Test {
  protected:
    void SetUp() override {
        for (const char* name : {"h264.mp4", "hevc.mp4", "vp9.webm", "mpeg4.avi"}) {
            const QString path = LibraryFiles::libraryFolder() + '/' + name;
            // QFile::copy never overwrites, so a film left by an earlier run stays and is used as
            // it is.
            QFile::copy(QString(VESMIRA_MEDIA "/") + name, path);
            films << path;
        }
        QFile broken(LibraryFiles::libraryFolder() + "/broken.mkv");
        if (broken.open(QIODevice::WriteOnly)) broken.write("This isn't a film.");
        films << broken.fileName();
    }

    // Asked anew each time, because closing a film leaves no screen and a kept pointer would
    // outlive it.
    PlaybackViewController* screen() { return RunningApp::delegate->playbackScreen(); }
    bool plays(int milliseconds) {
        return touch::waitFor(
            [&] { return screen() && screen()->session().isLoaded() && screen()->playerView()->hasPicture(); },
            milliseconds);
    }

    QStringList films;
};

TEST_F(ImpatientTest, NothingHangsBreaksOrForgets) {
    // Unset, zero or not a number all read as 0, which gives 150 steps.
    const int steps = qEnvironmentVariableIntValue("VESMIRA_STEPS") ?: 150;
    // The fixed seed gives the same numbers in each run, though the steps can still differ, since
    // an open screen draws other numbers than none.
    std::mt19937 random(7);
    const auto upTo = [&](int limit) { return int(random() % unsigned(limit)); };
    for (int step = 0; step < steps; ++step) {
        PlaybackViewController* player = screen();
        if (!player) {
            PlaybackViewController::play({.playlist = films, .index = upTo(int(films.size()))});
        } else {
            // Both are read before the action, which may put another film in this one's place or
            // close the screen.
            const QString film = player->url();
            const bool kept = player->session().isLoaded() && player->controls()->seekView->maximum() > 0;
            // Of twelve, 0 to 2 play the next film, 3 the previous one and 4 closes. These five
            // leave the film, so a loaded one of known length must then have its resume record.
            const int action = upTo(12);
            if (action < 3) player->session().playNext();
            if (action == 3) player->session().playPrev();
            if (action == 4) player->closeScreen();
            if (action < 5 && kept) {
                EXPECT_TRUE(ResumeRecords::find(film)) << film.toStdString();
            }
            if (action == 5 || action == 6) player->session().absoluteSeek(upTo(100) / 100.0);
            if (action == 7 || action == 8) player->session().togglePause();
            if (action == 9) player->session().relativeSeek(upTo(3) - 1);
            if (action == 10) player->session().setSpeed(0.5 + upTo(4) * 0.5);
            if (action == 11) touch::settle(200);
        }
        // One step in four gets no pause, the others up to 29 ms, so actions also hit a film that
        // is still opening.
        touch::settle(upTo(4) ? upTo(30) : 0);
    }
    if (screen()) screen()->closeScreen();
    touch::settle(50);
    PlaybackViewController::play({.playlist = {films[0]}});
    EXPECT_TRUE(plays(20000));

    // A server that takes the call and says nothing holds nobody up.
    QTcpServer silent;
    silent.listen(QHostAddress::LocalHost);
    const QString address = QString("http://127.0.0.1:%1/film.mkv").arg(silent.serverPort());
    PlaybackViewController::play({.playlist = {address}, .remoteStreamType = otherAddress});
    // Closing before the connection exists would measure nothing, so the call has to arrive first.
    // It is never accepted or answered.
    EXPECT_TRUE(touch::waitFor([&] { return silent.hasPendingConnections(); }));
    touch::settle(100);
    QElapsedTimer clock;
    clock.start();
    screen()->closeScreen();
    EXPECT_LT(clock.elapsed(), 2000);  // a busy machine's patience, not a connection's
    PlaybackViewController::play({.playlist = {films[0]}});
    EXPECT_TRUE(plays(5000));
    // The clock has run since before the closing, so the time printed covers both the closing and
    // the next film's start.
    std::printf("another film plays %d ms after closing a silent server\n", int(clock.elapsed()));
    screen()->closeScreen();
}

}  // namespace
