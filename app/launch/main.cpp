// Vesmira. Plays the files and addresses on its command line, in the one window that there is.
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QApplication>
#include <QCommandLineParser>
#include <QIcon>
#include <cerrno>
#include <chrono>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "app/launch/application.h"
#include "app/launch/single_instance.h"
#include "platform/foundation/freed_memory.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/qt_texts.h"
#include "platform/ui/screens/app_window.h"

namespace {

QByteArray absolute(const QByteArray& path) {
    std::error_code error;
    return QByteArray::fromStdString(std::filesystem::absolute(path.toStdString(), error));
}

// As others understand it, whatever folder they are in.
QString complete(const QByteArray& argument) {
    if (argument.contains("://")) return QString::fromUtf8(argument);
    return "file://" + absolute(argument).toPercentEncoding("/");
}

// File managers start us in the film's folder, and as long as anybody is there, its stick can't be ejected.
void leaveFolder() {
    for (const char* place : {"VESMIRA_HOME", "TOVARIN_HOME", "TMPDIR", "SSL_CERT_FILE"}) {
        const QByteArray path = qgetenv(place);
        if (path.startsWith('/')) continue;
        path.isEmpty() ? qunsetenv(place) : qputenv(place, absolute(path));
    }
    (void)!chdir("/");
}

int askedToLeave[2];  // a pipe: handlers of signals may write to it

void leave(int) {
    (void)!write(askedToLeave[1], "", 1);
}

// Hears of the closed window before anything is stored, for which the disk may let us wait.
class Goodbye : public QObject {
  protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Close) leave(0);
        return false;
    }
};

// Ends as if the window had been closed when the session or a terminal asks us to, so that nothing is lost. And whoever
// has closed the window is rid of us, though a disk, a server or a keyring may never answer the threads that wait for
// it. Only what is still to be stored keeps us for a while, unseen: its disk may have to wake up.
void leaveInTime(QCoreApplication& application) {
    if (pipe2(askedToLeave, O_CLOEXEC) != 0) return;
    QObject::connect(&application, &QCoreApplication::aboutToQuit, [] { leave(0); });
    std::thread([] {
        char any;
        while (read(askedToLeave[0], &any, 1) < 0 && errno == EINTR) continue;
        MainThread::post(nullptr, &QCoreApplication::quit);
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        // The kernel keeps a process until its disks answer. Our window and our name on the bus go before.
        constexpr int mostSockets = 1024;
        for (int socket = 3; socket < mostSockets; socket++) shutdown(socket, SHUT_RDWR);
        constexpr int patience = 300;
        for (int i = 0; i < patience && PropertyList::isAnyChanging(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        _exit(0);
    }).detach();
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, leave);
}

// Qt calls exit() when the desktop is gone, which would take the globals from under our threads.
void leaveWithDesktop() {
    std::atexit([] {
        if (QCoreApplication::instance()) _exit(1);
    });
}

}  // namespace

int main(int argc, char** argv) {
    limitHeaps();
    QCoreApplication::setApplicationName("vesmira");
    QCoreApplication::setApplicationVersion(VESMIRA_VERSION);
    QGuiApplication::setApplicationDisplayName("Vesmira");
    QGuiApplication::setDesktopFileName("org.vesmira.Vesmira");
    QApplication application(argc, argv);
    QApplication::setWindowIcon(QIcon(":/images/vesmira.svg"));
    localizeQt();
    std::setlocale(LC_NUMERIC, "C");  // numbers in files and commands have a point, whatever people write

    QCommandLineParser arguments;
    arguments.addHelpOption();
    arguments.addVersionOption();
    arguments.addPositionalArgument("files", "Files and addresses to play.", "[file...]");
    // Byte for byte, since names of files need not be UTF-8.
    QStringList words;
    for (int i = 0; i < argc; i++) words.append(QString::fromLatin1(argv[i]));
    arguments.process(words);
    QStringList addresses;
    for (const QString& argument : arguments.positionalArguments()) addresses.append(complete(argument.toLatin1()));
    leaveFolder();

    Application delegate;
    if (SingleInstance::handOver(addresses, delegate)) return 0;
    leaveInTime(application);
    leaveWithDesktop();
    delegate.launch(addresses);
    Goodbye goodbye;
    delegate.window()->installEventFilter(&goodbye);
    return application.exec();
}
