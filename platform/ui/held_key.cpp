#include "platform/ui/held_key.h"

#include <QGuiApplication>
#include <QKeyEvent>

namespace {

struct {
    int key = 0;
    quint64 moment = 0;
} lifted;

}  // namespace

// X11 lifts a held key in the very moment in which it repeats it, and Qt takes many of those for new ones.
bool isHeld(const QKeyEvent* press) {
    static const bool isX11 = QGuiApplication::platformName() == "xcb";
    return press->isAutoRepeat() || (isX11 && press->key() == lifted.key && press->timestamp() == lifted.moment);
}

void keyLifted(const QKeyEvent* release) {
    lifted = {release->key(), release->timestamp()};
}
