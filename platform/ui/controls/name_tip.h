#pragma once

class Button;

// From now on the name of this icon appears when a mouse rests on it, as it is at that moment.
void tellNameToMouse(Button* icon);
