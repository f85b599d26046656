/*
 * Decodes teletext lines with libzvbi and hands the page to the on-screen display. Each line goes
 * in by teletext_control() and vbi_decode(), which calls take_page() when a page is complete; that
 * turns it into the decoder's own cells. update_teletext() then publishes a pointer to these cells
 * together with the page's settings, if something has changed since the last time. The pointer is
 * valid until the decoder is stopped, which takes the page off the screen first.
 */
#include "engine/subtitles/teletext.h"

#include <dlfcn.h>
#include <libzvbi.h>

#include <algorithm>
#include <array>
#include <bit>
#include <memory>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/osd/osd.h"

const tt_char* vo_osd_teletext_page;
int vo_osd_teletext_half, vo_osd_teletext_mode, vo_osd_teletext_format;

namespace {

// Few films have teletext, so the library is loaded with the first of them.
void* zvbi_function(const char* name) {
    static void* const library = dlopen("libzvbi.so.0", RTLD_LAZY | RTLD_LOCAL);
    return library ? dlsym(library, name) : nullptr;
}
#define zvbi(function) reinterpret_cast<decltype(&function)>(zvbi_function(#function))

// Its address is registered with the library and its cells are shown from outside, so it must not
// be moved or copied once started.
struct teletext_decoder {
    tt_stream_props props;
    vbi_decoder* vbi = nullptr;
    std::array<tt_char, TT_ROWS * TT_COLUMNS> cells;
    bool has_page = false, changed = false;
    bool flashes = false, flash_was_on = false;
};

uint8_t reversed(uint8_t byte) {
    int result = 0;
    for (int bit = 0; bit < 8; bit++) result |= (byte >> bit & 1) << (7 - bit);
    return uint8_t(result);
}

// The four bits in a byte that survives one wrong bit; negative with more.
int unhammed(uint8_t byte) {
    // Two codes differ in at least four bits, so a byte with one wrong bit is near to just one of
    // them.
    constexpr uint8_t codes[16] = {0x15, 0x02, 0x49, 0x5E, 0x64, 0x73, 0x38, 0x2F,
                                   0xD0, 0xC7, 0x8C, 0x9B, 0xA1, 0xB6, 0xFD, 0xEA};
    for (int value = 0; value < 16; value++)
        if (std::popcount(uint8_t(codes[value] ^ byte)) <= 1) return value;
    return -1;
}

// The number of the page that this line is the heading of, when that is one of subtitles; else 0.
int subtitle_page_of(const uint8_t* line) {
    int nibbles[8];
    std::transform(line, line + 8, nibbles, unhammed);
    const bool is_heading = nibbles[0] < 8 && nibbles[1] == 0;
    if (std::ranges::min(nibbles) < 0 || !is_heading || nibbles[2] > 9 || nibbles[3] > 9 || !(nibbles[7] & 8)) return 0;
    // Hundreds of 0 stand for 8, so with 8 as both units and tens the result is 0x888. Each
    // decimal digit has four bits, which is how libzvbi numbers pages.
    return (nibbles[0] ? nibbles[0] : 8) << 8 | nibbles[3] << 4 | nibbles[2];
}

tt_char cell_of(const vbi_char& letter) {
    tt_char cell = {.unicode = letter.unicode,
                    .fg = uint8_t(letter.foreground & 7),
                    .bg = uint8_t(letter.background & 7),
                    .flh = bool(letter.flash),
                    .hidden = letter.opacity == VBI_TRANSPARENT_SPACE};
    // Large letters are drawn at the usual size, in the first of their cells.
    if (letter.conceal || letter.size > VBI_DOUBLE_SIZE) cell.unicode = ' ';
    // The lower cells of a large letter are blank now; unless they are opaque they let the film
    // through.
    if (letter.size >= VBI_OVER_BOTTOM) cell.hidden |= letter.opacity != VBI_OPAQUE;
    if (cell.unicode >= 0xEE00 && cell.unicode <= 0xEE7F) {
        cell.gfx = cell.unicode & 0x20 ? TT_CONTIGUOUS : TT_SEPARATED;
        // Bit 0x40 moves down into the place of 0x20: 0xEE75 becomes 0x35, contiguous. The kind
        // must be read before, as this overwrites it.
        cell.unicode = (cell.unicode & 0x1F) | (cell.unicode & 0x40) >> 1;
    }
    return cell;
}

void take_page(vbi_event* event, void* user) {
    auto& decoder = *static_cast<teletext_decoder*>(user);
    if (event->ev.ttx_page.pgno != decoder.props.page) return;
    const auto page = std::make_unique<vbi_page>();
    if (!zvbi(vbi_fetch_vt_page)(decoder.vbi, page.get(), event->ev.ttx_page.pgno, event->ev.ttx_page.subno,
                                 VBI_WST_LEVEL_1p5, TT_ROWS, false))
        return;
    const auto before = decoder.cells;
    // Changed in place, so a page already on display shows the new cells too. What the new page
    // doesn't cover becomes hidden blanks.
    decoder.cells = {};
    // The source may be wider than 40 columns, so each side has its own row length.
    for (int row = 0; row < std::min(page->rows, TT_ROWS); row++)
        for (int column = 0; column < std::min(page->columns, TT_COLUMNS); column++)
            decoder.cells[size_t(row * TT_COLUMNS + column)] = cell_of(page->text[row * page->columns + column]);
    zvbi(vbi_unref_page)(page.get());
    decoder.flashes = std::ranges::any_of(decoder.cells, &tt_char::flh);
    decoder.has_page = true;
    decoder.changed |= decoder.cells != before;
}

// The argument brings the properties in and, only on success, takes the decoder out.
int start(void*& argument) {
    auto decoder = std::make_unique<teletext_decoder>();
    decoder->props = *static_cast<const tt_stream_props*>(argument);
    if (zvbi_function("vbi_decoder_new")) decoder->vbi = zvbi(vbi_decoder_new)();
    if (!decoder->vbi) {
        mp_msg(MSGT_TELETEXT, MSGL_ERR, "Teletext needs the library libzvbi.\n");
        return VBI_CONTROL_FALSE;
    }
    zvbi(vbi_event_handler_register)(decoder->vbi, VBI_EVENT_TTX_PAGE, take_page, decoder.get());
    argument = decoder.release();
    return VBI_CONTROL_TRUE;
}

void decode_unit(teletext_decoder& decoder, const uint8_t* unit) {
    vbi_sliced line = {.id = VBI_SLICED_TELETEXT_B};
    std::transform(unit + 2, unit + TT_UNIT_SIZE, line.data, reversed);  // behind its line number and framing code
    // Before decoding, so that the page begun by this very line is the one awaited. Lines that
    // head no subtitle page give 0, and the search goes on.
    if (!decoder.props.page) decoder.props.page = subtitle_page_of(line.data);
    zvbi(vbi_decode)(decoder.vbi, &line, 1, 0);
}

}  // namespace

