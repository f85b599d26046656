// The on-screen display: what is drawn into the pictures in shades of grey. Engine thread only.
#pragma once
#include "engine/subtitles/subtitles.h"

enum osd_type { OSDTYPE_OSD = 1, OSDTYPE_SUBTITLE = 2, OSDTYPE_PROGBAR = 3, OSDTYPE_SPU = 4, OSDTYPE_TELETEXT = 6 };

// The text subtitle, null for none. Whoever puts one here keeps it alive until the file ends, and tells of changes.
// Its lines are UTF-8; other bytes count as ISO 8859-1.
extern const subtitle_t* vo_sub;
extern int sub_justify;  // its box begins at the left edge

int vo_osd_changed(int type);                    // has it laid out anew; returns the type of the call before
void set_osd_subtitle(const subtitle_t* entry);  // both of these
