// Playlists, and the engine's own tables and settings.
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/options.h"
#include "engine/control/play_tree.h"
#include "tests/fuzz/fuzz.h"

namespace {

// Each text is read as if it came from a server and as if it lay on the disk, because the place is
// handed to the parser along with it.
void read_playlist(std::span<const uint8_t> bytes) {
    const std::string text = text_of(bytes);
    looks_like_playlist("list.m3u", text);
    for (const char* place : {"http://host/folder/list.asx?x", "/home/me/list.pls"}) {
        const auto entries = parse_playlist(text, place);
        play_tree_t tree;
        // The tree is walked only if the entries went in without a complaint.
        if (!entries.empty() && tree.play_tree_add_list(entries, {}).empty()) tree.next();
        referenced_entries({text}, place);
    }
}

void read_codec_table(std::span<const uint8_t> bytes) {
    if (!parse_codec_cfg(fuzz_file(bytes).c_str())) return;
    const codecs_t* row = nullptr;
    // The row found last is where the next search goes on, so the loop visits the matching rows
    // one after another until there is none.
    for (uint32_t mapped = 0; (row = find_video_codec(0x34363248, &mapped, row, false));) {
    }
}

void read_options(std::span<const uint8_t> bytes) {
    parse_config_file(fuzz_file(bytes));
    // The settings just read may have turned messages on. This makes the next input quiet again.
    mp_msg_level_all = -1;
}

}  // namespace

std::map<std::string, fuzz_parser> fuzz_parsers() {
    return {{"playlist", read_playlist}, {"codecs", read_codec_table}, {"options", read_options}};
}
