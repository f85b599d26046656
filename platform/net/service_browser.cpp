#include "platform/net/service_browser.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>

namespace {

constexpr char avahi[] = "org.freedesktop.Avahi";
constexpr char serverInterface[] = "org.freedesktop.Avahi.Server2";
constexpr char browserInterface[] = "org.freedesktop.Avahi.ServiceBrowser";
constexpr int anyInterface = -1, ipv4 = 0;
constexpr uint noFlags = 0;

// `take` gets the reply, unless there is none or `owner` has gone.
template <class Take>
void askServer(QObject* owner, const char* method, const QVariantList& arguments, Take take) {
    QDBusMessage call = QDBusMessage::createMethodCall(avahi, "/", serverInterface, method);
    call.setArguments(arguments);
    if (!QDBusConnection::systemBus().isConnected()) return;
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(call), owner);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, owner, [watcher, take] {
        watcher->deleteLater();
        if (!watcher->isError()) take(watcher->reply());
    });
}

void tellBrowser(const QString& path, const char* method) {
    QDBusConnection::systemBus().send(QDBusMessage::createMethodCall(avahi, path, browserInterface, method));
}

}  // namespace

ServiceBrowser::ServiceBrowser(const QString& type, QObject* parent) : QObject(parent) {
    askServer(this, "ServiceBrowserPrepare", {anyInterface, ipv4, type, "local", noFlags},
              [this](const QDBusMessage& reply) { start(reply.arguments().value(0).value<QDBusObjectPath>().path()); });
}

ServiceBrowser::~ServiceBrowser() {
    if (!path_.isEmpty()) tellBrowser(path_, "Free");
}

// A prepared browser says nothing until it is started, so no service is missed.
void ServiceBrowser::start(const QString& path) {
    path_ = path;
    QDBusConnection bus = QDBusConnection::systemBus();
    bus.connect(avahi, path, browserInterface, "ItemNew", this, SLOT(itemNew(int, int, QString, QString, QString)));
    bus.connect(avahi, path, browserInterface, "ItemRemove", this, SLOT(itemRemove(int, int, QString)));
    tellBrowser(path, "Start");
}

void ServiceBrowser::itemNew(int interface, int protocol, const QString& name, const QString& type,
                             const QString& domain) {
    sightings_.append({interface, {name}});
    askServer(this, "ResolveService", {interface, protocol, name, type, domain, ipv4, noFlags},
              [this, interface, name](const QDBusMessage& reply) { resolved(interface, name, reply); });
}

void ServiceBrowser::itemRemove(int interface, int, const QString& name) {
    if (sightings_.removeIf(
            [&](const Sighting& one) { return one.interface == interface && one.service.name == name; }))
        emit changed();
}

void ServiceBrowser::resolved(int interface, const QString& name, const QDBusMessage& reply) {
    constexpr int addressAt = 7, portAt = 8, textAt = 9;
    const QVariantList answer = reply.arguments();
    if (answer.size() <= textAt) return;
    Service service{name, QHostAddress(answer[addressAt].toString()), quint16(answer[portAt].toUInt())};
    if (service.port == 0) return;
    for (const QByteArray& bytes : qdbus_cast<QByteArrayList>(answer[textAt])) {
        const QString entry = QString::fromUtf8(bytes);
        service.text.insert(entry.section(u'=', 0, 0), entry.section(u'=', 1));
    }
    for (Sighting& sighting : sightings_) {
        if (sighting.interface == interface && sighting.service.name == name) sighting.service = service;
    }
    emit changed();
}

QList<ServiceBrowser::Service> ServiceBrowser::services() const {
    QList<Service> services;
    for (const Sighting& sighting : sightings_) {
        const Service& service = sighting.service;
        if (service.address.isNull()) continue;
        const auto known = std::ranges::find(services, service.name, &Service::name);
        if (known == services.end()) {
            services.append(service);
        } else if (known->address.isLoopback()) {
            *known = service;
        }
    }
    return services;
}
