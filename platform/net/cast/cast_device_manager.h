#pragma once

#include "platform/net/cast/cast_media_channel.h"
#include "platform/net/cast/cast_socket.h"

// Connects to a cast receiver and starts an application on it, one receiver at a time. Main thread.
class CastDeviceManager : public QObject {
    Q_OBJECT
  public:
    enum class Failure { none, unreachable, refused, lost };

    explicit CastDeviceManager(int patience = 20'000);  // in milliseconds, with whatever the receiver owes us

    void connectTo(const QHostAddress& address, quint16 port, const QString& applicationId);
    void leave();  // stops our film there; no signal follows

    bool isConnected() const { return socket_ && socket_->isOpen(); }
    bool isApplicationOn() const { return !transport_.isEmpty(); }
    QHostAddress ownAddress() const { return socket_ ? socket_->ownAddress() : QHostAddress(); }
    CastReceiverId receiver() const { return socket_ ? socket_->receiver() : CastReceiverId(); }
    CastMediaChannel& mediaControlChannel() { return media_; }  // is heard while the application is on

  signals:
    void applicationConnected();
    void disconnected(CastDeviceManager::Failure failure);  // none: the application was ended at the receiver

  private:
    void receive(const QByteArray& source, CastSocket::Space space, const QJsonObject& message);
    void takeReceiverStatus(const QJsonObject& message);
    void end(Failure failure);

    const int patience_;
    CastSocket* socket_ = nullptr;  // a child
    CastMediaChannel media_;
    QString applicationId_;
    QByteArray transport_;  // who listens for the application
    QTimer launchLimit_;
};
