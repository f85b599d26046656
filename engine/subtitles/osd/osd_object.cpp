/*
 * Paints into the planes of one display object and splits UTF-8 text into codes. Layout code calls
 * allocate first, which sets the object's box and sizes its planes. After that, merge and fill
 * take frame coordinates, and for_each_inside cuts their areas to the planes and turns places into
 * indexes.
 */
#include "engine/subtitles/osd/osd_object.h"

#include <algorithm>
#include <bit>

#include "engine/subtitles/options.h"

namespace {

// Calls `paint(place in the planes, x, y)` for the pixels of the area that the planes have.
template <class Paint>
void for_each_inside(const osd_planes& planes, osd_box area, Paint paint) {
    const int right = std::min(area.x2, planes.x + planes.w), bottom = std::min(area.y2, planes.y + planes.h);
    for (int y = std::max(area.y1, planes.y); y < bottom; y++)
        for (int x = std::max(area.x1, planes.x); x < right; x++) paint(planes.at(x - planes.x, y - planes.y), x, y);
}

}  // namespace

void osd_obj_t::allocate(osd_box box) {
    // A box wholly outside the frame comes out empty here, so the object stays hidden and its
    // planes hold no pixels.
    bbox = {std::max(box.x1, 0), std::max(box.y1, 0), std::min(box.x2, dxs), std::min(box.y2, dys)};
    visible = !bbox.empty();
    planes.x = bbox.x1;
    planes.y = bbox.y1;
    planes.allocate(bbox.x2 - bbox.x1, bbox.y2 - bbox.y1, uint8_t(sub_bg_color), uint8_t(sub_bg_alpha));
}

void osd_obj_t::merge(const osd_planes& glyph, int x, int y) {
    for_each_inside(planes, {x, y, x + glyph.w, y + glyph.h}, [&](size_t at, int column, int row) {
        const size_t from = glyph.at(column - x, row - y);
        planes.brightness[at] = std::max(planes.brightness[at], glyph.brightness[from]);
        uint8_t& there = planes.transparency[at];
        // 0 means uncovered, not opaque, hence the extra tests: 200 over 0 gives 200, 1 over 200
        // gives 1, and 0 over 1 leaves 1.
        if (const uint8_t its = glyph.transparency[from]; its && (!there || its < there)) there = its;
    });
}

void osd_obj_t::fill(osd_box area, uint8_t brightness, uint8_t transparency) {
    for_each_inside(planes, area, [&](size_t at, int, int) {
        planes.brightness[at] = brightness;
        planes.transparency[at] = transparency;
    });
}

std::vector<int> utf8_codes(std::string_view text) {
    std::vector<int> codes;
    for (size_t i = 0; i < text.size();) {
        const uint8_t first = uint8_t(text[i]);
        // The leading ones of the first byte give the length: C3 A9 has two, so its code is 3 << 6
        // | 0x29 = E9. An ASCII byte has none and is stored as it is.
        const size_t length = size_t(std::countl_one(first));
        bool valid = length >= 2 && length <= 4 && i + length <= text.size();
        int code = valid ? first & 0x7F >> length : 0;
        for (size_t k = 1; valid && k < length; k++) {
            valid = (text[i + k] & 0xC0) == 0x80;
            code = code << 6 | (text[i + k] & 0x3F);
        }
        codes.push_back(valid ? code : first);
        i += valid ? length : 1;
    }
    return codes;
}
