#include "platform/ui/controls/screen_keyboard.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QTimer>

#include "platform/foundation/session_bus.h"
#include "platform/ui/touch/touch_router.h"

namespace {

bool isWanted = false, isShown = false;

void setVisible(bool visible) {
    if (!hasSessionBus()) return;
    constexpr char keyboard[] = "sm.puri.OSK0";
    QDBusMessage call = QDBusMessage::createMethodCall(keyboard, "/sm/puri/OSK0", keyboard, "SetVisible");
    call.setAutoStartService(false);
    QDBusConnection::sessionBus().send(call << visible);
}

}  // namespace

void ScreenKeyboard::show() {
    if (!isShown && TouchRouter::instance().usesKeyboard()) return;  // one with keys
    isWanted = isShown = true;
    setVisible(true);
}

void ScreenKeyboard::hide() {
    if (!std::exchange(isWanted, false)) return;
    QTimer::singleShot(0, qApp, [] {
        if (!isWanted && std::exchange(isShown, false)) setVisible(false);
    });
}
