// Screens and everything else that needs Qt's application object are tested from here.
#include <gtest/gtest.h>

#include <QApplication>
#include <QTemporaryDir>
#include <clocale>
#include <fstream>

#include "platform/foundation/main_thread.h"
#include "platform/net/netbios.h"

// The stack tells who has failed an assertion.
extern "C" [[gnu::weak]] const char* __asan_default_options() {
    return "handle_abort=1";
}

namespace {

// A test may wait for a disk in what it calls itself, but nothing may that comes by an event.
class TestApplication : public QApplication {
  public:
    TestApplication(int& argc, char** argv) : QApplication(argc, argv) { MainThread::isForgiven = true; }

    bool notify(QObject* receiver, QEvent* event) override {
        if (!MainThread::isCurrent()) return QApplication::notify(receiver, event);
        const bool before = std::exchange(MainThread::isForgiven, false);
        const bool answer = QApplication::notify(receiver, event);
        MainThread::isForgiven = before;
        return answer;
    }
};

}  // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;  // a fresh device for each run; nobody's own files are touched
    qputenv("VESMIRA_HOME", home.path().toLocal8Bit());
    qputenv("XDG_CACHE_HOME", home.filePath("caches").toLocal8Bit());
    qputenv("XDG_CONFIG_HOME", home.path().toLocal8Bit());
    {
        std::ofstream folders(home.filePath("user-dirs.dirs").toStdString());
        for (const char* name : {"MUSIC", "VIDEOS", "PICTURES"})
            folders << "XDG_" << name << "_DIR=\"" << home.filePath(name).toStdString() << "\"\n";
    }
    // Nor is anybody on the local network looked for.
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=" + home.filePath("system-bus").toLocal8Bit());
    NetBios::limitTo(QList<QHostAddress>());
    TestApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
