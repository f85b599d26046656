#include "platform/net/service_announcement.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>

namespace {

QVariant askAvahi(const QString& path, const QString& interface, const char* method,
                  const QVariantList& arguments = {}) {
    constexpr int patience = 2000;
    const QString avahi = ServiceAnnouncement::daemon;
    QDBusMessage call = QDBusMessage::createMethodCall(avahi, path, avahi + u'.' + interface, method);
    call.setArguments(arguments);
    const QDBusMessage reply = QDBusConnection::systemBus().call(call, QDBus::Block, patience);
    return reply.type() == QDBusMessage::ReplyMessage ? reply.arguments().value(0) : QVariant();
}

}  // namespace

ServiceAnnouncement::ServiceAnnouncement(const QString& type, quint16 port)
    : group_(askAvahi("/", "Server", "EntryGroupNew").value<QDBusObjectPath>().path()) {
    if (group_.isEmpty()) return;
    constexpr int anyInterface = -1, ipv4 = 0;
    constexpr uint noFlags = 0;
    host_ = askAvahi("/", "Server", "GetHostNameFqdn").toString();
    const QString name = host_.section(u'.', 0, 0), thisHost = "";
    QDBusArgument noText;
    noText.beginArray(QMetaType::fromType<QByteArray>());
    noText.endArray();
    askAvahi(group_, "EntryGroup", "AddService",
             {anyInterface, ipv4, noFlags, name, type, "local", thisHost, QVariant::fromValue(port),
              QVariant::fromValue(noText)});
    askAvahi(group_, "EntryGroup", "Commit");
}

ServiceAnnouncement::~ServiceAnnouncement() {
    if (!group_.isEmpty()) askAvahi(group_, "EntryGroup", "Free");
}
