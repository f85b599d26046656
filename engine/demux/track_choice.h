// Announcing and selecting tracks, for readers that know all of theirs at the start.
#pragma once
#include <functional>

#include "engine/demux/demuxer.h"

// Like new_sh_video_vid() and new_sh_audio_aid(), for a header that was filled while the file could still be declined.
sh_video_t* announce_video(demuxer_t* demuxer, int slot, int vid, sh_video_t described);
sh_audio_t* announce_audio(demuxer_t* demuxer, int slot, int aid, sh_audio_t described, const std::string& lang);

// Makes the demuxer's `audio` or `video` carry the header in this slot; none when there is no such header.
void select_slot(demux_stream_t* ds, int slot);
// The argument of DEMUXER_CTRL_SWITCH_AUDIO and _VIDEO: an id, -1 for the next one round, -2 for none. It becomes the
// id in effect. True when that is another track than before; the queue is empty then.
bool switch_to_track(demux_stream_t* ds, int& id);

// All of `control` for a reader whose packets have true times, and which has read as far as `last_time`. `begin_track`
// is called for a track that has been switched to.
int control_timed_tracks(demuxer_t& demuxer, int command, void* argument, double last_time,
                         const std::function<void(demux_stream_t*)>& begin_track = {});
