// The engine's thread and what everybody may know of it.
#pragma once
#include <atomic>
#include <limits>
#include <string>
#include <vector>

#include "engine/base/abort_flag.h"

// Starts the engine thread for the life of the process. It waits idle for commands.
void start_engine(std::vector<std::string> arguments);
// Ends it: stops what plays and waits for the thread, at most `milliseconds`. False when it didn't make it.
bool stop_engine(int milliseconds = 2000);

// The body of the engine: parses the arguments, plays the files among them and, with "-idle", waits for commands.
int tovarin_main(const std::vector<std::string>& arguments);

// Stops what plays, from any thread: clears the abort flag and queues "stop".
void stop_playing();
void set_speed(float speed);

// The place at this very moment, for whoever has to keep pictures in step with the engine's sound. Any thread.
struct engine_clock {
    double position = 0;
    double speed = 0;                                      // 0 while it stands
    double end = std::numeric_limits<double>::infinity();  // of the sound that has come so far
};
engine_clock current_clock();
void publish_clock(engine_clock clock);  // by the engine

// Published by the engine while it plays.
extern std::atomic<bool> engine_has_only_sound;
extern std::atomic<bool> engine_can_seek;
extern std::atomic<double> engine_length;         // seconds, 0 when not known
extern std::atomic<double> engine_position;       // seconds
extern std::atomic<int> engine_seeks;             // that wait or are being done; until then that is the place before
extern std::atomic<unsigned> engine_load;         // the load record the engine works on
extern std::atomic<float> engine_balance;         // -1 left to 1 right
extern std::atomic<bool> engine_draws_subtitles;  // those selected are pictures, and only appear on its own
