/*
 * Takes a receiver from an open socket to a running application. Once the socket opens, CONNECT
 * and LAUNCH go out; the first receiver status that names a transport for the application sets
 * transport_. From then on media messages pass both ways between that transport and media_.
 * Endings that come from the receiver, the socket or the time limit go through end(), which emits
 * disconnected(), while leave() stays silent.
 */
#include "platform/net/cast/cast_device_manager.h"

#include <QJsonArray>

using Space = CastSocket::Space;

CastDeviceManager::CastDeviceManager(int patience) : patience_(patience), media_(2 * patience, this) {
    launchLimit_.setInterval(patience);
    connect(&launchLimit_, &QTimer::timeout, this, [this] { end(Failure::refused); });
    connect(&media_, &CastMediaChannel::sends, this, [this](const QJsonObject& message) {
        if (isApplicationOn()) socket_->send(transport_, Space::media, message);
    });
}

void CastDeviceManager::connectTo(const QHostAddress& address, quint16 port, const QString& applicationId) {
    leave();
    applicationId_ = applicationId;
    socket_ = new CastSocket(address, port, patience_, this);
    connect(socket_, &CastSocket::opened, this, [this] {
        socket_->send(CastSocket::device, Space::connection, {{"type", "CONNECT"}});
        socket_->send(CastSocket::device, Space::receiver,
                      {{"type", "LAUNCH"}, {"appId", applicationId_}, {"requestId", 1}});
        launchLimit_.start();
    });
    connect(socket_, &CastSocket::received, this, &CastDeviceManager::receive);
    connect(socket_, &CastSocket::lost, this,
            [this] { end(isApplicationOn() ? Failure::lost : Failure::unreachable); });
}

void CastDeviceManager::leave() {
    if (!socket_) return;
    // Must come while transport_ is still set, because the handler of sends() drops messages
    // without one, and STOP would be lost.
    media_.stop();
    if (isApplicationOn()) socket_->send(std::exchange(transport_, {}), Space::connection, {{"type", "CLOSE"}});
    socket_->send(CastSocket::device, Space::connection, {{"type", "CLOSE"}});
    launchLimit_.stop();
    socket_->close();
    // This may run inside one of the socket's own signals, so the socket can only be deleted
    // later, from the event loop.
    std::exchange(socket_, nullptr)->deleteLater();
}

void CastDeviceManager::receive(const QByteArray& source, Space space, const QJsonObject& message) {
    if (space == Space::receiver) takeReceiverStatus(message);
    if (space == Space::media && source == transport_) media_.receive(message);
    if (space == Space::connection && message["type"] == "CLOSE")
        end(isApplicationOn() ? Failure::none : Failure::refused);
}

void CastDeviceManager::takeReceiverStatus(const QJsonObject& message) {
    if (message["type"] == "LAUNCH_ERROR") return end(Failure::refused);
    if (message["type"] != "RECEIVER_STATUS") return;
    const QJsonValue applications = message["status"]["applications"];
    QByteArray transport;
    for (const QJsonValue application : applications.toArray())
        if (application["appId"] == applicationId_) transport = application["transportId"].toString().toUtf8();

    if (isApplicationOn()) {
        // A list without our application, or with another transport for it, means that the one we
        // joined is gone.
        if (applications.isArray() && transport != transport_) end(Failure::none);  // some reports tell only the volume
    } else if (!transport.isEmpty()) {
        transport_ = transport;
        launchLimit_.stop();
        socket_->send(transport_, Space::connection, {{"type", "CONNECT"}});
        emit applicationConnected();
    }
}

void CastDeviceManager::end(Failure failure) {
    // Emptied first, so that leave() sends nothing to the application and closes only the device's
    // connection. The signal comes last, when a slot can already call connectTo() again.
    transport_.clear();  // nobody listens there
    leave();
    emit disconnected(failure);
}
