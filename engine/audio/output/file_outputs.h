// What the outputs that write sound to a file have in common.
#pragma once
#include "engine/audio/audio_out.h"

// The table of a driver that has taken care of all sound as soon as it has got it.
constexpr ao_functions_t sound_writer(const ao_info_t* info, decltype(ao_functions_t::init) init, void (*uninit)(int),
                                      int (*get_space)(), decltype(ao_functions_t::play) play) {
    return {.info = info,
            .control = [](int, void*) { return -1; },
            .init = init,
            .uninit = uninit,
            .reset = [] {},
            .get_space = get_space,
            .play = play,
            .get_delay = [] { return 0.f; },
            .pause = [] {},
            .resume = [] {}};
}
