#include "app/transfer/ftp/ftp_server.h"

#include <poll.h>
#include <sys/socket.h>

#include <csignal>

#include "app/data/settings_store.h"
#include "app/transfer/ftp/ftp_connection.h"
#include "app/transfer/ftp/ftp_log.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/text_encoding.h"

using namespace std::chrono_literals;

Q_LOGGING_CATEGORY(ftpLog, "vesmira.ftp", QtWarningMsg)

namespace {

constexpr int mostOfOnePeer = 16, mostClients = 64;

QByteArray chosenEncoding() {
    const TextEncoding* encoding = TextEncodings::named(SettingsStore::text("FTPEncodingKey"));
    // Verbs and line ends are ASCII in any case.
    if (!encoding || TextEncodings::encode("a", encoding->charset) != "a") encoding = &TextEncodings::utf8();
    return encoding->charset;
}

// For this thread and those that it starts: sending a file to somebody who has left would end the process.
void ignoreBrokenPipes() {
    sigset_t brokenPipe;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
}

}  // namespace

FtpServer::FtpServer(quint16 port, const QString& password)
    : password_(password),
      commands_(PropertyList::at(":/transfer/ftp_commands.plist").map()),
      clientEncoding_(chosenEncoding()),
      listenSocket_(TcpSocket::listening({.port = port})) {
    if (commands_.isEmpty()) qWarning("ftp_commands.plist missing");
    if (!listenSocket_) return;
    qCDebug(ftpLog, "Listening on %u", unsigned(this->port()));
    listener_ = std::thread(&FtpServer::acceptClients, this);
}

// Every thread that waits for the network also watches its socket, and ends when that is shut.
FtpServer::~FtpServer() {
    if (!listenSocket_) return;
    {
        const std::lock_guard lock(mutex_);
        stopping_ = true;
    }
    stopped_.notify_all();
    shutdown(listenSocket_.handle(), SHUT_RDWR);
    listener_.join();
    for (const Client& client : connections_) shutdown(client.socket.handle(), SHUT_RDWR);
    connections_.clear();
}

bool FtpServer::admits(const QString& password) {
    std::unique_lock lock(mutex_);
    const auto awaitTurn = [&](std::chrono::steady_clock::time_point turn) {
        return !stopped_.wait_until(lock, turn, [this] { return stopping_; });
    };
    // The right one waits too: else a quick answer would give it away to somebody who tries many at once.
    const auto turn = std::max(nextAttempt_, std::chrono::steady_clock::now());
    if (password == password_) return awaitTurn(turn);
    nextAttempt_ = turn + 1s;
    awaitTurn(nextAttempt_);
    return false;
}

void FtpServer::acceptClients() {
    ignoreBrokenPipes();
    for (;;) {
        pollfd waiting{listenSocket_.handle(), POLLIN};
        poll(&waiting, 1, -1);
        if (waiting.revents & POLLHUP) return;
        TcpSocket socket = listenSocket_.accept();
        connections_.remove_if([](const Client& client) { return client.hasLeft.load(); });
        if (!socket) {
            std::this_thread::sleep_for(50ms);  // out of handles, perhaps
            continue;
        }
        qCDebug(ftpLog, "FS:didAcceptNewSocket  port:%i", socket.local().port);
        qCDebug(ftpLog, "Connection on Server Port");
        const auto isSamePeer = [&](const Client& client) {
            return client.socket.peer().address == socket.peer().address;
        };
        if (std::ranges::count_if(connections_, isSamePeer) >= mostOfOnePeer) continue;
        if (connections_.size() >= mostClients) {  // whoever hasn't logged in for the longest makes room
            const auto stranger = std::ranges::find_if(
                connections_, [](const Client& client) { return !client.isLoggedIn && !client.isSentAway; });
            if (stranger == connections_.end()) continue;
            shutdown(stranger->socket.handle(), SHUT_RDWR);
            stranger->isSentAway = true;
        }

        Client& client = connections_.emplace_back();
        client.socket = std::move(socket);
        client.thread = std::jthread([this, &client] {
            FtpConnection(client.socket, *this, client.isLoggedIn).serve();
            shutdown(client.socket.handle(), SHUT_RDWR);
            client.hasLeft = true;
        });
    }
}
