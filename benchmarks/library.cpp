// How quickly a large folder of the library is there, scrolls and is searched: bench_library [FILES]
//
// Needs no display. `ls -l` reads the same folder for comparison.
#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>

#include "app/data/kavendor_utility.h"
#include "app/library/local_view_controller.h"
#include "platform/ui/app_window.h"
#include "platform/ui/navigation_controller.h"
#include "platform/ui/text_field.h"

namespace {

double milliseconds(const QElapsedTimer& clock) {
    return double(clock.nsecsElapsed()) / 1e6;
}

// Lets everything happen that a person would wait for, and draws it.
void draw(AppWindow& window) {
    QCoreApplication::sendPostedEvents();
    window.grab();
}

}  // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("VESMIRA_HOME", home.path().toLocal8Bit());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    const int count = argc > 1 ? atoi(argv[1]) : 10'000;
    const QString root = KavendorUtility::newRootDocPath(), folder = root + "/Films";
    QDir().mkpath(folder);
    for (int i = 0; i < count; i++) {
        QFile file(folder + QString("/Film %1, part %2.mkv").arg(i * 7919 % count).arg(i % 12));
        if (!file.open(QIODevice::WriteOnly)) return 1;
    }

    AppWindow window;
    window.resize(1024, 768);
    auto* navigation = new NavigationController(new LocalViewController);
    window.setRoot(navigation);
    window.show();
    draw(window);

    QElapsedTimer clock;
    clock.start();
    auto* list = new LocalViewController(folder);
    navigation->push(list, false);
    draw(window);
    std::printf("opened %lld files in %.0f ms\n", (long long)list->fileArray().size(), milliseconds(clock));

    QProcess peer;
    clock.start();
    peer.start("ls", {"-l", folder});
    peer.waitForFinished();
    std::printf("ls -l takes %.0f ms\n", milliseconds(clock));

    double slowest = 0, all = 0;
    constexpr int frames = 500;
    for (int frame = 0; frame < frames; frame++) {
        clock.start();
        list->fileListTableView()->setOffset({0, frame * 150.0});
        draw(window);
        slowest = std::max(slowest, milliseconds(clock));
        all += milliseconds(clock);
    }
    std::printf("scrolled in %.1f ms a frame, %.1f at most\n", all / frames, slowest);

    clock.start();
    emit list->view()->findChild<SearchBar*>()->edited("99");
    while (!list->isSearching() || list->fileArray().size() == count)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    draw(window);
    std::printf("found %lld in %.0f ms\n", (long long)list->fileArray().size(), milliseconds(clock));
}
