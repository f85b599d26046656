/*
 * Looks up glyphs on behalf of both kinds of font, keeping each result, and chooses which kind to
 * load: a bitmap font first unless font_fontconfig is positive, otherwise or failing that an
 * outline font.
 */
#include "engine/subtitles/osd/font.h"

#include "engine/base/globals.h"
#include "engine/subtitles/options.h"

const glyph_t& font_desc_t::glyph(int code) {
    blank_.width = spacewidth;
    if (code == ' ') return blank_;
    for (const int candidate : {code, int('_'), int('?')}) {
        // A failed attempt is stored too, so it is not repeated. Growth of the map does not move
        // its elements, which keeps references handed out earlier valid.
        const auto [place, is_new] = glyphs_.try_emplace(candidate);
        if (is_new) place->second = render_one_glyph(candidate);
        if (place->second) return *place->second;
    }
    return blank_;
}

std::unique_ptr<font_desc_t> load_font(const std::string& name, int width, int height, float scale) {
    if (font_fontconfig <= 0) {
        std::vector<std::string> paths = {name};
        if (name.empty()) paths = {config_file("font/font.desc"), "/usr/local/share/tovarin/font/font.desc"};
        for (const std::string& path : paths)
            if (auto font = read_font_desc(path, font_factor)) return font;
    }
    return load_font_ft(name, width, height, scale);
}
