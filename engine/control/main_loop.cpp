// The engine's body: from one file to the next, and waiting for commands in between.
#include "engine/base/engine_thread.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/engine.h"
#include "engine/control/options.h"
#include "engine/control/player.h"
#include "engine/subtitles/subtitles.h"

using namespace std::chrono_literals;

namespace {

// Waits end for good when a command that ends this file is already there.
void allow_waits_for_this_file() {
    allow_engine_waits();
    if (mp_input_ends_file()) abort_engine_waits();
}

void play_entry(mp_context_t& player) {
    player.entry = player.playtree.next();
    if (player.entry.load) engine_load = player.entry.load->serial;
    allow_waits_for_this_file();
    for (const std::string& place : player.entry.places) {
        play_file(player, place);
        mp_msg(MSGT_CPLAYER, MSGL_STATUS, "\n");
        if (player.eof != file_end::failed) break;
    }
    if (!player.playtree.empty()) return;
    if (player.eof == file_end::finished) tell_player(player_notice::MoviePlayedDone, engine_load);
    if (player.eof == file_end::failed) tell_player(player_notice::MoviePlayError, engine_load, player.error);
}

}  // namespace

command_line_result read_engine_arguments(const std::vector<std::string>& arguments, std::vector<std::string>& files) {
    mp_msg_init();
    return parse_command_line(arguments, files);
}

int run_engine(const std::vector<std::string>& files) {
    mp_context_t player;
    for (const std::string& file : files) player.playtree.play_tree_add_file(file);
    if (!load_codec_table()) return 1;
    subtitles_init();

    engine_owner = std::this_thread::get_id();
    int failures = 0;
    while (player.eof != file_end::quit) {
        // What has been said since a load is meant for its file, unless that isn't wanted any more.
        if (!player.playtree.empty() && !mp_input_ends_file()) {
            play_entry(player);
            failures += player.eof == file_end::failed || player.eof == file_end::stopped;
        } else if (const auto cmd = mp_input_get_cmd(player.playtree.empty() && idle_mode ? -1us : 0us)) {
            run_command(player, *cmd);
        } else if (player.playtree.empty() && !idle_mode) {
            break;
        }
    }
    subtitles_uninit();
    engine_owner = std::thread::id();
    return failures ? 1 : 0;
}

int tovarin_main(const std::vector<std::string>& arguments) {
    std::vector<std::string> files;
    const command_line_result parsed = read_engine_arguments(arguments, files);
    if (parsed != command_line_result::play) return parsed == command_line_result::nothing_to_do ? 0 : 1;
    if (files.empty() && !idle_mode) {
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "There is no file to play.\n");
        return 1;
    }
    return run_engine(files);
}
