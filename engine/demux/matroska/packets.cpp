// The way of blocks to the queues.
#include <algorithm>
#include <cmath>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/matroska/frames.h"
#include "engine/demux/matroska/matroska.h"

namespace mkv {

namespace {

// Packets stay in the order of decoding and only their times are sorted: pictures that came with
// 120, 40, 80 leave with 40, 80, 120. True when there were any.
bool flush_cached_pictures(mkv_track_entry_t& track, demux_stream_t* ds) {
    std::vector<double> times;
    for (const auto& packet : track.cached) times.push_back(packet->pts);
    std::ranges::sort(times);
    for (size_t i = 0; i < times.size(); i++) {
        track.cached[i]->pts = times[i];
        ds_add_packet(ds, std::move(track.cached[i]));
    }
    // The queue owns the packets now; what is left here are emptied pointers.
    track.cached.clear();
    return !times.empty();
}

void handle_video(demuxer_t& demuxer, mkv_track_entry_t& track, const mkv_block& block, demux_packet_ptr packet) {
    if (track.is_real_video && packet->pts != MP_NOPTS_VALUE) {
        // The limit keeps the milliseconds within 32 bits.
        const auto milliseconds = uint32_t(std::llround(std::min(packet->pts * 1000, 4e9)));
        packet->pts = real_presentation_time({packet->buffer, size_t(packet->len)}, milliseconds, track.sh->format,
                                             track.real_key_base);
    }
    if (!track.reorders_times) return ds_add_packet(demuxer.video, std::move(packet));
    constexpr size_t MOST_CACHED = 64;
    // For pictures at 0, 120, 40, 80, 240 the one at 120 sends off 0 and waits, 40 and 80 join it,
    // and 240 sends off these three. A reference forward counts as earlier even when the time
    // doesn't show it.
    const bool comes_earlier = block.refers_forward || packet->pts < track.highest_cached_time;
    // The limit bounds memory and delay where times go on being earlier than the highest.
    if (!comes_earlier || track.cached.size() == MOST_CACHED) flush_cached_pictures(track, demuxer.video);
    track.highest_cached_time = std::max(track.highest_cached_time, packet->pts);
    track.cached.push_back(std::move(packet));
}

void handle_audio(demuxer_t& demuxer, mkv_track_entry_t& track, demux_packet_ptr packet) {
    if (track.real_audio) {
        // Rows that share a block, or its time, have none of their own.
        if (std::exchange(track.last_real_audio_time, packet->pts) == packet->pts) packet->pts = MP_NOPTS_VALUE;
        if (track.rows) {
            // The rows are put in order and queued from in there, so this packet goes no further.
            track.rows->add_row({packet->buffer, size_t(packet->len)}, packet->pts, packet->pos, demuxer.audio);
            return;
        }
        restore_byte_order(*track.real_audio, *packet);
    }
    ds_add_packet(demuxer.audio, std::move(packet));
}

void handle_subtitles(demuxer_t& demuxer, mkv_track_entry_t& track, double duration, demux_packet_ptr packet) {
    auto& sh = static_cast<sh_sub_t&>(*track.sh);
    // Text needs an end, or it would have no time to vanish; subtitles of other types may go on
    // without one.
    if (duration > 0 && packet->pts != MP_NOPTS_VALUE) {
        packet->endpts = packet->pts + duration;
    } else if (sh.type == 't' || sh.type == 'a') {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] Warning: No BlockDuration for subtitle track found.\n");
        return;
    }
    // Blocks of all subtitle tracks come here, as the filter in demux_mkv_fill_buffer lets them
    // through. Only the chosen track is queued.
    if (demuxer.sub->sh == &sh)
        ds_add_packet(demuxer.sub, std::move(packet));
    else
        pass_over_subtitle(*demuxer.sub, sh, *packet);
}

// Bytes per second from a single block: 960 bytes for 0.024 seconds give about 40000. Without a
// duration the distance from the block before is taken, so the first such block only leaves its
// time.
void estimate_bitrate(mkv_track_entry_t& track, int size, double time, double duration) {
    const double previous = std::exchange(track.previous_time, time);
    if (duration <= 0 && previous != MP_NOPTS_VALUE) duration = time - previous;
    // Equal or falling times tell nothing; the estimate waits for the next block.
    if (duration <= 0) return;
    static_cast<sh_audio_t*>(track.sh)->i_bps = int(std::min(size / duration, 1e8));
    // One estimate is enough, and handle_block asks for no other.
    track.estimates_bitrate = false;
}

void mark_padding(const mkv_track_entry_t& track, const mkv_block& block, bool first, bool last,
                  demux_packet_t& packet) {
    // The limits keep out negative counts and those too large for an int.
    const auto samples = [&](double seconds) {
        return int(std::lround(std::clamp(seconds * static_cast<sh_audio_t*>(track.sh)->samplerate, 0.0, 1e6)));
    };
    const double padding = double(block.padding) * 1e-9;
    // Time before zero and negative padding both mean samples to drop in front, and the larger
    // wins: a first frame at -0.0065 seconds loses 312 samples at 48000 Hz. Positive padding is
    // cut from the end of the last frame of the block instead.
    if (first && (packet.pts < 0 || padding < 0)) packet.skip_start = samples(std::max(-packet.pts, -padding));
    if (last && padding > 0) packet.skip_end = samples(padding);
}

// Encodings hold for single frames, so laces are split before this, and they are undone before the
// contents can be read. Null, also for an empty frame, means that there is nothing to queue.
demux_packet_ptr decoded_frame(const mkv_track_entry_t& track, demux_packet_ptr frame) {
    frame = demux_mkv_decode(track, std::move(frame), SCOPE_FRAMES);
    if (!frame || !frame->len) return nullptr;
    // The version comes from the private data, with a fixed one where that is too short to tell.
    if (track.sh->av_codec == AV_CODEC_ID_WAVPACK)
        return restore_wavpack(*frame, track.private_data.size() < 2 ? 0x410 : byte_reader(track.private_data).le16());
    return track.codec_id.starts_with("D_WEBVTT") ? webvtt_text(*frame) : std::move(frame);
}

// After a seek, picture and sound begin with their first key frame from the chosen time on.
bool is_skipped(mkv_priv_t& priv, const mkv_track_entry_t& track, const mkv_block& block, double time) {
    // A key frame whose time is rounded a little below the chosen one still counts: for 10 seconds
    // one at 9.999 will do, one at 9.5 won't.
    constexpr double ROUNDING = 0.0015;
    if (track.type == TRACK_SUBTITLE) return false;
    // A reference, as the key frame that ends the skipping has to clear the flag for the blocks
    // after it.
    bool& skips = track.type == TRACK_VIDEO ? priv.video_skips_to_key : priv.audio_skips_to_key;
    if (skips && block.key && time >= priv.skip_to_time - ROUNDING) skips = false;
    return skips;
}

void handle_block(demuxer_t& demuxer, mkv_priv_t& priv, mkv_track_entry_t& track, mkv_block& block, double time) {
    const double duration = priv.seconds(double(block.duration));
    // Has to come first, for the data may be moved away below.
    if (track.estimates_bitrate) estimate_bitrate(track, block.data->len, time, duration);
    const auto handle_frame = [&](demux_packet_ptr frame, size_t index, size_t count) {
        demux_packet_ptr packet = decoded_frame(track, std::move(frame));
        if (!packet) return;
        // A block states the time of its first frame alone. The others are counted on from it when
        // the length of a frame is known: at 2 seconds with 0.024 each, the third gets 2.048.
        // Otherwise they have no time.
        const bool has_time = !index || track.default_duration > 0;
        packet->pts = has_time ? time - track.codec_delay + double(index) * track.default_duration : MP_NOPTS_VALUE;
        packet->pos = block.pos;
        packet->flags = block.key ? DP_FLAG_KEY : 0;
        if (track.type == TRACK_VIDEO) return handle_video(demuxer, track, block, std::move(packet));
        if (track.type == TRACK_SUBTITLE)
            return handle_subtitles(demuxer, track, duration > 0 ? duration : track.default_duration,
                                    std::move(packet));
        // Only sound is cut to the sample; the other types have left by now.
        mark_padding(track, block, !index, index + 1 == count, *packet);
        handle_audio(demuxer, track, std::move(packet));
    };
    if (block.laces == lacing::none) return handle_frame(std::move(block.data), 0, 1);
    // The frames point into the data of the block, which must stay alive until the loop is over.
    const auto frames = split_laces(block.laces, {block.data->buffer, size_t(block.data->len)});
    for (size_t i = 0; i < frames.size(); i++) handle_frame(packet_of(frames[i], time, block.pos), i, frames.size());
}

}  // namespace

