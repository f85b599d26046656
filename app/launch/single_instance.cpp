#include "app/launch/single_instance.h"

#include <QCoreApplication>
#include <QDBusAbstractAdaptor>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDateTime>
#include <QFileInfo>
#include <QVariantMap>

#include "app/launch/application.h"
#include "platform/foundation/session_bus.h"
#include "platform/foundation/start_notice.h"

namespace {

constexpr char service[] = "org.vesmira.Vesmira", path[] = "/org/vesmira/Vesmira";

// Says that the user asked for us. Without it, desktops leave our window behind the others. Older programs hand it on
// by the name that it had under X11.
constexpr char tokenVariable[] = "XDG_ACTIVATION_TOKEN", olderVariable[] = "DESKTOP_STARTUP_ID";
constexpr char tokenKey[] = "activation-token", olderKey[] = "desktop-startup-id";

// Read before there is a QApplication: Qt and its desktop themes take it out of the environment.
const QString givenToken = qEnvironmentVariable(tokenVariable, qEnvironmentVariable(olderVariable));

class ApplicationAdaptor : public QDBusAbstractAdaptor {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.Application")

  public:
    explicit ApplicationAdaptor(Application& application)
        : QDBusAbstractAdaptor(&application), application_(application) {}

  public slots:
    void Activate(const QVariantMap& platformData) { Open({}, platformData); }
    void Open(const QStringList& uris, const QVariantMap& platformData) {
        const QVariant token = platformData.value(tokenKey, platformData.value(olderKey));
        qputenv(tokenVariable, token.toByteArray());  // Qt takes it when a window is raised
        countAsTouched();
        application_.open(uris);
    }
    void ActivateAction(const QString&, const QVariantList&, const QVariantMap& data) { Open({}, data); }

  private:
    Application& application_;
};

// Each build gives its program another time, of which installing keeps the seconds.
bool isOurBuild(uint process) {
    const QFileInfo theirs(QString("/proc/%1/exe").arg(process)), ours("/proc/self/exe");
    return !theirs.exists() || theirs.lastModified().toSecsSinceEpoch() == ours.lastModified().toSecsSinceEpoch();
}

bool isTakenOver(const QStringList& addresses, QDBusConnection& bus) {
    QDBusMessage call = QDBusMessage::createMethodCall(service, path, "org.freedesktop.Application",
                                                       addresses.isEmpty() ? "Activate" : "Open");
    if (!addresses.isEmpty()) call << addresses;
    call << QVariantMap{{tokenKey, givenToken}};
    constexpr int patience = 10'000;  // with one that still starts, from a disk that has just woken up, or hangs
    if (bus.call(call, QDBus::Block, patience).type() != QDBusMessage::ReplyMessage) return false;
    endStart();
    if (!isOurBuild(bus.interface()->servicePid(service)))
        qWarning("Another build of Vesmira is open and answers instead. Close it to start this one.");
    return true;
}

}  // namespace

namespace SingleInstance {

// The bus gives the name to one alone, however many ask at once.
bool handOver(const QStringList& addresses, Application& application) {
    if (qEnvironmentVariableIsSet("VESMIRA_HOME") || !hasSessionBus()) return false;
    QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) return false;
    new ApplicationAdaptor(application);
    bus.registerObject(path, &application);
    if (!bus.registerService(service)) {
        if (isTakenOver(addresses, bus)) return true;
        if (!bus.registerService(service)) return false;  // it hangs; one that was leaving is gone by now
    }
    // The next start needn't wait for our end. Nor do we for the bus.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, [bus] {
        constexpr char daemon[] = "org.freedesktop.DBus";
        bus.send(QDBusMessage::createMethodCall(daemon, "/org/freedesktop/DBus", daemon, "ReleaseName")
                 << QString(service));
    });
    return false;
}

}  // namespace SingleInstance

#include "single_instance.moc"
