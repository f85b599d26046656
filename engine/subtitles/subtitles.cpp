/*
 * Brings subtitles from their packets or file to the screen. use_subtitles() chooses the track;
 * update_subtitles() then moves packets of the selected stream into its track, or to the code for
 * drawn ones, and hands delay and visibility over to `selected`. From there show_subtitles() works
 * out, on any thread, which events are visible and tells the screen about changes.
 * `selected.mutex` guards this hand-over, while `subdata`, `film_start` and `follows_pictures`
 * belong to the engine thread and have no lock. Where both locks are needed, `telling` is taken
 * first.
 */
#include "engine/subtitles/subtitles.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>
#include <utility>

#include "engine/base/engine_thread.h"
#include "engine/base/load_record.h"
#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"
#include "engine/stream/stream.h"
#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/drawn_subtitles.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/plain_subtitles.h"
#include "engine/subtitles/track.h"

std::atomic<int> subtitles_shown;

namespace {

constexpr int most_ahead = 1000;  // packets of the film that are read early for the sake of its subtitles
constexpr int64_t most_bytes_ahead = 64 << 20;
constexpr int64_t some_packets = 65536;           // bytes
constexpr int64_t without_end_on_display = 4000;  // milliseconds

// What the thread that shows pictures needs to know. It may outlive the end of main().
struct selection {
    std::mutex mutex;
    std::shared_ptr<subtitle_track> track;
    double start = 0;  // time stamp at which the track's time is 0
    double delay = 0;
    bool hidden = false;
    bool tell_again = false;
    std::vector<ass_event_t> visible;
    std::mutex telling;  // held longer: the screen hears one thing after the other
};
selection& selected = *new selection;

// The engine thread's own.
std::shared_ptr<const sub_data_t>& subdata = *new std::shared_ptr<const sub_data_t>;
double film_start;
bool follows_pictures;  // what is read now came with the latest picture, and not on the way to the place of a seek

int64_t milliseconds(double seconds) {
    // Rounds to the nearest, also below zero: -0.0006 gives -1. What is too large, or not a
    // number, becomes 0 instead of overflowing the integer.
    return std::abs(seconds) < 1e12 ? int64_t(std::floor(seconds * 1000 + 0.5)) : 0;  // options may say anything
}

// Old containers, OGM above all, don't say which charset their text is in.
std::string recode_packet(std::string_view text, const std::string& sub_cp) {
    if (sub_cp.empty() || equals_ignoring_case(sub_cp, "UTF-8") || is_utf8(text)) return to_utf8(text);
    return to_utf8(convert_text(text, sub_cp, "UTF-8"));
}

std::string text_of(const sh_sub_t& stream, std::string_view packet) {
    if (stream.type == 'm') {  // its length, the text, and boxes that style it
        if (packet.size() < 2) return {};
        // Two bytes, the high one first: 01 02 means 258. substr() cuts a length that goes beyond
        // the packet.
        const size_t length = size_t(uint8_t(packet[0]) << 8 | uint8_t(packet[1]));
        packet = packet.substr(2, length);
    }
    std::string text = recode_packet(trimmed(packet.substr(0, packet.find('\0'))), load_of(stream).sub_cp);
    std::erase(text, '\r');
    if (stream.type == 'm') return subassconvert_plain(text);
    return subassconvert_subrip(stream.is_webvtt ? webvtt_to_subrip(text) : text);
}

bool has_track(sh_sub_t& stream) {
    const bool text = stream.type == 'a' || stream.type == 't' || stream.type == 'm';
    if (text && !stream.track) stream.track = new_track_for(stream);
    return stream.track != nullptr;
}

void take_packet(const sh_sub_t& stream, const uint8_t* data, int length, double pts, double endpts) {
    if (pts == MP_NOPTS_VALUE || length <= 0) return;
    const std::string_view packet(reinterpret_cast<const char*>(data), size_t(length));
    const int64_t without_end = ass_enabled ? subtitle_track::without_end : without_end_on_display;
    const int64_t duration = endpts == MP_NOPTS_VALUE ? without_end : milliseconds(endpts - pts);
    if (stream.type == 'a') return stream.track->add_packet(packet, milliseconds(pts), duration);
    const std::string text = text_of(stream, packet);
    if (text.empty()) return;
    stream.track->add(text, milliseconds(pts), duration);
}

// Subtitles that are shown earlier than the film has them must be read earlier. A slow source isn't waited for: the
// film goes on, and somebody may want to stop it.
void read_ahead(demux_stream_t& ds, double until) {
    demuxer_t& demuxer = *ds.demuxer;
    const demux_stream_t& pace = demuxer.video->sh ? *demuxer.video : *demuxer.audio;
    // Stops at the first of these: a limit on packets or bytes, a last queued packet at `until` or
    // later, or a source that isn't ready.
    while (pace.packs < most_ahead && pace.bytes < most_bytes_ahead &&
           (pace.queue.empty() || pace.queue.back()->pts < until) && stream_is_ready(demuxer.stream, some_packets))
        if (!demux_fill_buffer(&demuxer, &ds)) return;
}

void read_packets(demux_stream_t& ds, double pts) {
    auto* const stream = static_cast<sh_sub_t*>(ds.sh);
    if (!stream || !(is_drawn(*stream) || has_track(*stream))) return;
    const double delay = double(load_of(*stream).sub_delay);
    // With a delay of 5 at 60 seconds, events of second 65 are due now, so the film is read up to
    // there.
    if (delay > 0) read_ahead(ds, pts + delay);
    // The track knows when each event is due, so it can have them as soon as they are there.
    while (!ds.non_interleaved || ds_get_next_pts(&ds) <= pts + delay) {
        uint8_t* packet;
        double start = MP_NOPTS_VALUE, end;
        const int length = ds_get_packet_sub(&ds, &packet, &start, &end);
        if (length < 0) return;
        if (is_drawn(*stream))
            keep_drawn_subtitle(*stream, {packet, size_t(length)}, start, end, follows_pictures ? pts : MP_NOPTS_VALUE);
        else
            take_packet(*stream, packet, length, start, end);
    }
}

}  // namespace

