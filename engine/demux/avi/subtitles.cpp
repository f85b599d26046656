// DivX's picture subtitles (XSUB). Their tracks pose as video; each chunk tells its own times, and lies near the
// pictures that it belongs to.
#include <algorithm>

#include "engine/demux/avi/avi.h"

void announce_avi_subtitles(demuxer_t& demuxer, avi_priv_t& priv) {
    for (int number = 0, sid = 0; avi_track & track : priv.tracks) {
        if (auto& subtitles = track.subtitles) {
            subtitles->sh = new_sh_sub_sid(&demuxer, number, sid++, nullptr, subtitles->name.c_str());
            subtitles->sh->type = 'x';
            subtitles->sh->format = subtitles->format;
        }
        number++;
    }
}

void queue_avi_subtitles(demuxer_t& demuxer, avi_priv_t& priv, size_t last_row) {
    for (avi_track& track : priv.tracks) {
        if (!track.subtitles) continue;
        auto& [format, name, sh, next] = *track.subtitles;
        while (next < track.entries.size() && track.entries[next].row <= last_row) {
            demux_packet_ptr packet = read_avi_payload(demuxer, priv, priv.index[track.entries[next++].row]);
            if (packet && demuxer.sub->sh == sh)
                ds_add_packet(demuxer.sub, std::move(packet));
            else if (packet)
                pass_over_subtitle(*demuxer.sub, *sh, *packet);
        }
    }
}

void place_avi_subtitles(avi_priv_t& priv, size_t row) {
    constexpr size_t earlier_ones = 2;  // the last one may have been stored ahead of its time
    for (avi_track& track : priv.tracks) {
        if (!track.subtitles) continue;
        const auto before =
            size_t(std::ranges::lower_bound(track.entries, row, {}, &avi_mark::row) - track.entries.begin());
        track.subtitles->next = before - std::min(before, earlier_ones);
    }
}
