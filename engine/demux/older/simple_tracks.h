// What the small containers share: one picture track and one sound track at most.
#pragma once
#include "engine/demux/demuxer.h"

inline constexpr int MAX_PICTURE_SIDE = 16384;

// The only track of its kind, bound to its queue unless that is switched off. A rate of 0 is unknown.
sh_video_t& add_only_video(demuxer_t& demuxer, uint32_t format, int width, int height, double fps);
sh_audio_t& add_only_audio(demuxer_t& demuxer, uint32_t format, int rate, int channels, int bits);

// The answer of a check for a format that stays with FFmpeg's reader unless ours is asked for by name.
int accept_when_named(demuxer_t& demuxer);

// The `control` of readers whose packets all have true times.
int control_timed_packets(demuxer_t& demuxer, int command, void* argument);
