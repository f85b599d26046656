// The fonts of the on-screen display: white glyphs with a dark rim. Engine thread only.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

#include "engine/subtitles/osd/osd_planes.h"

struct glyph_t {
    int width = 0;  // the next one begins so much and the font's `charspace` further right
    osd_planes planes;
};

class font_desc_t {
  public:
    virtual ~font_desc_t() = default;

    std::string name;
    int spacewidth = 12, charspace = 2;
    int height = 0;     // of a line
    int first_row = 0;  // of a glyph's planes: above it is only what sticks out of the line

    // Made when first asked for, and valid as long as the font. What the font lacks looks like "_" or "?".
    const glyph_t& glyph(int code);
    virtual int kerning(int previous, int code) { return 0; }

  private:
    virtual std::optional<glyph_t> render_one_glyph(int code) = 0;

    std::unordered_map<int, std::optional<glyph_t>> glyphs_;
    glyph_t blank_;
};

// All give null after a message. The size is `scale` percent of what `subtitle_autoscale` names of the frame.
std::unique_ptr<font_desc_t> load_font(const std::string& name, int width, int height, float scale);  // of either kind
std::unique_ptr<font_desc_t> load_font_ft(const std::string& name, int width, int height, float scale);
std::unique_ptr<font_desc_t> read_font_desc(const std::string& path, float factor);  // a bitmap font
void done_freetype();                                                                // when no font is left

// Gives a glyph its rim: widens and blurs its brightness into its transparency plane, as a coverage from 0 to 255.
void make_outline(osd_planes& glyph, float thickness, float blur_radius);
// Turns such a coverage into what the blenders take; `factor` is how dark a rim is.
void coverage_to_transparency(osd_planes& glyph, float factor);

std::span<const uint8_t> symbol_font();  // TrueType; has each osd_symbol at U+E000 plus its code
