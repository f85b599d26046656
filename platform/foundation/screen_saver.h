#pragma once

#include <memory>

// Asks the display itself to stay on until the answer is let go: an X server, or a Wayland compositor for as long as it
// shows our window. Not every desktop has a service for that. Null if it can't be asked. Main thread.
std::shared_ptr<void> suspendScreenSaver();
