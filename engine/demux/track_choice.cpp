/*
 * Registers tracks under a slot and an id, and moves a demux stream from one track to another.
 * Slots index the demuxer's arrays, while a switch is asked for by id, so switch_to_track() maps
 * ids to slots before select_slot() sets the header and the slot together. control_timed_tracks()
 * builds on it and tells the reader when another track begins.
 */
#include "engine/demux/track_choice.h"

#include <map>

#include "engine/demux/seek_points.h"

namespace {

std::map<int, int> slots_by_id(const demux_stream_t* ds) {
    const demuxer_t& demuxer = *ds->demuxer;
    std::map<int, int> slots;
    for (int slot = 0; slot < MAX_A_STREAMS; slot++) {
        if (ds == demuxer.audio && demuxer.a_streams[slot]) slots[demuxer.a_streams[slot]->aid] = slot;
        if (ds == demuxer.video && demuxer.v_streams[slot]) slots[demuxer.v_streams[slot]->vid] = slot;
    }
    return slots;
}

int selected_id(const demux_stream_t* ds) {
    // Sorts before the ids from 0 up, so that a request for the next track finds the lowest of
    // them.
    if (!ds->sh) return -2;
    return ds == ds->demuxer->audio ? static_cast<sh_audio_t*>(ds->sh)->aid : static_cast<sh_video_t*>(ds->sh)->vid;
}

template <class Header>
Header* filled(Header* announced, Header& described) {
    if (!announced) return nullptr;
    // The assignment below replaces the whole header, so the queue and the language of the
    // announced one are carried over first.
    described.ds = announced->ds;
    described.lang = announced->lang;
    *announced = std::move(described);
    return announced;
}

}  // namespace

sh_video_t* announce_video(demuxer_t* demuxer, int slot, int vid, sh_video_t described) {
    described.vid = vid;
    return filled(new_sh_video_vid(demuxer, slot, vid), described);
}

sh_audio_t* announce_audio(demuxer_t* demuxer, int slot, int aid, sh_audio_t described, const std::string& lang) {
    described.aid = aid;
    return filled(new_sh_audio_aid(demuxer, slot, aid, lang.c_str(), described.name.c_str()), described);
}

void select_slot(demux_stream_t* ds, int slot) {
    static_assert(MAX_A_STREAMS == MAX_V_STREAMS);
    const demuxer_t& demuxer = *ds->demuxer;
    if (slot < 0 || slot >= MAX_A_STREAMS)
        ds->sh = nullptr;
    else if (ds == demuxer.audio)
        ds->sh = demuxer.a_streams[slot];
    else
        ds->sh = demuxer.v_streams[slot];
    ds->id = ds->sh ? slot : -2;
}

bool switch_to_track(demux_stream_t* ds, int& id) {
    const std::map<int, int> slots = slots_by_id(ds);
    const int before = selected_id(ds);
    // The map is in order of id: with 1, 3 and 5, -1 leads from 3 to 5, and from 5 round to 1. An
    // id that isn't there leaves the choice as it is.
    auto wanted = id == -1 ? slots.upper_bound(before) : slots.find(id);
    if (id == -1 && wanted == slots.end()) wanted = slots.begin();
    if (wanted != slots.end() || id == -2) select_slot(ds, id == -2 ? -2 : wanted->second);
    id = selected_id(ds);
    if (id == before) return false;
    // What is queued belongs to the track before, and the end of that one says nothing about the
    // new one.
    ds_free_packs(ds);
    ds->eof = false;
    return true;
}

int control_timed_tracks(demuxer_t& demuxer, int command, void* argument, double last_time,
                         const std::function<void(demux_stream_t*)>& begin_track) {
    switch (command) {
        case DEMUXER_CTRL_GET_PERCENT_POS:
            return percent_by_time(demuxer, last_time, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_AUDIO:
        case DEMUXER_CTRL_SWITCH_VIDEO: {
            demux_stream_t* ds = command == DEMUXER_CTRL_SWITCH_AUDIO ? demuxer.audio : demuxer.video;
            if (switch_to_track(ds, *static_cast<int*>(argument)) && ds->sh && begin_track) begin_track(ds);
            return DEMUXER_CTRL_OK;
        }
        case DEMUXER_CTRL_CORRECT_PTS:
            return DEMUXER_CTRL_OK;
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}
