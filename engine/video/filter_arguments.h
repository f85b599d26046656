// The text behind a filter's "=", for filters without a settings record.
#pragma once
#include "engine/base/mp_msg.h"
#include "engine/video/vf.h"

// As read_arguments(), of a text that may be null: vf_read_arguments(vf, args, {&p.mode, &p.strength}).
inline int vf_read_arguments(const vf_instance_t& vf, const char* args,
                             std::initializer_list<argument_target> targets) {
    return read_arguments(vf.info->name, args ? args : "", targets);
}

// Says why a filter can't work as it was asked to, and gives 0, for `vf_open` or `config` to return. The film then
// plays without this filter.
inline int vf_refuse(const vf_instance_t& vf, const std::string& reason) {
    mp_msg(MSGT_VFILTER, MSGL_ERR, "[%s] %s\n", vf.info->name, reason.c_str());
    return 0;
}
