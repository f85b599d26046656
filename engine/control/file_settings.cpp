#include "engine/control/file_settings.h"

#include <cstdio>
#include <utility>

#include "engine/base/load_record.h"
#include "engine/base/player_bridge.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/player.h"

namespace {

std::string characters_of(uint32_t tag) {
    std::string text;
    for (int i = 0; i < 4; i++) {
        const unsigned char c = static_cast<unsigned char>(tag >> (8 * i));
        if (c < 32 || c > 126 || c == ':') return "";
        text += char(c);
    }
    return text;
}

std::string video_tag(const sh_video_t* sh) {
    if (!sh) return "0";
    switch (sh->format) {
        case 0x10000001:
            return "MPEG1";
        case 0x10000002:
            return "MPEG2";
        case 0x10000004:
            return "MPEG4";
        case 0x10000005:
            return "H264";
    }
    const std::string text = characters_of(sh->format);
    char number[16];
    std::snprintf(number, sizeof number, "0x%08X", sh->format);
    return text.empty() ? number : text;
}

std::string audio_tag(const sh_audio_t* sh) {
    if (!sh) return "0";
    if (sh->codec && !sh->codec->name.empty()) return sh->codec->name;
    const std::string text = characters_of(sh->format);
    return text.empty() ? std::to_string(sh->format) : text;
}

}  // namespace

void drop_unfitting_switches(mp_context_t& player) {
    load_record_t& load = player.load;
    const int width = std::exchange(load.skips_for_width, 0), height = std::exchange(load.skips_for_height, 0);
    if (!width || !height || (width == player.sh_video->disp_w && height == player.sh_video->disp_h)) return;
    load.decodes_roughly = 0;
    load.skip_loop_filter.clear();
    load.skip_frames.clear();
}

void report_codecs(const mp_context_t& player) {
    const load_record_t& load = player.load;
    if (load.settings_key.empty()) return;
    const sh_video_t* video = player.sh_video;
    rememberFile(load.settings_key, {.video = load.only_play_audio ? "" : video_tag(video),
                                     .audio = audio_tag(player.sh_audio),
                                     .width = video ? video->disp_w : 0,
                                     .height = video ? video->disp_h : 0});
}
