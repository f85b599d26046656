#include "engine/subtitles/ass_bridge.h"

#include <ass/ass.h>

#include <cstdlib>
#include <cstring>

#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/stheader.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/track.h"

namespace {

void show_message(int level, const char* format, va_list arguments, void*) {
    if (!mp_msg_test(MSGT_ASS, level)) return;
    const std::string line = "[ass] " + std::string(format) + '\n';
    mp_msg_va(MSGT_ASS, level, line.c_str(), arguments);
}

uint32_t colour(const std::string& hexadecimal, uint32_t otherwise) {
    return hexadecimal.empty() ? otherwise : uint32_t(std::strtoul(hexadecimal.c_str(), nullptr, 16));
}

std::string chosen_font() {
    return sub_font_name.empty() ? font_name : sub_font_name;
}

void init_style(const ass_track& track, ASS_Style& style) {
    const std::string font = font_fontconfig < 0 || chosen_font().empty() ? "Sans" : chosen_font();
    style.Name = strdup("Default");
    style.FontName = strdup(font.c_str());
    style.FontSize = double(default_subtitle_look.text_font_scale_factor) * 0.01 * track.PlayResY;
    if (subtitle_autoscale == 2) style.FontSize *= 1.3;
    if (subtitle_autoscale == 3) style.FontSize *= 1.4;
    style.PrimaryColour = style.SecondaryColour = colour(ass_color, 0xFFFF0000);
    style.OutlineColour = colour(ass_border_color, 0);
    style.BorderStyle = 1;
    style.Outline = 2;
    style.Alignment = 2;
    style.MarginL = style.MarginR = 10;
    style.MarginV = 5;
    style.ScaleX = style.ScaleY = 1;
}

// For plain texts: one style that looks as the options say.
ass_track* ass_default_track() {
    ass_track* track = ass_library_handle() ? ass_new_track(ass_library_handle()) : nullptr;
    if (!track) return nullptr;
    track->track_type = ass_track::TRACK_TYPE_ASS;
    track->Timer = 100;
    track->PlayResY = 288;
    track->WrapStyle = 0;
    if (!ass_styles_file.empty())
        ass_read_styles(track, ass_styles_file.data(),
                        default_load.sub_cp.empty() ? nullptr : default_load.sub_cp.data());
    if (track->default_style <= 0) {  // not from that file: the library's own
        const int id = ass_alloc_style(track);
        if (id >= 0) {
            init_style(*track, track->styles[id]);
            track->default_style = id;
        }
    }
    ass_process_force_style(track);
    return track;
}

}  // namespace

ass_library* ass_library_handle() {
    static ass_library* const library = [] {
        ass_library* made = ass_library_init();
        if (!made) return made;
        ass_set_message_cb(made, show_message, nullptr);
        if (const std::string fonts = config_file("fonts"); !fonts.empty()) ass_set_fonts_dir(made, fonts.c_str());
        std::vector<char*> overrides;
        for (std::string& one : ass_force_style_list) overrides.push_back(one.data());
        overrides.push_back(nullptr);
        if (overrides.size() > 1) ass_set_style_overrides(made, overrides.data());
        return made;
    }();
    return library;
}

std::shared_ptr<subtitle_track> new_track_for(const sh_sub_t& stream) {
    if (stream.type != 'a') {
        ass_track* track = ass_default_track();
        return track ? std::make_shared<subtitle_track>(track) : nullptr;
    }
    ass_track* track = ass_library_handle() ? ass_new_track(ass_library_handle()) : nullptr;
    if (!track) return nullptr;
    std::string header(stream.extradata.begin(), stream.extradata.end());
    ass_process_codec_private(track, header.data(), int(header.size()));
    return std::make_shared<subtitle_track>(track);
}

std::shared_ptr<subtitle_track> ass_read_stream(const std::string& text) {
    if (!ass_library_handle()) return nullptr;
    ass_track* track = ass_read_memory(ass_library_handle(), const_cast<char*>(text.data()), text.size(), nullptr);
    if (!track) return nullptr;
    auto result = std::make_shared<subtitle_track>(track);
    return result->count() ? result : nullptr;
}

std::shared_ptr<subtitle_track> ass_read_subdata(const sub_data_t& set) {
    ass_track* track = ass_default_track();
    if (!track) return nullptr;
    auto result = std::make_shared<subtitle_track>(track);
    const double unit = set.sub_uses_time ? 10 : 1000 / set.fps;  // milliseconds
    for (size_t k = 0; k < set.subtitles.size(); k++) {
        const subtitle_t& entry = set.subtitles[k];
        // Where one entry follows the other, nothing comes between them.
        const bool followed = k + 1 < set.subtitles.size() && set.subtitles[k + 1].start == entry.end + 1;
        const double length = double(entry.end) + followed - entry.start;
        std::string text = entry.alignment ? "{\\an" + std::to_string(entry.alignment) + "}" : "";
        for (size_t i = 0; i < entry.text.size(); i++) text.append(i ? "\\N" : "").append(entry.text[i]);
        result->add(text, int64_t(entry.start * unit), int64_t(length * unit));
    }
    return result;
}

void ass_configure_fonts(ass_renderer* renderer) {
    const std::string name = chosen_font();
    const bool by_name = font_fontconfig >= 0;
    const std::string file = by_name || name.empty() ? config_file("subfont.ttf") : name;
    ass_set_fonts(renderer, file.empty() ? nullptr : file.c_str(), by_name && !name.empty() ? name.c_str() : nullptr,
                  by_name ? ASS_FONTPROVIDER_AUTODETECT : ASS_FONTPROVIDER_NONE, nullptr, 1);
}

void ass_configure(ass_renderer* renderer, int width, int height, bool unscaled) {
    ass_set_frame_size(renderer, width, height);
    ass_set_margins(renderer, ass_top_margin, ass_bottom_margin, 0, 0);
    ass_set_use_margins(renderer, ass_use_margins);
    ass_set_font_scale(renderer, double(ass_font_scale));
    ass_set_hinting(renderer, !unscaled && ass_hinting & 4 ? ASS_HINTING_NONE : ASS_Hinting(ass_hinting & 3));
    ass_set_line_spacing(renderer, double(ass_line_spacing));
}
