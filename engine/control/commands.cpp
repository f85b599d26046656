#include "engine/control/commands.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "engine/base/engine_thread.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/control/engine.h"

namespace {

constexpr size_t ring_slots = 100;

// The defaults tell the arguments' types; those up to `required` must be given.
struct command_row {
    mp_cmd_id id;
    const char* name;
    size_t required;
    std::vector<mp_cmd_arg_t> arguments;
};

const command_row command_table[] = {
    {MP_CMD_LOADFILE, "loadfile", 1, {"", 0}},  // append instead of replacing
    {MP_CMD_LOADLIST, "loadlist", 1, {"", 0}},
    {MP_CMD_STOP, "stop", 0, {}},
    {MP_CMD_QUIT, "quit", 0, {0}},
    {MP_CMD_PAUSE, "pause", 0, {}},
    {MP_CMD_SEEK, "seek", 1, {0.f, 0}},  // 0 by seconds, 1 to a percentage, 2 to a time
    {MP_CMD_AUDIO_DELAY, "audio_delay", 1, {0.f, 0}},
    {MP_CMD_SUB_DELAY, "sub_delay", 1, {0.f, 0}},
    {MP_CMD_BALANCE, "balance", 1, {0.f, 0}},
    {MP_CMD_VOLUME, "volume", 1, {0.f, 0}},     // 0 a step in that direction, 1 to that level
    {MP_CMD_SUB_LOAD, "sub_load", 1, {"", 0}},  // 1 leaves the selection as it is
    {MP_CMD_SUB_SELECT, "sub_select", 0, {-2}},
    {MP_CMD_SUB_STEP, "sub_step", 1, {0}},
    {MP_CMD_SWITCH_AUDIO, "switch_audio", 0, {-1}},
    {MP_CMD_SWITCH_VIDEO, "switch_video", 0, {-1}},
    {MP_CMD_AF_ADD, "af_add", 1, {""}},
    {MP_CMD_AF_DEL, "af_del", 1, {""}},
    {MP_CMD_SET_PROPERTY, "set_property", 2, {"", ""}},
    {MP_CMD_GET_PROPERTY, "get_property", 1, {""}},
    {MP_CMD_SCREENSHOT, "screenshot", 0, {0}},                    // 1 begins or ends a series
    {MP_CMD_VF_CHANGE_RECTANGLE, "change_rectangle", 2, {0, 0}},  // 0 w, 1 h, 2 x, 3 y; by how much
    {MP_CMD_OSD_SHOW_TEXT, "osd_show_text", 1, {"", 1000}},       // milliseconds
    {MP_CMD_OSD_SHOW_PROGRESSION, "osd_show_progression", 0, {1000}},
    {MP_CMD_OVERLAY_ADD, "overlay_add", 5, {"", 0, 0, 0, 0}},  // file, id, x, y, colour
    {MP_CMD_OVERLAY_REMOVE, "overlay_remove", 1, {0}},
};

const struct {
    const char* word;
    mp_pausing pausing;
} pausing_prefixes[] = {
    {"pausing_keep_force", PAUSING_KEEP_FORCE},
    {"pausing_keep", PAUSING_KEEP},
    {"pausing_toggle", PAUSING_TOGGLE},
    {"pausing", PAUSING},
};

const command_row* find_command(std::string_view name) {
    for (const command_row& row : command_table)
        if (equals_ignoring_case(name, row.name)) return &row;
    return nullptr;
}

// The next word: plain up to a blank, where "\" protects one character, or anything between quotes.
std::optional<std::string> take_word(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t\r\n"), line.size()));
    if (line.empty()) return std::nullopt;
    const char quote = line.front() == '"' || line.front() == '\'' ? line.front() : 0;
    std::string word;
    size_t i = quote ? 1 : 0;
    for (; i < line.size(); i++) {
        if (quote ? line[i] == quote : line[i] == ' ' || line[i] == '\t' || line[i] == '\r' || line[i] == '\n') break;
        if (line[i] == '\\' && i + 1 < line.size()) i++;
        word += line[i];
    }
    line.remove_prefix(std::min(i + 1, line.size()));
    return word;
}

bool is_number(const mp_cmd_arg_t& argument) {  // "nan" and "inf" are none here
    const float* real = std::get_if<float>(&argument);
    return !real || std::isfinite(*real);
}

bool read_argument(const std::string& word, mp_cmd_arg_t& argument) {
    const char *start = word.data() + word.starts_with('+'), *end = word.data() + word.size();
    if (std::holds_alternative<std::string>(argument)) {
        argument = word;
        return true;
    }
    std::from_chars_result result{};
    if (int* integer = std::get_if<int>(&argument))
        result = std::from_chars(start, end, *integer);
    else
        result = std::from_chars(start, end, std::get<float>(argument));
    return result.ec == std::errc() && result.ptr == end && is_number(argument);
}

// Commands after which the present file has no future, so that nothing should wait for it any longer.
bool ends_file(const mp_cmd_t& cmd) {
    const bool loads = cmd.id == MP_CMD_LOADFILE || cmd.id == MP_CMD_LOADLIST;
    return cmd.id == MP_CMD_STOP || cmd.id == MP_CMD_QUIT || (loads && !std::get<int>(cmd.args[1]));
}

std::mutex ring_mutex;
std::condition_variable ring_changed;
std::deque<mp_cmd_t> ring;
bool woken;
std::atomic<unsigned> last_serial;

}  // namespace

