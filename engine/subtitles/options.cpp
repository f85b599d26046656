#include "engine/subtitles/options.h"

#include "engine/subtitles/subtitles.h"

int osd_level = 1;
int sub_auto = 1;
std::string sub_name;
int sub_dump_type;
int suboverlap_enabled = 1;
int sub_no_text_pp;

int ass_enabled;
int ass_top_margin, ass_bottom_margin;
int ass_use_margins;
int ass_hinting = 7;
int extract_embedded_fonts = 1;
float ass_font_scale = 1, ass_line_spacing;
std::string ass_color, ass_border_color;
std::string ass_styles_file;
std::vector<std::string> ass_force_style_list;

std::string font_name, sub_font_name;
int font_fontconfig = 1;
int subtitle_autoscale = 3;
float text_font_scale_factor = 3.5f;
float osd_font_scale_factor = 6;

float sub_fps;
std::string sub_cp;
int sub_visibility = 1;
