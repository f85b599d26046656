/*
 * Looks for a bus address or the usual socket without connecting.
 */
#include "platform/foundation/session_bus.h"

#include <QFile>

bool hasSessionBus() {
    return qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS") ||
           QFile::exists(qEnvironmentVariable("XDG_RUNTIME_DIR") + QStringLiteral("/bus"));
}
