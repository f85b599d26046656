// The engine's options: on its command line ("-name value") and in configuration files ("name=value", a line each).
#pragma once
#include <string>
#include <vector>

enum class command_line_result { play, nothing_to_do, wrong };

// Reads the configuration file of the engine's folder first, then the words. What isn't an option is a file.
command_line_result parse_command_line(const std::vector<std::string>& words, std::vector<std::string>& files);
// False when it has a line that can't be used; the others count all the same. What a file includes is looked for beside
// it.
bool parse_config_file(const std::string& name);

// The two halves of tovarin_main(): the settings, which no thread may change once others run, and the playing.
command_line_result read_engine_arguments(const std::vector<std::string>& arguments, std::vector<std::string>& files);
int run_engine(const std::vector<std::string>& files);

extern int idle_mode;  // wait for commands instead of ending with the last file
