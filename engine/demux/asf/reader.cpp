// ASF files: opening, and switching of tracks.
#include <cmath>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/asf/asf.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/riff/riff_tracks.h"
#include "engine/demux/track_choice.h"

namespace {

constexpr int64_t OPENING_LOOK = 512 << 10;
// At 24 frames a second this is two seconds, long enough for errors of a millisecond to matter
// little.
constexpr size_t FRAMES_FOR_RATE = 48;

// Later reasons replace earlier ones, so an unknown codec is named even when the header held
// something foreign.
bool declines(demuxer_t& demuxer, const asf_priv_t& priv) {
    const stream_t* stream = demuxer.stream;
    const char* why = priv.foreign_trait;
    // Servers begin anew with another header, and seek by time.
    if (stream->end_pos <= 0 || stream->url.starts_with("mms")) why = "a broadcast";
    for (const auto& [number, track] : priv.tracks)
        if (!(track.video ? track.video->av_codec : track.audio->av_codec)) why = "an unknown codec";
    // Without a reason demux_decline isn't asked at all.
    return why && demux_decline(demuxer, why);
}

// Times are whole milliseconds: a usual rate that fits them is more exact than their mean.
float frame_rate_of(std::vector<double> times) {
    constexpr double usual[] = {24000 / 1001.0, 24, 25, 30000 / 1001.0, 30, 50, 60000 / 1001.0, 60};
    std::ranges::sort(times);
    // A single time, or several equal ones, give no distance to divide by, so 25 is assumed.
    if (times.size() < 2 || times.back() <= times.front()) return 25;
    // There is one gap less than there are times: 48 times over 1.960 s are 47 gaps, 23.98 a
    // second, and the nearest usual rate is 23.976.
    const double mean = double(times.size() - 1) / (times.back() - times.front());
    const double nearest = *std::ranges::min_element(usual, {}, [&](double rate) { return std::abs(rate - mean); });
    // Only within one percent: a mean of 24.2 becomes 24, while 15 stays 15.
    return float(std::abs(nearest - mean) < mean / 100 ? nearest : mean);
}

// For what the header leaves out: the first time, and mostly the rate of frames. False when they hold nothing.
bool look_at_first_packets(demuxer_t& demuxer, asf_priv_t& priv) {
    std::map<int, std::vector<double>> times;
    const auto knows_enough = [&](const auto& row) {
        // One time is enough for the start; only video without a rate needs the long row.
        return times[row.first].size() >= (row.second.video && !row.second.video->fps ? FRAMES_FOR_RATE : 1);
    };
    for (int64_t at = demuxer.movi_start; at < demuxer.movi_start + OPENING_LOOK; at += priv.packet_size) {
        if (std::ranges::all_of(priv.tracks, knows_enough) || !read_asf_packet(demuxer, priv, at)) break;
        for (asf_payload& payload : priv.payloads) {
            const auto found = priv.tracks.find(payload.stream);
            if (found == priv.tracks.end()) continue;
            asf_track& track = found->second;
            // A recording's video has no usable times until the clock stamps it. Its sound, and
            // pictures before the first key frame, are passed over below.
            if (priv.dvr_ms && track.video) priv.clock.stamp_video(track, payload);
            if (priv.dvr_ms && !(track.video && priv.clock.started())) continue;
            // Only the first payload of an object counts; the others would repeat its time and
            // spoil the mean.
            if (payload.offset || payload.time == MP_NOPTS_VALUE) continue;
            times[payload.stream].push_back(payload.time);
            // The smallest is kept, not the first, since tracks are interleaved and pictures may
            // come out of the order in which they are shown.
            if (demuxer.start_time == MP_NOPTS_VALUE || payload.time < demuxer.start_time)
                demuxer.start_time = payload.time;
            // Two bytes, width before height. The first is read in its own statement because the
            // order in which arguments are evaluated isn't fixed.
            byte_reader shape = asf_extension_of(track, payload, asf_pixel_shape_rep_data);
            if (const int x = shape.u8(); track.video) set_pixel_shape(*track.video, x, shape.u8());
        }
    }
    // Playing starts again from the first packet, so the clock must forget what it counted here.
    priv.clock = {};
    for (auto& [number, track] : priv.tracks)
        if (track.video && !track.video->fps) track.video->fps = frame_rate_of(times[number]);
    return demuxer.start_time != MP_NOPTS_VALUE;
}

void announce_tracks(demuxer_t& demuxer, const asf_priv_t& priv) {
    for (const auto& [number, track] : priv.tracks)
        track.video ? announce_track(demuxer, number, *track.video) : announce_track(demuxer, number, *track.audio);
    // An id of 0 or more means that a certain track was asked for; having no header by now means
    // that none has that number.
    if (demuxer.video->id >= 0 && !demuxer.video->sh) mp_msg(MSGT_DEMUXER, MSGL_WARN, "ASF: No video stream found.\n");
    if (demuxer.audio->id >= 0) {
        mp_msg(MSGT_DEMUXER, MSGL_V, "ASF: Searching for audio stream (id:%d).\n", demuxer.audio->id);
        if (!demuxer.audio->sh) mp_msg(MSGT_DEMUXER, MSGL_INFO, "ASF: No audio stream found -> no sound.\n");
    }
    // A queue without a track is turned off. This matters for recordings: a video id left at 0 or
    // above would make the sound wait for a key frame that never comes.
    for (demux_stream_t* ds : {demuxer.video, demuxer.audio})
        if (!ds->sh) ds->id = -2;
}

demuxer_t* demux_open_asf(demuxer_t& demuxer) {
    // asf_check_header makes priv, and without it there is no header size to go on from.
    if (!demuxer.priv) return nullptr;
    auto& priv = demuxer.priv.get<asf_priv_t>();
    if (!read_asf_header(demuxer, priv)) {
        // A forced choice of this demuxer isn't marked as declined.
        demuxer.declined = !demuxer.forced;
        return nullptr;
    }
    if (declines(demuxer, priv)) return nullptr;
    // Must come before announce_tracks, since it fills in the frame rates and pixel shapes that
    // the header left out.
    if (!look_at_first_packets(demuxer, priv)) {
        if (demux_decline(demuxer, "no packets where they should be")) return nullptr;
        demuxer.start_time = 0;
    }
    demuxer.seekable = is_seekable_file(demuxer.stream);
    // Some writers count the length from time 0, others from the first packet.
    const bool begins_late = demuxer.start_time > 1;
    // The last time is looked up when the header gives no length, or when the file starts after 1
    // s and it's unclear where the length counts from. With a start of 100 and an end of 160 the
    // duration is 60, whatever the header says.
    const double end =
        (!priv.movie_length || begins_late) && demuxer.seekable && !priv.dvr_ms ? last_asf_time(demuxer, priv) : 0;
    demuxer.duration = end > demuxer.start_time ? end - demuxer.start_time : priv.movie_length;
    // The look at the first packets didn't move this; playing begins at the first one.
    priv.next_packet = demuxer.movi_start;
    priv.last_time = demuxer.start_time;
    announce_tracks(demuxer, priv);
    return &demuxer;
}

// Passes on the time of the last payload that was queued, which demux_asf_read_packet keeps up to
// date.
int demux_asf_control(demuxer_t& demuxer, int command, void* argument) {
    return control_timed_tracks(demuxer, command, argument, demuxer.priv.get<asf_priv_t>().last_time);
}

}  // namespace

// check_file has to succeed on the same demuxer before open is called, and fill_buffer, seek and
// control need the state that open has completed.
extern const demuxer_desc_t demuxer_desc_asf = {
    .info = "ASF demuxer",
    .name = "asf",
    .shortdesc = "ASF",
    .author = "",
    .comment = "ASF, WMV, WMA",
    .type = DEMUXER_TYPE_ASF,
    .safe_check = 1,
    .check_file = asf_check_header,
    .fill_buffer = demux_asf_fill_buffer,
    .open = demux_open_asf,
    .seek = demux_seek_asf,
    .control = demux_asf_control,
    .frames = video_frames::television,
    .lengths = frame_lengths::until_next,
    .times_in_decoding_order = true,
};
