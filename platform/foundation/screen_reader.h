#pragma once

// Whether somebody has the screen read out, who then moves a finger over it to hear what is there. Asks another
// program: not for the main thread.
bool isScreenReaderOn();
