// Opening: a survey of the beginning tells which tracks there are, and whether we can play them all.
#include <cmath>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/globals.h"
#include "engine/base/languages.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/mpeg/multiplex.h"
#include "engine/demux/mpeg/options.h"

namespace mpeg {

namespace {

// A source that can't seek keeps its first 2 MiB, and FFmpeg's reader may still need them.
constexpr int64_t SURVEY_BYTES = 5'000'000, SURVEY_BYTES_WITHOUT_WAY_BACK = 2'000'000;
// Seconds of the stream: for tracks that are missing, and for further ones where no list names them.
constexpr double LONGEST_SURVEY = 7, LONGEST_LIVE_SURVEY = 2, SHORTEST_SURVEY = 0.6;
constexpr size_t SAMPLE_SIZE = 16 << 10;
constexpr int64_t MOST_SAMPLED_DATA = 64 << 10;  // of a track that doesn't claim to be picture or sound
constexpr double OTHER_CLOCK = 60;               // seconds between programs that don't share one
constexpr int MOST_PACKETS_BEFORE_HEADERS = 300;

bool is_played(es_kind kind) {
    return kind == es_kind::video || kind == es_kind::audio;
}

bool is_beyond_us(const track& track) {
    return track.type == ES_FOREIGN || (!track.type && track.seen && is_played(track.kind_by_id));
}

// Of a stream that doesn't tell it, by the time between two pictures. Steps of whole milliseconds were rounded.
float rate_by_step(double step) {
    constexpr double rounding = 0.001, tick = 1 / 90000.;
    if (std::abs(std::remainder(step, rounding)) < tick / 2)
        for (const float fps : {24000 / 1001.f, 30000 / 1001.f, 60000 / 1001.f})
            if (std::abs(1 / fps - step) < rounding) return fps;
    return float(1 / step);
}

template <class Record>
Record& make_with(riff_record<Record>& record, const std::vector<uint8_t>& extra) {
    Record& made = record.make(extra.size());
    std::ranges::copy(extra, record.extra());
    return made;
}

}  // namespace

// Lists name the wrong codec now and then, and have one name for kindred ones.
void multiplex::examine(track& track, const piece& next) {
    const bool first = std::exchange(track.type_is_new, false) | !std::exchange(track.seen, true);
    if (track.type) {
        if (!first || track.type_is_certain || !is_played(track.kind())) return;
        const es_type type =
            track.kind() == es_kind::video ? identify_video(next.bytes) : identify_audio(next.bytes, next.starts);
        if (type && !(track.type == ES_EAC3 && type == ES_AC3)) track.type = type;  // which may begin with a core
        return;
    }
    const bool video = track.kind_by_id == es_kind::video;
    const int64_t most = video ? ps_probe : track.kind_by_id == es_kind::audio ? 0 : MOST_SAMPLED_DATA;
    if (most && track.sampled > most) return;
    track.sampled += int64_t(next.bytes.size());
    track.sample.insert(track.sample.end(), next.bytes.begin(), next.bytes.end());
    if (!next.starts && !next.ends && track.sample.size() < SAMPLE_SIZE) return;
    track.type = video ? identify_video(track.sample) : identify_audio(track.sample, false);
    if (track.type || track.sample.size() >= SAMPLE_SIZE) track.sample = {};
}

void multiplex::note_times(const piece& next) {
    track& track = *next.of;
    const double pts = seconds_of(*next.pts), dts = next.dts ? seconds_of(*next.dts) : pts;
    if (track.first_pts == MP_NOPTS_VALUE) track.first_pts = pts;
    const double step = dts - std::exchange(track.last_dts, dts);
    if (step > 0.004 && step < 10 && (!track.smallest_step || step < track.smallest_step)) track.smallest_step = step;
}

bool multiplex::survey_is_done(double seconds) const {
    if (survey_size()) return false;
    if (seconds > (demuxer_.stream->end_pos > 0 ? LONGEST_SURVEY : LONGEST_LIVE_SURVEY)) return true;
    if (track_list() == listing::awaited) return false;
    bool picture = false, sound = false, unknown = false;
    for (const auto& track : tracks_) {
        if (!is_in_program(*track)) continue;
        if (track->type == ES_FOREIGN) return !demuxer_.forced;
        if (is_beyond_us(*track) || (is_played(track->kind()) && !track->smallest_step)) return false;
        picture |= track->kind() == es_kind::video;
        sound |= track->kind() == es_kind::audio;
        unknown |= !track->type && track->sampled <= MOST_SAMPLED_DATA;
    }
    if (track_list() == listing::complete && !unknown) return picture || sound;
    return picture && sound && seconds > SHORTEST_SURVEY;
}

void multiplex::survey() {
    const bool way_back = demuxer_.stream->flags & MP_STREAM_SEEK_BW;
    const int64_t usual = way_back ? SURVEY_BYTES : SURVEY_BYTES_WITHOUT_WAY_BACK;
    const int64_t limit = demuxer_.movi_start + (survey_size() > 0 ? survey_size() : usual);
    const int wanted = wanted_program();  // it only counts when it is there
    const auto is_of_wanted = [&](const auto& track) { return track->program == wanted; };
    double seconds = 0;
    for (piece next; tell() < limit && may_wait();) {
        const found result = read_piece(next);
        if (result == found::end) break;
        if (wanted && !program_ && std::ranges::any_of(tracks_, is_of_wanted)) program_ = wanted;
        if (result != found::piece) continue;
        examine(*next.of, next);
        if (has_one_track() && next.of->type) break;
        if (!next.pts || !is_played(next.of->type ? next.of->kind() : next.of->kind_by_id)) continue;
        note_times(next);
        seconds = std::max(seconds, next.of->last_dts - next.of->first_pts);
        if (survey_is_done(seconds)) break;
    }
}

void multiplex::announce(track& track) {
    const es_traits& traits = traits_of(track.type);
    if (track.sh || traits.kind == es_kind::none) return;
    track.slot = slot_for(track);
    if (track.slot >= MAX_A_STREAMS) return;
    if (traits.kind == es_kind::video) {
        track.sh = new_sh_video_vid(&demuxer_, track.slot, track.id);
    } else if (traits.kind == es_kind::audio) {
        sh_audio_t* sh = new_sh_audio_aid(&demuxer_, track.slot, track.id, track.lang.c_str());
        if (track.type == ES_LPCM)
            sh->codecdata = track.setup;
        else if (!track.setup.empty())
            make_with(sh->wf, track.setup).cbSize = uint16_t(track.setup.size());
        sh->needs_parsing = track.setup.empty();  // with a setup of MPEG-4 come bare frames
        track.sh = sh;
    } else {
        sh_sub_t* sh = new_sh_sub_sid(&demuxer_, track.slot, track.id, track.lang.c_str());
        sh->type = traits.letter;
        sh->extradata = track.setup;
        track.sh = sh;
    }
    track.sh->format = track.type;
    track.sh->av_codec = traits.codec;
    track.sh->programs = track.programs;
    report_added(track);
    demux_stream_t* ds = track.sh->ds;
    const bool begins_late = demuxer_.start_time != MP_NOPTS_VALUE;
    if (ds && ds->id == -1 && begins_late && (!wanted_program() || is_in_program(track))) select(*ds, &track);
}

// Its id; -1 when none has a language that the user prefers.
int multiplex::sound_by_language() const {
    for (const std::string& lang : split(audio_lang, ',')) {
        for (const auto& track : tracks_) {
            if (!track->sh || track->kind() != es_kind::audio || !is_in_program(*track)) continue;
            mp_msg(MSGT_DEMUXER, MSGL_V, "CMP LANG %s AND %s, pids: %d %d\n", track->lang.c_str(), lang.c_str(),
                   track->id, track->id);
            if (is_language(track->lang, trimmed(lang))) return track->id;
        }
    }
    return -1;
}

void multiplex::choose(demux_stream_t& ds, es_kind kind, int wanted) {
    if (wanted == -2) return;
    std::vector<track*> candidates;
    for (const auto& track : tracks_)
        if (track->sh && track->kind() == kind) candidates.push_back(track.get());
    auto chosen = std::ranges::find(candidates, wanted, &track::id);
    // FFmpeg's reader counts tracks from 0, and may have been the one when the choice was noted.
    if (chosen == candidates.end() && wanted >= 0 && wanted < std::ssize(candidates))
        chosen = candidates.begin() + wanted;
    if (wanted < 0) {
        const auto in_program = [&](const track* track) { return is_in_program(*track); };
        chosen = std::ranges::find_if(candidates, [&](const track* track) { return in_program(track) && track->seen; });
        if (chosen == candidates.end()) chosen = std::ranges::find_if(candidates, in_program);
    }
    ds.id = wanted < 0 ? -1 : MAX_A_STREAMS;  // no slot: the wanted one may still come
    ds.sh = nullptr;
    if (chosen == candidates.end()) return;
    select(ds, *chosen);
    ds.sh->default_track = true;
    if (!program_) program_ = (*chosen)->program;
}

void multiplex::find_start() {
    std::map<int, double> starts;  // by program
    for (const auto& track : tracks_) {
        if (!track->sh || track->first_pts == MP_NOPTS_VALUE) continue;
        double& start = starts.try_emplace(track->program, track->first_pts).first->second;
        start = std::min(start, track->first_pts);
    }
    if (starts.empty()) times_ = times::absent;
    demuxer_.start_time = starts.empty() ? 0 : starts.contains(program_) ? starts[program_] : starts.begin()->second;
    for (const auto& track : tracks_) {
        const double apart = starts.contains(track->program) ? demuxer_.start_time - starts[track->program] : 0;
        if (std::abs(apart) > OTHER_CLOCK) track->shift = apart;
    }
}

// Reads on to the headers of the selected video track. What is read stays in the queues.
void multiplex::describe_video() {
    track* const picture = selected(*demuxer_.video);
    if (!picture) return;
    video_traits& traits = picture->video;
    if (!traits.fps && picture->smallest_step) traits.fps = rate_by_step(picture->smallest_step);
    if (!picture->setup.empty()) read_setup(picture->type, picture->setup, traits);
    const int64_t limit = tell() + 4 * SURVEY_BYTES;
    const auto gathered = [&] { return std::max(demuxer_.video->packs, demuxer_.audio->packs); };
    while (picture->seen && traits.headers.empty() && gathered() < MOST_PACKETS_BEFORE_HEADERS && tell() < limit)
        if (!read_on()) break;

    auto& sh = static_cast<sh_video_t&>(*picture->sh);
    BITMAPINFOHEADER& bih = make_with(sh.bih, traits.headers);
    bih.biSize = uint32_t(sizeof bih + sh.bih.extra_size());
    bih.biCompression = sh.format;
    bih.biWidth = sh.disp_w = traits.width;
    bih.biHeight = sh.disp_h = traits.height;
    sh.fps = traits.fps ? traits.fps : 25;
    sh.frametime = 1 / sh.fps;
    sh.i_bps = traits.bytes_per_second;
}

void multiplex::report_tracks() const {
    if (!demuxer_.audio->sh && demuxer_.audio->id != -2 && !has_one_track())
        mp_msg(MSGT_DEMUXER, MSGL_INFO, "MPEG: No audio stream found -> no sound.\n");
}

bool multiplex::start() {
    jump(demuxer_.movi_start);
    survey();
    for (const auto& track : tracks_) {
        // Beside a track that plays, one that nothing names is mostly data that travels as picture or sound.
        const bool has_kin = std::ranges::any_of(
            tracks_, [&](const auto& other) { return other->seen && other->kind() == track->kind_by_id; });
        if (!is_beyond_us(*track) || (!track->type && has_kin) || !is_in_program(*track)) continue;
        if (demux_decline(demuxer_, "a codec that it doesn't know")) return false;
        if (!track->type) track->type = track->kind_by_id == es_kind::video ? ES_MPEG2 : ES_MPEG_AUDIO;
    }
    if (std::ranges::none_of(tracks_, [](const auto& track) { return track->seen && is_played(track->kind()); }) &&
        demux_decline(demuxer_, "neither picture nor sound at its beginning"))
        return false;

    const int video = demuxer_.video->id;
    int audio = demuxer_.audio->id;
    if (demuxer_.sub->id >= 0) demuxer_.sub->id = -1;  // a track's id, until its header puts the slot there
    // A disc numbers its sounds. Where its film is cut into files, any of them may come first.
    const auto number = [](const auto& track) { return track->kind() == es_kind::audio ? track->id & 7 : 0; };
    if (demuxer_.type == DEMUXER_TYPE_MPEG_PS) std::ranges::stable_sort(tracks_, {}, number);
    for (const auto& track : tracks_) announce(*track);
    if (video >= 0) choose(*demuxer_.video, es_kind::video, video);  // a named track settles the program
    if (audio == -1) audio = sound_by_language();
    if (audio >= 0) choose(*demuxer_.audio, es_kind::audio, audio);
    if (video < 0) choose(*demuxer_.video, es_kind::video, video);
    if (audio < 0) choose(*demuxer_.audio, es_kind::audio, audio);
    report_tracks();

    find_start();
    // Only once: through a cache, the answer has to wait for the network.
    if (double length; stream_control(demuxer_.stream, STREAM_CTRL_GET_TIME_LENGTH, &length) == 1)
        source_length_ = length;
    const bool jumps = demuxer_.stream->flags & MP_STREAM_SEEK_BW;
    demuxer_.seekable = jumps || demuxer_.stream->control;
    if (!jumps && times_ == times::steady) times_ = times::jumping;
    if (jumps && times_ == times::steady) find_length();
    restart_at({demuxer_.start_time, demuxer_.movi_start});
    describe_video();
    if (times_ == times::absent && demuxer_.movi_end > demuxer_.movi_start) demuxer_.duration = untimed_length();
    return true;
}

demuxer_t* multiplex::open(demuxer_t& demuxer) {
    return demuxer.priv && demuxer.priv.get<multiplex>().start() ? &demuxer : nullptr;
}

}  // namespace mpeg
