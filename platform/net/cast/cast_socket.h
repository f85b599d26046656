#pragma once

#include <QHostAddress>
#include <QJsonObject>
#include <QTimer>

class QSslSocket;

// Who a receiver is. Any thread.
struct CastReceiverId {
    QHostAddress address;
    quint16 port = 0;
    QByteArray certificate;

    bool isAt(const QHostAddress& other) const;  // asks there, for a second at most, unless it is the known address
};

// The line to a cast receiver: it carries JSON messages, and notices when nobody is there any more. Main thread;
// nothing in it waits. Delete it with deleteLater() from within its signals.
class CastSocket : public QObject {
    Q_OBJECT
  public:
    enum class Space { connection, heartbeat, receiver, media };
    static constexpr char device[] = "receiver-0";  // who listens there before any application runs

    // `patience`: for how many milliseconds the receiver may be silent.
    CastSocket(const QHostAddress& address, quint16 port, int patience, QObject* parent);

    void send(const QByteArray& destination, Space space, const QJsonObject& message);
    void close();  // what was sent still goes out; no signal follows
    bool isOpen() const;
    QHostAddress ownAddress() const;  // at which the receiver reaches us
    CastReceiverId receiver() const;  // while it is open

  signals:
    void opened();
    void received(const QByteArray& source, CastSocket::Space space, const QJsonObject& message);
    void lost();  // or never opened

  private:
    void read();
    void lose();

    QSslSocket* socket_;
    QByteArray unread_;
    QTimer heartbeat_, silence_;
};
