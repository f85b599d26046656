// From a track's tables to the time, size and place of every packet, and to the packets of every edit.
#include <algorithm>
#include <cinttypes>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/mov/mov.h"

namespace mov {

namespace {

// Turns a track's tables into a list of packets, each with its time, place and size, and works out
// which of them each edit plays. mov_build_index leads: it counts the samples, lists them one by
// one or, for sound of single instants, in larger cuts, collects the key frames and ends with the
// edits. That order matters, since edits are resolved by searching the decoding times of the list
// and stepping back to key frames. Times are in the units of the track, while edit durations come
// in those of the movie and are converted.
constexpr int64_t FARTHEST = int64_t(1) << 60;  // of places and times, so that sums can't overflow

// The values of a table of runs (count, value), one for each sample; the last holds on.
class run_reader {
  public:
    explicit run_reader(const table& runs) : bytes_(runs.bytes) {}
    // Runs with a count of 0 are passed over by the loop. With (2, 512) and (1, 100) the calls
    // give 512, 512, 100 and then 100 for good; an empty table gives 0.
    int32_t next() {
        while (!left_ && bytes_.left()) {
            left_ = bytes_.be32();
            value_ = int32_t(bytes_.be32());
        }
        if (left_) left_--;
        return value_;
    }

  private:
    byte_reader bytes_;
    uint32_t left_ = 0;
    int32_t value_ = 0;
};

// Calls `take` with the position of each chunk and the number of its samples.
template <class Take>
void for_each_chunk(const mov_track_t& track, Take take) {
    // A row holds the number of its first chunk, counted from 1, then the samples in each chunk.
    // The low half of be64 is that second field. With rows (1, 10) and (4, 5), chunks 0 to 2 have
    // 10 samples and those from 3 on have 5; chunks before the first row have 0.
    size_t run = 0;
    uint32_t samples = 0;
    for (size_t chunk = 0; chunk < track.chunks.size(); chunk++) {
        for (; run < track.chunkmap.size() && track.chunkmap.row(run).be32() <= chunk + 1; run++)
            samples = uint32_t(track.chunkmap.row(run).be64());
        take(int64_t(std::min<uint64_t>(track.chunks.row(chunk).be(track.chunks.row_size), FARTHEST)), samples);
    }
}

// The total of the chunks is what counts; the other tables are only compared with it for warnings.
// It needs track.length as the header gave it, so it must run before mov_build_index resets that.
uint64_t count_samples(const mov_track_t& track) {
    uint64_t in_chunks = 0, timed = 0, time = 0;
    for_each_chunk(track, [&](int64_t, uint32_t samples) { in_chunks += samples; });
    for (byte_reader runs(track.durmap.bytes); runs.left();) {
        const uint64_t count = runs.be32();
        timed += count;
        time += count * runs.be32();
    }
    if (time != uint64_t(track.length))
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Warning! pts=%" PRIu64 "  length=%" PRId64 "\n", time, track.length);
    if (timed != in_chunks)
        mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: durmap and chunkmap sample count differ (%i vs %i)\n", int(timed),
               int(in_chunks));
    if (!track.samplesize && track.sizes.size() < std::max(timed, in_chunks))
        mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: durmap or chunkmap bigger than sample count (%i vs %i)\n",
               int(std::max(timed, in_chunks)), int(track.sizes.size()));
    return in_chunks;
}

// Gives the time at which the track ends.
int64_t index_samples(mov_track_t& track, size_t count) {
    track.samples.reserve(count);
    byte_reader sizes(track.sizes.bytes);
    run_reader durations(track.durmap), offsets(track.offsets);
    int64_t time = 0;
    for_each_chunk(track, [&](int64_t pos, uint32_t samples) {
        for (; samples && track.samples.size() < count; samples--) {
            const uint32_t size = track.samplesize ? track.samplesize : sizes.be32();
            track.samples.push_back({time, pos, size, offsets.next()});
            // A negative duration counts as 0, so decoding times never go back. The binary search
            // in first_decoded_from depends on that order.
            time += std::max(durations.next(), 0);
            pos += size;
        }
    });
    return time;
}

