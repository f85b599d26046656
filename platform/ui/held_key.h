#pragma once

class QKeyEvent;

// Whether this press only repeats one that is held. What toggles, opens or closes does so once.
bool isHeld(const QKeyEvent* press);

void keyLifted(const QKeyEvent* release);  // by the view that hears of it
