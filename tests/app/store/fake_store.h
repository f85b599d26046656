// A store on the loopback address that answers as it is told to, and is the application's store while it lives.
#pragma once

#include <QTcpServer>
#include <QTcpSocket>

#include "app/store/feeds/store_configuration.h"

class FakeStore : public QTcpServer {
  public:
    FakeStore() {
        listen(QHostAddress::LocalHost);
        StoreConfiguration::current() = {.host = address()};
        connect(this, &QTcpServer::newConnection, this, [this] {
            QTcpSocket* peer = nextPendingConnection();
            connect(peer, &QTcpSocket::readyRead, this, [this, peer] { read(peer); });
        });
    }

    QByteArray address() const { return "http://127.0.0.1:" + QByteArray::number(serverPort()); }

    // With its length: where only the end of the connection ends an answer, Qt now and then asks a second time.
    static QByteArray ok(const QByteArray& body, const QByteArray& headers = {}) {
        return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n" +
               headers + "\r\n" + body;
    }
    static QByteArray status(int code) {
        return "HTTP/1.1 " + QByteArray::number(code) + " So\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";
    }

    // Also to those who are waiting: a path without an answer is met with silence.
    void answer(const QByteArray& path, const QByteArray& response) {
        answers_[path] = response;
        for (QTcpSocket* peer : waiting_.values(path)) {
            peer->write(response);
            peer->disconnectFromHost();
        }
        waiting_.remove(path);
    }

    QByteArrayList asked;  // the paths
    QByteArray lastRequest;

  private:
    void read(QTcpSocket* peer) {
        if (!peer->peek(peer->bytesAvailable()).contains("\r\n\r\n")) return;
        lastRequest = peer->readAll();
        const QByteArray path = lastRequest.split(' ').value(1);
        asked.append(path);
        waiting_.insert(path, peer);
        if (const QByteArray response = answers_.value(path); !response.isEmpty()) answer(path, response);
    }

    QHash<QByteArray, QByteArray> answers_;
    QMultiHash<QByteArray, QTcpSocket*> waiting_;
};
