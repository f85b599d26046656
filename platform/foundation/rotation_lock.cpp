/*
 * Finds out through D-Bus and gsettings whether the screen's turning can be locked, and switches
 * that lock in the background. A note is kept while the lock is ours, so that one the user set is
 * left alone.
 */
#include "platform/foundation/rotation_lock.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QProcess>
#include <atomic>
#include <mutex>

#include "platform/foundation/background.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr char lockedByUs[] = "RotationLockedKey";

// The touch desktops of GNOME's family share this switch.
bool runSettings(const char* action, const QStringList& value = {}) {
    QProcess settings;
    settings.start(
        "gsettings",
        QStringList{action, "org.gnome.settings-daemon.peripherals.touchscreen", "orientation-lock"} + value);
    if (!settings.waitForFinished(1000) || settings.exitCode() != 0) return false;
    // Anything but "false" counts as success, since "set" prints nothing.
    return settings.readAllStandardOutput().trimmed() != "false";
}

// The service that tells desktops how the device is held.
bool feelsHowItIsHeld() {
    const QString service = "net.hadess.SensorProxy";
    QDBusMessage question =
        QDBusMessage::createMethodCall(service, "/net/hadess/SensorProxy", "org.freedesktop.DBus.Properties", "Get");
    question << service << "HasAccelerometer";
    const QDBusMessage answer = QDBusConnection::systemBus().call(question, QDBus::Block, 2000);
    return answer.type() == QDBusMessage::ReplyMessage &&
           answer.arguments().value(0).value<QDBusVariant>().variant().toBool();
}

}  // namespace

bool canLockRotation() {
    return feelsHowItIsHeld() && runSettings("writable");
}

void setRotationLocked(bool locked, PropertyList& notes) {
    static std::atomic<bool> latest;
    // Stored before the job is queued: each job acts on the newest wish, in whatever order they
    // run.
    latest = locked;
    runInBackground([&notes] {
        static std::mutex turn;
        const std::lock_guard lock(turn);
        const bool wanted = latest, isOurs = notes.contains(lockedByUs);
        // Nothing to do if the note already agrees, or if the lock is on without our note.
        if (wanted == isOurs || (wanted && runSettings("get"))) return;
        // Noted before locking and forgotten after unlocking, so an end in between still leaves
        // the note for the next start.
        if (wanted) notes.setValue(lockedByUs, true);
        runSettings("set", {wanted ? "true" : "false"});
        if (!wanted) notes.remove(lockedByUs);
    });
}
