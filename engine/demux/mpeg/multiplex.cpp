// From pieces to the packets of the queues, and changing tracks.
#include "engine/demux/mpeg/multiplex.h"

#include <cmath>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"

namespace mpeg {

namespace {

constexpr size_t LARGEST_UNIT = 32 << 20;
constexpr int64_t FILL_STEP = 64 << 10;     // bytes after which the caller gets a say, though nothing was queued
constexpr int64_t USUAL_DURATION = 40'000;  // microseconds of a packet, where a piece of a film is joined to the last
constexpr double SHORTEST_HOLE = 2, LONGEST_STEP = 1;  // seconds from one picture to the next

const char* name_of(es_kind kind) {
    return kind == es_kind::video ? "video" : kind == es_kind::audio ? "audio" : "sub";
}

void describe(demux_packet_t& packet, es_type type) {
    packet.format = type;
    packet.av_codec = traits_of(type).codec;
}

// The pictures of DVD subtitles fill several packets, and begin with their size.
bool lacks_more(const track& track) {
    return track.type == TS_SPU_DVD && track.unit.size() >= 2 &&
           track.unit.size() < size_t(track.unit[0] << 8 | track.unit[1]);
}

}  // namespace

track& multiplex::track_at(int key, int id) {
    track*& known = by_key_[key];
    if (!known) known = tracks_.emplace_back(new track{.id = id}).get();
    return *known;
}

void multiplex::change_type(track& track, es_type type) {
    finish_unit(track);
    if (track.sh == demuxer_.video->sh) {
        if (cutter_) cutter_->finish();
        cutter_.reset();
    }
    track.type = type;
    track.type_is_new = true;
    track.video = {.fps = track.video.fps};
}

track* multiplex::selected(const demux_stream_t& ds) {
    for (const auto& track : tracks_)
        if (track->sh && track->sh == ds.sh) return track.get();
    return nullptr;
}

const multiplex::recording& multiplex::recording_at(int64_t pos) const {
    const auto later = std::ranges::upper_bound(recordings_, pos, {}, &recording::pos);
    return later == recordings_.begin() ? *later : later[-1];
}

double multiplex::seconds_of(int64_t ticks) {
    const recording& recording = recording_at(piece_pos_);
    if (std::exchange(ticks_recording_, recording.pos) != recording.pos) last_ticks_ = recording.first_ticks;
    last_ticks_ = unwrap_pes_timestamp(ticks, last_ticks_.value_or(ticks));
    return double(*last_ticks_) / PES_CLOCK + recording.offset;
}

void multiplex::expect_time(double time, int64_t pos) {
    const recording& recording = recording_at(pos);
    ticks_recording_ = recording.pos;
    last_ticks_ = std::llround((time - recording.offset - (leader_ ? leader_->shift : 0)) * PES_CLOCK);
}

bool multiplex::is_wanted(const track& track) const {
    return track.sh &&
           (track.sh == demuxer_.video->sh || track.sh == demuxer_.audio->sh || track.kind() == es_kind::subtitle);
}

// Where only the pictures stop, one of them stands while the sound goes on.
void multiplex::note_hole(const track& track) {
    const bool is_picture = track.sh == demuxer_.video->sh;
    pause& last = is_picture ? still_ : silence_;
    const double time = track.unit_pts;
    if (time == MP_NOPTS_VALUE || time <= last.latest) return;
    const double step = time - last.latest;
    if (step > SHORTEST_HOLE && (pictures_flow_ || !is_picture)) {
        last.start = last.latest;
        last.end = time;
    }
    last.latest = time;
    if (is_picture) pictures_flow_ = step < LONGEST_STEP;
    const double start = std::max(still_.start, silence_.start);
    if (std::min(still_.end, silence_.end) - start > SHORTEST_HOLE) {
        demuxer_.hole_start = start;
        demuxer_.hole_end = still_.end;
    }
}

double multiplex::time_of(track& track, const piece& next) {
    if (times_ == times::absent) return track.fresh ? restarted_.time : MP_NOPTS_VALUE;
    if (!next.pts) return MP_NOPTS_VALUE;
    const double pts = seconds_of(*next.pts) + track.shift;
    if (times_ == times::steady) return pts;
    if (track.kind() == es_kind::subtitle) return pts + double(joined_.offset()) / 1e6 + joined_shift_.value_or(0);
    const double dts = next.dts ? seconds_of(*next.dts) + track.shift : pts;
    const int key = track.id * 2 + (track.kind() == es_kind::video);
    const double joined = pts + double(joined_.offset(key, std::llround(dts * 1e6), USUAL_DURATION)) / 1e6;
    if (!joined_shift_) joined_shift_ = restarted_.time - joined;
    return joined + *joined_shift_;
}

void multiplex::add_picture(demux_packet_ptr frame) {
    if (frame->pts != MP_NOPTS_VALUE) {
        now_ = frame->pts;
        if (frame->flags & DP_FLAG_KEY) note_key_frame({frame->pts, restarted_.pos + frame->pos});
    }
    frame->pos = demuxer_.filepos;
    if (double time; source_length_ && stream_control(demuxer_.stream, STREAM_CTRL_GET_CURRENT_TIME, &time) == 1)
        frame->stream_pts = time;
    ds_add_packet(demuxer_.video, std::move(frame));
}

void multiplex::add_sound(track& track, demux_packet_ptr packet) {
    if (sound_was_cut_) {  // the time is that of the first whole frame
        if (packet->pts == MP_NOPTS_VALUE && times_ != times::absent && track.first_pts != MP_NOPTS_VALUE) return;
        const size_t rest = first_audio_frame(track.type, {packet->buffer, size_t(packet->len)});
        packet->buffer += rest;
        packet->len -= int(rest);
        sound_was_cut_ = false;
    }
    if (packet->pts != MP_NOPTS_VALUE && !demuxer_.video->sh) now_ = packet->pts;
    ds_add_packet(demuxer_.audio, std::move(packet));
}

void multiplex::finish_unit(track& track) {
    const size_t size = track.unit.size();
    track.in_unit = false;
    if (!size) return;
    if (traces_)
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "ADDED %zu  bytes to %s fifo, PTS=%.3f\n", size, name_of(track.kind()),
               track.unit_pts);
    if (track.kind() == es_kind::video) {
        const auto take = [this, type = track.type](demux_packet_ptr frame) {
            describe(*frame, type);
            add_picture(std::move(frame));
        };
        if (!cutter_) cutter_.emplace(track.type, track.video, take);
        track.unit.resize(size + MP_INPUT_BUFFER_PADDING_SIZE);
        cutter_->add({track.unit.data(), size}, track.unit_pts);
    } else if (demux_packet_ptr packet = new_demux_packet(int64_t(size))) {
        std::ranges::copy(track.unit, packet->buffer);
        packet->pts = track.unit_pts;
        packet->pos = demuxer_.filepos;
        packet->flags = DP_FLAG_KEY;
        if (track.kind() == es_kind::audio) {
            describe(*packet, track.type);
            add_sound(track, std::move(packet));
        } else if (demuxer_.sub->id == track.slot) {
            ds_add_packet(demuxer_.sub, std::move(packet));
        } else {
            pass_over_subtitle(*demuxer_.sub, static_cast<sh_sub_t&>(*track.sh), *packet);
        }
    }
    track.unit.clear();
}