// Sound whose samples are single instants. A chunk may last many seconds, so it is cut for the sake of seeks.
int64_t index_instants(mov_track_t& track, size_t most) {
    constexpr uint32_t USUAL_SAMPLES = 2048;
    const sound_packing packing = track.packing.bytes ? track.packing : sound_packing{1, track.samplesize};
    // The largest multiple of the packing's samples within 2048, or one group if that is larger:
    // 2048 for plain samples, 341 * 6 = 2046 for groups of 6. Thus a cut doesn't split a group.
    const uint32_t step = std::max(USUAL_SAMPLES / packing.samples, 1u) * packing.samples;
    int64_t time = 0;
    for_each_chunk(track, [&](int64_t pos, uint32_t samples) {
        while (samples && track.samples.size() < most) {
            // A chunk of 5000 plain samples becomes packets of 2048, 2048 and 904. Each sample
            // lasts one unit here, so the count of samples also advances the time.
            const uint32_t taken = std::min(samples, step);
            const uint64_t size = uint64_t(taken / packing.samples) * packing.bytes;
            track.samples.push_back({time, pos, uint32_t(std::min<uint64_t>(size, UINT32_MAX)), 0});
            time += taken;
            pos += track.samples.back().size;
            samples -= taken;
        }
    });
    return time;
}

void list_samples(const mov_track_t& track) {
    for (int number = 0; const mov_sample_t& sample : track.samples)
        mp_msg(MSGT_DEMUX, MSGL_DBG3, "Sample %5d: pts=%8d  off=0x%08X  size=%d\n", number++, int(sample.dts),
               unsigned(sample.pos), int(sample.size));
}

void index_keyframes(mov_track_t& track) {
    for (byte_reader numbers(track.sync_samples.bytes); numbers.left();) {
        // The table counts from 1. A 0 wraps to the largest value and fails the range test;
        // numbers that don't rise are dropped too, because the searches below need a sorted list.
        const uint32_t sample = numbers.be32() - 1;
        if (sample < track.samples.size() && (track.keyframes.empty() || sample > track.keyframes.back()))
            track.keyframes.push_back(sample);
    }
}

// The first sample whose decoding time is `time` or later, or the number of samples if there is
// none.
size_t first_decoded_from(const mov_track_t& track, int64_t time) {
    return size_t(std::ranges::lower_bound(track.samples, time, {}, &mov_sample_t::dts) - track.samples.begin());
}

// Decoding has to begin before what is shown first: at a key frame, or a packet early for sound that is coded.
size_t first_needed(const mov_track_t& track, int64_t media_time) {
    // The last sample decoded at or before media_time, or 0. With times 0, 512 and 1024, a
    // media_time of 600 finds sample 2 as the first after it and so gives 1.
    size_t sample = std::max<size_t>(first_decoded_from(track, media_time + 1), 1) - 1;
    if (track.type == track_type::audio) return sample - (sample > 0 && track.packing.samples != 1);
    sample = track.key_at_or_before(sample);
    // A key frame may be decoded in time yet shown too late, so earlier ones are tried, at most 32
    // times.
    for (int tries = 0; tries < 32 && sample && track.samples[sample].pts() > media_time; tries++)
        sample = track.key_at_or_before(sample - 1);
    return sample;
}

