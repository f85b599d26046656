// How the shell and its screens tell the windows of phones from roomy ones.
#pragma once

#include "platform/ui/view.h"

// A phone held sideways: wide, but every row counts.
inline bool isInLowWindow(const QWidget* widget) {
    constexpr int low = 480;
    return widget->window()->height() < low;
}
