/*
 * Remembers the sizes of the picture, the wanted display and the screen, works out from them a
 * window size that keeps the proportions, and applies the user's geometry text to a window. The
 * aspect_save calls have to come before fit_display_size, which leaves its arguments alone while
 * the prescale or screen size isn't positive. place_window records whether the text gave a size,
 * and fit_display_size then keeps that size when no zoom is wanted.
 */
#include "engine/video/output/window_fit.h"

#include <climits>
#include <cstdio>

#include "engine/base/mp_msg.h"
#include "engine/video/video_out.h"

float monitor_aspect = 0, force_monitor_aspect = 0, monitor_pixel_aspect = 1;
std::string vo_geometry;
int WinID = -1;
int xinerama_screen = -2, xinerama_x = 0, xinerama_y = 0;
int vo_panscan_x = 0, vo_panscan_y = 0;
float vo_panscan_amount = 0;
bool geometry_wh_changed = false, geometry_xy_changed = false;

namespace {

struct {
    int orgw, orgh, prew, preh, scrw, scrh;
    float asp;
} aspdat;

int even(int size) {
    return size + size % 2;
}

}  // namespace

void panscan_init() {
    vo_panscan_x = vo_panscan_y = 0;
    vo_panscan_amount = 0;
}

void aspect_save_orig(int w, int h) {
    aspdat.orgw = w;
    aspdat.orgh = h;
}

void aspect_save_prescale(int w, int h) {
    aspdat.prew = w;
    aspdat.preh = h;
}

void aspect_save_screenres(int w, int h) {
    aspdat.scrw = w;
    aspdat.scrh = h;
    // A forced aspect wins. Otherwise a 1920x1080 screen with pixel aspect 1 gives 1.78; when h is
    // 0 the earlier value stays.
    if (force_monitor_aspect)
        monitor_aspect = force_monitor_aspect;
    else if (h > 0)
        monitor_aspect = monitor_pixel_aspect * float(w) / float(h);
}

void fit_display_size(int* w, int* h, int zoom) {
    const auto& a = aspdat;
    int fit_w = a.prew, fit_h = a.preh;
    if (zoom == A_NOZOOM) {
        if (geometry_wh_changed) return;
    } else if (WinID >= 0 || zoom == A_WINZOOM) {
        fit_w = vo_dwidth, fit_h = vo_dheight;
    } else {
        fit_w = a.scrw, fit_h = a.scrh;
    }
    // These are divisors or factors below, so a zero would give a meaningless size.
    if (a.prew <= 0 || a.preh <= 0 || a.scrw <= 0 || a.scrh <= 0 || monitor_aspect <= 0) return;

    *w = fit_w;
    *h = even(int(float(a.preh) * monitor_aspect * (float(a.scrh) / float(a.scrw)) * (float(fit_w) / float(a.prew))));
    // Full width came out too tall, or lower than the stored picture, so the height is fixed and
    // the width follows. 1024x768 zoomed on a 1920x1080 screen with square pixels first gives
    // 1920x1440, then 1440x1080.
    if (*h > fit_h || *h < a.orgh) {
        const int narrower = even(
            int(float(a.prew) * (float(fit_h) / float(a.preh)) * (float(a.scrw) / (float(a.scrh) * monitor_aspect))));
        if (narrower <= fit_w) {
            *h = fit_h;
            *w = narrower;
        } else {
            mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "[ASPECT] Warning: No suitable new res found!\n");
        }
    }
    if (*h > 0) aspdat.asp = float(*w) / float(*h);
}

bool place_window(int* x, int* y, int* w, int* h, int scrw, int scrh) {
    if (vo_geometry.empty()) return true;
    // Marks what the text didn't give, as 0 is a valid offset.
    constexpr int unset = INT_MIN;
    int width, height, xoff, yoff, xper, yper;
    char xsign[2], ysign[2], rest;
    const char* const text = vo_geometry.c_str();
    // A failed attempt leaves behind what it had read so far, so each form starts from fresh
    // values. The result is true just so that it can stand before &&.
    const auto reset = [&] {
        width = height = xoff = yoff = xper = yper = unset;
        xsign[0] = ysign[0] = '+';
        xsign[1] = ysign[1] = 0;
        return true;
    };
    char percent[2];
    // Each form must convert exactly its own number of items. `rest` catches trailing characters:
    // "640x480+10" gives 3 instead of 2 in the second form, and is refused in the end. A closing
    // percent sign is read into `percent` because a literal one wouldn't be counted.
    const bool understood =
        (reset() && sscanf(text, "%ix%i%1[+-]%i%1[+-]%i%c", &width, &height, xsign, &xoff, ysign, &yoff, &rest) == 6) ||
        (reset() && sscanf(text, "%ix%i%c", &width, &height, &rest) == 2) ||
        (reset() && sscanf(text, "%1[+-]%i%1[+-]%i%c", xsign, &xoff, ysign, &yoff, &rest) == 4) ||
        (reset() && sscanf(text, "%i%%:%i%1[%]%c", &xper, &yper, percent, &rest) == 3) ||
        (reset() && sscanf(text, "%i:%i%1[%]%c", &xoff, &yper, percent, &rest) == 3) ||
        (reset() && sscanf(text, "%i%%:%i%c", &xper, &yoff, &rest) == 2) ||
        (reset() && sscanf(text, "%i:%i%c", &xoff, &yoff, &rest) == 2) ||
        (reset() && sscanf(text, "%i%1[%]%c", &xper, percent, &rest) == 2) ||
        (reset() && sscanf(text, "%i%c", &xoff, &rest) == 1);
    if (!understood) {
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR,
               "-geometry must be in [WxH][[+-]X[+-]Y] | [X[%%]:[Y[%%]]] format, incorrect (%s)\n", text);
        return false;
    }
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "geometry window parameter: widw: %i, widh: %i, scrw: %i, scrh: %i\n", *w, *h, scrw,
           scrh);
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "geometry set to width: %i,height: %i, xoff: %s%i, yoff: %s%i, xper: %i, yper: %i\n",
           width, height, xsign, xoff, ysign, yoff, xper, yper);

    if (width > 0) *w = width;
    if (height > 0) *h = height;
    // A minus counts from the far edge, so the final width must be known: 640 wide on 1920 with
    // "-10" gives 1270.
    if (xoff != unset && xsign[0] == '-') xoff = scrw - *w - xoff;
    if (yoff != unset && ysign[0] == '-') yoff = scrh - *h - yoff;
    // A percentage divides the free room: 50 centres the window. The unset value fails the range
    // test, as does 101.
    if (xper >= 0 && xper <= 100) xoff = int(float(scrw - *w) * (float(xper) / 100));
    if (yper >= 0 && yper <= 100) yoff = int(float(scrh - *h) * (float(yper) / 100));
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "geometry set to width: %i,height: %i, xoff: %i, yoff: %i, xper: %i, yper: %i\n",
           width, height, xoff, yoff, xper, yper);
    if (xoff != unset && x) *x = xoff;
    if (yoff != unset && y) *y = yoff;
    geometry_wh_changed = width > 0 || height > 0;
    geometry_xy_changed = xoff != unset || yoff != unset;
    return true;
}
