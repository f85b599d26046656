// Reading by the index, and moving in it.
#include <algorithm>
#include <cmath>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/mov/mov.h"
#include "engine/demux/seek_points.h"

namespace mov {

namespace {

constexpr double ROUNDING = 0.0005;  // times come as floats

// Must not be called at the end. Edits may overlap or go back: with samples 0 to 9 in one and 5 to
// 19 in the next, sample 9 is followed by 5. Behind the last edit only editlist_pos moves on,
// which is what at_end looks at.
void advance(mov_track_t& track) {
    if (++track.pos < track.editlist[track.editlist_pos].end_sample) return;
    if (++track.editlist_pos < track.editlist.size()) track.pos = track.editlist[track.editlist_pos].first_sample;
}

// Describes the sample at track.pos, so it has to run before advance.
void set_times(const mov_track_t& track, demux_packet_t& packet) {
    const mov_editlist_t& edit = track.editlist[track.editlist_pos];
    const int64_t time = track.samples[track.pos].pts();
    packet.pts = track.seconds(time + edit.pts_offset);
    packet.flags = track.is_key(track.pos) ? DP_FLAG_KEY : 0;
    if (track.type == track_type::video) {
        // Pictures outside the edit are still sent, as others may need them for decoding, but
        // marked so that they aren't shown.
        if (time < edit.media_time || time >= edit.media_end) packet.flags |= DP_FLAG_HIDDEN;
    } else if (track.type == track_type::audio) {
        // How many instants of sound lie before the edit's start. With media_time 2112, a packet
        // at 1024 and both rates at 44100, that is 1088 to skip. It is negative once the packet
        // begins inside the edit.
        const double early = track.seconds(edit.media_time - time) * static_cast<sh_audio_t*>(track.sh)->samplerate;
        const bool gives_nothing = track.sh->format == fourcc("vrbs") && track.pos == edit.first_sample;
        // The cap keeps the number within the range of an int.
        if (early > 0 && !gives_nothing) packet.skip_start = int(std::lround(std::min(early, 1e8)));
    } else {
        // Anything else stays up until the next sample begins. The last one ends with the track,
        // whose length is on the movie's time line already and so gets no offset.
        const bool is_last = track.pos + 1 == track.samples.size();
        packet.endpts = track.seconds(is_last ? track.length : track.samples[track.pos + 1].pts() + edit.pts_offset);
    }
}

void report_plain_sound(const mov_track_t& track, const demux_packet_t& packet) {
    if (track.samplesize != 1) mp_msg(MSGT_DEMUX, MSGL_DBG2, "WARNING! Samplesize(%d) != 1\n", int(track.samplesize));
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "Audio sample %d bytes pts %5.3f\n", packet.len, packet.pts);
}

// Takes the track's next sample. Null when it is empty or isn't in the file.
demux_packet_ptr read_sample(demuxer_t& demuxer, mov_track_t& track) {
    stream_t* stream = demuxer.stream;
    const mov_sample_t& sample = track.samples[track.pos];
    // Cut at the end of the file where that is known. A sample that begins behind it gets a
    // negative size, and so no packet.
    const int64_t size = std::min<int64_t>(sample.size, stream->end_pos > 0 ? stream->end_pos - sample.pos : NO_END);
    const int header = track.sent_header ? 0 : int(track.stream_header.size());
    demux_packet_ptr packet = size > 0 ? new_demux_packet(header + size) : nullptr;
    int got = 0;
    if (packet && stream_seek(stream, sample.pos)) got = stream_read(stream, packet->buffer + header, int(size));
    if (got > 0) {
        std::copy_n(track.stream_header.begin(), header, packet->buffer);
        resize_demux_packet(*packet, header + got);
        // Set only once a packet has carried the header, so an empty first sample doesn't lose it.
        // mov_seek_track clears it, and the header is sent again.
        track.sent_header = true;
        packet->pos = demuxer.filepos = sample.pos;
        set_times(track, *packet);
        if (track.samplesize && track.type == track_type::audio) report_plain_sound(track, *packet);
    }
    // Moves on after a failure too, or the caller's loop would meet the same sample for ever.
    advance(track);
    if (got > 0) return packet;
    if (packet) track.editlist_pos = track.editlist.size();  // the stream has failed, and would again for every sample
    return nullptr;
}

// Takes all subtitle samples that are due by `until`, in seconds. Tracks that aren't selected are
// read as well, so they keep pace with the film.
void queue_subtitles(demuxer_t& demuxer, mov_priv_t& priv, double until) {
    for (mov_track_t& track : priv.tracks) {
        if (track.type != track_type::generic || !track.sh) continue;
        while (!track.at_end() && track.next_time() <= until && may_wait()) {
            demux_packet_ptr packet = read_sample(demuxer, track);
            if (packet && track.fourcc == fourcc("c608")) packet = as_caption_triplets(*packet);
            if (packet && demuxer.sub->sh == track.sh)
                ds_add_packet(demuxer.sub, std::move(packet));
            else if (packet)
                pass_over_subtitle(*demuxer.sub, static_cast<sh_sub_t&>(*track.sh), *packet);
        }
    }
}

// The order of the file saves jumps, and is the only one that a pipe has. But where it keeps picture and sound far
// apart, following it would fill a queue.
bool comes_first(const demuxer_t& demuxer, const mov_track_t& other, const demux_stream_t& its_queue,
                 const mov_track_t& wanted) {
    constexpr double MOST_AHEAD = 2;  // seconds
    constexpr int MOST_PACKETS = 500;
    // Only a sample that lies earlier in the file can come first.
    if (other.at_end() || other.samples[other.pos].pos >= wanted.samples[wanted.pos].pos) return false;
    if (!(demuxer.stream->flags & MP_STREAM_SEEK_BW)) return true;
    return its_queue.packs < MOST_PACKETS && std::abs(other.next_time() - wanted.next_time()) < MOST_AHEAD;
}

// The last sample of the edit that a decoder can begin with and that is shown by then.
size_t key_before(const mov_track_t& track, const mov_editlist_t& edit, double time) {
    const auto is_later = [&](int64_t stamp) { return track.seconds(stamp + edit.pts_offset) > time + ROUNDING; };
    const auto begin = track.samples.begin();
    // Decoding times rise within an edit, which the binary search needs. It starts at the second
    // sample, so there is at least one in front of the result.
    const auto later = std::partition_point(begin + long(edit.first_sample) + 1, begin + long(edit.end_sample),
                                            [&](const mov_sample_t& sample) { return !is_later(sample.dts); });
    // A key frame may be shown later than it is decoded. With keys decoded at 0 and 80 ms, the
    // second shown at 120, a seek to 100 ms first finds the second, sees that it is shown too
    // late, and falls back to the first.
    size_t key = track.key_at_or_before(size_t(later - begin) - 1);
    while (key > edit.first_sample && is_later(track.samples[key].pts())) key = track.key_at_or_before(key - 1);
    return std::max(key, edit.first_sample);
}

}  // namespace

