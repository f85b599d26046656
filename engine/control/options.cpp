#include "engine/control/options.h"

#include <algorithm>
#include <cstring>
#include <fstream>

#include "engine/audio/af.h"
#include "engine/audio/audio_out.h"
#include "engine/audio/mixer.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/codecs/vd_ffmpeg.h"
#include "engine/control/globals.h"
#include "engine/control/m_option.h"
#include "engine/control/mp_msg.h"
#include "engine/control/text.h"
#include "engine/demux/demuxer.h"
#include "engine/stream/mf.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/filters/vf_scale.h"
#include "engine/video/output/window_fit.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

int idle_mode;

namespace {

std::vector<std::string> open_config_files;  // those that include each other
bool only_help;                              // an option has printed what it was asked for

// Lists of drivers, codecs and filters answer "help" with what there is.
bool parse_list_or_help(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    if (value != "help") return m_type_strings.parse(option, name, value, target);
    reinterpret_cast<void (*)()>(const_cast<void*>(option.priv))();
    only_help = true;
    return true;
}
const m_option_type_t list_or_help = {"String list", true, parse_list_or_help};

bool parse_demuxer(const m_option_t& option, std::string_view name, std::string_view value, void* target) {
    if (value != "help") return m_type_string.parse(option, name, value, target);
    demuxer_help();
    only_help = true;
    return true;
}
const m_option_type_t demuxer_or_help = {"String", true, parse_demuxer};

void help_video_filters() {
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Available video filters:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_FILTERS\n");
    for (const vf_info_t* const* filter = vf_filter_list; *filter; filter++)
        mp_msg(MSGT_VFILTER, MSGL_INFO, "  %-15s: %s\n", (*filter)->name, (*filter)->info);
    mp_msg(MSGT_VFILTER, MSGL_INFO, "\n");
    only_help = true;
}

// One filter: NAME, or NAME=VALUE. A filter with a settings record takes its fields in their order or by name.
bool parse_filter(std::string_view option, std::string_view name, std::string_view value, vf_setting_t& setting) {
    const int option_size = int(option.size()), name_size = int(std::min<size_t>(name.size(), 200));
    const vf_info_t* const* filter = vf_filter_list;
    while (*filter && name != (*filter)->name) filter++;
    if (!*filter) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s: %.*s doesn't exist.\n", option_size, option.data(), name_size,
               name.data());
        return false;
    }
    setting.name = name;
    const m_struct_t* record = (*filter)->opts;
    if (!record) {
        if (value == "help") {
            mp_msg(MSGT_CFGPARSER, MSGL_INFO, "Option %.*s: %.*s have no option description.\n", option_size,
                   option.data(), name_size, name.data());
            only_help = true;
        }
        if (!value.empty()) setting.args.emplace_back("_oldargs_", value);
        return true;
    }
    if (value == "help") {
        for (const m_option_t* field = record->fields; field->name; field++)
            mp_msg(MSGT_CFGPARSER, MSGL_INFO, " %-20s %s\n", field->name, field->type->name);
        only_help = true;
        return true;
    }
    const m_option_t* next = record->fields;
    const auto settings = m_struct_alloc(*record);
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ':', item)) return false;
        if (!item.has_value) {  // in the order of the fields; an empty one keeps its default
            if (!next->name) {
                mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s: %.*s has fewer settings.\n", option_size, option.data(),
                       name_size, name.data());
                return false;
            }
            item = {next++->name, item.name, true};
            if (item.value.empty()) continue;
        }
        if (!m_struct_set(*record, settings.get(), item.name, item.value)) return false;
        setting.args.emplace_back(item.name, item.value);
    }
    return true;
}

bool parse_filter_list(const m_option_t&, std::string_view name, std::string_view value, void* target) {
    if (value == "help") {
        help_video_filters();
        return true;
    }
    std::vector<vf_setting_t> settings;
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ',', item)) return false;
        if (!parse_filter(name, item.name, item.value, settings.emplace_back())) return false;
    }
    *static_cast<std::vector<vf_setting_t>*>(target) = std::move(settings);
    return true;
}
const m_option_type_t filter_list = {"Object settings list", true, parse_filter_list};

