// Fonts that FreeType scales: a face for the text, found by fontconfig, and our own for the symbols.
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cmath>

#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd_object.h"

namespace {

// Codes below the space are symbols and are looked up from here on in the symbol face: code 5 is
// U+E005.
constexpr int first_symbol = 0xE000;
constexpr double largest_cell = 4;  // in ems to each side; damaged fonts claim anything

// Null until init_freetype succeeds and again after done_freetype. Every face in this file is
// opened from it.
FT_Library library;

bool init_freetype() {
    if (library) return true;
    if (FT_Init_FreeType(&library)) {
        mp_msg(MSGT_OSD, MSGL_ERR, "Init_FreeType failed.\n");
        // Keeps the null test above truthful, so that a later call tries again.
        library = nullptr;
        return false;
    }
    mp_msg(MSGT_OSD, MSGL_V, "init_freetype\n");
    return true;
}

// Rounds FreeType's 26.6 fixed point to the nearest pixel: 100 is (100 + 32) >> 6 = 2. The clamp
// keeps absurd metrics from asking for enormous cells.
int pixels(FT_Pos sixty_fourths) {
    return int(std::clamp<FT_Pos>((sixty_fourths + 32) >> 6, -1024, 1024));
}

struct face_deleter {
    void operator()(FT_Face face) const { FT_Done_Face(face); }
};
using face_ptr = std::unique_ptr<FT_FaceRec, face_deleter>;

// A face at its size, and the cell that holds any of its glyphs with the rim.
struct sized_face {
    face_ptr face;
    // `baseline` counts rows from the top of the cell down, with the margin included.
    int width = 0, height = 0, baseline = 0;
};

// For bitmap fonts, which come in a few sizes only. The nearest height wins, and of two equally
// near the one listed first.
void choose_fixed_size(FT_Face face, double size) {
    int nearest = 0;
    for (int i = 0; i < face->num_fixed_sizes; i++)
        if (std::abs(face->available_sizes[i].height - size) < std::abs(face->available_sizes[nearest].height - size))
            nearest = i;
    if (FT_Select_Size(face, nearest)) mp_msg(MSGT_OSD, MSGL_WARN, "FT_Set_Pixel_Sizes failed.\n");
    mp_msg(MSGT_OSD, MSGL_WARN, "Selected font is not scalable. Using ppem=%i.\n", face->size->metrics.y_ppem);
}

std::nullopt_t refuse(const char* why) {
    mp_msg(MSGT_OSD, MSGL_ERR, "%s\n", why);
    return std::nullopt;
}

// Takes the face over, so each refusal also closes it. Success returns the face with its size set,
// and the measures of a cell that has `margin` pixels to spare on every side for the outline.
std::optional<sized_face> prepare_font(face_ptr face, double size, int margin) {
    if (FT_Select_Charmap(face.get(), FT_ENCODING_UNICODE)) {
        mp_msg(MSGT_OSD, MSGL_WARN, "Unicode charmap not available for this font. Very bad!\n");
        // Without a Unicode map, the face's first map is used, and codes are then looked up in
        // whatever numbering that map has.
        if (!face->num_charmaps || FT_Set_Charmap(face.get(), face->charmaps[0]))
            return refuse("No charmaps! Strange.");
    }
    if (FT_IS_FIXED_WIDTH(face.get())) mp_msg(MSGT_OSD, MSGL_V, "Selected font is fixed-width.\n");
    int top, bottom, width;
    if (FT_IS_SCALABLE(face.get()) && face->units_per_EM) {
        // The size goes in as 64ths. A width of 0 means the same as the height, and a resolution
        // of 0 means 72 dpi, at which a point is a pixel.
        if (FT_Set_Char_Size(face.get(), 0, int(size * 64 + 0.5), 0, 0))
            mp_msg(MSGT_OSD, MSGL_WARN, "FT_Set_Char_Size failed.\n");
        const auto scaled = [&](FT_Pos units) {
            return std::clamp(double(units) / face->units_per_EM, -largest_cell, largest_cell) * size;
        };
        // The added pixels make up for rounding and truncation. At size 20 with 1000 units per em,
        // yMax 950 and yMin -250 give top 20 and bottom -6, so 26 rows before the margins.
        top = int(scaled(face->bbox.yMax) + 1);
        bottom = int(scaled(face->bbox.yMin) - 1);
        width = int(scaled(face->bbox.xMax - face->bbox.xMin) + 3);
    } else {
        choose_fixed_size(face.get(), size);
        const FT_Size_Metrics& metrics = face->size->metrics;
        top = pixels(metrics.ascender);
        bottom = pixels(metrics.descender);
        width = pixels(metrics.max_advance);
    }
    if (width <= 0) return refuse("Wrong bounding box, width <= 0 !");
    if (top <= bottom) return refuse("Something went wrong. Use the source!");
    return sized_face{std::move(face), width + 2 * margin, top - bottom + 2 * margin, top + margin};
}

// Copies coverage into the brightness plane with the bitmap's corner at `left`, `top`. Both may be
// negative or reach too far; the loop bounds cut off what misses the cell. Other pixel formats
// leave the cell blank.
void paste(const FT_Bitmap& bitmap, osd_planes& cell, int left, int top) {
    const bool one_bit = bitmap.pixel_mode == FT_PIXEL_MODE_MONO;
    if ((!one_bit && bitmap.pixel_mode != FT_PIXEL_MODE_GRAY) || bitmap.pitch <= 0) return;
    for (int y = std::max(-top, 0); y < std::min(int(bitmap.rows), cell.h - top); y++) {
        const uint8_t* const row = bitmap.buffer + ptrdiff_t(y) * bitmap.pitch;
        // One-bit rows hold the leftmost pixel in the highest bit: x = 10 tests bit 0x20 of byte
        // 1.
        for (int x = std::max(-left, 0); x < std::min(int(bitmap.width), cell.w - left); x++)
            cell.brightness[cell.at(left + x, top + y)] = one_bit ? (row[x / 8] << x % 8 & 0x80 ? 255 : 0) : row[x];
    }
}

// Draws codes from the space up with the text face and lower ones with the symbol face. Without a
// text face only symbols can be had. Glyph widths include the margin on both sides, and the
// negative `charspace` takes it back, so that neighbouring outlines overlap and letters keep their
// natural distance.
class outline_font : public font_desc_t {
  public:
    outline_font(std::optional<sized_face> text, sized_face symbols, int margin)
        : text_(std::move(text)), symbols_(std::move(symbols)), margin_(margin) {
        const sized_face& leading = text_ ? *text_ : symbols_;
        FT_Face face = leading.face.get();
        const bool has_blank = !FT_Load_Char(face, ' ', FT_LOAD_DEFAULT);
        if (!has_blank) mp_msg(MSGT_OSD, MSGL_WARN, "spacewidth set to default.\n");
        // Layout adds `charspace` after a space too, so the margins cancel out: advance 6 and
        // margin 3 give 12, and 12 - 6 is 6 again.
        spacewidth = (has_blank ? pixels(face->glyph->advance.x) : 20) + 2 * margin;
        charspace = -2 * margin;
        height = std::max(pixels(face->size->metrics.height), 1);
        // How many rows of a cell lie above the ascender. Teletext skips them to fit letters into
        // its lower cells: baseline 23 and ascender 18 give 5.
        first_row = std::max(leading.baseline - pixels(face->size->metrics.ascender), 0);
    }

