// For the filters that fill one channel with what left and right have in common.
#pragma once
#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

struct added_channel {
    const char* name;  // for messages
    int number;

    int set(int wanted) {
        if (wanted < 0 || wanted >= AF_NCH) {
            mp_msg(MSGT_AFILTER, MSGL_ERR, "[sub] %s channel number must be between  0 and %i current value is %i\n",
                   name, AF_NCH - 1, wanted);
            return AF_ERROR;
        }
        number = wanted;
        return AF_OK;
    }
    int set_or_get(unsigned command, void* argument) {
        return command & AF_CONTROL_GET ? af_set_or_get(command, argument, number) : set(*static_cast<int*>(argument));
    }
    // The sound is widened until it has this channel, and a right one.
    int reinit(af_instance_t& af, void* input) const {
        if (!input) return AF_ERROR;
        return af_work_in(af, input, AF_FORMAT_FLOAT_NE,
                          std::max({2, number + 1, static_cast<af_data_t*>(input)->nch}));
    }
};
