#pragma once

class PropertyList;

// Whether the device has a screen that turns with it, on a desktop that can be told not to. Asks other programs: not
// for the main thread.
bool canLockRotation();

// Keeps the device's screen from turning with the device, or lets it again if it was us who kept it. Any thread; the
// desktop hears of it a little later. `notes` remembers it for the next start, should this one end by force.
void setRotationLocked(bool locked, PropertyList& notes);
