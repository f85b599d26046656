#include "engine/subtitles/options.h"

int osd_level = 1;
int sub_auto = 1;
std::string ass_color, ass_border_color;
float text_font_scale_factor = 3.5f;
float osd_font_scale_factor = 6;
