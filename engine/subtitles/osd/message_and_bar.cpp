// What the engine itself has to say over the picture: a line of text, and a bar that shows a value.
#include <algorithm>

#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd_object.h"

// Goes through the text twice: the first pass measures, since the planes can be allocated only
// when the size is known, and the second merges the glyphs.
void lay_out_message(osd_obj_t& object) {
    constexpr int left = 20, top = 10;
    font_desc_t* const font = vo_osd_text.empty() ? nullptr : vo_font();
    if (!font) return;
    std::vector<std::pair<const glyph_t*, int>> placed;
    int x = left, height = 0;
    for (const int code : utf8_codes(vo_osd_text)) {
        // A glyph that begins inside the frame is taken whole, so the box may reach past the right
        // edge. Negative widths from a font could lead x below 0.
        if (x >= object.dxs || x < 0) break;
        const glyph_t& glyph = font->glyph(code);
        placed.emplace_back(&glyph, x);
        x += glyph.width + font->charspace;
        height = std::max(height, glyph.planes.h);
    }
    object.allocate({left, top, x - font->charspace, top + height});
    for (const auto& [glyph, place] : placed) object.merge(glyph->planes, place, top);
}

void lay_out_progress_bar(osd_obj_t& object) {
    font_desc_t* const font = vo_osd_progbar_type < 0 ? nullptr : vo_font();
    if (!font) return;
    // An empty glyph takes the symbol's place, so that the sums below need no special case.
    const glyph_t none;
    const glyph_t &start = font->glyph(OSD_PB_START), &end = font->glyph(OSD_PB_END);
    const glyph_t &reached = font->glyph(OSD_PB_0), &ahead = font->glyph(OSD_PB_1);
    const glyph_t& symbol = vo_osd_progbar_type > 0 ? font->glyph(vo_osd_progbar_type) : none;

    const int delimiters = start.width + end.width + font->charspace;
    // Bar and ends together take two thirds of the frame. With 720 pixels, ends of 30 and cells of
    // 12 this is 450, which gives 37 cells and x = 123.
    const int width = (2 * object.dxs - 3 * delimiters) / 3;
    const int cell_width = reached.width + font->charspace;
    // Also guards the division below, as a font may have a negative charspace.
    if (cell_width <= 0 || width < cell_width) return;
    const int cells = width / cell_width;
    int x = (object.dxs - cells * cell_width - delimiters) / 2;
    const int y = (object.dys - font->height) * progbar_align / 100;
    const int left = symbol.width ? std::max(x - symbol.width - font->spacewidth, 0) : x;
    const int height = std::max({start.planes.h, end.planes.h, reached.planes.h, ahead.planes.h, symbol.planes.h});
    object.allocate({left, y, x + width + delimiters, y + height});

    object.merge(symbol.planes, left, y);
    object.merge(start.planes, x, y);
    x += start.width + font->charspace;
    // Rounds up, so that any value above 0 fills a cell. Of 37 cells, 1 fills one, 128 fills 19
    // and 255 all.
    const int full = (std::clamp(vo_osd_progbar_value, 0, 256) * cells + 255) / 256;
    for (int i = 0; i < cells; i++, x += cell_width) object.merge((i < full ? reached : ahead).planes, x, y);
    object.merge(end.planes, x, y);
}
