#include "platform/foundation/rotation_lock.h"

#include <QProcess>

namespace {

// The touch desktops of GNOME's family share this switch.
bool runSettings(const char* action, const QStringList& value = {}) {
    QProcess settings;
    settings.start(
        "gsettings",
        QStringList{action, "org.gnome.settings-daemon.peripherals.touchscreen", "orientation-lock"} + value);
    if (!settings.waitForFinished(1000) || settings.exitCode() != 0) return false;
    return settings.readAllStandardOutput().trimmed() != "false";
}

}  // namespace

bool setRotationLocked(bool locked) {
    return runSettings("writable") && runSettings("set", {locked ? "true" : "false"});
}
