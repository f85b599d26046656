// How quickly a large folder of the library is there, scrolls and is searched: bench_library [FILES]
//
// And the same for as many songs in the device's library. Needs no display. `ls -l` reads the same folder for
// comparison.
//
// bench_library cold FOLDER: how long one waits for the first rows of a folder on a cold disk, of a search in it and of
// its albums, and how long the screen is held up meanwhile. slow_disk.py makes such a disk of any folder.
#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>
#include <QThreadPool>
#include <algorithm>
#include <cstdio>
#include <functional>

#include "app/data/library_files.h"
#include "app/library/device/device_media_view_controller.h"
#include "app/library/library_folder_view_controller.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

double milliseconds(const QElapsedTimer& clock) {
    return double(clock.nsecsElapsed()) / 1e6;
}

// Lets everything happen that a person would wait for, and draws it.
void draw(AppWindow& window) {
    // Posted events are delivered first, so that the picture shows their effect. grab() draws the
    // whole window at once, where an update would only be asked for.
    QCoreApplication::sendPostedEvents();
    window.grab();
}

// Makes the folder first if need be. A write that falls short counts as failed, like a file that
// can't be opened.
bool writeFile(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    return QDir().mkpath(QFileInfo(path).path()) && file.open(QIODevice::WriteOnly) &&
           file.write(bytes) == bytes.size();
}

// Twelve to an album: a few frames of silence, and the simplest of tags.
bool makeSongs(const QString& folder, int count) {
    const QByteArray sound = QByteArray("\xff\xfb\x90\x44").leftJustified(417, 0).repeated(10);
    for (int i = 0; i < count; i++) {
        // Four albums to an artist: song 100 is in album 8 and by artist 2.
        const QByteArray title = "Song " + QByteArray::number(i), artist = "Artist " + QByteArray::number(i / 48),
                         album = "Album " + QByteArray::number(i / 12);
        // An ID3v1 tag: title and artist fill 30 bytes each, and zeros after the album bring it to
        // 128. It has to be the very end of the file, where readers look for it.
        const QByteArray tag = "TAG" + title.leftJustified(30, 0) + artist.leftJustified(30, 0) + album;
        if (!writeFile(folder + '/' + album + '/' + title + ".mp3", sound + tag.leftJustified(128, 0))) return false;
    }
    QThread::sleep(4);  // a library that has only just changed is looked through each time
    return true;
}

bool isFound(const FileEntry& file) {
    return file.name.contains(u'9');
}

// Until there are rows.
void await(const char* what, AppWindow& window, const std::function<FileListViewController*()>& begin) {
    // The first clock measures the whole wait, the second each turn of the event loop. Both run
    // before begin(), so that the making of the screen counts as well.
    QElapsedTimer clock, turn;
    clock.start();
    turn.start();
    const FileListViewController* list = begin();
    double longest = 0;
    do {
        QCoreApplication::processEvents();
        draw(window);
        // Read before the pause and started again after it, so the 5 ms of sleep aren't taken for
        // a screen that is held up. A search goes on until all rows shown match, since the rows
        // from before it may still be there.
        longest = std::max(longest, milliseconds(turn));
        QThread::msleep(5);
        turn.start();
    } while (list->shownFiles().isEmpty() ||
             (list->isSearching() && !std::ranges::all_of(list->shownFiles(), isFound)));
    std::printf("cold, %s: the first rows in %.0f ms, the screen held up for %.0f ms at most\n", what,
                milliseconds(clock), longest);
}

void openCold(const QString& folder, AppWindow& window, NavigationController& navigation) {
    auto* list = new LibraryFolderViewController(folder);
    const auto push = [&](FileListViewController* screen) {
        navigation.push(screen, false);
        return screen;
    };
    await("a folder", window, [&] { return push(list); });
    await("a search for names with 9", window, [&] {
        // Emitting the signal stands in for typing, and the list is already the screen on show.
        emit list->view()->findChild<SearchBar*>()->edited("9");
        return list;
    });
    await("albums", window,
          [&] { return push(new DeviceMediaViewController(DeviceMediaViewController::Kind::albums)); });
}