bool parse_message_levels(const m_option_t&, std::string_view name, std::string_view value, void*) {
    while (!value.empty()) {
        option_item item;
        if (!take_option_item(value, ':', item)) return false;
        int level = 0;
        const int module = mp_msg_module_by_name(item.name);
        if (module < 0 && item.name != "all") {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s doesn't have a suboption named %.*s\n", int(name.size()),
                   name.data(), int(std::min<size_t>(item.name.size(), 200)), item.name.data());
            return false;
        }
        const m_option_t bounds = {nullptr, nullptr, nullptr, M_OPT_RANGE, -1, 9};
        if (!m_type_int.parse(bounds, item.name, item.value, &level)) return false;
        if (module < 0)
            mp_msg_level_all = level;
        else
            mp_msg_set_level(module, level);
    }
    return true;
}
const m_option_type_t message_levels = {"Message levels", true, parse_message_levels};

bool parse_include(const m_option_t&, std::string_view, std::string_view value, void*) {
    return parse_config_file(std::string(value));
}
const m_option_type_t include_type = {"Include", true, parse_include};

void print_options();
void more_verbose() {
    verbose++;
}
void quiet() {
    mp_msg_level_all = MSGL_HINT;
}
void identify() {
    mp_msg_set_level(MSGT_IDENTIFY, MSGL_INFO);
}
void really_quiet() {
    verbose = -10;
}

template <void (*Function)()>
m_option_t call(const char* name) {
    return {name, nullptr, &m_type_call, 0, 0, 0, reinterpret_cast<const void*>(Function)};
}
m_option_t flag(const char* name, int& target, int value = 1) {
    return {name, &target, &m_type_flag, 0, 0, double(value)};
}
template <class T>
m_option_t value(const char* name, T& target, const m_option_type_t& type) {
    return {name, &target, &type};
}
template <class T>
m_option_t range(const char* name, T& target, const m_option_type_t& type, double min, double max) {
    return {name, &target, &type, M_OPT_RANGE, min, max};
}
m_option_t list(const char* name, std::vector<std::string>& target, void (*help)()) {
    return {name, &target, &list_or_help, 0, 0, 0, reinterpret_cast<const void*>(help)};
}
m_option_t group(const char* name, const m_option_t* options) {
    return {name, nullptr, &m_type_subconfig, 0, 0, 0, options};
}

const m_option_t lavdopts_conf[] = {
    range("bug", lavc_param_workaround_bugs, m_type_int, -1, 999999),
    range("er", lavc_param_error_resilience, m_type_int, 0, 99),
    flag("gray", lavc_param_gray, 8192),
    range("idct", lavc_param_idct_algo, m_type_int, 0, 99),
    range("ec", lavc_param_error_concealment, m_type_int, 0, 99),
    flag("vstats", lavc_param_vstats),
    range("debug", lavc_param_debug, m_type_int, 0, 9999999),
    range("vismv", lavc_param_vismv, m_type_int, 0, 9999999),
    flag("wait_keyframe", lavc_param_wait_keyframe),
    range("st", lavc_param_skip_top, m_type_int, 0, 999),
    range("sb", lavc_param_skip_bottom, m_type_int, 0, 999),
    flag("fast", lavc_param_fast),
    value("lowres", lavc_param_lowres_str, m_type_string),
    value("skiploopfilter", lavc_param_skip_loop_filter_str, m_type_string),
    value("skipidct", lavc_param_skip_idct_str, m_type_string),
    value("skipframe", lavc_param_skip_frame_str, m_type_string),
    range("threads", lavc_param_threads, m_type_int, 0, 8),
    flag("bitexact", lavc_param_bitexact, 0x800000),
    value("o", lavc_avopt, m_type_string),
    {},
};

const m_option_t mf_conf[] = {
    value("w", mf_w, m_type_int),
    value("h", mf_h, m_type_int),
    value("fps", mf_fps, m_type_double),
    value("type", mf_type, m_type_string),
    {},
};

