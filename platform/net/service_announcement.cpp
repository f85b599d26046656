/*
 * Announces a service through an entry group of the Avahi daemon: the constructor has one made,
 * adds the service and commits it, and the destructor frees it. An empty group_ means that no
 * group was given, and then nothing more is asked.
 */
#include "platform/net/service_announcement.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>

namespace {

QVariant askAvahi(std::chrono::milliseconds patience, const QString& path, const QString& interface, const char* method,
                  const QVariantList& arguments = {}) {
    const QString avahi = ServiceAnnouncement::daemon;
    QDBusMessage call = QDBusMessage::createMethodCall(avahi, path, avahi + u'.' + interface, method);
    call.setArguments(arguments);
    const QDBusMessage reply = QDBusConnection::systemBus().call(call, QDBus::Block, int(patience.count()));
    // An error or a timeout gives an invalid value, which the callers turn into an empty path or
    // text.
    return reply.type() == QDBusMessage::ReplyMessage ? reply.arguments().value(0) : QVariant();
}

}  // namespace

ServiceAnnouncement::ServiceAnnouncement(const QString& type, quint16 port, std::chrono::milliseconds patience)
    : group_(askAvahi(patience, "/", "Server", "EntryGroupNew").value<QDBusObjectPath>().path()) {
    if (group_.isEmpty()) return;
    constexpr int anyInterface = -1, ipv4 = 0;
    constexpr uint noFlags = 0;
    host_ = askAvahi(patience, "/", "Server", "GetHostNameFqdn").toString();
    // The first part alone: "phone" of "phone.local".
    const QString name = host_.section(u'.', 0, 0), thisHost = "";
    QDBusArgument noText;
    noText.beginArray(QMetaType::fromType<QByteArray>());
    noText.endArray();
    askAvahi(patience, group_, "EntryGroup", "AddService",
             {anyInterface, ipv4, noFlags, name, type, "local", thisHost, QVariant::fromValue(port),
              QVariant::fromValue(noText)});
    // The group is published only now, with what was added before.
    askAvahi(patience, group_, "EntryGroup", "Commit");
}

ServiceAnnouncement::~ServiceAnnouncement() {
    if (!group_.isEmpty()) askAvahi(std::chrono::seconds(2), group_, "EntryGroup", "Free");
}