int teletext_control(void* handle, int command, void* argument) {
    if (command == TV_VBI_CONTROL_START) return start(*static_cast<void**>(argument));
    if (!handle) return VBI_CONTROL_FALSE;
    auto& decoder = *static_cast<teletext_decoder*>(handle);
    const auto answer = [&](int value) {
        *static_cast<int*>(argument) = value;
        return VBI_CONTROL_TRUE;
    };
    switch (command) {
        case TV_VBI_CONTROL_GET_MODE:
            return answer(decoder.has_page);
        case TV_VBI_CONTROL_GET_FORMAT:
            return answer(decoder.props.format);
        case TV_VBI_CONTROL_GET_HALF_PAGE:
            return answer(decoder.props.half);
        case TV_VBI_CONTROL_IS_CHANGED:
            // A page that flashes has also changed when the flash has turned since it was last
            // marked.
            return answer(decoder.changed || (decoder.flashes && decoder.flash_was_on != teletext_flash_is_on()));
        case TV_VBI_CONTROL_MARK_UNCHANGED:
            decoder.changed = false;
            decoder.flash_was_on = teletext_flash_is_on();
            return VBI_CONTROL_TRUE;
        case TV_VBI_CONTROL_GET_VBIPAGE:
            *static_cast<const tt_char**>(argument) = decoder.cells.data();
            return VBI_CONTROL_TRUE;
        case TV_VBI_CONTROL_DECODE_DVB:
            decode_unit(decoder, static_cast<const uint8_t*>(argument));
            return VBI_CONTROL_TRUE;
        case TV_VBI_CONTROL_STOP:
            // The display points into the cells that are freed below.
            if (vo_osd_teletext_page == decoder.cells.data()) update_teletext(nullptr);
            zvbi(vbi_decoder_delete)(decoder.vbi);
            delete &decoder;
            return VBI_CONTROL_TRUE;
        default:
            return VBI_CONTROL_FALSE;
    }
}

void update_teletext(void* decoder) {
    // Without a decoder the question isn't answered, so 1 stands and the page is cleared.
    int changed = 1;
    teletext_control(decoder, TV_VBI_CONTROL_IS_CHANGED, &changed);
    if (!changed) return;
    vo_osd_teletext_page = nullptr;
    teletext_control(decoder, TV_VBI_CONTROL_GET_VBIPAGE, &vo_osd_teletext_page);
    teletext_control(decoder, TV_VBI_CONTROL_GET_HALF_PAGE, &vo_osd_teletext_half);
    teletext_control(decoder, TV_VBI_CONTROL_GET_MODE, &vo_osd_teletext_mode);
    teletext_control(decoder, TV_VBI_CONTROL_GET_FORMAT, &vo_osd_teletext_format);
    teletext_control(decoder, TV_VBI_CONTROL_MARK_UNCHANGED, nullptr);
    vo_osd_changed(OSDTYPE_TELETEXT);
    const auto is_letter = [](const tt_char& cell) { return !cell.hidden && cell.unicode > ' '; };
    // Adds at most 1 for an update, and nothing for a page of blanks or hidden cells.
    if (vo_osd_teletext_page)
        subtitles_shown += std::any_of(vo_osd_teletext_page, vo_osd_teletext_page + TT_ROWS * TT_COLUMNS, is_letter);
}

bool teletext_flash_is_on() {
    return microseconds_now() / 1'000'000 % 2;
}
