#include "platform/net/cast/cast_socket.h"

#include <QJsonDocument>
#include <QNetworkProxy>
#include <QSslSocket>
#include <QtEndian>

#include "platform/net/cast/cast_message.h"

namespace {

const QByteArrayList spaceNames = {"urn:x-cast:com.google.cast.tp.connection",
                                   "urn:x-cast:com.google.cast.tp.heartbeat", "urn:x-cast:com.google.cast.receiver",
                                   "urn:x-cast:com.google.cast.media"};

void connectTo(QSslSocket& socket, const QHostAddress& address, quint16 port) {
    socket.setPeerVerifyMode(QSslSocket::VerifyNone);  // receivers sign their own certificates
    socket.setProxy(QNetworkProxy::NoProxy);
    socket.connectToHostEncrypted(address.toString(), port);
}

}  // namespace

// One with two addresses in this network may come by the other. It shows the same certificate there.
bool CastReceiverId::isAt(const QHostAddress& other) const {
    if (other.isEqual(address)) return true;
    QSslSocket socket;
    connectTo(socket, other, port);
    return socket.waitForEncrypted(1000) && socket.peerCertificate().toDer() == certificate;
}

CastSocket::CastSocket(const QHostAddress& address, quint16 port, int patience, QObject* parent)
    : QObject(parent), socket_(new QSslSocket(this)) {
    connect(&silence_, &QTimer::timeout, this, &CastSocket::lose);
    silence_.start(patience);
    connect(&heartbeat_, &QTimer::timeout, this, [this] { send(device, Space::heartbeat, {{"type", "PING"}}); });
    heartbeat_.setInterval(patience / 4);

    connect(socket_, &QSslSocket::encrypted, this, [this] {
        heartbeat_.start();
        emit opened();
    });
    connect(socket_, &QSslSocket::readyRead, this, &CastSocket::read);
    // Queued, since a socket may fail while it is being told something.
    connect(socket_, &QSslSocket::errorOccurred, this, &CastSocket::lose, Qt::QueuedConnection);
    connectTo(*socket_, address, port);
}

void CastSocket::send(const QByteArray& destination, Space space, const QJsonObject& message) {
    if (!isOpen()) return;
    const QByteArray payload = QJsonDocument(message).toJson(QJsonDocument::Compact);
    socket_->write(CastMessage{"sender-0", destination, spaceNames[int(space)], payload}.framed());
    socket_->flush();  // it may be the last thing that this process does
}

void CastSocket::close() {
    heartbeat_.stop();
    silence_.stop();
    unread_.clear();
    socket_->disconnect(this);
    socket_->disconnectFromHost();
}

bool CastSocket::isOpen() const {
    return socket_->isEncrypted();
}

QHostAddress CastSocket::ownAddress() const {
    return socket_->localAddress();
}

CastReceiverId CastSocket::receiver() const {
    return {socket_->peerAddress(), socket_->peerPort(), socket_->peerCertificate().toDer()};
}

void CastSocket::read() {
    unread_ += socket_->readAll();
    while (unread_.size() >= CastMessage::headerSize) {
        const qint64 size = qFromBigEndian<quint32>(unread_.constData());
        if (size > CastMessage::largest) return lose();
        if (unread_.size() < CastMessage::headerSize + size) return;
        const auto message = CastMessage::parse(QByteArrayView(unread_).sliced(CastMessage::headerSize, size));
        if (!message) return lose();
        unread_.remove(0, CastMessage::headerSize + size);
        silence_.start();

        const qsizetype space = spaceNames.indexOf(message->space);
        const QJsonObject content = QJsonDocument::fromJson(message->payload).object();
        if (content["type"] == "PING")
            send(message->source, Space::heartbeat, {{"type", "PONG"}});
        else if (space >= 0)
            emit received(message->source, Space(space), content);
    }
}

void CastSocket::lose() {
    if (!silence_.isActive()) return;  // closed already
    close();
    emit lost();
}
