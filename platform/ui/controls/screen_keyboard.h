#pragma once

// The keyboard of phones that have none of their own. Qt calls it too, but before 6.7 in no way that they understand,
// and in 6.8 for the first field only. Main thread.
namespace ScreenKeyboard {

void show();
void hide();  // unless it is shown again at once, for the next field

}  // namespace ScreenKeyboard
