// Commands to the engine. Any thread may queue one; the engine thread takes them in order.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct load_record_t;

enum mp_pausing { PAUSING_NONE, PAUSING, PAUSING_KEEP, PAUSING_TOGGLE, PAUSING_KEEP_FORCE };

using mp_cmd_arg_t = std::variant<int, float, std::string>;

enum mp_cmd_id {
    MP_CMD_LOADFILE = 1,
    MP_CMD_LOADLIST,
    MP_CMD_STOP,
    MP_CMD_QUIT,
    MP_CMD_PAUSE,
    MP_CMD_SEEK,
    MP_CMD_AUDIO_DELAY,
    MP_CMD_SUB_DELAY,
    MP_CMD_BALANCE,
    MP_CMD_VOLUME,
    MP_CMD_SUB_LOAD,
    MP_CMD_SUB_SELECT,
    MP_CMD_SUB_STEP,
    MP_CMD_SWITCH_AUDIO,
    MP_CMD_SWITCH_VIDEO,
    MP_CMD_AF_ADD,
    MP_CMD_AF_DEL,
    MP_CMD_SET_PROPERTY,
    MP_CMD_GET_PROPERTY,
    MP_CMD_SCREENSHOT,
    MP_CMD_VF_CHANGE_RECTANGLE,
    MP_CMD_OSD_SHOW_TEXT,
    MP_CMD_OSD_SHOW_PROGRESSION,
    MP_CMD_OVERLAY_ADD,
    MP_CMD_OVERLAY_REMOVE
};

struct mp_cmd_t {
    mp_cmd_id id;
    std::string name;
    mp_pausing pausing = PAUSING_NONE;
    std::vector<mp_cmd_arg_t> args;             // as they are: never parsed again
    std::shared_ptr<const load_record_t> load;  // "loadfile" and "loadlist" only
};

// Parses a text line such as "pausing_keep seek 10.0 0". Nothing when it is not a known command.
std::optional<mp_cmd_t> mp_input_parse_cmd(std::string_view line);

// Makes a command from ready arguments; file names may hold anything.
std::optional<mp_cmd_t> mp_input_make_cmd(std::string_view name, std::vector<mp_cmd_arg_t> args,
                                          mp_pausing pausing = PAUSING_NONE);

// Appends a command to the ring of 100 slots and wakes the engine. False, and the command is dropped, when it is full;
// "stop" and "quit" always find room. They and a load that replaces the present file also end the engine's waits.
bool mp_input_queue_cmd(mp_cmd_t cmd);
// The engine's side: the next command, after waiting for it at most so long (0: not at all, -1: until one comes).
std::optional<mp_cmd_t> mp_input_get_cmd(std::chrono::microseconds longest);
bool mp_input_ends_file();  // does one wait that ends the present file?
void wake_engine();         // ends the engine's wait for a command

unsigned next_load_serial();
