// Downloads a file and lists a folder from a real smbd on this machine, side by side with smbclient: bench_smb
//
// Needs the rights of root, and is run from the project's root. Files lie in $TMPDIR, best a tmpfs.
#include <QCoreApplication>
#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include "app/network/smb/smb_folder.h"
#include "benchmarks/taking_turns.h"

#define VESMIRA_TEST_SUPPORT "tests/support"
#include "tests/support/local_server.h"

namespace {

constexpr int megabytes = 512, entries = 2000;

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
    compare("Download of 512 MiB", "smbclient", download,
            [&] { return smbclient("get film " + copy) && QFile::remove(copy); });

    const auto list = [&] {
        qsizetype count = 0;
        SmbFolder(share + "/many", {"root", "geheim"})
            .list([&](const auto& more, auto&&) { count += more.size(); }, {});
        return count == entries;
    };
    compare("Folder of 2,000 entries", "smbclient", list, [&] { return smbclient("ls many/*"); });
}
