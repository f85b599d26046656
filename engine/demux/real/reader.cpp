// RealMedia files (.rm, .rmvb): opening, and switching of tracks.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/real/real.h"

namespace {

// Recognizes RealMedia files by their magic, opens them and switches their tracks; the table at
// the end makes these functions known to the player. Opening continues behind the magic, reads the
// header, then settles start time and duration. The state it creates in demuxer.priv is what the
// later calls work on.
int real_check_file(demuxer_t& demuxer) {
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for REAL\n");
    return stream_read_dword_le(demuxer.stream) == fourcc(".RMF") ? DEMUXER_TYPE_REAL : 0;
}

demuxer_t* demux_open_real(demuxer_t& demuxer) {
    auto& state = demuxer.priv.make<real_demux_state_t>(demuxer.stream);
    if (!read_real_header(demuxer, state)) return nullptr;
    const auto first = find_real_packet(state);
    demuxer.start_time = first ? first->time() : 0;
    demuxer.seekable = is_seekable_file(demuxer.stream);
    // last_real_time() moves the window, which does no harm, as read_packet() seeks before
    // reading. Times from 5 to 65 seconds give a duration of 60.
    if (!demuxer.duration && is_local_file(demuxer.stream))  // a recording
        demuxer.duration = std::max(last_real_time(state) - demuxer.start_time, 0.0);
    return &demuxer;
}

// `id` is also the answer: a request for the next track is replaced by the number found, or by -2
// for none.
template <class Headers>
int switch_track(demuxer_t& demuxer, demux_stream_t* ds, const Headers& headers, int& id) {
    auto& state = demuxer.priv.get<real_demux_state_t>();
    const auto exists = [&](int number) {
        return number >= 0 && size_t(number) < headers.size() && headers[size_t(number)];
    };
    if (id == -1) {  // the next one; none behind the last
        // From -2 each number is higher, so asking again after the last track leads back to the
        // first of this kind.
        const auto next =
            std::ranges::find_if(state.tracks, [&](auto& row) { return row.first > ds->id && exists(row.first); });
        id = next == state.tracks.end() ? -2 : next->first;
    }
    if (id == ds->id || (id != -2 && !exists(id))) return DEMUXER_CTRL_NOTIMPL;
    // Queued packets belong to the old track and must go before the new one is read.
    ds_free_packs(ds);
    ds->id = id;
    ds->eof = false;
    if (id == -2) return DEMUXER_CTRL_OK;

    real_track& track = state.tracks.at(id);
    // Before anything has been read there is no time to look up, so the track begins at its start.
    // Later it resumes from a key before the current time, or, without seeking, from where the
    // window stands.
    if (state.last_time == MP_NOPTS_VALUE)
        restart_real_track(track, track.first_packet);
    else
        restart_real_track(
            track, demuxer.seekable ? real_key_before(demuxer, track, state.last_time).pos : state.window.tell());
    return DEMUXER_CTRL_OK;
}

int demux_real_control(demuxer_t& demuxer, int command, void* argument) {
    const double time = demuxer.priv.get<real_demux_state_t>().last_time;
    switch (command) {
        case DEMUXER_CTRL_GET_PERCENT_POS:
            return percent_by_time(demuxer, time, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return switch_track(demuxer, demuxer.audio, demuxer.a_streams, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_VIDEO:
            return switch_track(demuxer, demuxer.video, demuxer.v_streams, *static_cast<int*>(argument));
        case DEMUXER_CTRL_CORRECT_PTS:
            return DEMUXER_CTRL_OK;
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

}  // namespace

// `extern` is needed because a const object at this level would otherwise be visible in this
// source file only.
extern const demuxer_desc_t demuxer_desc_real = {
    .info = "Realmedia demuxer",
    .name = "real",
    .shortdesc = "REAL",
    .author = "",
    .comment = "handles new .RMF files",
    .type = DEMUXER_TYPE_REAL,
    .safe_check = 1,
    .check_file = real_check_file,
    .fill_buffer = demux_real_fill_buffer,
    .open = demux_open_real,
    .seek = demux_seek_real,
    .control = demux_real_control,
    .lengths = frame_lengths::always_until_next,
};
