// How subtitles and texts over the picture look, as the options say. Engine thread only.
#pragma once
#include <string>
#include <vector>

extern int osd_level;           // 0: the engine shows no texts of its own
extern int sub_auto;            // look for subtitle files beside the film
extern std::string sub_name;    // subtitle file to load with every film
extern int sub_dump_type;       // save or list those of a file, see dump_subtitles()
extern int suboverlap_enabled;  // entries that overlap: 0 cut, 1 as the format wants it, 2 stacked
extern int sub_no_text_pp;      // leave the tags in SSA and SAMI texts

extern int ass_top_margin, ass_bottom_margin;  // black rows around the picture, for subtitles
extern int ass_use_margins;
extern int ass_hinting;  // bits 0-1: none, light, normal, native; bit 2: only for pictures that aren't scaled later
extern int extract_embedded_fonts;
extern float ass_font_scale, ass_line_spacing;
extern std::string ass_color, ass_border_color;  // hexadecimal RRGGBBAA, AA the transparency; empty: the usual ones
extern std::string ass_styles_file;
extern std::vector<std::string> ass_force_style_list;  // "Style.Field=value"

extern std::string font_name, sub_font_name;
extern int font_fontconfig;           // negative: no font is looked up by its name
extern int subtitle_autoscale;        // text size by the picture's: 1 height, 2 width, 3 diagonal
extern float text_font_scale_factor;  // percent of the picture
extern float osd_font_scale_factor;
