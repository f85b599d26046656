#include "app/transfer/transfer_servers.h"

#include <QDBusConnection>
#include <QFileInfo>
#include <QSet>

#include "app/data/library_files.h"
#include "app/transfer/ftp/ftp_password.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/http/transfer_site.h"
#include "app/transfer/incoming_file.h"
#include "app/transfer/upload_record.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/net/service_announcement.h"

namespace {

// Whoever opens the servers waits for their address. Nobody waits for a daemon that is only just starting.
constexpr std::chrono::seconds patience(2), patienceAtItsStart(10);

struct Running {
    explicit Running(quint16 httpPort) : http(httpPort, TransferSite::serve) { announce(patience); }
    void announce(std::chrono::seconds patience) {
        announcement.reset();
        if (http.port() != 0) announcement.emplace("_http._tcp.", http.port(), patience);
    }

    TransferServers::Endpoints endpoints() const {
        return {http.port(), ftp ? ftp->port() : quint16(0), announcement ? announcement->host() : QString()};
    }

    HttpServer http;
    std::optional<FtpServer> ftp;  // once its password is known
    std::optional<ServiceAnnouncement> announcement;
};

// Background jobs overtake each other, so each has a turn, and only that of the latest one counts.
std::atomic<int> latestTurn = 0;
std::mutex runningMutex;
auto& running = *new std::optional<Running>;

void deleteLeftovers() {
    QSet<QString> folders{LibraryFiles::libraryFolder()};
    for (const UploadRecord& record : UploadRecord::all()) folders.insert(QFileInfo(record.path).path());
    for (const QString& folder : folders) IncomingFile::removeLeftovers(folder);
}

}  // namespace

// The list of uploads lasts until its screen is closed, so that there usually is none.
void TransferServers::removeLeftovers() {
    runInBackground([] {
        if (DiskNames::exists(UploadRecord::storePath()).untilKnown(false)) deleteLeftovers();
    });
}

TransferServers::TransferServers()
    : announcer_(ServiceAnnouncement::daemon, QDBusConnection::systemBus(), QDBusServiceWatcher::WatchForRegistration) {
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
        running.emplace(httpPort);
        if (!password.isEmpty()) running->ftp.emplace(ftpPort, password);
        deleteLeftovers();
        return running->endpoints();
    };
    runInBackground(this, work, [this, turn, hasFtp = !ftpPassword_.isEmpty()](const Endpoints& endpoints) {
        if (turn != turn_) return;
        emit started(endpoints);
        if (!hasFtp) startFtp();
    });
}

// Nobody who opens the page in a browser has to wait for the keyring.
void TransferServers::startFtp() {
    struct Answer {
        QString password;
        Endpoints endpoints;
    };
    const auto work = [turn = turn_]() -> Answer {
        const QString password = FtpPassword::kept();
        const std::lock_guard lock(runningMutex);
        if (turn != latestTurn || !running) return {password, {}};
        running->ftp.emplace(ftpPort, password);
        return {password, running->endpoints()};
    };
    runInBackground(this, work, [this, turn = turn_](const Answer& answer) {
        if (ftpPassword_.isEmpty()) ftpPassword_ = answer.password;
        if (turn == turn_) emit started(answer.endpoints);
    });
}

void TransferServers::changeFtpPassword() {
    ftpPassword_ = FtpPassword::made();
    runInBackground([password = ftpPassword_] { FtpPassword::keep(password); });
}

void TransferServers::stop() {
    if (std::exchange(turn_, -1) != latestTurn) return;
    runInBackground([turn = ++latestTurn] {
        const std::lock_guard lock(runningMutex);
        if (turn == latestTurn) running.reset();
    });
}
