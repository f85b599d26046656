// Size and place of an output's own window: the display size fitted to the screen, and the user's "-geometry". The
// device output has no window; only the sizes are remembered for it.
#pragma once
#include <string>

// Options.
extern float monitor_aspect, force_monitor_aspect, monitor_pixel_aspect;
extern std::string vo_geometry;  // WIDTHxHEIGHT+X+Y and shorter forms; empty when not given
extern int WinID;                // of a window to draw into, -1 when none
extern int xinerama_screen, xinerama_x, xinerama_y;

extern int vo_panscan_x, vo_panscan_y;
extern float vo_panscan_amount;
extern bool geometry_wh_changed, geometry_xy_changed;  // the user has fixed the size, the place

enum aspect_zoom { A_NOZOOM = 0, A_ZOOM = 1, A_WINZOOM = 2 };

void panscan_init();
void aspect_save_orig(int w, int h);       // the picture's stored size
void aspect_save_prescale(int w, int h);   // the display size asked for
void aspect_save_screenres(int w, int h);  // the screen's
void fit_display_size(int* w, int* h, int zoom);
// Applies the option to a window on a screen of scrw x scrh; x and y may be null. False, after a message, when the
// option makes no sense.
bool place_window(int* x, int* y, int* w, int* h, int scrw, int scrh);