    int kerning(int previous, int code) override {
        FT_Vector distance;
        // Also covers the start of a line, where callers pass -1 as the previous code.
        if (!text_ || previous <= ' ' || code <= ' ' || !FT_HAS_KERNING(text_->face.get())) return 0;
        if (FT_Get_Kerning(text_->face.get(), index_of(previous), index_of(code), FT_KERNING_DEFAULT, &distance))
            return 0;
        return pixels(distance.x);
    }

  private:
    FT_UInt index_of(int code) const { return FT_Get_Char_Index(text_->face.get(), FT_ULong(code)); }

    std::optional<glyph_t> render_one_glyph(int code) override {
        const bool is_symbol = code < ' ';
        if (!is_symbol && !text_) return std::nullopt;
        const sized_face& sized = is_symbol ? symbols_ : *text_;
        FT_Face face = sized.face.get();
        const FT_UInt index = is_symbol ? FT_Get_Char_Index(face, FT_ULong(first_symbol + code)) : index_of(code);
        if (!index) {
            mp_msg(MSGT_OSD, MSGL_V, "Glyph for char 0x%02x|U+%04X|%c not found.\n", code, code,
                   code >= ' ' && code < 127 ? code : '.');
            return std::nullopt;
        }
        if (FT_Load_Glyph(face, index, FT_LOAD_DEFAULT)) {
            mp_msg(MSGT_OSD, MSGL_WARN, "FT_Load_Glyph 0x%02x (char 0x%04x) failed.\n", index, code);
            return std::nullopt;
        }
        const FT_GlyphSlotRec& drawn = *face->glyph;
        // Glyph metrics are in 64ths of a pixel, hence the factor.
        if (drawn.metrics.width > 64 * sized.width) mp_msg(MSGT_OSD, MSGL_WARN, "glyph too wide!\n");
        if (FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL)) {
            mp_msg(MSGT_OSD, MSGL_WARN, "FT_Render_Glyph 0x%04x (char 0x%04x) failed.\n", index, code);
            return std::nullopt;
        }
        // The advance decides the width, not the ink, so paste cuts off ink that reaches beyond
        // the advance and its margins.
        glyph_t glyph = {.width = std::clamp(pixels(drawn.advance.x) + 2 * margin_, 0, sized.width)};
        glyph.planes.allocate(glyph.width, sized.height);
        // `bitmap_top` counts upwards from the baseline and rows count downwards: baseline 23 and
        // top 14 put the first bitmap row at row 9.
        paste(drawn.bitmap, glyph.planes, margin_ + drawn.bitmap_left, sized.baseline - drawn.bitmap_top);
        // paste fills in brightness alone. Transparency is still 0 everywhere, which would count
        // as uncovered, until the steps below have run.
        make_outline(glyph.planes, subtitle_font_thickness, subtitle_font_radius);
        coverage_to_transparency(glyph.planes, font_factor);
        return glyph;
    }

