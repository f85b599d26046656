/*
 * Carries out one command for the player on the engine thread, in two stages. First come the
 * commands that need no file; what they don't take is tried only if a file was open when the
 * command arrived. Stopping, quitting and loading in place of the current file work through the
 * shared playtree and `eof`, not by closing anything here. As long as the file goes on, the
 * subtitles are refreshed after the command, and then the pause state is set as its prefix asks.
 */
#include <algorithm>

#include "engine/audio/af.h"
#include "engine/base/engine_thread.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/control/overlays.h"
#include "engine/control/player.h"
#include "engine/control/properties.h"
#include "engine/control/system_player_subtitles.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/subtitles.h"

namespace {

// Without a picture to lay it over, the terminal gets it.
void show_message(const mp_context_t& player, const std::string& text, int milliseconds) {
    if (player.sh_video)
        osd_show_text(text, milliseconds);
    else
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "\r%s\n", text.c_str());
}

void show_progression(const mp_context_t& player, int milliseconds) {
    // The caller must have made sure that the length is above zero, as run_while_playing does.
    // Second 30 of 120 gives 0.25, shown as a bar or as "25 %".
    const double played = playing_position(player) / engine_length;
    if (player.sh_video)
        osd_show_bar(player.paused ? OSD_PAUSE : OSD_PLAY, played, milliseconds);
    else
        show_message(player, std::to_string(int(played * 100)) + " %", milliseconds);
}

template <class T>
const T& argument(const mp_cmd_t& cmd, size_t i) {
    return std::get<T>(cmd.args[i]);
}

// Adds a change to a value, or sets it when the second argument says so.
float changed(const mp_cmd_t& cmd, float value) {
    // With a delay of 0.5, an argument of 0.25 makes 0.75, or just 0.25 when the second argument
    // isn't 0. The command must carry both, a float and then an int.
    return argument<float>(cmd, 0) + (argument<int>(cmd, 1) ? 0 : value);
}

void set_balance(mp_context_t& player, float balance) {
    change_sound(player, [&] { mixer_setbalance(&player.mixer, std::clamp(balance, -1.f, 1.f)); });
    // Keeps what the mixer reports, not what was asked for, so that the next relative change
    // starts from there.
    float now = 0;
    mixer_getbalance(&player.mixer, &now);
    engine_balance = now;
}

// Without `absolute` only the sign of the amount counts: 3 and 30 both ask the mixer for one step
// up, and 0 does nothing. An absolute amount is held between 0 and 100 and set for both channels.
void change_volume(mixer_t& mixer, float amount, bool absolute) {
    if (absolute)
        mixer_setvolume(&mixer, std::clamp(amount, 0.f, 100.f), std::clamp(amount, 0.f, 100.f));
    else if (amount > 0)
        mixer_incvolume(&mixer);
    else if (amount < 0)
        mixer_decvolume(&mixer);
}

void change_audio_filters(mp_context_t& player, const mp_cmd_t& cmd) {
    if (!player.sh_audio) return;
    // The whole list is one change, so the queued sound is filtered anew once and not for each
    // name. Empty entries are skipped, as in "a, ,b", and so is a name to remove that the chain
    // doesn't have.
    change_sound(player, [&] {
        af_stream_t* chain = player.sh_audio->afilter.get();
        for (const std::string& text : split(argument<std::string>(cmd, 0), ',')) {
            const std::string filter(trimmed(text));
            if (filter.empty()) continue;
            if (cmd.id == MP_CMD_AF_ADD)
                af_add(chain, filter);
            else if (af_instance_t* found = af_get(chain, filter))
                af_remove(chain, found);
        }
    });
}

void take_screenshot(mp_context_t& player, int series) {
    vf_instance_t* const chain = player.sh_video ? player.sh_video->vfilter : nullptr;
    if (!chain || chain->control(*chain, VFCTRL_SCREENSHOT, &series) != CONTROL_TRUE)
        mp_msg(MSGT_CPLAYER, MSGL_WARN, "A screenshot needs a film, and the video filter 'screenshot'.\n");
}

void load(mp_context_t& player, const mp_cmd_t& cmd) {
    const bool append = argument<int>(cmd, 1);
    if (!append) {
        // This has to come before the file is added, or the new entry would be cleared too. With
        // `append` the current file goes on and the entry only joins the list.
        player.playtree.clear();
        player.eof = file_end::stopped;
    }
    player.playtree.play_tree_add_file(argument<std::string>(cmd, 0), cmd.id == MP_CMD_LOADLIST, cmd.load);
}

