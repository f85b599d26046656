// Teletext of digital television: the decoder, and the page that the on-screen display shows. Engine thread only.
#pragma once
#include <cstdint>

inline constexpr int TT_ROWS = 25, TT_COLUMNS = 40;
inline constexpr int TT_UNIT_SIZE = 44;  // bytes of a line as DVB sends it

enum tt_graphics : uint8_t { TT_TEXT, TT_CONTIGUOUS, TT_SEPARATED };
struct tt_char {
    uint32_t unicode = ' ';  // for graphics: six blocks, the lowest bit at the top left
    uint8_t fg = 7, bg = 0;
    tt_graphics gfx = TT_TEXT;
    bool flh = false, hidden = true, ctl = false;  // flashes, lets the film through, is a control character
    bool operator==(const tt_char&) const = default;
};
enum tt_half { TT_WHOLE_PAGE, TT_TOP_HALF, TT_BOTTOM_HALF };
enum tt_format { TT_FORMAT_TRANSPARENT = 1, TT_FORMAT_INVERTED = 2 };  // bits

struct tt_stream_props {
    int page = 0;  // such as 0x888; 0: the first page of subtitles that comes
    int format = 0, half = TT_WHOLE_PAGE;
};

enum teletext_command {
    TV_VBI_CONTROL_GET_MODE = 1296,       // int*: 0 while there is no page
    TV_VBI_CONTROL_GET_FORMAT = 1305,     // int*
    TV_VBI_CONTROL_GET_HALF_PAGE = 1308,  // int*
    TV_VBI_CONTROL_IS_CHANGED = 1344,     // int*
    TV_VBI_CONTROL_MARK_UNCHANGED = 1345,
    TV_VBI_CONTROL_GET_VBIPAGE = 1362,  // const tt_char**: valid until the decoder stops
    TV_VBI_CONTROL_START = 1364,        // void**: in a tt_stream_props, out the decoder
    TV_VBI_CONTROL_STOP = 1365,         // and frees it
    TV_VBI_CONTROL_DECODE_DVB = 1368,   // TT_UNIT_SIZE bytes
};
inline constexpr int VBI_CONTROL_TRUE = 1, VBI_CONTROL_FALSE = 0;
// Starting fails, after a message, when the library for it isn't installed.
int teletext_control(void* decoder, int command, void* argument);

extern const tt_char* vo_osd_teletext_page;  // its cells row by row; null for none
extern int vo_osd_teletext_half, vo_osd_teletext_mode, vo_osd_teletext_format;
void update_teletext(void* decoder);  // hands them a page that has changed; null takes it off the screen
bool teletext_flash_is_on();