// Reads until something is queued, or for a while. False at the end, once all that was held back is out.
bool multiplex::read_on() {
    const auto queued = [&] { return demuxer_.video->packs + demuxer_.audio->packs; };
    const int before = queued();
    demuxer_.filepos = tell();
    for (piece next; queued() == before && tell() - demuxer_.filepos < FILL_STEP;) {
        const found result = read_piece(next);
        if (result == found::end) {
            for (const auto& track : tracks_) finish_unit(*track);
            if (cutter_) cutter_->finish();
            cutter_.reset();
            return queued() != before;
        }
        if (result != found::piece) continue;
        track& track = *next.of;
        if (!track.sh || track.type_is_new) {
            examine(track, next);
            announce(track);
        }
        if (!std::exchange(track.seen, true) && track.sh) track.sh->told_as = ++demuxer_.tracks_told;  // it was listed
        if (!is_wanted(track)) continue;
        if (next.starts && !(lacks_more(track) && !next.pts)) {
            finish_unit(track);
            track.unit_pts = time_of(track, next);
            if (track.kind() != es_kind::subtitle) note_hole(track);
            track.in_unit = true;
            track.fresh = false;
        }
        if (!track.in_unit) continue;
        track.unit.insert(track.unit.end(), next.bytes.begin(), next.bytes.end());
        if ((next.ends && !lacks_more(track)) || track.unit.size() > LARGEST_UNIT) finish_unit(track);
    }
    return may_wait();
}

