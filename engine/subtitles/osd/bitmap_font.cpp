// Fonts of ready-made pictures: a text "font.desc" names strips of glyphs, and the columns of each glyph in them.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/base/byte_reader.h"
#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/font.h"
#include "engine/subtitles/whole_file.h"

namespace {

// Limits on what a font's files may ask for. A longer line is cut at 1019 bytes, a ninth token is
// dropped, and a 17th strip makes the whole font fail.
constexpr size_t largest_file = 64 << 20, longest_line = 1019, most_tokens = 8, most_strips = 16;
constexpr int largest_glyph = 1024;  // pixels, each way

struct raw_image {
    int w = 0, h = 0;
    std::vector<uint8_t> pixels;  // a byte each
};

// Reads a header of 32 bytes, then 3 bytes for each colour of a palette, then the pixels. A 16-bit
// width of 0 means that the 32-bit one at the end of the header counts.
std::optional<raw_image> load_raw(const std::string& path) {
    const std::string file = read_whole_file(path, largest_file);
    byte_reader bytes(bytes_of(file));
    if (bytes.text(6) != "mhwanh") return std::nullopt;
    bytes.skip(2);
    const uint32_t short_width = bytes.be16(), height = bytes.be16(), colours = bytes.be16();
    bytes.skip(14);
    const uint32_t long_width = bytes.be32();
    // A pixel takes one byte with a palette and three without. Both factors are 64 bits wide so
    // that the product below cannot overflow.
    const uint64_t width = short_width ? short_width : long_width, depth = colours ? 1 : 3;
    bytes.skip(3 * colours);
    const auto pixels = bytes.bytes(width * height * depth);
    if (pixels.empty() || colours > 256 || height > largest_glyph) return std::nullopt;
    raw_image image = {int(width), int(height)};
    // Keeps the palette index itself, or the first of the three bytes. A 300 x 20 picture without
    // a palette has 18000 bytes here and leaves 6000.
    for (size_t i = 0; i < pixels.size(); i += depth) image.pixels.push_back(pixels[i]);
    mp_msg(MSGT_OSD, MSGL_DBG2, "RAW: %s  %d x %d, %d colors\n", path.c_str(), image.w, image.h, colours);
    return image;
}

// Splits a line at blanks and tabs. Quotes may open and close inside a token and are left out of
// it, so "a b"c is the single token a bc, and '' is an empty one.
std::vector<std::string> tokens_of(std::string_view line) {
    std::vector<std::string> tokens;
    bool in_token = false;
    char quote = 0;
    for (const char c : line.substr(0, longest_line)) {
        // A carriage return or zero byte ends the line even within quotes. A semicolon or # does
        // so only outside them, so a glyph line for either must quote it or give its code.
        if (c == '\r' || c == '\0' || (!quote && (c == ';' || c == '#'))) break;
        if (!quote && (c == ' ' || c == '\t')) {
            in_token = false;
            continue;
        }
        if (!in_token && tokens.size() == most_tokens) break;
        // Only the first character after a gap opens a token, and an opening quote counts as one.
        if (!std::exchange(in_token, true)) tokens.emplace_back();
        if (quote ? c == quote : c == '\'' || c == '"')
            quote = quote ? 0 : c;
        else
            tokens.back() += c;
    }
    return tokens;
}

// Text that is no number gives 0. The limits keep the difference of two results, at most
// 2,000,000,000, within an int.
int number(const std::string& text, int base = 10) {
    return int(std::clamp(std::strtol(text.c_str(), nullptr, base), -1'000'000'000L, 1'000'000'000L));
}

// Filled line by line through take_line(), then checked once by finish(). Only after that may
// glyphs be asked for, since render_one_glyph() relies on both pictures of each strip being there.
class bitmap_font : public font_desc_t {
  public:
    bitmap_font(std::string folder, float factor) : folder_(std::move(folder)), factor_(factor) {}

    // What a line means depends on the section opened last. Lines before the first section, or in
    // one of another name than the four below, are refused.
    bool take_line(const std::vector<std::string>& tokens) {  // false when it makes no sense
        const std::string& key = tokens[0];
        if (tokens.size() == 1 && key.size() > 2 && key.front() == '[' && key.back() == ']') return open_section(key);
        if (section_ == "[fpath]" && tokens.size() == 1) {
            folder_ = key;
            return true;
        }
        if (section_ == "[files]" && tokens.size() == 2) return take_file(key, tokens[1]);
        if (section_ == "[info]" && tokens.size() == 2) return take_info(key, tokens[1]);
        // A character belongs to the newest strip, so there must be one already.
        return section_ == "[characters]" && tokens.size() == 3 && !strips_.empty() && take_character(tokens);
    }

    bool finish() {
        for (size_t i = 0; i < strips_.size(); i++) {
            if (!strips_[i].alpha || !strips_[i].bitmap) {
                mp_msg(MSGT_OSD, MSGL_ERR, "font: Missing bitmap(s) for sub-font #%zu\n", i);
                return false;
            }
            mp_msg(MSGT_OSD, MSGL_DBG2, "font: resampling alpha by factor %5.3f (%d) DONE!\n", double(factor_),
                   int(factor_ * 256));
            // Without a positive height in the description, the first strip's transparency picture
            // sets the height of a line.
            if (height <= 0) height = strips_[i].alpha->h;
        }
        mp_msg(MSGT_OSD, MSGL_V, "Bitmap font %s loaded successfully! (%zu chars)\n", name.c_str(), places_.size());
        return !strips_.empty();
    }

  private:
    struct strip {
        std::optional<raw_image> alpha, bitmap;
    };
    // Both ends are included: columns 10 to 17 make a glyph 8 wide.
    struct place {
        size_t strip;
        int first, last;  // columns
    };