    std::optional<sized_face> text_;
    sized_face symbols_;
    int margin_;
};

struct font_file {
    std::string path;
    int index = 0;
};

// Fontconfig answers with the closest font it has, not necessarily the one named, so the result is
// also checked for being scalable. A missing property keeps its default: index 0, not scalable.
std::optional<font_file> scalable_match(const std::string& name) {
    using pattern_ptr = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;
    const pattern_ptr wanted(FcNameParse(reinterpret_cast<const FcChar8*>(name.c_str())), FcPatternDestroy);
    if (!wanted) return std::nullopt;
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    FcResult result;
    const pattern_ptr found(FcFontMatch(nullptr, wanted.get(), &result), FcPatternDestroy);
    FcBool scalable = FcFalse;
    FcChar8* path = nullptr;
    if (!found || FcPatternGetString(found.get(), FC_FILE, 0, &path) != FcResultMatch) return std::nullopt;
    // The string belongs to the pattern, so it is copied here, before `found` goes away.
    font_file file = {reinterpret_cast<const char*>(path)};
    FcPatternGetInteger(found.get(), FC_INDEX, 0, &file.index);
    FcPatternGetBool(found.get(), FC_SCALABLE, 0, &scalable);
    return scalable ? std::optional(file) : std::nullopt;
}

// Tries the match, or else `name` itself as a path, then the user's file and the installed one.
// The first that opens wins; null when none does.
face_ptr load_sub_face(const std::string& name) {
    std::optional<font_file> match;
    if (font_fontconfig > 0) {
        if (!name.empty()) match = scalable_match(name);
        if (!match) match = scalable_match("sans-serif");
        if (!match) mp_msg(MSGT_OSD, MSGL_ERR, "Fontconfig failed to select a font. Trying without fontconfig...\n");
    }
    const font_file files[] = {
        match.value_or(font_file{name}), {config_file("subfont.ttf")}, {"/usr/local/share/tovarin/subfont.ttf"}};
    FT_Face face = nullptr;
    for (const font_file& file : files)
        if (!file.path.empty() && !FT_New_Face(library, file.path.c_str(), file.index, &face)) return face_ptr(face);
    mp_msg(MSGT_OSD, MSGL_ERR,
           "New_Face failed. Maybe the font path is wrong.\nPlease supply the text font file "
           "(~/.tovarin/subfont.ttf).\n");
    return nullptr;
}

}  // namespace

std::unique_ptr<font_desc_t> load_font_ft(const std::string& name, int width, int height, float scale) {
    if (!init_freetype()) return nullptr;
    // The low two bits of `subtitle_autoscale` choose what `scale` is a percentage of: a fixed
    // 100, the height, the width or the diagonal. 5 percent of a height of 720 is 36 pixels;
    // results are held between 5 and 128.
    const double measures[] = {100, double(height), double(width), std::hypot(width, height)};
    const auto size_at = [&](double percent) {
        return std::clamp(measures[subtitle_autoscale & 3] * percent / 100, 5.0, 128.0);
    };
    // Each part is rounded up by itself: radius 2 and thickness 1.5 make 4.
    const int margin = int(std::ceil(subtitle_font_radius) + std::ceil(subtitle_font_thickness));

    std::optional<sized_face> text, symbols;
    if (face_ptr face = load_sub_face(name)) {
        mp_msg(MSGT_OSD, MSGL_V, "Unicode font: %ld glyphs.\n", face->num_glyphs);
        text = prepare_font(std::move(face), size_at(scale), margin);
        // A text face that opens but cannot be prepared fails the whole load, while a missing one
        // still leaves a font of symbols.
        if (!text) {
            mp_msg(MSGT_OSD, MSGL_ERR, "Cannot prepare subtitle font.\n");
            return nullptr;
        }
    } else {
        mp_msg(MSGT_OSD, MSGL_WARN, "subtitle font: load_sub_face failed.\n");
    }
    FT_Face face = nullptr;
    // FreeType does not copy these bytes but reads them as long as the face lives, so they must
    // outlast the font.
    if (FT_New_Memory_Face(library, symbol_font().data(), FT_Long(symbol_font().size()), 0, &face))
        mp_msg(MSGT_OSD, MSGL_ERR, "New_Memory_Face failed..\n");
    else
        symbols = prepare_font(face_ptr(face), size_at(scale + 1), margin);
    if (!symbols) {
        mp_msg(MSGT_OSD, MSGL_ERR, "Cannot prepare OSD font.\n");
        return nullptr;
    }
    return std::make_unique<outline_font>(std::move(text), std::move(*symbols), margin);
}

// Destroy the fonts first: FreeType closes all faces of the library here, and face_deleter would
// then close them a second time.
void done_freetype() {
    if (library && FT_Done_FreeType(library)) mp_msg(MSGT_OSD, MSGL_ERR, "FT_Done_FreeType failed.\n");
    library = nullptr;
}
