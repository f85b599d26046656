// Downloads a file by HTTP and by FTP from servers on this machine, side by side with curl: bench_downloads
//
// Is run from the project's root. Files lie in $TMPDIR, best a tmpfs.
#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>

#include "app/network/downloads/transports.h"
#include "benchmarks/taking_turns.h"

#define VESMIRA_TEST_SUPPORT "tests/support"
#include "tests/support/local_server.h"

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const QTemporaryDir served, local;
    QFile film(served.filePath("film"));
    if (!film.open(QIODevice::WriteOnly)) return 1;
    for (int megabyte = 0; megabyte < 512; megabyte++) film.write(QByteArray(1 << 20, char(megabyte)));
    film.close();

    for (const QString type : {"HTTP", "FTP"}) {
        const local_server server(type.toLower().toStdString(), served.path().toStdString());
        const QString address = QString::fromStdString(server.url("film")), copy = local.filePath("film");
        const auto isWhole = [&] { return QFile(copy).size() == film.size() && QFile::remove(copy); };
        const auto download = [&] {
            DownloadFile file(copy, [](auto&&...) {});
            return allTransports()[type]({type, address}, {}, file, {}).isEmpty() && isWhole();
        };
        const auto curl = [&] { return QProcess::execute("curl", {"-s", "-o", copy, address}) == 0 && isWhole(); };
        compare(qPrintable("512 MiB by " + type), "curl", download, curl);
    }
}