// Waiting pictures from the old place must not share their times with those from the new one.
// After a seek backwards, a highest time that stayed would make all new pictures look early and
// hold them back.
void restart_track(mkv_track_entry_t& track) {
    track.cached.clear();
    track.highest_cached_time = 0;
    track.last_real_audio_time = track.previous_time = MP_NOPTS_VALUE;
    if (track.rows) track.rows->restart();
}

// Returns 1 after a block was handled, even if no packet came of it, and 0 when nothing is left.
int demux_mkv_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<mkv_priv_t>();
    const block_walker::track_filter is_wanted = [&](uint64_t number) {
        const mkv_track_entry_t* track = priv.track(number);
        // Picture and sound are wanted from the chosen tracks alone, but subtitles from each
        // playable one.
        return track && track->sh &&
               (track->sh == demuxer.video->sh || track->sh == demuxer.audio->sh || track->type == TRACK_SUBTITLE);
    };
    while (auto block = priv.blocks.next(is_wanted)) {
        const double time = priv.time_of(block->time);
        // Leaves the loop rather than the function, so that the pictures that still wait are sent.
        if (priv.stop_time > 0 && time > priv.stop_time) break;
        demuxer.filepos = block->pos;
        if (!block->data) return 1;  // who waits for an empty track may want to give up
        // The filter has already found this track, so the result isn't checked again.
        mkv_track_entry_t& track = *priv.track(block->track);
        if (is_skipped(priv, track, *block, time)) continue;
        // Subtitles are left out, since relative seeks start from this time and should follow
        // picture or sound.
        if (track.type != TRACK_SUBTITLE) priv.last_time = time;
        handle_block(demuxer, priv, track, *block, time);
        return 1;
    }
    mkv_track_entry_t* video = priv.track_of(demuxer.video);
    // The last pictures have no later one to send them off. They count as progress once; the next
    // call finds none and reports the end.
    return video && flush_cached_pictures(*video, demuxer.video);
}

}  // namespace mkv