// Fine tuning of the scaler: how much luma and chroma are blurred, sharpened and shifted.
const m_option_t ssf_conf[] = {
    range("lgb", sws_lum_gblur, m_type_float, 0, 100),
    range("cgb", sws_chr_gblur, m_type_float, 0, 100),
    range("ls", sws_lum_sharpen, m_type_float, -100, 100),
    range("cs", sws_chr_sharpen, m_type_float, -100, 100),
    value("chs", sws_chr_hshift, m_type_int),
    value("cvs", sws_chr_vshift, m_type_int),
    {},
};

const m_option_t af_adv_conf[] = {
    range("force", af_cfg.force, m_type_int, 0, 7),
    value("list", af_cfg.list, m_type_strings),
    {},
};

const m_option_t options[] = {
    // Messages and configuration.
    call<print_options>("help"),
    call<print_options>("h"),
    call<more_verbose>("v"),
    call<quiet>("quiet"),
    call<really_quiet>("really-quiet"),
    call<identify>("identify"),
    {"msglevel", nullptr, &message_levels},
    value("msgcharset", mp_msg_charset, m_type_string),
    {"include", nullptr, &include_type},
    flag("idle", idle_mode),
    flag("noidle", idle_mode, 0),

    // What to open and how.
    range("cache", stream_cache_size, m_type_int, 32, 1048576),
    flag("nocache", stream_cache_size, 0),
    range("cache-min", stream_cache_min_percent, m_type_float, 0, 99),
    range("cache-seek-min", stream_cache_seek_min_percent, m_type_float, 0, 99),
    value("demuxer", demuxer_name, demuxer_or_help),
    value("audio-demuxer", audio_demuxer_name, demuxer_or_help),
    value("sub-demuxer", sub_demuxer_name, demuxer_or_help),
    group("lavfdopts", lavfdopts_conf),
    group("mf", mf_conf),
    value("audiofile", audio_stream, m_type_string),
    range("audiofile-cache", audio_stream_cache, m_type_int, 50, 65536),
    value("subfile", sub_stream, m_type_string),
    flag("extbased", extension_parsing),
    flag("noextbased", extension_parsing, 0),
    flag("hr-mp3-seek", hr_mp3_seek),
    flag("nohr-mp3-seek", hr_mp3_seek, 0),
    range("ss", seek_to_sec, m_type_double, 0, 1e9),
    range("aid", audio_id, m_type_int, -2, 8190),
    range("vid", video_id, m_type_int, -2, 8190),
    range("sid", dvdsub_id, m_type_int, -2, 8190),
    flag("nosound", audio_id, -2),
    flag("novideo", video_id, -2),
    flag("nosub", dvdsub_id, -2),
    value("alang", audio_lang, m_type_string),
    value("slang", dvdsub_lang, m_type_string),
    flag("correct-pts", user_correct_pts),
    flag("nocorrect-pts", user_correct_pts, 0),
    range("fps", force_fps, m_type_double, 0, 1000),
    flag("noidx", index_mode, 0),
    flag("idx", index_mode, 1),
    flag("forceidx", index_mode, 2),
    flag("ni", force_ni),
    value("saveidx", index_file_save, m_type_string),
    value("loadidx", index_file_load, m_type_string),

    // Picture.
    list("vo", video_driver_list, list_video_out),
    list("vc", video_codec_list, [] { list_codecs(false); }),
    list("vfm", video_fm_list, vfm_help),
    {"vf", &vf_settings, &filter_list},
    value("codecs-file", codecs_file, m_type_string),
    group("lavdopts", lavdopts_conf),
    range("autoq", auto_quality, m_type_int, 0, 100),
    range("field-dominance", field_dominance, m_type_int, -1, 1),
    flag("framedrop", frame_dropping),
    flag("noframedrop", frame_dropping, 0),
    range("x", opt_screen_size_x, m_type_int, 0, 16384),
    range("y", opt_screen_size_y, m_type_int, 0, 16384),
    range("xy", screen_size_xy, m_type_float, 0.001, 4096),
    range("aspect", movie_aspect, m_type_float, 0.1, 10),
    flag("flip", flip),
    flag("noflip", flip, 0),
    flag("slices", vd_use_slices),
    flag("noslices", vd_use_slices, 0),
    flag("dr", vo_directrendering),
    flag("nodr", vo_directrendering, 0),
    flag("fs", fullscreen),
    flag("nofs", fullscreen, 0),
    flag("vm", vidmode),
    flag("novm", vidmode, 0),
    flag("zoom", softzoom),
    flag("nozoom", softzoom, 0),
    range("sws", sws_flags, m_type_int, 0, 10),
    group("ssf", ssf_conf),
    range("monitoraspect", force_monitor_aspect, m_type_float, 0, 9),
    range("monitorpixelaspect", monitor_pixel_aspect, m_type_float, 0.2, 9),
    value("geometry", vo_geometry, m_type_string),
    value("wid", WinID, m_type_int),
    range("gamma", vo_gamma_gamma, m_type_int, -100, 100),
    range("brightness", vo_gamma_brightness, m_type_int, -100, 100),
    range("contrast", vo_gamma_contrast, m_type_int, -100, 100),
    range("saturation", vo_gamma_saturation, m_type_int, -100, 100),
    range("hue", vo_gamma_hue, m_type_int, -100, 100),

    // Sound.
    list("ao", audio_driver_list, list_audio_out),
    list("ac", audio_codec_list, [] { list_codecs(true); }),
    list("afm", audio_fm_list, afm_help),
    list("af", af_cfg.list, af_help),
    group("af-adv", af_adv_conf),
    range("channels", audio_output_channels, m_type_int, 1, 8),
    range("stereo", fakemono, m_type_int, 0, 2),
    range("a52drc", drc_level, m_type_float, 0, 1),
    range("delay", audio_delay, m_type_float, -100, 100),
    range("speed", playback_speed, m_type_float, 0.01, 100),
    flag("softvol", soft_vol),
    flag("nosoftvol", soft_vol, 0),
    range("softvol-max", soft_vol_max, m_type_float, 10, 10000),
    range("volstep", volstep, m_type_int, 0, 100),

    // Subtitles.
    flag("ass", ass_enabled),
    flag("noass", ass_enabled, 0),
    value("ass-color", ass_color, m_type_string),
    value("ass-border-color", ass_border_color, m_type_string),
    range("ass-top-margin", ass_top_margin, m_type_int, 0, 2000),
    range("ass-bottom-margin", ass_bottom_margin, m_type_int, 0, 2000),
    flag("ass-use-margins", ass_use_margins),
    range("ass-font-scale", ass_font_scale, m_type_float, 0, 100),
    range("ass-line-spacing", ass_line_spacing, m_type_float, -1000, 1000),
    range("ass-hinting", ass_hinting, m_type_int, 0, 7),
    value("ass-styles", ass_styles_file, m_type_string),
    value("ass-force-style", ass_force_style_list, m_type_strings),
    flag("embeddedfonts", extract_embedded_fonts),
    flag("noembeddedfonts", extract_embedded_fonts, 0),
    value("font", font_name, m_type_string),
    value("subfont", sub_font_name, m_type_string),
    flag("fontconfig", font_fontconfig),
    flag("nofontconfig", font_fontconfig, -1),
    range("subfont-autoscale", subtitle_autoscale, m_type_int, 0, 3),
    range("subfont-text-scale", text_font_scale_factor, m_type_float, 0, 100),
    range("subfont-osd-scale", osd_font_scale_factor, m_type_float, 0, 100),
    range("osdlevel", osd_level, m_type_int, 0, 3),
    value("sub", sub_name, m_type_string),
    range("overlapsub", suboverlap_enabled, m_type_int, 0, 2),
    flag("sub-no-text-pp", sub_no_text_pp),
    flag("dumpsub", sub_dump_type, 3),
    flag("dumpmpsub", sub_dump_type, 4),
    flag("dumpsrtsub", sub_dump_type, 6),
    flag("dumpmicrodvdsub", sub_dump_type, 7),
    flag("dumpjacosub", sub_dump_type, 8),
    flag("dumpsami", sub_dump_type, 9),
    flag("autosub", sub_auto),
    flag("noautosub", sub_auto, 0),
    value("subcp", sub_cp, m_type_string),
    range("subfps", sub_fps, m_type_float, 0, 1000),
    range("subdelay", sub_delay, m_type_float, -1e6, 1e6),
    range("vobsubid", vobsub_id, m_type_int, 0, 31),
    value("vobsub", vobsub_name, m_type_string),
    flag("subcc", subcc_enabled),
    flag("nosubcc", subcc_enabled, 0),
    {},
};