// Needs at least one sample, as minmax can't work on an empty range; mov_build_index returns
// earlier in that case. `start` is the place on the movie's timeline, and empty edits advance it
// too, which is how a delay arises.
void index_edits(const mov_priv_t& priv, mov_track_t& track, int64_t end) {
    const auto is_empty = [](const mov_editlist_t& edit) { return edit.media_time < 0; };
    const auto in_track_units = [&](int64_t time) {
        // With 1000 units a second in the movie and 48000 in the track, a duration of 500 becomes
        // 24000.
        return std::clamp<int64_t>(av_rescale(time, track.timescale, priv.timescale), 0, FARTHEST);
    };
    const auto [least, most] = std::ranges::minmax(track.samples, {}, &mov_sample_t::shown_later);
    if (!priv.timescale) track.editlist.clear();
    // Also true for an empty list, so editlist[0] exists from here on. After empty edits alone,
    // the added edit plays the track behind their delay.
    if (std::ranges::all_of(track.editlist, is_empty)) track.editlist.push_back({.media_time = track.priming});
    if (const mov_editlist_t& first = track.editlist[0]; is_empty(first) && track.type != track_type::generic)
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Initial %s-Delay: %.3f sec\n",
               track.type == track_type::audio ? "Audio" : "Video", double(first.duration) / priv.timescale);
    int64_t start = 0;
    for (mov_editlist_t& edit : track.editlist) {
        const int64_t span = edit.duration ? in_track_units(edit.duration) : 0;
        if (!is_empty(edit)) {
            // Only a last edit without duration runs to the end of the media.
            const bool is_open = !edit.duration && &edit == &track.editlist.back();
            edit.media_end = is_open ? FARTHEST : edit.media_time + span;
            // After a delay of 24000, an edit from media time 1024 gets 22976, which moves that
            // media time to 24000.
            edit.pts_offset = start - edit.media_time;
            if (edit.media_time <= end + most.shown_later && (span || is_open)) {
                edit.first_sample = first_needed(track, edit.media_time);
                // Samples can be shown earlier than decoded, so the smallest offset widens the
                // search. With an end of 10000 and a least offset of -512 it goes on to 10512,
                // since a sample decoded at 10400 may be shown at 9888.
                edit.end_sample = first_decoded_from(track, edit.media_end - least.shown_later);
                track.length = start + std::min(is_open ? FARTHEST : span, end - (is_open ? edit.media_time : 0));
            }
            mp_msg(MSGT_DEMUX, MSGL_V, "EL#%d: pts=%d  1st_sample=%zu  frames=%d (%5.3fs)  pts_offs=%d\n",
                   int(&edit - track.editlist.data()), int(edit.media_time), edit.first_sample,
                   int(edit.end_sample - edit.first_sample), track.seconds(span), int(edit.pts_offset));
        }
        start = std::min(start + span, FARTHEST);
    }
    std::erase_if(track.editlist, [](const mov_editlist_t& edit) { return edit.first_sample >= edit.end_sample; });
}

}  // namespace

// Without a list of key frames each sample counts as one.
bool mov_track_t::is_key(size_t sample) const {
    return keyframes.empty() || std::ranges::binary_search(keyframes, sample);
}

size_t mov_track_t::key_at_or_before(size_t sample) const {
    if (keyframes.empty()) return sample;
    const auto later = std::ranges::upper_bound(keyframes, sample);
    // With keys 0, 30 and 60, sample 45 gives 30. Ahead of the first key there is only the start
    // of the track.
    return later == keyframes.begin() ? 0 : later[-1];
}

void mov_build_index(mov_priv_t& priv, mov_track_t& track) {
    if (!track.timescale) track.timescale = std::max(priv.timescale, 1u);
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV track #%d: %zu chunks, %zu samples\n", track.id, track.chunks.size(),
           track.sizes.size());
    mp_msg(MSGT_DEMUX, MSGL_V, "pts=%" PRId64 "  scale=%u  time=%5.3f\n", track.length, track.timescale,
           track.seconds(track.length));
    const uint64_t count = count_samples(track);
    const bool instants = track.type == track_type::audio && track.samplesize && track.first_duration() == 1;
    // With one size for all samples no table of sizes limits their number, so such tracks draw on
    // a common allowance in priv, reduced below by the packets made.
    const size_t most = track.samplesize ? priv.spare_samples : track.sizes.size();
    const int64_t end = instants ? index_instants(track, most) : index_samples(track, std::min<uint64_t>(count, most));
    if (track.samplesize) priv.spare_samples -= track.samples.size();
    if (mp_msg_test(MSGT_DEMUX, MSGL_DBG3)) list_samples(track);
    if (track.type == track_type::video) index_keyframes(track);
    track.length = 0;
    if (track.samples.empty()) return track.editlist.clear();
    index_edits(priv, track, end);
    // index_edits may have erased every edit, so editlist[0] is read only after this test.
    if (!track.at_end()) track.pos = track.editlist[0].first_sample;
}

}  // namespace mov