void subtitles_init() {
    vo_draw_alpha_init();
    eosd_ass_init();
}

void subtitles_uninit() {
    use_subtitles(nullptr, nullptr, 0);
    free_osd_list();
}

// A file goes before a stream when both are given. Its events count from `file_start`, while
// packets bring the film's own time stamps, hence a start of 0.
void use_subtitles(std::shared_ptr<external_subtitle> file, sh_sub_t* stream, double file_start) {
    assert_engine_thread();
    if (stream) has_track(*stream);
    subdata = file ? file->set : nullptr;
    film_start = file_start;
    follows_pictures = false;
    {
        const std::lock_guard lock(selected.mutex);
        selected.track = file ? file->track : stream ? stream->track : nullptr;
        selected.start = file ? file_start : 0;
    }
    // Outside the block above, since show_subtitles() locks the same mutex. It finds no track, so
    // the time doesn't matter, and what was visible is taken off at once.
    if (!file && !stream) show_subtitles(0);
}

void keep_subtitle(sh_sub_t& stream, const demux_packet_t& packet) {
    if (is_drawn(stream))
        keep_drawn_subtitle(stream, {packet.buffer, size_t(packet.len)}, packet.pts, packet.endpts, MP_NOPTS_VALUE);
    else if (has_track(stream))
        take_packet(stream, packet.buffer, packet.len, packet.pts, packet.endpts);
}

void update_subtitles(double refpts, demux_stream_t* d_dvdsub, bool reset) {
    // Has to come before the reading: it tells read_packets() that these packets weren't read at
    // the pace of the pictures. update_osd_subtitles() sets it again.
    follows_pictures &= !reset;
    read_packets(*d_dvdsub, refpts);
    const std::lock_guard lock(selected.mutex);
    selected.delay = double(d_dvdsub->demuxer->load->sub_delay);
    selected.hidden = !subtitle_look.sub_visibility;
    // Added, not assigned: a reset that the screen hasn't heard of yet must outlast the next
    // ordinary call.
    selected.tell_again |= reset;
}

void update_osd_subtitles(demuxer_t& demuxer, double pts) {
    follows_pictures = true;
    update_drawn_subtitles(demuxer, pts, film_start);
    if (ass_enabled) return;
    const subtitle_moment moment = subtitles_at(pts);
    int64_t next_change;
    if (subdata) {
        const double keys_in_second = subdata->sub_uses_time ? 100 : subdata->fps;
        // At 61,500 milliseconds the key is 6150 for times, and 1537 for 25 frames in a second.
        // The limits keep the conversion to an integer within its range.
        show_entry_at(*subdata, int64_t(std::clamp(double(moment.milliseconds) * keys_in_second / 1000, -1.0, 1e15)));
    } else {
        show_plain_events(moment.track ? moment.track->visible(moment.milliseconds, next_change)
                                       : std::vector<ass_event_t>());
    }
}

float step_sub(double pts, int movement, float sub_delay) {
    const std::lock_guard lock(selected.mutex);
    if (!selected.track) return sub_delay;
    const double time = pts - selected.start;
    // The step gives the time at which the wanted entry is due, and the delay is what is missing
    // to it. With 100 seconds now and 103,000 from the step, it is 3.
    return float(double(selected.track->step(milliseconds(time + double(sub_delay)), movement)) / 1000 - time);
}

subtitle_moment subtitles_at(double pts) {
    const std::lock_guard lock(selected.mutex);
    // The shared pointer keeps the track alive after the lock is gone. A time stamp of 100 with a
    // start of 40 and a delay of 2 gives 62,000.
    return {selected.hidden ? nullptr : selected.track, milliseconds(pts - selected.start + selected.delay)};
}

double show_subtitles(double pts) {
    const std::lock_guard order(selected.telling);
    const subtitle_moment moment = subtitles_at(pts);
    int64_t next_change = std::numeric_limits<int64_t>::max();
    std::vector<ass_event_t> events;
    if (moment.track) events = moment.track->visible(moment.milliseconds, next_change);
    const bool any = !events.empty();
    bool changed;
    {
        const std::lock_guard lock(selected.mutex);
        // The flag stands first so that each call clears it, whether or not the events differ.
        changed = std::exchange(selected.tell_again, false) || events != selected.visible;
        for (const ass_event_t& event : events)
            if (std::ranges::find(selected.visible, event) == selected.visible.end()) subtitles_shown++;
        selected.visible = std::move(events);
    }
    // Told without `selected.mutex`, so that the screen can call visible_subtitles() in answer.
    if (changed) any ? subtitles_changed() : subtitles_gone();
    // From 62,000 to a change at 63,500 is 1.5 seconds, and half a millisecond more keeps rounding
    // from landing before the change. Without a track the result is far in the future.
    return pts + (double(next_change) - double(moment.milliseconds)) / 1000 + 0.0005;
}

std::vector<ass_event_t> visible_subtitles() {
    const std::lock_guard lock(selected.mutex);
    return selected.visible;
}