void print_options() {
    mp_msg(MSGT_GLOBAL, MSGL_INFO, "Options of the engine:\n");
    for (const m_option_t* option = options; option->name; option++)
        mp_msg(MSGT_GLOBAL, MSGL_INFO, "  -%-20s %s\n", option->name,
               option->type->takes_value ? option->type->name : "");
    only_help = true;
}

}  // namespace

bool parse_config_file(const std::string& path) {
    std::ifstream file(path);
    if (!file) {
        mp_msg(MSGT_CFGPARSER, MSGL_V, "No configuration file %s.\n", path.c_str());
        return false;
    }
    if (open_config_files.size() >= 8 || std::count(open_config_files.begin(), open_config_files.end(), path)) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "%s: these files include each other.\n", path.c_str());
        return false;
    }
    open_config_files.push_back(path);
    bool all = true;
    std::string line;
    for (int number = 1; std::getline(file, line); number++) {
        std::string_view text = trimmed(line);
        if (text.empty() || text.starts_with('#') || text.starts_with('[')) continue;
        const size_t equals = text.find('=');
        const std::string_view name = trimmed(text.substr(0, equals));
        std::string_view value = equals == text.npos ? "" : trimmed(text.substr(equals + 1));
        if (value.starts_with('"') || value.starts_with('\'')) {
            value = value.substr(1, value.find(value.front(), 1) - 1);
        } else if (const size_t comment = value.find(" #"); comment != value.npos) {
            value = trimmed(value.substr(0, comment));
        }
        const m_option_t* option = m_option_find(options, name);
        const bool asked = option && (option->type->takes_value ? equals != text.npos : value != "no" && value != "0");
        if (option && !option->type->takes_value && !asked) continue;
        if (!asked || !option->type->parse(*option, name, value, option->target)) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "%s:%d: %s '%.*s'.\n", path.c_str(), number,
                   option ? "bad value for" : "unknown option", int(std::min<size_t>(name.size(), 200)), name.data());
            all = false;
        }
    }
    open_config_files.pop_back();
    return all;
}

command_line_result parse_command_line(const std::vector<std::string>& words, std::vector<std::string>& files) {
    parse_config_file(get_path("config"));
    only_help = false;
    bool options_end = false;
    for (size_t i = 0; i < words.size(); i++) {
        const std::string& word = words[i];
        if (options_end || word.size() < 2 || word[0] != '-') {
            files.push_back(word);
            continue;
        }
        if (word == "--") {
            options_end = true;
            continue;
        }
        const std::string name = word.substr(word.starts_with("--") ? 2 : 1);
        const m_option_t* option = m_option_find(options, name);
        if (!option) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Unknown option on the command line: %s\n", word.c_str());
            return command_line_result::wrong;
        }
        const bool takes_value = option->type->takes_value;
        if (takes_value && i + 1 >= words.size()) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %s needs a value.\n", word.c_str());
            return command_line_result::wrong;
        }
        if (!option->type->parse(*option, name, takes_value ? words[++i] : "", option->target)) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Error parsing option on the command line: %s\n", word.c_str());
            return command_line_result::wrong;
        }
    }
    return only_help ? command_line_result::nothing_to_do : command_line_result::play;
}
