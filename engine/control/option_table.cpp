// All options of the engine.
#include "engine/control/option_table.h"

#include "engine/audio/af.h"
#include "engine/audio/audio_out.h"
#include "engine/audio/mixer.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/codecs/video/vd_ffmpeg.h"
#include "engine/control/options.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/options.h"
#include "engine/demux/small_containers/rawvideo.h"
#include "engine/stream/mf.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/comb_mender.h"
#include "engine/video/filters/geometry/vf_scale.h"
#include "engine/video/img_format.h"
#include "engine/video/output/window_fit.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

// Describes the engine's options as rows that tie a name to a variable, a type that parses the
// value, and limits or extra data. Small builders fill the rows by position, and the tables of
// suboptions stand before the main table, which points to them through group(). The rows hold
// addresses of variables that live as long as the program, so parsing an option changes the
// engine's settings directly. Several rows may share one variable, in which case they overwrite
// each other's value.
int idle_mode;

namespace {

// Adds up when given repeatedly, and counts from whatever verbose holds: after really_quiet() one
// call leaves -9, while in the opposite order really_quiet() leaves -10.
void more_verbose() {
    verbose++;
}
// Writes the same variable as "all" in the message levels, so whichever of the two runs last
// decides. Levels set for single modules and verbose are left alone.
void quiet() {
    mp_msg_level_all = MSGL_HINT;
}
// Raises one module only. Lines meant for programs, such as ID_VIDEO_FILTERS in the filter help,
// are sent to that module at exactly this level.
void identify() {
    mp_msg_set_level(MSGT_IDENTIFY, MSGL_INFO);
}
// Assigns instead of subtracting, so giving it twice changes nothing more.
void really_quiet() {
    verbose = -10;
}

// The function is a template argument, and the row carries it as an untyped pointer in priv.
// Whoever calls it has to cast it back to exactly void (*)(), so a function with parameters or a
// result doesn't fit here.
template <void (*Function)()>
m_option_t call(const char* name) {
    // The members go by position: name, target, type, flags, min, max, priv. The three zeros are
    // needed to reach priv; the target is null because the function does the work.
    return {name, nullptr, &m_type_call, 0, 0, 0, reinterpret_cast<const void*>(Function)};
}
// A row for an option that stores a fixed number. The number travels in the max slot, without
// M_OPT_RANGE, so there it is no limit. "nocache" carries 0 this way for the variable that "cache"
// fills with a size.
m_option_t flag(const char* name, int& target, int value = 1) {
    // The cast is required: inside braces, turning an int that is not a constant into a double is
    // a narrowing conversion, which the language refuses. A double holds every 32-bit number
    // exactly, so nothing is lost.
    return {name, &target, &m_type_flag, 0, 0, double(value)};
}
// Unlike flag(), the row carries no number to store; what is written is up to m_type_switch.
m_option_t toggle(const char* name, int& target) {
    return {name, &target, &m_type_switch};
}
// The target's type is lost here, since the row keeps a bare address. The compiler can't check
// that T suits the given type, so the caller must pair them: m_type_float with a float,
// m_type_double with a double. A wrong pair would write the wrong number of bytes or misread them.
template <class T>
m_option_t value(const char* name, T& target, const m_option_type_t& type) {
    return {name, &target, &type};
}
// The same pairing rule as in value() holds. M_OPT_RANGE is what marks min and max as limits; the
// numbers alone don't say so, because flag() uses the max slot for something else.
template <class T>
m_option_t range(const char* name, T& target, const m_option_type_t& type, double min, double max) {
    return {name, &target, &type, M_OPT_RANGE, min, max};
}
// The function in priv is called by parse_or_help when the value is "help", so it must not be
// null. The target stays untouched then.
m_option_t text(const char* name, std::string& target, void (*help)()) {
    return {name, &target, &m_type_text_or_help, 0, 0, 0, reinterpret_cast<const void*>(help)};
}
// Like text(), but for a vector of strings. A lambda without captures converts to the plain
// function pointer, which lets "vc" and "ac" share list_codecs with false and true as its
// argument.
m_option_t list(const char* name, std::vector<std::string>& target, void (*help)()) {
    return {name, &target, &m_type_list_or_help, 0, 0, 0, reinterpret_cast<const void*>(help)};
}
// Here priv points to another table instead of a function. Only the address is kept, so the inner
// table must outlive the row, and it has to end with an empty row because no length is passed on.
m_option_t group(const char* name, const m_option_t* options) {
    return {name, nullptr, &m_type_subconfig, 0, 0, 0, options};
}

// Takes a finished row by value and hands back a marked copy, so it can wrap the result of any
// builder. Target and type are kept.
m_option_t without_effect(m_option_t option) {
    // The bit is added, not assigned, or a row from range() would lose its limits: "monitoraspect"
    // must end up with both M_OPT_RANGE and M_OPT_NO_EFFECT.
    option.flags |= M_OPT_NO_EFFECT;
    return option;
}

// Not all of these fill decoder variables: "fast", "skiploopfilter" and "skipframe" write into
// default_load. "gray" and "bitexact" store 8192 and 0x800000 instead of 1, so their variables
// must not be compared with 1. The empty row at the end has a null name, which marks the end of
// the table; new rows go above it.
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
    flag("fast", default_load.decodes_roughly),
    value("lowres", lavc_param_lowres_str, m_type_string),
    value("skiploopfilter", default_load.skip_loop_filter, m_type_string),
    value("skipidct", lavc_param_skip_idct_str, m_type_string),
    value("skipframe", default_load.skip_frames, m_type_string),
    range("threads", lavc_param_threads, m_type_int, 0, 8),
    flag("bitexact", lavc_param_bitexact, 0x800000),
    value("o", lavc_avopt, m_type_string),
    {},
};

