/*
 * Keeps a list of sightings in step with what the Avahi daemon reports, without waiting for
 * replies. prepare() asks for a browser and start() connects its signals before setting it going.
 * Each itemNew() adds a sighting and asks for a resolver, resolve() ties the two together, and
 * found() fills in address, port and text. services() then reduces the sightings to one for each
 * name. Replies and signals may cross, so each step looks its sighting up anew.
 */
#include "platform/net/service_browser.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <utility>

namespace {

constexpr char avahi[] = "org.freedesktop.Avahi";
constexpr char serverInterface[] = "org.freedesktop.Avahi.Server2";
constexpr char browserInterface[] = "org.freedesktop.Avahi.ServiceBrowser";
constexpr char resolverInterface[] = "org.freedesktop.Avahi.ServiceResolver";
constexpr int anyInterface = -1, ipv4 = 0;
constexpr uint noFlags = 0;

// `take` gets the reply, or an error, unless there is no bus or `owner` has gone.
template <class Take>
void askServer(QObject* owner, const char* method, const QVariantList& arguments, Take take) {
    QDBusMessage call = QDBusMessage::createMethodCall(avahi, "/", serverInterface, method);
    call.setArguments(arguments);
    if (!QDBusConnection::systemBus().isConnected()) return;
    // As a child of the owner, the watcher goes with it, and a late reply then calls nothing.
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(call), owner);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, owner, [watcher, take] {
        watcher->deleteLater();
        take(watcher->reply());
    });
}

void tell(const QString& path, const char* interface, const char* method) {
    // Sent without asking for the outcome, so that the destructor can use it too.
    QDBusConnection::systemBus().send(QDBusMessage::createMethodCall(avahi, path, interface, method));
}

QString pathIn(const QDBusMessage& reply) {
    return reply.arguments().value(0).value<QDBusObjectPath>().path();
}

}  // namespace

ServiceBrowser::ServiceBrowser(const QString& type, QObject* parent)
    : QObject(parent),
      type_(type),
      daemon_(avahi, QDBusConnection::systemBus(), QDBusServiceWatcher::WatchForRegistration) {
    // A daemon that registers later, or again, gets a new browser.
    connect(&daemon_, &QDBusServiceWatcher::serviceRegistered, this, &ServiceBrowser::prepare);
    prepare();
}

ServiceBrowser::~ServiceBrowser() {
    if (!path_.isEmpty()) tell(path_, browserInterface, "Free");
    for (const Sighting& sighting : sightings_) {
        if (!sighting.resolver.isEmpty()) tell(sighting.resolver, resolverInterface, "Free");
    }
}

// Also when the daemon has been started again, and knows nothing of us. What it found before is shown until then.
void ServiceBrowser::prepare() {
    // The call below can itself start the daemon, whose registration leads back here while the
    // reply is still due. Without this there would be two browsers.
    if (std::exchange(isPreparing_, true)) return;  // that has just started it
    askServer(this, "ServiceBrowserPrepare", {anyInterface, ipv4, type_, "local", noFlags},
              [this](const QDBusMessage& reply) {
                  // Also after an error, so that the next registration can try again.
                  isPreparing_ = false;
                  if (reply.type() == QDBusMessage::ReplyMessage) start(pathIn(reply));
              });
}

// A prepared browser says nothing until it is started, so no service is missed.
void ServiceBrowser::start(const QString& path) {
    path_ = path;
    // Paths of the old sightings' resolvers mean nothing to a new daemon, and it reports all
    // services afresh.
    sightings_.clear();
    QDBusConnection bus = QDBusConnection::systemBus();
    bus.connect(avahi, path, browserInterface, "ItemNew", this, SLOT(itemNew(int, int, QString, QString, QString)));
    bus.connect(avahi, path, browserInterface, "ItemRemove", this, SLOT(itemRemove(int, int, QString)));
    bus.connect(avahi, {}, resolverInterface, "Found", this, SLOT(found(QDBusMessage)));  // from any resolver
    tell(path, browserInterface, "Start");
}

void ServiceBrowser::itemNew(int interface, int protocol, const QString& name, const QString& type,
                             const QString& domain) {
    // Has no address yet, so services() leaves it out until found() has filled it in.
    sightings_.append({interface, {name}, {}});
    askServer(this, "ServiceResolverPrepare", {interface, protocol, name, type, domain, ipv4, noFlags},
              [this, interface, name](const QDBusMessage& reply) {
                  if (reply.type() == QDBusMessage::ReplyMessage) resolve(interface, name, pathIn(reply));
              });
}

void ServiceBrowser::itemRemove(int interface, int, const QString& name) {
    // Frees the resolver while it decides, as the path is lost with the sighting.
    const auto left = [&](const Sighting& one) {
        if (one.interface != interface || one.service.name != name) return false;
        if (!one.resolver.isEmpty()) tell(one.resolver, resolverInterface, "Free");
        return true;
    };
    if (sightings_.removeIf(left)) emit changed();
}

void ServiceBrowser::resolve(int interface, const QString& name, const QString& resolver) {
    const auto sighting = std::ranges::find_if(sightings_, [&](const Sighting& one) {
        // Only a sighting without a resolver will do. If a service leaves and returns before the
        // first reply, two replies come for one sighting: the first resolver is taken, the second
        // freed.
        return one.interface == interface && one.service.name == name && one.resolver.isEmpty();
    });
    if (sighting == sightings_.end()) return tell(resolver, resolverInterface, "Free");  // it left meanwhile
    // Kept from here on, so that itemRemove() and the destructor can free it.
    sighting->resolver = resolver;
    tell(resolver, resolverInterface, "Start");
}

// The daemon tells what it knows already before its resolver is started, and that may come here before its path does.
void ServiceBrowser::found(const QDBusMessage& signal) {
    // Positions among the arguments of the signal; textAt is the last one used, so checking it
    // covers the others.
    constexpr int interfaceAt = 0, nameAt = 2, typeAt = 3, addressAt = 7, portAt = 8, textAt = 9;
    const QVariantList answer = signal.arguments();
    // The signals of all resolvers arrive here, also those that another browser in this process
    // has started for a different type.
    if (answer.size() <= textAt || answer[typeAt] != type_) return;
    const auto sighting = std::ranges::find_if(sightings_, [&](const Sighting& one) {
        return one.interface == answer[interfaceAt] && one.service.name == answer[nameAt];
    });
    if (sighting == sightings_.end()) return;
    Service service{.name = sighting->service.name,
                    .address = QHostAddress(answer[addressAt].toString()),
                    .port = quint16(answer[portAt].toUInt()),
                    .text = {}};
    // Nothing can be reached at port 0; what was known before stays.
    if (service.port == 0) return;
    for (const QByteArray& bytes : qdbus_cast<QByteArrayList>(answer[textAt])) {
        const QString entry = QString::fromUtf8(bytes);
        // Split at the first equals sign only: "path=/a=b" gives "path" and "/a=b". An entry
        // without one gets an empty value.
        service.text.insert(entry.section(u'=', 0, 0), entry.section(u'=', 1));
    }
    // The same facts told again, such as by the daemon's repeated signal, aren't announced as a
    // change.
    if (sighting->service == service) return;
    sighting->service = service;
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
