// How quickly a large file arrives by HTTP and by FTP on the loopback address: bench_transfer [MEBIBYTES]
//
// Needs curl, and room for the file twice in the temporary folder. `cp` copies the same file for comparison. A timer on
// the main thread shows whether screens would have had to wait. "curl alone" sends to a server that keeps nothing: no
// way can be quicker than that.
#include <sys/resource.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>
#include <cstdio>

#include "app/data/library_files.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/http/transfer_site.h"

namespace {

double peakMebibytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return double(usage.ru_maxrss) / 1024;
}

struct Way {
    const char* name;
    QStringList command;
    double seconds = 1e9;  // the best of its runs
    qint64 longestWait = 0;
};

void run(Way& way) {
    QElapsedTimer clock, sinceTick;
    QTimer tick;
    QObject::connect(&tick, &QTimer::timeout,
                     [&] { way.longestWait = std::max(way.longestWait, sinceTick.restart()); });
    QProcess process;
    QObject::connect(&process, &QProcess::stateChanged, [](QProcess::ProcessState state) {
        if (state == QProcess::NotRunning) QCoreApplication::exit();
    });
    clock.start();
    sinceTick.start();
    tick.start(4);
    process.start(way.command.first(), way.command.mid(1));
    QCoreApplication::exec();
    way.seconds = std::min(way.seconds, double(clock.nsecsElapsed()) / 1e9);
}

}  // namespace

int main(int argc, char** argv) {
    const QTemporaryDir home;
    qputenv("VESMIRA_HOME", home.path().toLocal8Bit());
    const QCoreApplication application(argc, argv);
    const int mebibytes = argc > 1 ? atoi(argv[1]) : 2048;
    QFile source(home.filePath("source")), target(LibraryFiles::libraryFolder() + "/film");
    if (!source.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return 1;
    for (int i = 0; i < mebibytes * 16; ++i) source.write(QByteArray(64 << 10, char(i | 1)));
    fsync(source.handle());

    const double before = peakMebibytes();
    const HttpServer http(0, TransferSite::serve);
    const FtpServer ftp(0, "123456");
    const HttpServer sink(0, [](const HttpServer::Request&) { return HttpServer::answerWith({}); });
    const QString from = source.fileName(), site = QString("http://127.0.0.1:%1/").arg(http.port());
    Way ways[] = {
        {"cp", {"cp", "--reflink=never", from, target.fileName()}},
        {"HTTP", {"curl", "-s", "-X", "POST", "-H", "X-File-Name: film", "-T", from, site}},
        {"HTTP form", {"curl", "-s", "-F", "file=@" + from + ";filename=film", site}},
        {"FTP", {"curl", "-s", "-T", from, QString("ftp://me:123456@127.0.0.1:%1/film").arg(ftp.port())}},
    };
    Way alone{"curl alone", {"curl", "-s", "-X", "POST", "-T", from, QString("http://127.0.0.1:%1/").arg(sink.port())}};
    for (int round = 0; round < 3; ++round) {
        run(alone);
        for (Way& way : ways) {
            run(way);
            if (target.size() != source.size()) return fprintf(stderr, "%s: the file didn't arrive\n", way.name), 1;
            target.remove();
        }
    }
    for (const Way& way : ways) {
        printf("%-10s %5.0f MiB/s, %.2f of cp; the main thread waited at most %lld ms\n", way.name,
               mebibytes / way.seconds, ways[0].seconds / way.seconds, way.longestWait);
    }
    printf("%-10s %5.0f MiB/s, %.2f of cp\n", alone.name, mebibytes / alone.seconds, ways[0].seconds / alone.seconds);
    printf("%.1f MiB more memory\n", peakMebibytes() - before);
}
