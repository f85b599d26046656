// A container made of up to three: video from one, sound and subtitles from others. Owns all of them, and the streams
// of those that aren't the video's.
#pragma once
struct demuxer_t;

demuxer_t* new_demuxers_demuxer(demuxer_t* video, demuxer_t* audio, demuxer_t* sub);
