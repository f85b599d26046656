/*
 * Reads and changes the state of the player by name, through one table whose rows pair a name with
 * a function that reads and, where allowed, one that writes within bounds. Reading finds the row
 * and lets it answer. Writing turns the text into a number, checks it against the row, and calls
 * the row's function only while something is initialized. Rows for speed, volume, mute and balance
 * work inside change_sound, which also brings the audio filters up to date; those for the look of
 * subtitles write to the shared subtitle_look and then ask for a redraw or a new font.
 */
#include "engine/control/properties.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/base/engine_thread.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/pictures/spudec.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/vf.h"

namespace {

using answer = std::optional<std::string>;

// Gives the shortest text that reads back as the same double, whatever the locale, so 100000
// becomes "1e+05". A float is widened first: a delay of 0.1f comes out as 0.10000000149011612. No
// double needs more than 24 characters, so the buffer suffices and the error can be ignored.
std::string number(double value) {
    char text[64];
    const auto [end, error] = std::to_chars(text, text + sizeof text, value);
    return {text, end};
}

// Takes the whole text or nothing: "5x", " 5" and the empty text are refused, and so are "inf" and
// "nan", which from_chars itself would accept. It accepts no leading plus, though, so that is
// skipped first.
std::optional<double> read_number(const std::string& text) {
    double number = 0;
    const char *start = text.data() + text.starts_with('+'), *end = text.data() + text.size();
    const auto [behind, error] = std::from_chars(start, end, number);
    if (error != std::errc() || behind != end || !std::isfinite(number)) return std::nullopt;
    return number;
}

answer get_demuxer_info(mp_context_t& player, const char* key) {
    const std::string* text = player.demuxer ? demux_info_get(player.demuxer, key) : nullptr;
    return text ? answer(*text) : std::nullopt;
}

// Many containers only know a date, which begins with the year.
answer year(mp_context_t& player) {
    if (answer year = get_demuxer_info(player, "Year")) return year;
    const answer date = get_demuxer_info(player, "Date");
    // The place of the first character that isn't a digit decides: it is 4 in "2004-05-01", which
    // gives "2004", but 2 in "05/2004", which stays whole. Digits alone yield npos, the largest
    // value, so "20040501" is cut to "2004" as well.
    return date && date->find_first_not_of("0123456789") >= 4 ? date->substr(0, 4) : date;
}

answer colour(mp_context_t& player, const char* item) {
    int level = 0;
    if (!player.sh_video || get_video_colors(player.sh_video, item, &level) <= 0) return std::nullopt;
    return number(level);
}

void set_colour(mp_context_t& player, const char* item, int level) {
    if (player.sh_video) set_video_colors(player.sh_video, item, level);
}

// As a template over the member, this gives each setting a plain function that fits the table's
// pointer. The number is cut to a whole one, 99.9 to 99, before the redraw is asked for.
template <int subtitle_look_t::*Setting>
void lay_out_subtitles_by(mp_context_t&, double setting) {
    subtitle_look.*Setting = int(setting);
    vo_osd_changed(OSDTYPE_SUBTITLE);
}

// The value goes to the filters by address, so a query can write its result over it while an order
// just passes it in. Without a chain, or when no filter fulfils the request, the result is -1,
// which the reader of "deinterlace" takes as unavailable.
template <int Request>
int chain_value(mp_context_t& player, int value) {
    if (!player.sh_video || !player.sh_video->vfilter) return -1;
    vf_instance_t& chain = *player.sh_video->vfilter;
    return chain.control(chain, Request, &value) == CONTROL_TRUE ? value : -1;
}

// Numeric properties that can be set have bounds; the others have none.
struct property_row {
    const char* name;
    answer (*get)(mp_context_t& player);
    void (*set)(mp_context_t& player, double value) = nullptr;
    double min = 0, max = 0;
};

// The item is a literal pasted into both functions, so neither captures anything and both convert
// to the plain pointers of a row. With a variable in its place they would need a capture and no
// longer fit.
#define COLOUR_PROPERTY(item)                                                                           \
    {                                                                                                   \
        item, [](mp_context_t& player) { return colour(player, item); },                                \
            [](mp_context_t& player, double level) { set_colour(player, item, int(level)); }, -100, 100 \
    }

const property_row properties[] = {
    {"filename", [](mp_context_t& player) { return answer(mp_basename(player.filename)); }},
    {"path", [](mp_context_t& player) { return answer(masked_url(player.filename)); }},
    {"demuxer",
     [](mp_context_t& player) { return player.demuxer ? answer(player.demuxer->desc->name) : std::nullopt; }},
    {"length", [](mp_context_t&) { return answer(number(engine_length)); }},
    {"time_pos", [](mp_context_t& player) { return answer(number(playing_position(player))); },
     [](mp_context_t& player, double position) { seek_player(player, position, SEEK_TO_SECONDS); }, 0, 1e9},
    {"percent_pos",
     [](mp_context_t& player) {
         return engine_length > 0 ? answer(number(100 * playing_position(player) / engine_length)) : std::nullopt;
     },
     [](mp_context_t& player, double percent) { seek_player(player, percent, SEEK_TO_PERCENT); }, 0, 100},
    {"pause", [](mp_context_t& player) { return answer(player.paused ? "yes" : "no"); }},
    {"speed", [](mp_context_t& player) { return answer(number(player.load.playback_speed)); },
     [](mp_context_t& player, double speed) {
         // Rebuilding the filters may write back another speed than the one asked for: coded sound
         // forces 1, and where no filter takes over the speed, the sample rate is limited. At
         // 48000 Hz a speed of 0.1 would need 4800 Hz, is raised to 8000, and then reads as about
         // 0.167.
         change_sound(player, [&] { player.load.playback_speed = float(speed); });
     },
     0.01, 100},
    {"audio_delay", [](mp_context_t& player) { return answer(number(player.load.audio_delay)); },
     [](mp_context_t& player, double delay) { player.load.audio_delay = float(delay); }, -100, 100},
    {"sub_delay", [](mp_context_t& player) { return answer(number(player.load.sub_delay)); },
     [](mp_context_t& player, double delay) { player.load.sub_delay = float(delay); }, -1e6, 1e6},
    {"volume",
     [](mp_context_t& player) {
         float volume = 0;
         mixer_getbothvolume(&player.mixer, &volume);
         return player.mixer.afilter ? answer(number(volume)) : std::nullopt;
     },
     [](mp_context_t& player, double volume) {
         // The mixer has to be changed inside change_sound, which notes beforehand what the device
         // still holds and, where the decoder can go back, filters that stretch anew. Set outside,
         // the volume would change only behind the queued sound.
         change_sound(player, [&] { mixer_setvolume(&player.mixer, float(volume), float(volume)); });
     },
     0, 100},
    {"mute", [](mp_context_t& player) { return answer(player.mixer.muted ? "yes" : "no"); },
     [](mp_context_t& player, double mute) {
         // mixer_mute isn't told which state is wanted, so it is called only when the present one
         // differs; "yes" while muted does nothing.
         if (player.mixer.muted != (mute != 0)) change_sound(player, [&] { mixer_mute(&player.mixer); });
     },
     0, 1},
    {"balance", [](mp_context_t&) { return answer(number(engine_balance)); },
     [](mp_context_t& player, double balance) {
         change_sound(player, [&] { mixer_setbalance(&player.mixer, float(balance)); });
         engine_balance = float(balance);
     },
     -1, 1},
    {"switch_audio", [](mp_context_t& player) { return answer(number(player.sh_audio ? player.sh_audio->aid : -2)); },
     [](mp_context_t& player, double id) { switch_audio(player, int(id)); }, -2, 65535},
    {"switch_video", [](mp_context_t& player) { return answer(number(player.sh_video ? player.sh_video->vid : -2)); },
     [](mp_context_t& player, double id) { switch_video(player, int(id)); }, -2, 65535},
    {"sub", [](mp_context_t& player) { return answer(number(player.selected_subtitles)); },
     [](mp_context_t& player, double id) { select_subtitles(player, int(id)); }, -1, 1e9},
    {"sub_visibility", [](mp_context_t&) { return answer(subtitle_look.sub_visibility ? "yes" : "no"); },
     [](mp_context_t&, double visible) {
         subtitle_look.sub_visibility = visible != 0;
         for (const int type : {OSDTYPE_SUBTITLE, OSDTYPE_SPU, OSDTYPE_TELETEXT}) vo_osd_changed(type);
     },
     0, 1},
    {"sub_pos", [](mp_context_t&) { return answer(number(subtitle_look.sub_pos)); },
     lay_out_subtitles_by<&subtitle_look_t::sub_pos>, 0, 100},
    {"sub_alignment", [](mp_context_t&) { return answer(number(subtitle_look.sub_alignment)); },
     lay_out_subtitles_by<&subtitle_look_t::sub_alignment>, 0, 2},
    {"sub_scale", [](mp_context_t&) { return answer(number(subtitle_look.text_font_scale_factor)); },
     [](mp_context_t&, double scale) {
         subtitle_look.text_font_scale_factor = float(scale);
         force_load_font = 1;
     },
     0, 100},
    {"sub_forced_only", [](mp_context_t&) { return answer(subtitle_look.forced_subs_only ? "yes" : "no"); },
     [](mp_context_t&, double only) {
         subtitle_look.forced_subs_only = only != 0;
         // An open decoder of picture subtitles has its own copy of the switch, so it has to be
         // told as well.
         if (vo_spudec) vo_spudec->forced_subs_only = subtitle_look.forced_subs_only;
         vo_osd_changed(OSDTYPE_SPU);
     },
     0, 1},
    {"chapter",
     [](mp_context_t& player) {
         const int chapter = player.demuxer ? demuxer_get_current_chapter(player.demuxer) : -1;
         return chapter < 0 ? std::nullopt : answer(number(chapter));
     },
     [](mp_context_t& player, double chapter) {
         // The -1 survives when the demuxer reports no position, and then no seek follows.
         // Otherwise a chapter stamped 70 in a file that starts at 10 is sought at second 60.
         float position = -1;
         if (demuxer_seek_chapter(player.demuxer, int(chapter), 1, &position, nullptr, nullptr) >= 0 && position >= 0)
             seek_player(player, position - player.start_pts, SEEK_TO_SECONDS);  // chapters count as time stamps do
     },
     0, 65535},
    {"angle",
     [](mp_context_t& player) {
         const int angle = player.demuxer ? demuxer_get_current_angle(player.demuxer) : -1;
         return angle < 0 ? std::nullopt : answer(number(angle));
     },
     [](mp_context_t& player, double angle) { demuxer_set_angle(player.demuxer, int(angle)); }, 0, 65535},
    {"deinterlace",
     [](mp_context_t& player) {
         const int on = chain_value<VFCTRL_GET_DEINTERLACE>(player, 0);
         return on < 0 ? std::nullopt : answer(on ? "yes" : "no");
     },
     [](mp_context_t& player, double on) { chain_value<VFCTRL_SET_DEINTERLACE>(player, int(on)); }, 0, 1},
    COLOUR_PROPERTY("gamma"),
    COLOUR_PROPERTY("brightness"),
    COLOUR_PROPERTY("contrast"),
    COLOUR_PROPERTY("saturation"),
    COLOUR_PROPERTY("hue"),
    {"width",
     [](mp_context_t& player) { return player.sh_video ? answer(number(player.sh_video->disp_w)) : std::nullopt; }},
    {"height",
     [](mp_context_t& player) { return player.sh_video ? answer(number(player.sh_video->disp_h)) : std::nullopt; }},
    {"fps", [](mp_context_t& player) { return player.sh_video ? answer(number(player.sh_video->fps)) : std::nullopt; }},
    {"title", [](mp_context_t& player) { return get_demuxer_info(player, "Title"); }},
    {"artist", [](mp_context_t& player) { return get_demuxer_info(player, "Artist"); }},
    {"album", [](mp_context_t& player) { return get_demuxer_info(player, "Album"); }},
    {"year", [](mp_context_t& player) { return year(player); }},
    {"comment", [](mp_context_t& player) { return get_demuxer_info(player, "Comment"); }},
    {"track", [](mp_context_t& player) { return get_demuxer_info(player, "Track"); }},
    {"genre", [](mp_context_t& player) { return get_demuxer_info(player, "Genre"); }},
    {"audio_bitrate",
     [](mp_context_t& player) {
         // Dividing by 125 is multiplying by 8 bits and dividing by 1000, so 16000 bytes a second
         // read "128 kbps". The remainder is dropped.
         return player.sh_audio ? answer(std::to_string(player.sh_audio->i_bps / 125) + " kbps") : std::nullopt;
     }},
    {"audio_samples",
     [](mp_context_t& player) {
         const sh_audio_t* sh = player.sh_audio;
         return sh ? answer(std::to_string(sh->samplerate) + " Hz, " + std::to_string(sh->channels) + " ch.")
                   : std::nullopt;
     }},
};

const property_row* find_property(const std::string& name) {
    const auto* row = std::find_if(std::begin(properties), std::end(properties),
                                   [&](const property_row& row) { return name == row.name; });
    return row == std::end(properties) ? nullptr : row;
}

}  // namespace

std::optional<std::string> get_property(mp_context_t& player, const std::string& name) {
    const property_row* row = find_property(name);
    return row ? row->get(player) : std::nullopt;
}

bool set_property(mp_context_t& player, const std::string& name, const std::string& text) {
    assert_engine_thread();
    const property_row* row = find_property(name);
    std::optional<double> value = read_number(text);
    // The two words count as 1 and 0 for every row, not just for switches: "yes" sets a volume of
    // 1, while "no" is below the least speed and is refused.
    if (text == "yes" || text == "no") value = text == "yes";
    // The check has to come before the setters, as several cast to int, and a number too large for
    // that has no defined result. The widest bound among those, 1e9, still fits.
    const bool usable = row && row->set && value && *value >= row->min && *value <= row->max;
    if (!usable)
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "Property %s can't be set to '%s'.\n", name.c_str(), text.c_str());
    else if (player.initialized)
        row->set(player, *value);
    // True means that name and value were acceptable, not that anything changed: with nothing
    // initialized the setter isn't called, since some rely on an open demuxer.
    return usable;
}