    bool open_section(const std::string& section) {
        section_ = section;
        // Each [files] begins a new strip, to which the file lines and characters after it belong.
        if (section == "[files]") strips_.emplace_back();
        if (strips_.size() > most_strips) mp_msg(MSGT_OSD, MSGL_ERR, "font: Too many bitmaps defined.\n");
        return strips_.size() <= most_strips;
    }

    bool take_file(const std::string& kind, const std::string& file) {
        if (kind != "alpha" && kind != "bitmap") return false;
        std::optional<raw_image>& image = kind == "alpha" ? strips_.back().alpha : strips_.back().bitmap;
        image = load_raw(folder_ + '/' + file);
        // The folder in force is tried first, then the shared one.
        if (!image) image = load_raw("/usr/local/share/tovarin/font/" + file);
        if (!image) mp_msg(MSGT_OSD, MSGL_ERR, "Can't load font bitmap: %s\n", file.c_str());
        return image.has_value();
    }

    bool take_info(const std::string& key, const std::string& value) {
        if (key == "name") name = value;
        int* const size = key == "spacewidth"  ? &spacewidth
                          : key == "charspace" ? &charspace
                          : key == "height"    ? &height
                                               : nullptr;
        if (size) *size = std::clamp(number(value), -largest_glyph, largest_glyph);
        // An unknown key fails the line and with it the font; descversion is accepted, but its
        // value is not used.
        return size || key == "name" || key == "descversion";
    }

    bool take_character(const std::vector<std::string>& tokens) {
        const std::string& letter = tokens[0];
        int code = uint8_t(letter[0]);
        // A single byte stands for itself, so 7 is the digit with code 55. Longer tokens are
        // numbers in C notation (0x41 and 65 are the same), unless sub_unicode is set and the
        // first byte is 0x80 or more: then two bytes form the code, 0x90 0x41 giving 0x9041.
        if (letter.size() > 1) code = sub_unicode && code >= 0x80 ? code << 8 | uint8_t(letter[1]) : number(letter, 0);
        if (code < 0 || code > 0xFFFF) return false;
        const place columns = {strips_.size() - 1, number(tokens[1]), number(tokens[2])};
        // A reversed range costs only this character, not the font. If a code comes twice, the
        // later line wins.
        if (columns.last < columns.first)
            mp_msg(MSGT_OSD, MSGL_WARN, "error in font desc: end<start for char '%c'\n", code);
        else
            places_[code] = columns;
        return true;
    }

    // Cuts the glyph's columns out of both pictures of its strip. No value means that the font
    // lacks it, and glyph() then turns to its substitutes.
    std::optional<glyph_t> render_one_glyph(int code) override {
        const auto found = places_.find(code);
        if (found == places_.end()) return std::nullopt;
        const auto [index, first, last] = found->second;
        const raw_image &alpha = *strips_[index].alpha, &bitmap = *strips_[index].bitmap;
        // The columns come unchecked from the description, so they are held against the narrower
        // picture before anything is copied.
        if (first < 0 || last >= std::min(alpha.w, bitmap.w) || last - first >= largest_glyph) return std::nullopt;
        glyph_t glyph = {.width = last - first + 1};
        osd_planes& planes = glyph.planes;
        planes.allocate(glyph.width, std::min(alpha.h, bitmap.h));
        for (int y = 0; y < planes.h; y++) {
            std::copy_n(&bitmap.pixels[size_t(y * bitmap.w + first)], planes.w, &planes.brightness[planes.at(0, y)]);
            std::copy_n(&alpha.pixels[size_t(y * alpha.w + first)], planes.w, &planes.transparency[planes.at(0, y)]);
        }
        // The transparency strip holds coverage, as make_outline() leaves it, and needs the same
        // conversion for the blenders.
        coverage_to_transparency(planes, factor_);
        return glyph;
    }

    std::string folder_, section_;
    float factor_;
    std::vector<strip> strips_;
    std::unordered_map<int, place> places_;
};

// As the files of outline fonts do, which the same option names.
bool looks_binary(std::string_view text) {
    // Needs at least one byte; the caller has already turned away empty text.
    return text[0] == 0 || (text.size() > 1 && text[1] == 1) || text.starts_with("MZ") ||
           text.starts_with("\x1F\x8B") || text.starts_with("\x01\x66");
}

}  // namespace

// Reads the whole description or nothing: one line that take_line() refuses gives up the font.
std::unique_ptr<font_desc_t> read_font_desc(const std::string& path, float factor) {
    const std::string text = read_whole_file(path, largest_file);
    if (text.empty()) {
        if (access(path.c_str(), R_OK))
            mp_msg(MSGT_OSD, MSGL_V, "font: can't open file: %s\n", path.c_str());
        else
            mp_msg(MSGT_OSD, MSGL_ERR, "%s is empty or a directory, ignoring.\n", path.c_str());
        return nullptr;
    }
    if (looks_binary(text)) {
        mp_msg(MSGT_OSD, MSGL_ERR, "%s doesn't look like a bitmap font description, ignoring.\n", path.c_str());
        return nullptr;
    }
    // Pictures are looked for beside the description until an [fpath] section names another
    // folder.
    auto font = std::make_unique<bitmap_font>(mp_dirname(path), factor);
    for (const std::string& line : split(text, '\n')) {
        const std::vector<std::string> tokens = tokens_of(line);
        // Blank and comment lines have no tokens and must be skipped first, as take_line() reads
        // the first token unasked.
        if (tokens.empty() || font->take_line(tokens)) continue;
        mp_msg(MSGT_OSD, MSGL_ERR, "Syntax error in font desc: %.*s\n", int(longest_line), line.c_str());
        return nullptr;
    }
    return font->finish() ? std::move(font) : nullptr;
}
