// The text behind a filter's "=", for filters without a settings record.
#pragma once
#include <initializer_list>
#include <string>
#include <variant>

#include "engine/video/vf.h"

using vf_argument = std::variant<int*, float*, double*, std::string*>;

// Reads "a:b:c" into the variables, in their order: vf_read_arguments(vf, args, {&p.mode, &p.strength}). Those whose
// field is missing or empty keep their values, and `args` may be null. The number of fields; -1, after a message, when
// there are too many or one isn't a finite number of its kind.
int vf_read_arguments(const vf_instance_t& vf, const char* args, std::initializer_list<vf_argument> targets);

// Says why a filter can't work as it was asked to, and gives 0, for `vf_open` or `config` to return. The film then
// plays without this filter.
int vf_refuse(const vf_instance_t& vf, const std::string& reason);
