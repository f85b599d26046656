#include "engine/control/options.h"

#include <algorithm>
#include <cstring>
#include <fstream>

#include "engine/base/engine_thread.h"
#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/control/option_table.h"

namespace {

std::vector<std::string> open_config_files;  // those that include each other

bool set(const m_option_t& option, std::string_view name, std::string_view value) {
    assert_engine_thread();
    const int level = idle_mode ? MSGL_V : MSGL_WARN;  // who waits for commands serves a program, not a person
    if (option.flags & M_OPT_NO_EFFECT) mp_msg(MSGT_CFGPARSER, level, "-%s has no effect here.\n", option.name);
    return option.type->parse(option, name, value, option.target);
}

// "name=value", where quotes protect a value and " #" begins a comment. Nothing but a name is enough for options that
// take no value.
bool apply_line(std::string_view text, const std::string& place) {
    const size_t equals = text.find('=');
    const std::string_view name = trimmed(text.substr(0, equals));
    std::string_view value = equals == text.npos ? "" : trimmed(text.substr(equals + 1));
    if (value.starts_with('"') || value.starts_with('\'')) {
        value = value.substr(1, value.find(value.front(), 1) - 1);
    } else if (const size_t comment = value.find(" #"); comment != value.npos) {
        value = trimmed(value.substr(0, comment));
    }
    const m_option_t* option = m_option_find(engine_options, name, value);
    const bool takes_value = option && option->type->takes_value;
    if (option && !takes_value && option->type != &m_type_switch && says_no(value)) return true;  // not wanted
    const bool complete = option && (equals != text.npos || !takes_value);
    if (complete && set(*option, name, value)) return true;
    mp_msg(MSGT_CFGPARSER, MSGL_ERR, "%s: %s '%.*s'.\n", place.c_str(), option ? "bad value for" : "unknown option",
           int(std::min<size_t>(name.size(), 200)), name.data());
    return false;
}

}  // namespace

void print_options() {
    mp_msg(MSGT_GLOBAL, MSGL_INFO, "Options of the engine:\n");
    for (const m_option_t* option = engine_options; option->name; option++) {
        const char* start = option->type == &m_type_switch ? "-[no]" : "-";
        mp_msg(MSGT_GLOBAL, MSGL_INFO, "  %s%-*s %s", start, int(22 - strlen(start)), option->name,
               option->type->takes_value ? option->type->name : "");
        if (option->flags & M_OPT_RANGE) mp_msg(MSGT_GLOBAL, MSGL_INFO, ", %.10g to %.10g", option->min, option->max);
        mp_msg(MSGT_GLOBAL, MSGL_INFO, option->flags & M_OPT_NO_EFFECT ? " (no effect here)\n" : "\n");
    }
    help_given = true;
}

bool parse_config_file(const std::string& name) {
    const std::string path = open_config_files.empty() ? name : mp_path_join(open_config_files.back(), name);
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
        const std::string_view text = trimmed(line);
        if (text.empty() || text.starts_with('#') || text.starts_with('[')) continue;
        all &= apply_line(text, path + ":" + std::to_string(number));
    }
    open_config_files.pop_back();
    return all;
}

command_line_result parse_command_line(const std::vector<std::string>& words, std::vector<std::string>& files) {
    parse_config_file(config_file("config"));
    help_given = false;
    for (size_t i = 0; i < words.size(); i++) {
        const std::string& word = words[i];
        if (word == "--") {
            files.insert(files.end(), words.begin() + long(i) + 1, words.end());
            break;
        }
        if (word.size() < 2 || word[0] != '-') {
            files.push_back(word);
            continue;
        }
        const std::string name = word.substr(word.starts_with("--") ? 2 : 1);
        std::string_view value;
        const m_option_t* option = m_option_find(engine_options, name, value);
        if (!option) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Unknown option on the command line: %s\n", word.c_str());
            return command_line_result::wrong;
        }
        if (option->type->takes_value) {
            if (++i == words.size()) {
                mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %s needs a value.\n", word.c_str());
                return command_line_result::wrong;
            }
            value = words[i];
        }
        if (!set(*option, name, value)) {
            mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Error parsing option on the command line: %s\n", word.c_str());
            return command_line_result::wrong;
        }
    }
    return help_given ? command_line_result::nothing_to_do : command_line_result::play;
}
