// A teletext page on the screen: cells of letters and of mosaics.
#include <algorithm>

#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd_object.h"
#include "engine/subtitles/teletext.h"

namespace {

constexpr uint8_t intensities[8] = {1, 85, 150, 226, 70, 105, 179, 254};  // of the eight colours

// Paints page cells into an object that must already be allocated, since fill reaches only
// existing pixels. Format and flash state are read once, when the painter is made, so both passes
// over a page agree.
class cell_painter {
  public:
    cell_painter(osd_obj_t& object, font_desc_t& font, int width, int height)
        : object_(object), font_(font), width_(width), height_(height) {}

    void paint_ground(const tt_char& cell, int x, int y) {
        fill({x, y, x + width_, y + height_}, grey(cell.bg));
        if (!cell.gfx || !is_lit(cell)) return;
        // The middle row takes what rounding leaves: height 25 gives rows of 8, 9 and 8.
        const int third = (height_ + 1) / 3;
        const int columns[] = {x, x + width_ / 2, x + width_};
        const int rows[] = {y, y + third, y + height_ - third, y + height_};
        const int gap = cell.gfx == TT_SEPARATED;
        // The six low bits are the blocks, left before right and top to bottom: bit 3 is the right
        // block of the middle row.
        for (int bit = 0; bit < 6; bit++) {
            const osd_box block = {columns[bit % 2], rows[bit / 2], columns[bit % 2 + 1], rows[bit / 2 + 1]};
            if (cell.unicode >> bit & 1)
                fill({block.x1 + gap, block.y1 + gap, block.x2 - gap, block.y2 - gap}, grey(cell.fg));
        }
    }

    // After all grounds: letters may be wider than their cells.
    void paint_letter(const tt_char& cell, int x, int y) {
        if (cell.gfx || cell.ctl || cell.unicode <= ' ' || !is_lit(cell)) return;
        const glyph_t& glyph = font_.glyph(int(cell.unicode));
        const osd_planes& letter = glyph.planes;
        // Negative when the letter is wider than the cell, so it spreads evenly to both sides: 20
        // in a cell of 16 starts 2 pixels early.
        x += (width_ - glyph.width) / 2;
        // Edges are mixed here, as fill overwrites what is there. `contrast` may be negative:
        // ground 200 and letter 50 with cover 102 give 200 - 60 = 140.
        const int background = grey(cell.bg), contrast = grey(cell.fg) - background;
        for (int row = 0; row < height_ && font_.first_row + row < letter.h; row++)
            for (int column = 0; column < letter.w; column++)
                if (const int cover = letter.brightness[letter.at(column, font_.first_row + row)])
                    fill({x + column, y + row, x + column + 1, y + row + 1}, background + cover * contrast / 255);
    }

  private:
    bool is_lit(const tt_char& cell) const { return !cell.flh || flash_is_on_; }
    // Scaled down by the transparency to leave room for the picture: at 200, intensity 254 becomes
    // 54, and a white picture adds 199, which stays below 255.
    int grey(int colour) const {
        return (255 - transparency_) * intensities[(inverted_ ? 7 - colour : colour) & 7] / 255;
    }
    void fill(osd_box area, int brightness) { object_.fill(area, uint8_t(brightness), transparency_); }

    osd_obj_t& object_;
    font_desc_t& font_;
    const int width_, height_;
    // Solid cells use 1, because 0 would mean uncovered and let the whole picture through.
    const uint8_t transparency_ = vo_osd_teletext_format & TT_FORMAT_TRANSPARENT ? 200 : 1;
    const bool inverted_ = vo_osd_teletext_format & TT_FORMAT_INVERTED;
    const bool flash_is_on_ = teletext_flash_is_on();
};

}  // namespace

void lay_out_teletext(osd_obj_t& object) {
    font_desc_t* const font =
        vo_osd_teletext_page && vo_osd_teletext_mode && subtitle_look.sub_visibility ? vo_font() : nullptr;
    if (!font) return;
    const int dxs = object.dxs, dys = object.dys;
    const int first_row = vo_osd_teletext_half == TT_BOTTOM_HALF ? 12 : 0;
    const int page_rows = vo_osd_teletext_half ? 12 : TT_ROWS;
    const int height = font->height + 1;
    // Done only while the scale is 1, and the result is below 1, so it does not repeat. Twelve
    // rows of height 50 need 650 with the spare row; a frame of 480 gives about 0.74. The object
    // stays invisible this time.
    if (vo_osd_teletext_scale == 1 && dys < height * (page_rows + 1)) {
        vo_osd_teletext_scale = float(dys) / float(height * (page_rows + 1));
        force_load_font = 1;  // which has everything laid out again
        return;
    }
    // Gives the columns the same share of the frame's width as the rows take of its height. 64
    // bits keep the product from overflowing.
    const int width = int(int64_t(dxs) * height * page_rows / (dys * TT_COLUMNS));
    if (width <= 0 || height <= 0) return;

    const int columns = std::min(TT_COLUMNS, dxs / width), rows = std::min(page_rows, dys / height);
    const int left = (dxs - columns * width) / 2, top = (dys - rows * height) / 2;
    const auto for_each_shown = [&](auto use) {
        for (int row = 0; row < rows; row++)
            for (int column = 0; column < columns; column++)
                if (const tt_char& cell = vo_osd_teletext_page[(first_row + row) * TT_COLUMNS + column]; !cell.hidden)
                    use(cell, left + column * width, top + row * height);
    };
    // Subtitles are a row or two of a page, and between them it is empty.
    osd_box box = {dxs, dys, 0, 0};
    for_each_shown([&](const tt_char&, int x, int y) {
        box = {std::min(box.x1, x), std::min(box.y1, y), std::max(box.x2, x + width), std::max(box.y2, y + height)};
    });
    object.allocate(box);
    cell_painter painter(object, *font, width, height);
    for_each_shown([&](const tt_char& cell, int x, int y) { painter.paint_ground(cell, x, y); });
    for_each_shown([&](const tt_char& cell, int x, int y) { painter.paint_letter(cell, x, y); });
}
