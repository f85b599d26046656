// Vesmira. Plays the files and addresses on its command line, in the one window that there is.
#include <unistd.h>

#include <QApplication>
#include <QCommandLineParser>
#include <QSocketNotifier>
#include <clocale>
#include <csignal>
#include <filesystem>

#include "app/launch/application.h"
#include "app/launch/single_instance.h"

namespace {

// As others understand it, whatever folder they are in.
QString complete(const QByteArray& argument) {
    if (argument.contains("://")) return QString::fromUtf8(argument);
    std::error_code error;
    const std::string path = std::filesystem::absolute(argument.toStdString(), error);
    return "file://" + QByteArray::fromStdString(path).toPercentEncoding("/");
}

int signalPipe[2];

// Ends as if the window had been closed when the session or a terminal asks us to, so that nothing is lost.
void quitOnSignals(QObject* owner) {
    if (pipe(signalPipe) != 0) return;
    auto* notifier = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, owner);
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, &QCoreApplication::quit);
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
        std::signal(signal, [](int) { (void)!write(signalPipe[1], "", 1); });
    }
}

}  // namespace

int main(int argc, char** argv) {
    QCoreApplication::setApplicationName("vesmira");
    QCoreApplication::setApplicationVersion(VESMIRA_VERSION);
    QGuiApplication::setApplicationDisplayName("Vesmira");
    QGuiApplication::setDesktopFileName("org.vesmira.Vesmira");
    QApplication application(argc, argv);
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

    if (SingleInstance::handOver(addresses)) return 0;
    quitOnSignals(&application);
    Application delegate;
    delegate.launch(addresses);
    SingleInstance::answerFor(delegate);
    return application.exec();
}
