// How long it takes from starting Vesmira until its first screen is drawn: the middle of twenty starts.
#include <QApplication>
#include <QEvent>
#include <QProcess>
#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstdio>
#include <vector>

#include "app/launch/application.h"
#include "platform/ui/screens/app_window.h"

namespace {

qint64 now() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

// Sees the window's contents being drawn for the first time, and ends the application after that.
class FirstFrame : public QObject {
  public:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::UpdateRequest && event->type() != QEvent::Paint) return false;
        if (!seen_)
            QMetaObject::invokeMethod(
                qApp, [] { QCoreApplication::exit(); }, Qt::QueuedConnection);
        seen_ = true;
        return false;
    }

  private:
    bool seen_ = false;
};

int startOnce(int argc, char** argv, qint64 began) {
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    Application delegate;
    delegate.launch();
    FirstFrame frame;
    delegate.window()->installEventFilter(&frame);
    application.exec();
    std::printf("%lld\n", static_cast<long long>(now() - began));
    std::fflush(stdout);
    std::_Exit(0);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc > 1) return startOnce(argc, argv, QByteArray(argv[1]).toLongLong());
    QCoreApplication application(argc, argv);
    std::vector<double> times;
    for (int start = 0; start < 20; ++start) {
        QProcess process;
        process.start(argv[0], {QString::number(now())});
        process.waitForFinished();
        if (process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0) {
            std::fputs("Vesmira doesn't start here. Is there a display?\n", stderr);
            return 1;
        }
        times.push_back(process.readAllStandardOutput().trimmed().split('\n').last().toDouble() / 1000);
    }
    std::sort(times.begin(), times.end());
    std::printf("first frame after %.0f ms (%.0f to %.0f)\n", times[10], times.front(), times.back());
}
