/*
 * Makes up presentation times for television recordings, where one picture may span many objects
 * and the payloads' own times aren't used for video. A video payload's flags tell whether it
 * begins a frame; a frame is timed by counting from the last key frame, and a key frame takes the
 * recorded time if it has one. Sound advances from block to block in the same manner. Both keep
 * running state between calls, so payloads have to come in file order.
 */
#include "engine/demux/asf/asf.h"

namespace {

constexpr double TICK = 1e-7;

std::optional<double> recorded_time(const asf_track& track, const asf_payload& payload) {
    byte_reader record = asf_extension_of(track, payload, asf_dvr_ms_timing_rep_data);
    record.skip(8);
    const uint64_t ticks = record.le64();
    // A record that is missing, cut short or all ones carries no time, and the callers then go on
    // from their own count.
    if (record.failed() || ticks == UINT64_MAX) return {};
    return double(ticks) * TICK;
}

// 0 for other codes.
double frame_time_of(int code) {
    constexpr int ticks[16] = {0, 0, 0, 400000, 333666, 0, 200000, 166833};
    return ticks[code] * TICK;
}

}  // namespace

void dvr_ms_clock::stamp_video(const asf_track& track, asf_payload& payload) {
    constexpr int BEGINS_FRAME = 0x08, TYPE = 0x07, INTRA = 1;
    const uint8_t flags = asf_extension_of(track, payload, asf_dvr_ms_vid_frame_rep_data).u8();
    const bool frame_start = flags & BEGINS_FRAME && payload.object != last_video_object;
    if (!avg_frame_time) {
        // The upper four bits index the table; a code without an entry gives 0, which marks the
        // rate as unknown and starts the estimate at entry 7, 0.0166833 s.
        frame_rate_known = frame_time_of(flags >> 4);
        avg_frame_time = frame_time_of(frame_rate_known ? flags >> 4 : 7);
    }
    payload.key = frame_start && (flags & TYPE) == INTRA;
    // The offset becomes a mere flag here: 0 begins a frame, 1 continues it. demux_asf_read_packet
    // joins payloads by it.
    payload.offset = !frame_start;
    payload.object_size = 0;  // a frame may be many objects
    payload.time = MP_NOPTS_VALUE;
    if (!frame_start) return;

    last_video_object = payload.object;
    payload.time = last_key_time + double(frames_since_key++) * avg_frame_time;
    if (!payload.key) return;
    payload.time = recorded_time(track, payload).value_or(payload.time);
    if (!frame_rate_known && dvr_started)
        avg_frame_time = 0.1 * (payload.time - last_key_time) / double(frames_since_key) + 0.9 * avg_frame_time;
    dvr_started = true;
    last_key_time = payload.time;
    frames_since_key = 1;
}

void dvr_ms_clock::stamp_audio(const asf_track& track, asf_payload& payload) {
    if (payload.offset) return;
    const auto recorded = recorded_time(track, payload);
    // A block without a time repeats the last step: after 10.0 and 10.5 it gets 11.0.
    if (recorded) audio_time_step = *recorded - last_audio_time;
    payload.time = last_audio_time += audio_time_step;
}
