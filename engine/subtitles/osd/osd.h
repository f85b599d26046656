// The on-screen display: a message, a bar, subtitles and a teletext page, drawn into the pictures in shades of grey.
// Each object is laid out when it has changed, and no font is opened until there is text. Engine thread only.
#pragma once
#include <memory>
#include <string>

#include "engine/subtitles/osd/osd_planes.h"
#include "engine/subtitles/subtitles.h"

enum osd_type { OSDTYPE_OSD = 1, OSDTYPE_SUBTITLE = 2, OSDTYPE_PROGBAR = 3, OSDTYPE_SPU = 4, OSDTYPE_TELETEXT = 6 };

// Codes of the fonts' symbols.
enum osd_symbol {
    OSD_PLAY = 1,
    OSD_PAUSE,
    OSD_STOP,
    OSD_REW,
    OSD_FFW,
    OSD_CLOCK,
    OSD_CONTRAST,
    OSD_SATURATION,
    OSD_VOLUME,
    OSD_BRIGHTNESS,
    OSD_HUE,
    OSD_PB_START = 0x10,
    OSD_PB_0,  // a cell of the bar up to its value
    OSD_PB_END,
    OSD_PB_1  // one behind it
};

// The text subtitle, null for none. Whoever puts one here keeps it alive until the file ends, and tells of changes.
// Its lines are UTF-8; other bytes count as ISO 8859-1.
extern const subtitle_t* vo_sub;
extern int sub_justify;  // its box begins at the left edge

extern std::string vo_osd_text;
extern int vo_osd_progbar_type;      // the symbol in front of the bar; 0 none, -1 no bar
extern int vo_osd_progbar_value;     // 0 to 255
extern float vo_osd_teletext_scale;  // by which the font has been shrunk so that a page fits
extern int force_load_font;          // set it when an option of the fonts has changed
extern int vo_osd_changed_flag;      // during a callback: its object has changed since it was last drawn

int vo_osd_changed(int type);                    // has it laid out anew; returns the type of the call before
void set_osd_subtitle(const subtitle_t* entry);  // both of these
// These go away by themselves.
void osd_show_text(const std::string& text, int milliseconds);
void osd_show_bar(int symbol, double fraction, int milliseconds);

void vo_init_osd();    // empties it, for the next file
void free_osd_list();  // and gives back the fonts

// For a frame of `dxs` x `dys`, which no callback is led out of.
int vo_update_osd(int dxs, int dys);  // a bit 1 << type for each object that has changed
void vo_draw_text(int dxs, int dys, const draw_alpha_t& draw_alpha);
// Names the places that were last drawn on and are about to be drawn anew.
void vo_remove_text(int dxs, int dys, const std::function<void(int x, int y, int w, int h)>& clear);
bool vo_osd_check_range_update(int x1, int y1, int x2, int y2);  // does something visible touch this rectangle?

// All that is visible, for another thread to draw later. Null when nothing is; the same one while nothing changes.
osd_layer vo_osd_layer(int dxs, int dys);
extern bool vo_osd_requested;  // set by the device output: no filter has drawn the display into its pictures
