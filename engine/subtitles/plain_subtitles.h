// Text subtitles on the on-screen display, for whoever has switched `ass_enabled` off. Engine thread only.
#pragma once
#include "engine/subtitles/subtitles.h"

// Shows the entry of a file at this hundredth of a second, or frame.
void show_entry_at(const sub_data_t& set, int64_t key);
void show_plain_events(const std::vector<ass_event_t>& events);  // or these; none takes either off the screen
