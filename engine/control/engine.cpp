#include "engine/control/engine.h"

#include "engine/control/commands.h"

std::atomic<bool> CorePlayerAudioOnly, CorePlayerSeekable;
std::atomic<double> CorePlayerFileLength, CorePlayerPlayingTime;
std::atomic<unsigned> CorePlayerLoadSerial;
std::atomic<float> CorePlayerBalance;

void CorePlayerStop() {
    if (!mp_input_queue_cmd(*mp_input_make_cmd("stop", {}))) abort_engine_waits();
}
