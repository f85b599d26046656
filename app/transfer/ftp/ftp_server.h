#pragma once

#include <QVariantMap>
#include <atomic>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "platform/net/tcp_socket.h"

// Shares the library by FTP for as long as it lives, with whoever knows the password; the user's name is of no account.
// Each client has a thread of its own. Names are in the encoding that is set when it starts.
class FtpServer {
  public:
    FtpServer(quint16 port, const QString& password);  // at another port if that one is taken or 0
    ~FtpServer();                                      // drops all clients, and waits for their threads

    quint16 port() const { return listenSocket_.local().port; }  // 0 when it couldn't listen

    // For its connections.
    QString handlerName(const QString& verb) const { return commands_.value(verb.toLower()).toString(); }
    const QByteArray& clientEncoding() const { return clientEncoding_; }
    bool admits(const QString& password);  // a wrong one holds up everybody's attempts for a second

  private:
    struct Client {
        TcpSocket socket;
        std::atomic<bool> isLoggedIn = false, hasLeft = false;
        bool isSentAway = false;
        std::jthread thread;
    };
    void acceptClients();

    const QString password_;
    const QVariantMap commands_;
    const QByteArray clientEncoding_;
    const TcpSocket listenSocket_;
    std::mutex mutex_;  // for the next three
    std::condition_variable stopped_;
    bool stopping_ = false;
    std::chrono::steady_clock::time_point nextAttempt_;
    std::list<Client> connections_;  // the listener's, until it has ended
    std::thread listener_;
};
