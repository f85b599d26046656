// The subtitle files of an item that the system player plays. The engine only reads them, whether it is idle, stopped
// or playing the item's sound; whoever keeps the clock asks what is due. Any thread.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "engine/subtitles/subtitles.h"

inline constexpr int most_system_player_subtitles = 128;
inline constexpr float assumed_film_rate = 30;  // the system player doesn't tell the film's rate

// Another item begins: its notices carry `serial`, and files that are still being read for the last one are dropped.
void clear_system_player_subtitles(unsigned serial);

// Reads the file on the calling thread, timing formats that count frames with `fps`. Then it is announced with its
// index as its id, selected, and SubLoadedSuccessful is posted. The same path again takes its old place. Answers the
// index; none when it can't be read (after a message unless `quiet`) or there is no room. An idle engine does this for
// "sub_load".
std::optional<int> add_system_player_subtitles(const std::string& path, float fps, bool quiet);

int set_of_sub_size_hardwaredecoding();  // how many there are

// What that file shows at this moment, in the order of its events; nothing for an index that there isn't.
std::vector<ass_event_t> system_player_subtitles_at(int index, double seconds);
