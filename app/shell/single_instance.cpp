/*
 * Keeps one running program per session bus. A second start uses handOver to pass its addresses to
 * whoever owns the service name, and learns from the result whether they were taken. answerFor is
 * the other end: it puts an adaptor on the bus that turns incoming calls into open() on the
 * application. Both do nothing where hasBus finds no bus.
 */
#include "app/shell/single_instance.h"

#include <QDBusAbstractAdaptor>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QFile>
#include <QVariantMap>

#include "app/shell/vesmira_app_delegate.h"

namespace {

constexpr char service[] = "org.vesmira.Vesmira", path[] = "/org/vesmira/Vesmira";

// QtDBus exports the slots under their own names and argument types, so renaming one or changing
// its parameters changes what callers on the bus must send.
class ApplicationAdaptor : public QDBusAbstractAdaptor {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.Application")

  public:
    explicit ApplicationAdaptor(VesmiraAppDelegate& application)
        : QDBusAbstractAdaptor(&application), application_(application) {}

  public slots:
    void Activate(const QVariantMap&) { application_.open({}); }
    void Open(const QStringList& uris, const QVariantMap&) { application_.open(uris); }
    void ActivateAction(const QString&, const QVariantList&, const QVariantMap&) { application_.open({}); }

  private:
    VesmiraAppDelegate& application_;
};

// Asking for a bus where there is none would start one, and take its time.
bool hasBus() {
    if (qEnvironmentVariableIsSet("VESMIRA_HOME")) return false;
    return qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS") ||
           QFile::exists(qEnvironmentVariable("XDG_RUNTIME_DIR") + QStringLiteral("/bus"));
}

}  // namespace

namespace SingleInstance {

bool handOver(const QStringList& addresses) {
    if (!hasBus()) return false;
    QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected() || !bus.interface()->isServiceRegistered(service)) return false;
    // The arguments must match the slot: Open takes the list and then the map, Activate the map
    // alone.
    QDBusMessage call = QDBusMessage::createMethodCall(service, path, "org.freedesktop.Application",
                                                       addresses.isEmpty() ? "Activate" : "Open");
    if (!addresses.isEmpty()) call << addresses;
    call << QVariantMap();
    constexpr int patience = 3000;  // with one that hangs
    // An error reply or three seconds without an answer gives another type, hence false.
    return bus.call(call, QDBus::Block, patience).type() == QDBusMessage::ReplyMessage;
}

void answerFor(VesmiraAppDelegate& application) {
    if (!hasBus()) return;
    QDBusConnection bus = QDBusConnection::sessionBus();
    // As a child of the application, the adaptor is found by registerObject and deleted along with
    // its parent.
    new ApplicationAdaptor(application);
    // The object comes first, so that whoever sees the name can already call it.
    if (bus.registerObject(path, &application)) bus.registerService(service);
}

}  // namespace SingleInstance

#include "single_instance.moc"
