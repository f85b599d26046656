// A container made of up to three: video from one, sound and subtitles from others. Owns all of them, and the streams
// of those that aren't the video's.
#pragma once
struct demux_stream_t;
struct demuxer_desc_t;
struct demuxer_t;

demuxer_t* join_demuxers(demuxer_t* video, demuxer_t* audio, demuxer_t* sub);
// The container that the packets of `ds` make up, by this reader. It owns `outer`; null, and it doesn't, on failure.
demuxer_t* new_nested_demuxer(demuxer_t* outer, demux_stream_t* ds, const demuxer_desc_t& reader);