// Returns 1 when it has queued a packet, which may be for the other queue than the one asked for,
// and 0 at the end of the wanted track. Empty samples are passed over.
int demux_mov_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    auto& priv = demuxer.priv.get<mov_priv_t>();
    demux_stream_t* wanted_queue = &ds == demuxer.sub ? demuxer.video : &ds;  // subtitles come along
    demux_stream_t* other_queue = wanted_queue == demuxer.video ? demuxer.audio : demuxer.video;
    mov_track_t *wanted = priv.track_of(wanted_queue), *other = priv.track_of(other_queue);
    while (wanted && !wanted->at_end() && may_wait()) {
        const bool takes_other = other && comes_first(demuxer, *other, *other_queue, *wanted);
        mov_track_t& track = takes_other ? *other : *wanted;
        // Taken before read_sample, which moves the track on.
        priv.last_time = track.next_time();
        demux_packet_ptr packet = read_sample(demuxer, track);
        if (!packet) continue;
        queue_subtitles(demuxer, priv, std::max(priv.last_time, packet->pts));
        ds_add_packet(takes_other ? other_queue : wanted_queue, std::move(packet));
        return 1;
    }
    return 0;
}

std::optional<double> mov_seek_track(mov_track_t& track, double time, bool behind) {
    if (track.editlist.empty()) return {};
    // Finds the last edit that begins by `time`. The first is left out of the search, so later[-1]
    // exists even when all begin later.
    const auto later = std::partition_point(track.editlist.begin() + 1, track.editlist.end(), [&](const auto& edit) {
        return track.seconds(edit.media_time + edit.pts_offset) <= time + ROUNDING;
    });
    track.editlist_pos = size_t(later - track.editlist.begin()) - 1;
    track.pos = time > 0 ? key_before(track, later[-1], time) : later[-1].first_sample;
    track.sent_header = false;
    if (behind) {
        // From the key frame before the time on to the next, perhaps in a later edit. If there is
        // none, the second call goes back to the one before; it can't recurse again, as `behind`
        // is then false.
        do advance(track);
        while (!track.at_end() && !track.is_key(track.pos));
        if (track.at_end()) return mov_seek_track(track, time);
    }
    return track.seconds(track.samples[track.pos].pts() + track.editlist[track.editlist_pos].pts_offset);
}

void demux_seek_mov(demuxer_t& demuxer, float x, float, int flags) {
    constexpr double SOUND_PREROLL = 0.1;  // decoders need some packets before theirs is right
    auto& priv = demuxer.priv.get<mov_priv_t>();
    const double target = seek_target(demuxer, x, flags, priv.last_time);
    double reached = target;
    if (mov_track_t* video = priv.track_of(demuxer.video); video && !video->editlist.empty()) {
        bool behind = false;
        if (!(flags & (SEEK_ABSOLUTE | SEEK_BACKWARD))) {  // a step goes to the nearer one, but never the wrong way
            // Both calls move the track, so the chosen place has to be sought again below. They
            // have a value because the edit list isn't empty.
            const double before = *mov_seek_track(*video, target), after = *mov_seek_track(*video, target, true);
            const bool is_nearer = after - target <= target - before;
            // At 10 s, a step of +5 with keys at 9 and 22 goes to 22, though 9 is nearer to 15,
            // since 9 would be a step back. A step of -2 with keys at 4 and 11 goes to 4, though
            // 11 is nearer to 8.
            behind = x > 0 ? is_nearer || before <= priv.last_time : is_nearer && after < priv.last_time;
        }
        reached = *mov_seek_track(*video, target, behind);
        if (!behind) reached = std::min(reached, target);  // sound may begin before the first picture
    }
    // The other tracks follow the picture's key frame, not the time asked for, so that all begin
    // together.
    for (mov_track_t& track : priv.tracks)
        if (track.type != track_type::video)
            mov_seek_track(track, track.type == track_type::audio ? reached - SOUND_PREROLL : reached);
    // Lets another step count from here, even before a packet has been read.
    priv.last_time = reached;
}

}  // namespace mov
