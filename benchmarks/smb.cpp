// Downloads a file and lists a folder from a real smbd on this machine, side by side with smbclient: bench_smb
//
// Needs the rights of root, and is run from the project's root. Files lie in $TMPDIR, best a tmpfs.
#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>
#include <algorithm>
#include <cstdio>

#include "app/network/smb/smb_folder.h"

#define VESMIRA_TEST_SUPPORT "tests/support"
#include "tests/support/local_server.h"

namespace {

constexpr int megabytes = 512, entries = 2000, rounds = 7;

// The medians in milliseconds, taking turns.
void compare(const char* what, const std::function<bool()>& ours, const std::function<bool()>& theirs) {
    std::vector<double> times[2];
    for (int turn = 0; turn < 2 * rounds; turn++) {
        QElapsedTimer clock;
        clock.start();
        if (!(turn % 2 ? theirs : ours)()) return (void)printf("%s failed\n", what);
        times[turn % 2].push_back(double(clock.nsecsElapsed()) / 1e6);
    }
    for (auto& list : times) std::ranges::sort(list);
    const double our = times[0][rounds / 2], their = times[1][rounds / 2];
    printf("%s: %.0f ms, smbclient %.0f ms (%.2f of its time)\n", what, our, their, our / their);
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const QTemporaryDir shared, local;
    QFile film(shared.filePath("film"));
    if (!film.open(QIODevice::WriteOnly) || !QDir(shared.path()).mkdir("many")) return 1;
    for (int i = 0; i < megabytes; i++) film.write(QByteArray(1 << 20, char(i)));
    film.close();
    for (int i = 0; i < entries; i++) QFile(shared.filePath("many/Film %1.mkv").arg(i)).open(QIODevice::WriteOnly);

    const local_server server("smb", shared.path().toStdString());
    const QString share = QString::fromStdString(server.url("closed")), copy = local.filePath("film");
    const auto smbclient = [&](const QString& command) {
        QProcess peer;
        peer.start("smbclient",
                   {"//127.0.0.1/closed", "-p", QString::number(server.port()), "-U", "root%geheim", "-c", command});
        return peer.waitForFinished(-1) && peer.exitCode() == 0;
    };

    const auto download = [&] {
        DownloadFile file(copy, [](auto&&...) {});
        const QString failure = fetchFromSmb({"SMB", share + "/film", 0, "root"}, "geheim", file, {});
        return failure.isEmpty() && file.finish().isEmpty() && QFile::remove(copy);
    };
    compare("Download of 512 MiB", download, [&] { return smbclient("get film " + copy) && QFile::remove(copy); });

    const auto list = [&] {
        qsizetype count = 0;
        SmbFolder(share + "/many", {"root", "geheim"})
            .list([&](const auto& more, auto&&) { count += more.size(); }, {});
        return count == entries;
    };
    compare("Folder of 2,000 entries", list, [&] { return smbclient("ls many/*"); });
}
