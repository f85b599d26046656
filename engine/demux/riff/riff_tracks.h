// Tracks that RIFF format records describe and that go by their stream's number, as in AVI and ASF. A reader describes
// them first, so that it can still decline, and announces them then.
#pragma once
#include "engine/base/byte_reader.h"
#include "engine/demux/demuxer.h"

// Fill in the record, cut to the bytes that are there, and what follows from it. `av_codec` stays 0 for unknown codecs.
void read_bitmap_format(byte_reader record, sh_video_t& track);
void read_wave_format(byte_reader record, sh_audio_t& track);

// The first of a kind is selected unless another one, or none, was asked for.
void announce_track(demuxer_t& demuxer, int number, const sh_video_t& described);
void announce_track(demuxer_t& demuxer, int number, const sh_audio_t& described);

demux_stream_t* queue_of_track(const demuxer_t& demuxer, int number);  // null unless it is selected