void openAlbums(const char* when, AppWindow& window, NavigationController& navigation) {
    QElapsedTimer clock, turn;
    clock.start();
    turn.start();
    auto* list = new DeviceMediaViewController(DeviceMediaViewController::Kind::albums);
    navigation.push(list, false);
    double longest = 0;
    do {
        QCoreApplication::processEvents();
        draw(window);
        longest = std::max(longest, milliseconds(turn));
        // Sleeps only while there is nothing to show, so the last turn adds no pause to the total.
        if (list->shownFiles().isEmpty()) QThread::msleep(10);
        turn.start();
    } while (list->shownFiles().isEmpty());
    draw(window);
    std::printf("songs, %s: %lld albums in %.0f ms, the screen held up for %.0f ms at most\n", when,
                (long long)list->shownFiles().size(), milliseconds(clock), longest);
    // Work left in the pool would otherwise slow down what is measured next.
    QThreadPool::globalInstance()->waitForDone();
}

}  // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    // Settings, cache and library go to a folder that is removed at the end, so a run neither uses
    // nor changes the user's own. The variables are set before the application is made and
    // anything asks for them.
    qputenv("VESMIRA_HOME", home.path().toLocal8Bit());
    for (const char* name : {"XDG_CONFIG_HOME", "XDG_CACHE_HOME"}) qputenv(name, home.path().toLocal8Bit());
    // Two arguments select the cold run, whatever the first one says. With one argument it is the
    // number of files.
    const QString coldFolder = argc > 2 ? QDir(argv[2]).absolutePath() : QString();
    // Qt looks in this file of the configuration folder for the places of music and videos. In a
    // cold run the music is the given folder, so the albums come from the slow disk too.
    writeFile(home.filePath("user-dirs.dirs"),
              QString("XDG_MUSIC_DIR=\"%1\"\nXDG_VIDEOS_DIR=\"%2/Videos\"\n")
                  .arg(coldFolder.isEmpty() ? home.filePath("Music") : coldFolder, home.path())
                  .toLocal8Bit());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    const int count = !coldFolder.isEmpty() ? 0 : argc > 1 ? atoi(argv[1]) : 10'000;
    const QString root = LibraryFiles::libraryFolder(), folder = root + "/Films";
    QDir().mkpath(folder);
    for (int i = 0; i < count; i++) {
        // The files are made out of order, so that the list has something to sort: of 10,000, the
        // first are numbers 0, 7919 and 5838. As 7919 is prime, no number comes twice unless the
        // count is a multiple of it.
        QFile file(folder + QString("/Film %1, part %2.mkv").arg(i * 7919 % count).arg(i % 12));
        if (!file.open(QIODevice::WriteOnly)) return 1;
    }

    AppWindow window;
    window.resize(1024, 768);
    auto* navigation = new NavigationController(new LibraryFolderViewController);
    window.setRoot(navigation);
    window.show();
    // The first drawing loads fonts and the like, which shouldn't count towards opening the
    // folder.
    draw(window);
    if (!coldFolder.isEmpty()) {
        openCold(coldFolder, window, *navigation);
        return 0;
    }

    // Covers making the screen, waiting for its rows and drawing them once. The loop sleeps
    // between events instead of spinning.
    QElapsedTimer clock;
    clock.start();
    auto* list = new LibraryFolderViewController(folder);
    navigation->push(list, false);
    while (list->shownFiles().isEmpty()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    draw(window);
    std::printf("opened %lld files in %.0f ms\n", (long long)list->shownFiles().size(), milliseconds(clock));

    QProcess peer;
    clock.start();
    peer.start("ls", {"-l", folder});
    peer.waitForFinished();
    std::printf("ls -l takes %.0f ms\n", milliseconds(clock));

    double slowest = 0, all = 0;
    constexpr int frames = 500;
    for (int frame = 0; frame < frames; frame++) {
        clock.start();
        // Each frame moves on by 150, up to 74,850 for the last, so there are new rows to fill all
        // along.
        list->table()->setOffset({0, frame * 150.0});
        draw(window);
        slowest = std::max(slowest, milliseconds(clock));
        all += milliseconds(clock);
    }
    std::printf("scrolled in %.1f ms a frame, %.1f at most\n", all / frames, slowest);

    clock.start();
    emit list->view()->findChild<SearchBar*>()->edited("99");
    // The old rows stay until the search has a result, so a number of rows other than that of all
    // files shows that it has come.
    while (!list->isSearching() || list->shownFiles().size() == count)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    draw(window);
    std::printf("found %lld in %.0f ms\n", (long long)list->shownFiles().size(), milliseconds(clock));

    // The songs are made only now, so that they can't disturb the measurements of the films.
    if (!makeSongs(home.filePath("Music"), count)) return 1;
    // The same screen twice: the first has to read the tags of all songs, and the second finds
    // what that scan has stored.
    openAlbums("the first scan", window, *navigation);
    openAlbums("from the cache", window, *navigation);
    // No one has asked for a list at the copy's path yet, so it has to be read from the file and
    // can't come from memory.
    const QString copy = home.filePath("copy.plist");
    QFile::copy(DeviceSongs::deviceSongsFile(), copy);
    clock.start();
    PropertyList::at(copy).list();
    std::printf("the cache is read in %.0f ms, once a start and in the background\n", milliseconds(clock));
}
