// Values of the player by name, for the commands "get_property" and "set_property". Engine thread only.
#pragma once
#include <optional>
#include <string>
struct mp_context_t;

std::optional<std::string> get_property(mp_context_t& player, const std::string& name);  // nothing when not available
bool set_property(mp_context_t& player, const std::string& name, const std::string& value);  // false after a message
