#pragma once

// Whether the device has a screen that turns with it, on a desktop that can be told not to. Asks other programs: not
// for the main thread.
bool canLockRotation();

// Keeps the device's screen from turning with the device, or lets it again. False when the desktop can't do that.
bool setRotationLocked(bool locked);
