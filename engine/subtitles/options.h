// How subtitles and texts over the picture look, as the options say. Engine thread only.
#pragma once
#include <string>
#include <vector>

extern int osd_level;                       // 0: the engine shows no texts of its own
extern int sub_auto;                        // look for subtitle files beside the film
extern std::vector<std::string> sub_name;   // subtitle files to load with every film
extern std::vector<std::string> sub_paths;  // more folders to look in, from the film's
extern int sub_match_fuzziness;             // 0 files with the film's name, 1 whose names contain it, 2 all
extern int sub_dump_type;                   // save or list those of a file, see dump_subtitles()
extern int suboverlap_enabled;              // entries that overlap: 0 cut, 1 as the format wants it, 2 stacked
extern int keeps_text_tags;                 // leave the tags in SSA and SAMI texts

extern int ass_top_margin, ass_bottom_margin;  // black rows around the picture, for subtitles
extern int ass_use_margins;
extern int ass_hinting;  // bits 0-1: none, light, normal, native; bit 2: only for pictures that aren't scaled later
extern int extract_embedded_fonts;
extern float ass_font_scale, ass_line_spacing;
extern std::string ass_color, ass_border_color;  // hexadecimal RRGGBBAA, AA the transparency; empty: the usual ones
extern std::string ass_styles_file;
extern std::vector<std::string> ass_force_style_list;  // "Style.Field=value"

extern std::string font_name, sub_font_name;
extern int font_fontconfig;          // negative: no font is looked up by its name
extern int subtitle_autoscale;       // text size by the picture's: 1 height, 2 width, 3 diagonal
extern float osd_font_scale_factor;  // percent of the picture
extern float subtitle_font_thickness, subtitle_font_radius;  // of the rim around letters, and of its blur
extern float font_factor;                                    // how dark that rim is
extern std::string subtitle_font_encoding;
extern int sub_utf8, sub_unicode;  // the second: letters of bitmap fonts are pairs of bytes

// On the on-screen display.
extern int subtitle_width_percent;  // percent of the width that lines may take
extern int sub_bg_color, sub_bg_alpha;
extern int progbar_align;  // percent of the height

// Subtitles that are pictures.
extern int
    drawn_subtitle_scaling;  // 0 nearest, 1 and 2 by area, 3 bilinear, 4 Gaussian; plus 16: also at their own size
extern int spu_alignment;    // as `sub_alignment`; -1: where they say
extern float spu_gaussvar;
extern std::string spudec_ifo;         // a DVD's file with their colours
extern std::string vobsub_index_file;  // index for VobSub sets that lack one

extern int teletext_page;  // 0: that of the subtitles
extern int teletext_format, teletext_half;

// What commands can change while a film plays. Each film begins with what the options say.
struct subtitle_look_t {
    int sub_pos = 100;                   // on the on-screen display, in percent of the height
    int sub_alignment = 2;               // what of a text lies there: 0 its top, 1 its middle, 2 its bottom
    float text_font_scale_factor = 3.5;  // percent of the picture
    int forced_subs_only = 0;
    bool sub_visibility = true;
};
extern subtitle_look_t subtitle_look, default_subtitle_look;
