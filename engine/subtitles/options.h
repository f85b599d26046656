// How subtitles and texts over the picture look, as the options say. Engine thread only.
#pragma once
#include <string>

extern int osd_level;                            // 0: the engine shows no texts of its own
extern int sub_auto;                             // look for subtitle files beside the film
extern std::string ass_color, ass_border_color;  // hexadecimal RRGGBBAA, AA the transparency; empty: the usual ones
extern float text_font_scale_factor;             // percent of the picture
extern float osd_font_scale_factor;
