// One object of the on-screen display, for those who lay it out.
#pragma once
#include <string_view>

#include "engine/subtitles/osd/font.h"
#include "engine/subtitles/osd/osd.h"

struct osd_box {
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // the second corner lies outside
    bool empty() const { return x2 <= x1 || y2 <= y1; }
};

struct osd_obj_t {
    osd_type type;
    bool visible = false;
    bool changed = false;  // since it was last drawn
    bool force_update = true;
    int dxs = 0, dys = 0;  // the frame that it is laid out for
    osd_box bbox, old_bbox;
    osd_planes planes;

    void allocate(osd_box box);  // makes it visible there, with nothing but its background
    // Where both cover a pixel, the brighter and the more opaque one counts. What lies outside the box is left out.
    void merge(const osd_planes& glyph, int x, int y);
    void fill(osd_box area, uint8_t brightness, uint8_t transparency);  // covers what is there
};

// Null when there is none.
font_desc_t* vo_font();
font_desc_t* sub_font();

// A byte that begins no character stands for itself.
std::vector<int> utf8_codes(std::string_view text);

// Each finds its object invisible, and leaves it so when there is nothing to show.
void lay_out_message(osd_obj_t& object);
void lay_out_progress_bar(osd_obj_t& object);
void lay_out_subtitle(osd_obj_t& object);
void lay_out_teletext(osd_obj_t& object);
