#include "app/transfer/transfer_servers.h"

#include <QDBusConnection>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QSet>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/http/transfer_site.h"
#include "app/transfer/incoming_file.h"
#include "app/transfer/upload_record.h"
#include "platform/foundation/background.h"
#include "platform/net/service_announcement.h"

namespace {

// Whoever opens the servers waits for their address. Nobody waits for a daemon that is only just starting.
constexpr std::chrono::seconds patience(2), patienceAtItsStart(10);

struct Running {
    Running(quint16 httpPort, const QString& password)
        : http(httpPort, TransferSite::serve), ftp(TransferServers::ftpPort, password) {
        announce(patience);
    }
    void announce(std::chrono::seconds patience) {
        announcement.reset();
        if (http.port() != 0) announcement.emplace("_http._tcp.", http.port(), patience);
    }

    HttpServer http;
    FtpServer ftp;
    std::optional<ServiceAnnouncement> announcement;
};

// Background jobs overtake each other, so each has a turn, and only that of the latest one counts.
std::atomic<int> latestTurn = 0;
std::mutex runningMutex;
auto& running = *new std::optional<Running>;

constexpr char passwordKey[] = "FtpServerPassword";

// Those who have saved it needn't type it again the next time.
QString keptPassword() {
    const QString kept = SettingsStore::text(passwordKey);
    if (!kept.isEmpty()) return kept;
    const QString made = QString::number(QRandomGenerator::system()->bounded(1'000'000)).rightJustified(6, u'0');
    SettingsStore::set(passwordKey, made);
    return made;
}

void deleteLeftovers() {
    QSet<QString> folders{LibraryFiles::libraryFolder()};
    for (const UploadRecord& record : UploadRecord::all()) folders.insert(QFileInfo(record.path).path());
    for (const QString& folder : folders) IncomingFile::removeLeftovers(folder);
}

}  // namespace

// The list of uploads lasts until its screen is closed, so that there usually is none.
void TransferServers::removeLeftovers() {
    runInBackground([] {
        if (QFile::exists(UploadRecord::storePath())) deleteLeftovers();
    });
}

TransferServers::TransferServers()
    : ftpPassword_(keptPassword()),
      announcer_(ServiceAnnouncement::daemon, QDBusConnection::systemBus(), QDBusServiceWatcher::WatchForRegistration) {
    // One that was started again knows nothing of us.
    connect(&announcer_, &QDBusServiceWatcher::serviceRegistered, this, [this] {
        runInBackground([turn = turn_] {
            const std::lock_guard lock(runningMutex);
            if (turn == latestTurn && running) running->announce(patienceAtItsStart);
        });
    });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &TransferServers::stop);
}

TransferServers::~TransferServers() {
    stop();
}

void TransferServers::start(quint16 httpPort) {
    const int turn = turn_ = ++latestTurn;
    const auto work = [turn, httpPort, password = ftpPassword_]() -> Endpoints {
        const std::lock_guard lock(runningMutex);
        if (turn != latestTurn) return {};
        running.emplace(httpPort, password);
        deleteLeftovers();
        return {running->http.port(), running->ftp.port(),
                running->announcement ? running->announcement->host() : QString()};
    };
    runInBackground(this, work, [this, turn](Endpoints endpoints) {
        if (turn == turn_) emit started(endpoints);
    });
}

void TransferServers::changeFtpPassword() {
    SettingsStore::set(passwordKey, {});
    ftpPassword_ = keptPassword();
}

void TransferServers::stop() {
    if (std::exchange(turn_, -1) != latestTurn) return;
    runInBackground([turn = ++latestTurn] {
        const std::lock_guard lock(runningMutex);
        if (turn == latestTurn) running.reset();
    });
}