// The sizes and the rate have no limits here, unlike those for raw video, so whoever uses these
// variables can't count on positive numbers. The rate is a double and therefore takes
// m_type_double.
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

// "list" fills the same vector as the main option "af", but with the plain list type. The word
// "help" is not answered here and counts as an ordinary entry.
const m_option_t af_adv_conf[] = {
    range("force", af_cfg.force, m_type_int, 0, 7),
    value("list", af_cfg.list, m_type_strings),
    {},
};

// The eight size names write the numbers 1 to 8 into one variable, so they exclude each other, and
// likewise the format names share one code. "hm12" and "format=hm12" store the same code. The
// codes fit the double slot exactly, and they may stand in braces without a cast only because
// fourcc gives a constant. A code needs four characters, hence the two spaces after "Y8". The
// lower limits for width, height, rate and size keep zero out.
const m_option_t demux_rawvideo_opts[] = {
    {"w", &rawvideo_settings.width, &m_type_int, M_OPT_RANGE, 1, 8192},
    {"h", &rawvideo_settings.height, &m_type_int, M_OPT_RANGE, 1, 8192},
    {"sqcif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 1},
    {"qcif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 2},
    {"cif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 3},
    {"4cif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 4},
    {"pal", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 5},
    {"ntsc", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 6},
    {"16cif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 7},
    {"sif", &rawvideo_settings.size_preset, &m_type_flag, 0, 0, 8},
    {"format", &rawvideo_settings.format, &m_type_raw_format},
    {"i420", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("I420")},
    {"yv12", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("YV12")},
    {"nv12", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("NV12")},
    {"hm12", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("HM12")},
    {"yuy2", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("YUY2")},
    {"uyvy", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("UYVY")},
    {"y8", &rawvideo_settings.format, &m_type_flag, 0, 0, fourcc("Y8  ")},
    {"fps", &rawvideo_settings.fps, &m_type_float, M_OPT_RANGE, 0.001, 1000},
    {"size", &rawvideo_settings.size, &m_type_int, M_OPT_RANGE, 1, MAX_PACKET_SIZE},
    {nullptr, nullptr, nullptr},
};

}  // namespace

// Names that share a variable must agree on its numbers. "nosound", "novideo" and "nosub" store
// -2, which "aid", "vid" and "sid" therefore also allow; "noidx", "idx" and "forceidx" store 0, 1
// and 2. "cache" starts at 32, so 0 comes only from "nocache". "subcc" and "subcc-channel" share
// captions_channel. Rows with a null target use types that don't write through it. The builders
// are ordinary functions, so the table may be filled only at program start, and code that runs
// before main must not rely on it.
const m_option_t engine_options[] = {
    // Messages and configuration.
    call<print_options>("help"),
    call<print_options>("h"),
    call<more_verbose>("v"),
    call<quiet>("quiet"),
    call<really_quiet>("really-quiet"),
    call<identify>("identify"),
    {"msglevel", nullptr, &m_type_message_levels},
    value("msgcharset", mp_msg_charset, m_type_string),
    {"include", nullptr, &m_type_include},
    toggle("idle", idle_mode),

    // What to open and how.
    range("cache", default_load.stream_cache_size, m_type_int, 32, 1048576),
    flag("nocache", default_load.stream_cache_size, 0),
    range("cache-min", default_load.stream_cache_min_percent, m_type_float, 0, 99),
    range("cache-seek-min", default_load.stream_cache_seek_min_percent, m_type_float, 0, 99),
    text("demuxer", default_load.demuxer_name, demuxer_help),
    text("audio-demuxer", audio_demuxer_name, demuxer_help),
    text("sub-demuxer", sub_demuxer_name, demuxer_help),
    group("lavfdopts", lavfdopts_conf),
    group("mf", mf_conf),
    group("rawaudio", demux_rawaudio_opts),
    group("rawvideo", demux_rawvideo_opts),
    group("vivo", vivoopts_conf),
    value("audiofile", audio_stream, m_type_string),
    range("audiofile-cache", audio_stream_cache, m_type_int, 50, 65536),
    value("subfile", sub_stream, m_type_string),
    range("tsprog", ts_prog, m_type_int, 0, 65534),
    value("tsprobe", ts_probe, m_type_int),
    flag("tskeepbroken", ts_keep_broken),
    value("ausid", audio_substream_id, m_type_int),
    range("psprobe", ps_probe, m_type_int, 0, 2000000),
    toggle("extbased", extension_parsing),
    toggle("hr-mp3-seek", hr_mp3_seek),
    range("ss", default_load.start, m_type_time, 0, 1e9),
    range("aid", audio_id, m_type_int, -2, 8190),
    range("vid", video_id, m_type_int, -2, 8190),
    range("sid", wanted_subtitles, m_type_int, -2, 8190),
    flag("nosound", audio_id, -2),
    flag("novideo", video_id, -2),
    flag("nosub", wanted_subtitles, -2),
    value("alang", audio_lang, m_type_string),
    value("slang", subtitle_languages, m_type_string),
    toggle("correct-pts", user_correct_pts),
    range("fps", force_fps, m_type_double, 0, 1000),
    flag("noidx", index_mode, 0),
    flag("idx", index_mode, 1),
    flag("forceidx", index_mode, 2),
    flag("ni", read_tracks_apart),
    value("saveidx", index_file_save, m_type_string),
    value("loadidx", index_file_load, m_type_string),

    // Picture.
    list("vo", video_driver_list, list_video_out),
    list("vc", video_codec_list, [] { list_codecs(false); }),
    list("vfm", video_driver_families, vfm_help),
    {"vf", &vf_settings, &m_type_filters},
    value("codecs-file", codecs_file, m_type_string),
    group("lavdopts", lavdopts_conf),
    range("autoq", auto_quality, m_type_int, 0, 100),
    range("field-dominance", field_dominance, m_type_int, -1, 1),
    toggle("framedrop", frame_dropping),
    toggle("combs", shows_combs),
    range("x", opt_screen_size_x, m_type_int, 0, 16384),
    range("y", opt_screen_size_y, m_type_int, 0, 16384),
    range("xy", screen_size_xy, m_type_float, 0.001, 4096),
    range("aspect", movie_aspect, m_type_float, 0.1, 10),
    toggle("flip", flip),
    without_effect(toggle("slices", vd_use_slices)),
    without_effect(toggle("dr", vo_directrendering)),
    without_effect(toggle("fs", fullscreen)),
    without_effect(toggle("vm", vidmode)),
    toggle("zoom", softzoom),
    range("sws", sws_flags, m_type_int, 0, 10),
    group("ssf", ssf_conf),
    without_effect(range("monitoraspect", force_monitor_aspect, m_type_float, 0, 9)),
    without_effect(range("monitorpixelaspect", monitor_pixel_aspect, m_type_float, 0.2, 9)),
    without_effect(value("geometry", vo_geometry, m_type_string)),
    without_effect(value("wid", WinID, m_type_int)),
    range("gamma", vo_gamma_gamma, m_type_int, -100, 100),
    range("brightness", vo_gamma_brightness, m_type_int, -100, 100),
    range("contrast", vo_gamma_contrast, m_type_int, -100, 100),
    range("saturation", vo_gamma_saturation, m_type_int, -100, 100),
    range("hue", vo_gamma_hue, m_type_int, -100, 100),

    // Sound.
    list("ao", audio_driver_list, list_audio_out),
    list("ac", audio_codec_list, [] { list_codecs(true); }),
    list("afm", audio_driver_families, afm_help),
    list("af", af_cfg.list, af_help),
    group("af-adv", af_adv_conf),
    range("channels", audio_output_channels, m_type_int, 1, 8),
    range("stereo", heard_channel, m_type_int, 0, 2),
    range("a52drc", drc_level, m_type_float, 0, 1),
    range("delay", default_load.audio_delay, m_type_float, -100, 100),
    range("speed", default_load.playback_speed, m_type_float, 0.01, 100),
    toggle("softvol", soft_vol),
    range("softvol-max", soft_vol_max, m_type_float, 10, 10000),
    range("volstep", volstep, m_type_int, 0, 100),

    // Subtitles.
    toggle("ass", ass_enabled),
    without_effect(value("ass-color", ass_color, m_type_string)),
    without_effect(value("ass-border-color", ass_border_color, m_type_string)),
    range("ass-top-margin", ass_top_margin, m_type_int, 0, 2000),
    range("ass-bottom-margin", ass_bottom_margin, m_type_int, 0, 2000),
    without_effect(flag("ass-use-margins", ass_use_margins)),
    without_effect(range("ass-font-scale", ass_font_scale, m_type_float, 0, 100)),
    without_effect(range("ass-line-spacing", ass_line_spacing, m_type_float, -1000, 1000)),
    without_effect(range("ass-hinting", ass_hinting, m_type_int, 0, 7)),
    value("ass-styles", ass_styles_file, m_type_string),
    value("ass-force-style", ass_force_style_list, m_type_strings),
    toggle("embeddedfonts", extract_embedded_fonts),
    value("font", font_name, m_type_string),
    value("subfont", sub_font_name, m_type_string),
    flag("fontconfig", font_fontconfig),
    flag("nofontconfig", font_fontconfig, -1),
    range("subfont-autoscale", subtitle_autoscale, m_type_int, 0, 3),
    range("subfont-text-scale", default_subtitle_look.text_font_scale_factor, m_type_float, 0, 100),
    range("subfont-osd-scale", osd_font_scale_factor, m_type_float, 0, 100),
    range("osdlevel", osd_level, m_type_int, 0, 1),
    value("sub", sub_name, m_type_strings),
    range("overlapsub", suboverlap_enabled, m_type_int, 0, 2),
    flag("sub-no-text-pp", keeps_text_tags),
    flag("dumpsub", sub_dump_type, 3),
    flag("dumpmpsub", sub_dump_type, 4),
    flag("dumpsrtsub", sub_dump_type, 6),
    flag("dumpmicrodvdsub", sub_dump_type, 7),
    flag("dumpjacosub", sub_dump_type, 8),
    flag("dumpsami", sub_dump_type, 9),
    toggle("autosub", sub_auto),
    value("subcp", default_load.sub_cp, m_type_string),
    range("subfps", sub_fps, m_type_float, 0, 1000),
    range("subdelay", default_load.sub_delay, m_type_float, -1e6, 1e6),
    range("vobsubid", vobsub_id, m_type_int, 0, 31),
    value("vobsub", default_load.vobsub_name, m_type_string),
    value("vobsub-index", vobsub_index_file, m_type_string),
    value("ifo", spudec_ifo, m_type_string),
    toggle("forcedsubsonly", default_subtitle_look.forced_subs_only),
    range("spuaa", drawn_subtitle_scaling, m_type_int, 0, 31),
    range("spualign", spu_alignment, m_type_int, -1, 2),
    range("spugauss", spu_gaussvar, m_type_float, 0, 3),
    toggle("subcc", captions_channel),
    range("subcc-channel", captions_channel, m_type_int, 1, 4),
    range("teletext-page", teletext_page, m_type_int, 100, 899),
    range("teletext-format", teletext_format, m_type_int, 0, 3),
    range("teletext-half", teletext_half, m_type_int, 0, 2),
    value("sub-paths", sub_paths, m_type_strings),
    range("sub-fuzziness", sub_match_fuzziness, m_type_int, 0, 2),

    // The on-screen display.
    range("subfont-outline", subtitle_font_thickness, m_type_float, 0, 8),
    range("subfont-blur", subtitle_font_radius, m_type_float, 0, 8),
    without_effect(value("subfont-encoding", subtitle_font_encoding, m_type_string)),
    range("ffactor", font_factor, m_type_float, 0, 10),
    without_effect(toggle("utf8", sub_utf8)),
    toggle("unicode", sub_unicode),
    range("subpos", default_subtitle_look.sub_pos, m_type_int, 0, 100),
    range("subalign", default_subtitle_look.sub_alignment, m_type_int, 0, 2),
    range("subwidth", subtitle_width_percent, m_type_int, 10, 100),
    range("sub-bg-color", sub_bg_color, m_type_int, 0, 255),
    range("sub-bg-alpha", sub_bg_alpha, m_type_int, 0, 255),
    range("progbar-align", progbar_align, m_type_int, 0, 100),
    {},
};
