// Closed captions (EIA-608), which travel inside the video and are shown as the on-screen display's subtitle.
// Engine thread only.
#pragma once
#include <cstdint>
#include <span>

inline constexpr int captions_track_id = 9900;  // as the screen knows them

void subcc_process_data(std::span<const uint8_t> data);    // user data of a DVD's video, behind its "CC"
void subcc_process_a53(std::span<const uint8_t> data);     // what the video decoder has found with a picture
void subcc_process_packet(std::span<const uint8_t> data);  // of a track of their own, while that is selected
void subcc_select(int channel);                            // 1 to 4, 0 none; until then as `captions_channel` says
int subcc_channel();
void subcc_reset();  // takes them off the screen, as after a seek
void subcc_close();  // the end of a file

// For each pair of the first field. When the film turns out to have captions, the screen is told of such a track.
void subcc_notice(int first_byte);
void subcc_announce();  // as a track, once a file
bool subcc_announced();
