// The engine's options as a table, and the kinds of values that only they have.
#pragma once
#include <cstdint>

#include "engine/base/m_option.h"

extern const m_option_t engine_options[];  // ended by a row without a name

// A flag of options that nothing here depends on: there is no window, decoders hand on whole pictures, and the screen
// shows texts in its own way. They are taken, and whoever gives them is told.
inline constexpr unsigned M_OPT_NO_EFFECT = 0x8;

extern const m_option_type_t m_type_text_or_help;    // std::string; `priv`: a void (*)() that prints what there is
extern const m_option_type_t m_type_list_or_help;    // std::vector<std::string>, likewise
extern const m_option_type_t m_type_filters;         // std::vector<vf_setting_t>
extern const m_option_type_t m_type_message_levels;  // MODULE=LEVEL:...
extern const m_option_type_t m_type_time;            // double, of seconds; also "1:02:03"
extern const m_option_type_t m_type_raw_format;      // uint32_t, the code of raw pictures in a file
extern const m_option_type_t m_type_include;         // reads a further configuration file

extern bool help_given;  // an option has printed what it was asked for
void print_options();
