// What the small containers share: one picture track and one sound track at most.
#pragma once
#include <span>

#include "engine/demux/demuxer.h"

inline constexpr int MAX_PICTURE_SIDE = 16384;

// The only track of its kind, bound to its queue unless that is switched off. `id` is its slot too. A rate of 0 is
// unknown.
sh_video_t& add_only_video(demuxer_t& demuxer, uint32_t format, int width, int height, double fps, int id = 0);
sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int id = 0);  // whose frames say what they are
sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int rate, int channels, int bits, int id = 0);
void add_bitmap_header(sh_video_t& sh, int planes, int bits, std::span<const uint8_t> extra = {});

// The `control` of readers whose packets all have true times.
int control_timed_packets(demuxer_t& demuxer, int command, void* argument);
