#pragma once

// Keeps the device's screen from turning with the device, or lets it again. False when the desktop can't do that.
bool setRotationLocked(bool locked);
