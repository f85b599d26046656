// Whether the viewer keeps up with a finger that pages through large photos, and in how much memory:
// bench_photos PHOTO [MILLISECONDS A PAGE]
//
// Needs no display. Qt decodes the whole photo for comparison.
#include <sys/resource.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QImageReader>
#include <QTemporaryDir>
#include <QThread>
#include <QThreadPool>
#include <cstdio>

#include "app/library/photos/photo_view_controller.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/touch/gestures.h"

namespace {

long peakMebibytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

void finishLoading() {
    for (int photo = 0; photo < PhotoCache::capacity; photo++) {
        QThreadPool::globalInstance()->waitForDone();
        QCoreApplication::processEvents();
    }
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) return std::puts("bench_photos PHOTO [MILLISECONDS A PAGE]"), 2;
    const QTemporaryDir folder;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    constexpr int pages = 12, frameTime = 16;
    const int framesAPage = std::max(1, (argc > 2 ? atoi(argv[2]) : 500) / frameTime);
    QStringList paths;
    for (int page = 0; page < pages; page++) {
        paths.append(folder.filePath(QString::number(page)));
        if (!QFile::link(QFileInfo(argv[1]).absoluteFilePath(), paths.last())) return 1;
    }

    AppWindow window;
    window.resize(1920, 1080);
    window.show();
    QCoreApplication::processEvents();
    const long before = peakMebibytes();
    QElapsedTimer clock;
    clock.start();
    auto* viewer = new PhotoViewController(paths, 0);
    window.setRoot(viewer);
    PhotoPager& pager = *viewer->pager();
    while (!pager.centerImage()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    std::printf("the first photo after %lld ms\n", clock.elapsed());
    finishLoading();

    const int frames = (pages - 1) * framesAPage;
    qint64 slowest = 0, all = 0;
    int missing = 0;
    for (int frame = 1; frame <= frames; frame++) {
        clock.start();
        pager.setOffset({double(frame) * pager.width() / framesAPage, 0});
        QCoreApplication::processEvents();
        missing += !pager.centerImage();
        slowest = std::max(slowest, clock.elapsed());
        all += clock.nsecsElapsed();
        QThread::msleep(std::max<qint64>(0, frameTime - clock.elapsed()));
    }
    std::printf("%.1f ms a frame, %lld at most; %d of %d without their photo; %ld MiB more\n", all / 1e6 / frames,
                slowest, missing, frames, peakMebibytes() - before);
    finishLoading();
    pager.findChild<PinchRecognizer*>()->pinchBy(3, {});
    finishLoading();
    std::printf("zoomed in: %ld MiB more\n", peakMebibytes() - before);

    clock.start();
    if (!QImageReader(argv[1]).read().isNull()) std::printf("Qt decodes all of it in %lld ms\n", clock.elapsed());
}