std::optional<mp_cmd_t> mp_input_parse_cmd(std::string_view line) {
    std::string_view rest = line;
    mp_pausing pausing = PAUSING_NONE;
    std::optional<std::string> word = take_word(rest);
    for (const auto& prefix : pausing_prefixes) {
        if (!word || *word != prefix.word) continue;
        pausing = prefix.pausing;
        word = take_word(rest);
        break;
    }
    const command_row* row = word ? find_command(*word) : nullptr;
    if (!row) return std::nullopt;

    mp_cmd_t cmd{row->id, row->name, pausing, row->arguments, nullptr};
    for (size_t i = 0; i < cmd.args.size(); i++) {
        const std::optional<std::string> text = take_word(rest);
        if (!text && i >= row->required) break;
        if (!text || !read_argument(*text, cmd.args[i])) {
            mp_msg(MSGT_INPUT, MSGL_ERR, "Command %s: argument %zu %s.\n", row->name, i + 1,
                   text ? "isn't of the right kind" : "is missing");
            return std::nullopt;
        }
    }
    return cmd;
}

std::optional<mp_cmd_t> mp_input_make_cmd(std::string_view name, std::vector<mp_cmd_arg_t> args, mp_pausing pausing) {
    const command_row* row = find_command(name);
    if (!row || args.size() < row->required || args.size() > row->arguments.size()) return std::nullopt;
    mp_cmd_t cmd{row->id, row->name, pausing, row->arguments, nullptr};
    for (size_t i = 0; i < args.size(); i++) {
        if (args[i].index() == cmd.args[i].index())
            cmd.args[i] = std::move(args[i]);
        else if (std::holds_alternative<float>(cmd.args[i]) && std::holds_alternative<int>(args[i]))
            cmd.args[i] = float(std::get<int>(args[i]));
        else
            return std::nullopt;
        if (!is_number(cmd.args[i])) return std::nullopt;
    }
    return cmd;
}

bool mp_input_queue_cmd(mp_cmd_t cmd) {
    {
        std::lock_guard lock(ring_mutex);
        const bool always = cmd.id == MP_CMD_STOP || cmd.id == MP_CMD_QUIT;  // whoever closes the player relies on it
        if (ring.size() >= ring_slots && !always) {
            mp_msg(MSGT_INPUT, MSGL_ERR, "Too many commands are waiting: %s is dropped.\n", cmd.name.c_str());
            return false;
        }
        if (ends_file(cmd)) abort_engine_waits();  // before the engine can take it and allow waits again
        engine_seeks += cmd.id == MP_CMD_SEEK;
        ring.push_back(std::move(cmd));
    }
    ring_changed.notify_all();
    return true;
}

std::optional<mp_cmd_t> mp_input_get_cmd(std::chrono::microseconds longest) {
    assert_engine_thread();
    std::unique_lock lock(ring_mutex);
    const auto wanted = [] { return !ring.empty() || woken; };
    if (longest.count() < 0)
        ring_changed.wait(lock, wanted);
    else if (longest.count() > 0)
        ring_changed.wait_for(lock, longest, wanted);
    woken = false;
    if (ring.empty()) return std::nullopt;
    mp_cmd_t cmd = std::move(ring.front());
    ring.pop_front();
    return cmd;
}

void wake_engine() {
    {
        std::lock_guard lock(ring_mutex);
        woken = true;
    }
    ring_changed.notify_all();
}

bool mp_input_ends_file() {
    std::lock_guard lock(ring_mutex);
    return std::any_of(ring.begin(), ring.end(), ends_file);
}

unsigned next_load_serial() {
    return ++last_serial;
}