int multiplex::fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    return demuxer.priv.get<multiplex>().read_on();
}

void multiplex::forget_units() {
    for (const auto& track : tracks_) {
        track->unit.clear();
        track->in_unit = false;
        track->fresh = true;
    }
    cutter_.reset();
    joined_.restart();
    still_ = silence_ = {};
    pictures_flow_ = false;
    demuxer_.reference_clock = MP_NOPTS_VALUE;
}

// False when it is selected already.
bool multiplex::select(demux_stream_t& ds, track* wanted) {
    track* const present = selected(ds);
    if (present == wanted && (wanted || ds.id == -2)) return false;
    if (present) {
        present->unit.clear();
        present->in_unit = false;
    }
    if (&ds == demuxer_.video) cutter_.reset();
    ds_free_packs(&ds);
    ds.id = wanted ? wanted->slot : -2;
    ds.sh = wanted ? wanted->sh : nullptr;
    ds.eof = false;
    demuxer_.reference_clock = MP_NOPTS_VALUE;
    return true;
}

int multiplex::switch_track(demux_stream_t& ds, es_kind kind, int& id) {
    std::vector<track*> candidates;
    for (const auto& track : tracks_)
        if (track->sh && track->kind() == kind) candidates.push_back(track.get());
    track* wanted = nullptr;
    if (id >= 0) {
        const auto named = std::ranges::find(candidates, id, &track::id);
        if (named == candidates.end()) return DEMUXER_CTRL_NOTIMPL;
        wanted = *named;
    } else if (id != -2 && !candidates.empty()) {
        const auto present = std::ranges::find(candidates, selected(ds));
        wanted = candidates.end() - present > 1 ? present[1] : candidates.front();
    }
    if (select(ds, wanted) && wanted) {
        if (wanted->program) program_ = wanted->program;
        report_switch(*wanted);
        if (kind == es_kind::video)
            describe_video();
        else
            sound_was_cut_ = wanted->seen && now_ != MP_NOPTS_VALUE;
    }
    id = ds.id;
    return DEMUXER_CTRL_OK;
}

int multiplex::control(demuxer_t& demuxer, int command, void* argument) {
    auto& self = demuxer.priv.get<multiplex>();
    if (const int answer = self.own_control(command, argument); answer != DEMUXER_CTRL_NOTIMPL) return answer;
    switch (command) {
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return self.switch_track(*demuxer.audio, es_kind::audio, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_VIDEO:
            return self.switch_track(*demuxer.video, es_kind::video, *static_cast<int*>(argument));
        case DEMUXER_CTRL_CORRECT_PTS:
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_TIME_LENGTH:
            if (!self.source_length_) return DEMUXER_CTRL_DONTKNOW;
            mp_msg(MSGT_DEMUXER, MSGL_DBG2, "\r\nDEMUX_MPG_CTRL, (%.3f)\r\n", *self.source_length_);
            *static_cast<double*>(argument) = *self.source_length_;
            return DEMUXER_CTRL_GUESS;
        case DEMUXER_CTRL_GET_PERCENT_POS:
            if (demuxer.duration <= 0 || self.now_ == MP_NOPTS_VALUE) return DEMUXER_CTRL_DONTKNOW;
            *static_cast<int*>(argument) =
                int(std::clamp((self.now_ - demuxer.start_time) / demuxer.duration, 0.0, 1.0) * 100);
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_RESYNC:
            if (demuxer.stream->flags & MP_STREAM_SEEK_BW) return DEMUXER_CTRL_OK;
            self.window_.forget();  // the server has jumped
            self.jump(self.tell());
            self.forget_units();
            return DEMUXER_CTRL_OK;
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

}  // namespace mpeg
