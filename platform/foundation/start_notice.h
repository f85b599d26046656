#pragma once

// What X11's desktops want to know of whoever was started. Elsewhere there is nothing to tell.

// Our window is raised next for what was asked of another program. Desktops leave those behind that weren't touched
// last.
void countAsTouched();

// This program leaves without a window, and the pointer needn't look busy any longer.
void endStart();
