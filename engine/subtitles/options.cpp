/*
 * Defines the variables that options.h declares and gives them their values from before any option
 * is read. Those without a value here start at zero or empty, as variables outside functions do.
 */
#include "engine/subtitles/options.h"

#include "engine/subtitles/subtitles.h"

int osd_level = 1;
int sub_auto = 1;
std::vector<std::string> sub_name, sub_paths;
int sub_match_fuzziness;
int sub_dump_type;
int suboverlap_enabled = 1;
int keeps_text_tags;

int ass_enabled;
int ass_top_margin, ass_bottom_margin;
int ass_use_margins;
// 7 is 3 + 4: native hinting, and just for pictures that aren't scaled later.
int ass_hinting = 7;
int extract_embedded_fonts = 1;
float ass_font_scale = 1, ass_line_spacing;
std::string ass_color, ass_border_color;
std::string ass_styles_file;
std::vector<std::string> ass_force_style_list;

std::string font_name, sub_font_name;
int font_fontconfig = 1;
int subtitle_autoscale = 3;
float osd_font_scale_factor = 4;
float subtitle_font_thickness = 2, subtitle_font_radius = 2;
float font_factor = 0.75f;
std::string subtitle_font_encoding;
int sub_utf8 = 1, sub_unicode;

int subtitle_width_percent = 100;
int sub_bg_color, sub_bg_alpha;
int progbar_align = 50;

int drawn_subtitle_scaling = 3, spu_alignment = -1;
float spu_gaussvar = 1;
std::string spudec_ifo, vobsub_index_file;

int teletext_page, teletext_format, teletext_half;

float sub_fps;
// Both start with the values given in the struct, so they are equal at first.
subtitle_look_t subtitle_look, default_subtitle_look;
