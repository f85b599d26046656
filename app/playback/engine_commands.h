#pragma once

#include <string_view>
#include <vector>

#include "engine/control/commands.h"

// Queues a command with ready arguments. False when the engine has too many waiting and it was dropped.
inline bool sendToEngine(std::string_view name, std::vector<mp_cmd_arg_t> arguments = {},
                         mp_pausing pausing = PAUSING_NONE) {
    std::optional<mp_cmd_t> command = mp_input_make_cmd(name, std::move(arguments), pausing);
    return command && mp_input_queue_cmd(std::move(*command));
}
