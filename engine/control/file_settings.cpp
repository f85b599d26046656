#include "engine/control/file_settings.h"

#include <cstdlib>

#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/player.h"

namespace {

// Places of the fields, from 0.
enum {
    VIDEO_TAG,
    AUDIO_TAG,
    WIDTH,
    HEIGHT,
    CACHE_MB = 5,
    TWO_THREADS,
    SKIP_LOOP_FILTER,
    SKIP_FRAME,
    VERSION,
    SUBTITLE_ENCODING,
    AUDIO_BOOST,
    MIRROR,
    FLIP,
    SUBTITLE_LANDSCAPE,
    SUBTITLE_PORTRAIT,
    FIELDS = 19,
    FIELDS_BEFORE_MIRROR = 12
};

using record = std::vector<std::string>;

// The stored record with all its fields; "0" for those that it lacks.
record stored_record(const std::string& key) {
    record fields = split(storedFileSettings(key), ':');
    if (fields.size() < FIELDS_BEFORE_MIRROR) fields.clear();
    if (fields.size() < FIELDS && fields.size() > FIELDS_BEFORE_MIRROR) fields.resize(FIELDS_BEFORE_MIRROR);
    fields.resize(FIELDS, "0");
    return fields;
}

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

void loadfileSettings(mp_context_t& player) {
    load_record_t& load = player.load;
    if (load.my_file_name_as_key.empty() || !player.sh_video) return;
    const record fields = stored_record(load.my_file_name_as_key);
    const int width = std::atoi(fields[WIDTH].c_str()), height = std::atoi(fields[HEIGHT].c_str());
    const bool played_before = width && height;
    if (played_before && (width != player.sh_video->disp_w || height != player.sh_video->disp_h)) return;
    if (fields[SKIP_LOOP_FILTER] == "1") load.lavc_param_skip_loop_filter_str = "all";
    if (fields[SKIP_FRAME] == "1") load.lavc_param_skip_frame_str = "nonref";
    if (fields[SKIP_LOOP_FILTER] == "1" || fields[SKIP_FRAME] == "1") load.lavc_param_fast = 1;
}

void savefileSettings(const mp_context_t& player) {
    const load_record_t& load = player.load;
    if (load.my_file_name_as_key.empty() || load.only_play_audio) return;  // half a film says nothing about the whole
    record fields = stored_record(load.my_file_name_as_key);
    const sh_video_t* video = player.sh_video;
    fields[VIDEO_TAG] = video_tag(video);
    fields[AUDIO_TAG] = audio_tag(player.sh_audio);
    fields[WIDTH] = std::to_string(video ? video->disp_w : 0);
    fields[HEIGHT] = std::to_string(video ? video->disp_h : 0);
    fields[4] = "0";
    fields[CACHE_MB] = std::to_string(load.stream_cache_size > 0 ? load.stream_cache_size / 1024 : 0);
    fields[TWO_THREADS] = load.fix_thread_bug != 1 ? "1" : "0";
    fields[SKIP_LOOP_FILTER] = load.lavc_param_skip_loop_filter_str.empty() ? "0" : "1";
    fields[SKIP_FRAME] = load.lavc_param_skip_frame_str.empty() ? "0" : "1";
    fields[VERSION] = "4";
    fields[16] = fields[17] = fields[18] = "0";
    std::string text;
    for (const std::string& field : fields) text += (text.empty() ? "" : ":") + field;
    storeFileSettings(load.my_file_name_as_key, text);
}