// What needs no file to play.
bool run_always(mp_context_t& player, const mp_cmd_t& cmd) {
    switch (cmd.id) {
        case MP_CMD_LOADFILE:
        case MP_CMD_LOADLIST:
            load(player, cmd);
            return true;
        case MP_CMD_STOP:
            player.playtree.clear();
            player.eof = file_end::stopped;
            return true;
        case MP_CMD_QUIT:
            player.playtree.clear();
            player.eof = file_end::quit;
            return true;
        case MP_CMD_SUB_LOAD:
            // Declined while a file is open, so that run_while_playing loads the subtitles for
            // that file instead.
            if (player.initialized) return false;
            add_system_player_subtitles(argument<std::string>(cmd, 0), assumed_film_rate, false);
            return true;
        case MP_CMD_SET_PROPERTY:
            set_property(player, argument<std::string>(cmd, 0), argument<std::string>(cmd, 1));
            return true;
        case MP_CMD_GET_PROPERTY:
            if (const auto value = get_property(player, argument<std::string>(cmd, 0)))
                mp_msg(MSGT_GLOBAL, MSGL_INFO, "ANS_%s=%s\n", argument<std::string>(cmd, 0).c_str(), value->c_str());
            else
                mp_msg(MSGT_GLOBAL, MSGL_INFO, "ANS_ERROR=PROPERTY_UNAVAILABLE\n");
            return true;
        default:
            return false;
    }
}

void run_while_playing(mp_context_t& player, const mp_cmd_t& cmd) {
    switch (cmd.id) {
        case MP_CMD_SEEK:
            seek_player(player, argument<float>(cmd, 0), argument<int>(cmd, 1));
            break;
        case MP_CMD_PAUSE:
            set_pause(player, !player.paused);
            break;
        case MP_CMD_AUDIO_DELAY:
            player.load.audio_delay = changed(cmd, player.load.audio_delay);
            break;
        case MP_CMD_SUB_DELAY:
            player.load.sub_delay = changed(cmd, player.load.sub_delay);
            break;
        case MP_CMD_BALANCE:
            set_balance(player, changed(cmd, engine_balance));
            break;
        case MP_CMD_VOLUME:
            change_sound(player, [&] { change_volume(player.mixer, argument<float>(cmd, 0), argument<int>(cmd, 1)); });
            break;
        case MP_CMD_SUB_LOAD:
            load_subtitles_from(player, argument<std::string>(cmd, 0), !argument<int>(cmd, 1));
            break;
        case MP_CMD_SUB_SELECT:
            select_subtitles(player, argument<int>(cmd, 0));
            break;
        case MP_CMD_SUB_STEP:
            player.load.sub_delay = step_sub(player.screen.position(), argument<int>(cmd, 0), player.load.sub_delay);
            break;
        case MP_CMD_SWITCH_AUDIO:
            switch_audio(player, argument<int>(cmd, 0));
            break;
        case MP_CMD_SWITCH_VIDEO:
            switch_video(player, argument<int>(cmd, 0));
            break;
        case MP_CMD_AF_ADD:
        case MP_CMD_AF_DEL:
            change_audio_filters(player, cmd);
            break;
        case MP_CMD_SCREENSHOT:
            take_screenshot(player, argument<int>(cmd, 0));
            break;
        case MP_CMD_VF_CHANGE_RECTANGLE:
            if (player.sh_video) set_rectangle(player.sh_video, argument<int>(cmd, 0), argument<int>(cmd, 1));
            break;
        case MP_CMD_OSD_SHOW_TEXT:
            if (osd_level) show_message(player, argument<std::string>(cmd, 0), argument<int>(cmd, 1));
            break;
        case MP_CMD_OSD_SHOW_PROGRESSION:
            if (osd_level && engine_length > 0) show_progression(player, argument<int>(cmd, 0));
            break;
        case MP_CMD_OVERLAY_ADD:
            overlay_add(argument<std::string>(cmd, 0), argument<int>(cmd, 1), argument<int>(cmd, 2),
                        argument<int>(cmd, 3), uint32_t(argument<int>(cmd, 4)));
            break;
        case MP_CMD_OVERLAY_REMOVE:
            overlay_remove(argument<int>(cmd, 0));
            break;
        default:
            break;
    }
}

// A command without a prefix makes a paused player go on; the prefixes say otherwise.
void apply_pausing(mp_context_t& player, const mp_cmd_t& cmd, bool was_paused) {
    // Toggling goes by the state from before the command, which may have changed it since. Without
    // a prefix two commands are exempt: a pause would be undone at once, and merely asking for a
    // property doesn't wake a paused player, though setting one does. Any other prefix leaves the
    // state as it is.
    if (cmd.pausing == PAUSING) set_pause(player, true);
    if (cmd.pausing == PAUSING_TOGGLE) set_pause(player, !was_paused);
    if (cmd.pausing == PAUSING_NONE && cmd.id != MP_CMD_PAUSE && cmd.id != MP_CMD_GET_PROPERTY)
        set_pause(player, false);
}

}  // namespace

void run_command(mp_context_t& player, const mp_cmd_t& cmd) {
    assert_engine_thread();
    mp_msg(MSGT_CPLAYER, MSGL_V, "Command: %s\n", cmd.name.c_str());
    const bool playing = player.initialized, was_paused = player.paused;
    if (!run_always(player, cmd) && playing) run_while_playing(player, cmd);
    // The comparison counts as 1 or 0, so only a seek lowers the counter, after it has run and
    // even when there was no file to seek in.
    engine_seeks -= cmd.id == MP_CMD_SEEK;
    // Also leaves when this very command has ended the file, so that a stop or a load doesn't set
    // the old one going again.
    if (!playing || player.eof != file_end::none) return;
    refresh_subtitles(player, false);  // their delay, perhaps
    apply_pausing(player, cmd, was_paused);
}
