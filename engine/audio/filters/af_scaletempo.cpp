// Changes the tempo and keeps the pitch. Sound is cut into strides; each begins where it fits best to the end of the
// one before it, and is blended with that.
#include <algorithm>
#include <cstring>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"

namespace {

// What depends on the type of the samples: the end of the last stride, and the weights of each of its samples.
template <class Sample, class Weight, class Sum>
struct overlap_t {
    std::vector<Sample> buf_overlap;
    // Tables hold one entry per sample, with each weight repeated for every channel, so the loops
    // can run over interleaved samples without regard to frames. `buf_pre_corr` is scratch space
    // for the search.
    std::vector<Weight> table_blend, table_window, buf_pre_corr;
    using sample = Sample;
    using weight = Weight;
    using sum = Sum;
};
using overlap_s16 = overlap_t<int16_t, int32_t, int64_t>;
using overlap_float = overlap_t<float, float, float>;

struct scaletempo_priv {
    float scale = 1, speed = 1;  // scale is what is applied
    // One stride of output uses up this much input, usually not a whole number of frames; the
    // error carries the fraction over to the next stride.
    float frames_stride_scaled = 0, frames_stride_error = 0, bytes_stride_scaled = 0;
    int bytes_per_frame = 0, bytes_stride = 0;
    // The size a full queue has, what is in it now, and what must still be dropped from the input
    // before the next stride. The last can exceed what is queued.
    int bytes_queue = 0, bytes_queued = 0, bytes_to_slide = 0;
    double bytes_ahead = 0;  // how far a stride plays ahead of its place in the slower or faster whole, on average
    std::vector<uint8_t> buf_queue;
    // A stride is an overlap, which is blended, followed by the standing part, which is copied as
    // it is.
    int frames_overlap = 0, bytes_overlap = 0, bytes_standing = 0, frames_search = 0;
    overlap_s16 s16;
    overlap_float flt;

    float scale_nominal = 1, ms_stride = 60, percent_overlap = 0.20f, ms_search = 14;
    bool speed_tempo = true, speed_pitch = false;  // what the playback speed changes
};

// Fixed-point weights: the blend rises from 0 towards 65536, and the window is a parabola with its
// peak in the middle. As i * (frames - i) is at most a quarter of the square, the product stays
// within 2147483647 and the peak within 65535. For 100 frames n is 858993, and the middle gives
// 2500 * 858993 >> 15 = 65535.
void weigh(overlap_s16& o, int frames, int nch) {
    // Zero frames must not reach the division; a single frame has a window weight of 0 in any
    // case.
    const int64_t n = frames > 1 ? 8589934588 / (int64_t(frames) * frames) : 0;
    for (int64_t i = 0; i < frames; i++) {
        o.table_blend.insert(o.table_blend.end(), size_t(nch), int32_t((i << 16) / frames));
        o.table_window.insert(o.table_window.end(), size_t(nch), int32_t(i * (frames - i) * n >> 15));
    }
}

// The window is left unscaled here, since the search only compares sums that all carry the same
// factor.
void weigh(overlap_float& o, int frames, int nch) {
    for (int i = 0; i < frames; i++) {
        o.table_blend.insert(o.table_blend.end(), size_t(nch), float(i) / float(frames));
        o.table_window.insert(o.table_window.end(), size_t(nch), float(i) * float(frames - i));
    }
}

// Weight 0 gives the old sample, and 65536 would give the next one: 1000 and 2000 at 32768 meet at
// 1500. The product needs 64 bits, as the difference of two samples can take 17.
int16_t blend(int16_t old, int16_t next, int32_t weight) {
    return int16_t(old - int32_t(int64_t(weight) * (old - next) >> 16));
}
float blend(float old, float next, float weight) {
    return old - weight * (old - next);
}

int32_t windowed(int16_t sample, int32_t weight) {
    return int32_t(int64_t(weight) * sample >> 15);
}
float windowed(float sample, float weight) {
    return weight * sample;
}

// Where in the queue a stride continues the last one best, in bytes. The first frame of the overlap weighs nothing.
template <class Overlap>
int best_overlap_offset(scaletempo_priv& s, Overlap& o, int nch) {
    // With fewer than two overlap frames, the window has no weight above zero to compare by.
    if (!s.frames_search || s.frames_overlap < 2) return 0;
    const size_t count = o.buf_overlap.size() - size_t(nch);
    o.buf_pre_corr.resize(count);
    // The window is applied to the old end once, so that each offset below costs only one plain
    // product sum.
    for (size_t i = 0; i < count; i++) o.buf_pre_corr[i] = windowed(o.buf_overlap[i + nch], o.table_window[i + nch]);

    const auto* queue = reinterpret_cast<const typename Overlap::sample*>(s.buf_queue.data()) + nch;
    typename Overlap::sum best = 0;
    int best_offset = 0;
    for (int offset = 0; offset < s.frames_search; offset++, queue += nch) {
        typename Overlap::sum sum = 0;
        for (size_t i = 0; i < count; i++) sum += typename Overlap::sum(o.buf_pre_corr[i]) * queue[i];
        // The first offset is taken whatever its sum, even a negative one. Among equal sums the
        // earliest wins, so the silence after a configure gives offset 0.
        if (offset == 0 || sum > best) {
            best = sum;
            best_offset = offset;
        }
    }
    return best_offset * s.bytes_per_frame;
}

// Writes one stride.
template <class Overlap>
void put_stride(scaletempo_priv& s, Overlap& o, int nch, uint8_t* to) {
    const int offset = best_overlap_offset(s, o, nch);
    const uint8_t* from = s.buf_queue.data() + offset;
    const auto* next = reinterpret_cast<const typename Overlap::sample*>(from);
    auto* out = reinterpret_cast<typename Overlap::sample*>(to);
    // Fades from the kept end of the last stride into the new one. After a configure that end is
    // all zeros, so the first stride fades in from silence.
    for (size_t i = 0; i < o.buf_overlap.size(); i++) out[i] = blend(o.buf_overlap[i], next[i], o.table_blend[i]);
    memcpy(to + s.bytes_overlap, from + s.bytes_overlap, size_t(s.bytes_standing));
    // Keeps what follows this stride in the queue, which is what the listener would hear next
    // without a cut; the next stride is matched to it. The queue is long enough for this even at
    // the largest offset. An empty vector may have a null pointer, which memcpy must not get even
    // for zero bytes.
    if (s.bytes_overlap) memcpy(o.buf_overlap.data(), from + s.bytes_stride, size_t(s.bytes_overlap));
}

// Drops what the last stride has used up, and takes as much as fits. Returns the bytes used of the block.
int fill_queue(scaletempo_priv& s, const af_data_t& data, int offset) {
    const int begin = offset;
    if (s.bytes_to_slide > 0) {
        if (s.bytes_to_slide < s.bytes_queued) {
            s.bytes_queued -= s.bytes_to_slide;
            memmove(s.buf_queue.data(), s.buf_queue.data() + s.bytes_to_slide, size_t(s.bytes_queued));
            s.bytes_to_slide = 0;
        } else {
            // The slide reaches past the queue, so the rest is skipped in the block itself. With
            // 500 to slide, 300 queued and 150 in the block, the queue empties, the block is
            // skipped whole and 50 remain for the next block.
            s.bytes_to_slide -= s.bytes_queued;
            s.bytes_queued = 0;
            const int skipped = std::min(s.bytes_to_slide, data.len - offset);
            s.bytes_to_slide -= skipped;
            offset += skipped;
        }
    }
    const int taken = std::min(s.bytes_queue - s.bytes_queued, data.len - offset);
    if (taken > 0) {
        memcpy(s.buf_queue.data() + s.bytes_queued, data.audio + offset, size_t(taken));
        s.bytes_queued += taken;
        offset += taken;
    }
    return offset - begin;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<scaletempo_priv>();
    // At normal tempo the block goes through untouched and the queue isn't used.
    if (s.scale == 1) {
        af.delay = 0;
        return data;
    }
    // Each stride takes bytes_stride_scaled of input. The division drops a part stride, and what
    // is already queued can complete another, hence the 2. A block of 65536 bytes at 15840 per
    // stride gives room for 6 strides.
    const int strides = int(float(data->len) / s.bytes_stride_scaled) + 2;
    if (af.buffer.size() < size_t(strides) * s.bytes_stride) {
        mp_msg(MSGT_AFILTER, MSGL_V, "[libaf] Reallocating memory in module %s, old len = %i, new len = %i\n",
               af.info->name, int(af.buffer.size()), strides * s.bytes_stride);
        af.buffer.resize(size_t(strides) * s.bytes_stride);
    }
    af.data.audio = af.buffer.data();

    int in = fill_queue(s, *data, 0), out = 0;
    // A stride needs a full queue, because the search and the kept end may read up to its last
    // frame. Until it is full the block is consumed with no output, and the length returned may be
    // 0.
    while (s.bytes_queued >= s.bytes_queue && out + s.bytes_stride <= int(af.buffer.size())) {
        if (af.data.bps == 2) {
            put_stride(s, s.s16, af.data.nch, af.data.audio + out);
        } else {
            put_stride(s, s.flt, af.data.nch, af.data.audio + out);
        }
        out += s.bytes_stride;
        const float slide = s.frames_stride_scaled + s.frames_stride_error;
        // Only whole frames can be dropped. At 100.4 frames per stride the slides are 100, 100 and
        // 101, so the tempo stays right on average.
        s.frames_stride_error = slide - float(int(slide));
        s.bytes_to_slide = int(slide) * s.bytes_per_frame;
        in += fill_queue(s, *data, in);
    }
    // Counted in input bytes: queued sound is still to be heard, but bytes due to be dropped have
    // already had their turn.
    af.delay = s.bytes_queued - s.bytes_to_slide - s.bytes_ahead;
    data->audio = af.data.audio;
    data->len = out;
    return data;
}

// Works out every size from the rate, the channels and the current scale, and empties the queue.
// Since play relies on these sizes, a changed scale needs a new reinit before the next block.
int configure(af_instance_t& af, af_data_t& in) {
    auto& s = af.setup.get<scaletempo_priv>();
    // The or makes 16-bit input match with or without the AF_FORMAT_LE bit; every other format is
    // handled as float.
    const bool s16 = (in.format | AF_FORMAT_LE) == AF_FORMAT_S16_LE;
    const int nch = in.nch, bps = s16 ? 2 : 4;
    // Whole frames per millisecond times the duration: at 44100 Hz, 60 ms are 44 * 60 = 2640
    // frames. The limit keeps huge settings from overflowing the conversion to int.
    const auto frames_in = [&](float ms) { return int(std::min(float(in.rate / 1000) * ms, 1e6f)); };
    af.data.rate = in.rate;
    af.data.nch = nch;
    af.data.format = s16 ? AF_FORMAT_S16_NE : AF_FORMAT_FLOAT_NE;
    af.data.bps = bps;

    // At least one frame, so that the stride sizes used as divisors aren't zero.
    const int frames_stride = std::max(1, frames_in(s.ms_stride));
    s.bytes_per_frame = bps * nch;
    s.bytes_stride = frames_stride * s.bytes_per_frame;
    s.bytes_stride_scaled = s.scale * float(s.bytes_stride);
    s.frames_stride_scaled = s.scale * float(frames_stride);
    s.frames_stride_error = 0;
    // Output size per input size, the inverse of the scale: a scale of 1.5 gives about 0.667.
    af.mul = double(s.bytes_stride) / s.bytes_stride_scaled;
    af.delay = 0;

    s.frames_overlap = std::max(0, int(float(frames_stride) * s.percent_overlap));
    s.bytes_overlap = s.frames_overlap * s.bytes_per_frame;
    s.bytes_standing = s.bytes_stride - s.bytes_overlap;
    s.frames_search = s.frames_overlap > 1 ? frames_in(s.ms_search) : 0;
    // weigh appends to its tables, so entries from an earlier format must be gone first.
    s.s16 = {};
    s.flt = {};
    const size_t samples = size_t(s.frames_overlap) * nch;
    if (s16) {
        s.s16.buf_overlap.resize(samples);
        weigh(s.s16, s.frames_overlap, nch);
    } else {
        s.flt.buf_overlap.resize(samples);
        weigh(s.flt, s.frames_overlap, nch);
    }

    // With 616 search frames, a stride of 2640 and a scale of 1.5, this is (616 - 1320) / 2 = -352
    // frames. Negative values lengthen the delay that play reports.
    s.bytes_ahead = (s.frames_search + (1 - s.scale) * float(frames_stride)) / 2 * float(s.bytes_per_frame);
    // Room for the farthest offset, a whole stride and the end kept after it: 616 + 2640 + 528 =
    // 3784 frames at 44100 Hz with the default settings.
    s.bytes_queue = (s.frames_search + frames_stride + s.frames_overlap) * s.bytes_per_frame;
    s.buf_queue.assign(size_t(s.bytes_queue), 0);
    s.bytes_queued = s.bytes_to_slide = 0;
    mp_msg(MSGT_AFILTER, MSGL_DBG2,
           "[scaletempo] %.2f stride_in, %i stride_out, %i standing, %i overlap, %i search, %i queue, %s mode\n",
           s.frames_stride_scaled, frames_stride, frames_stride - s.frames_overlap, s.frames_overlap, s.frames_search,
           s.bytes_queue / s.bytes_per_frame, s16 ? "s16" : "float");
    return af_test_output(af, &in);
}

// Options that aren't given keep their current values. The applied scale and the speed mode change
// only once all checks have passed.
int command_line(scaletempo_priv& s, const char* text) {
    std::string speed;
    const m_option_t options[] = {{"scale", &s.scale_nominal, &m_type_float},
                                  {"stride", &s.ms_stride, &m_type_float},
                                  {"overlap", &s.percent_overlap, &m_type_float},
                                  {"search", &s.ms_search, &m_type_float},
                                  {"speed", &speed, &m_type_string},
                                  {}};
    if (!m_option_set(options, text)) return AF_ERROR;

    constexpr struct {
        const char *name, *shown;
        bool tempo, pitch;
    } modes[] = {{"pitch", "pitch", false, true},
                 {"tempo", "tempo", true, false},
                 {"none", "none", false, false},
                 {"both", "tempo and speed", true, true}};
    // Without a speed option the current pair of flags is looked up instead. The table covers all
    // four pairs, so only an unknown name can reach the end.
    const auto* mode = std::find_if(std::begin(modes), std::end(modes), [&](const auto& mode) {
        return speed.empty() ? mode.tempo == s.speed_tempo && mode.pitch == s.speed_pitch : speed == mode.name;
    });
    // The conditions are negated rather than reversed so that a NaN is refused too. The mode is
    // checked here before it is dereferenced below.
    const char* problem = !(s.scale_nominal > 0)                                ? "scale > 0"
                          : !(s.ms_stride > 0)                                  ? "stride > 0"
                          : !(s.percent_overlap >= 0 && s.percent_overlap <= 1) ? "0 <= overlap <= 1"
                          : !(s.ms_search >= 0)                                 ? "search >= 0"
                          : mode == std::end(modes)                             ? "speed=[pitch|tempo|none|both]"
                                                                                : nullptr;
    if (problem) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[scaletempo] error parsing command line: value out of range: %s\n", problem);
        return AF_ERROR;
    }
    s.speed_tempo = mode->tempo;
    s.speed_pitch = mode->pitch;
    s.scale = s.speed * s.scale_nominal;
    mp_msg(MSGT_AFILTER, MSGL_DBG2, "[scaletempo] %6.3f scale, %6.2f stride, %6.2f overlap, %6.2f search, speed = %s\n",
           s.scale_nominal, s.ms_stride, s.percent_overlap, s.ms_search, mode->shown);
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<scaletempo_priv>();
    switch (command) {
        case AF_CONTROL_REINIT: {
            auto& in = *static_cast<af_data_t*>(argument);
            mp_msg(MSGT_AFILTER, MSGL_V, "[scaletempo] %.3f speed * %.3f scale_nominal = %.3f\n", s.speed,
                   s.scale_nominal, s.scale);
            if (s.scale != 1) return configure(af, in);
            // When speed changes both tempo and pitch, it never alters the scale here, so the
            // filter can go. In the other modes it stays and passes sound through.
            if (s.speed_tempo && s.speed_pitch) return AF_DETACH;
            af.data = in;
            af.mul = 1;
            af.delay = 0;
            return AF_OK;
        }
        case AF_CONTROL_COMMAND_LINE:
            return command_line(s, static_cast<const char*>(argument));
        case AF_CONTROL_PLAYBACK_SPEED: {
            const float speed = *static_cast<float*>(argument);
            // With both flags set, the speed is left to others by AF_UNKNOWN; with neither, AF_OK
            // accepts it without any effect.
            if (s.speed_tempo == s.speed_pitch) return s.speed_tempo ? AF_UNKNOWN : AF_OK;
            // Where the speed only changes the pitch, the sound is resampled, and the tempo taken back here.
            s.speed = s.speed_tempo ? speed : 1 / speed;
            s.scale = s.speed * s.scale_nominal;
            // In pitch mode the command is reported as not handled although the scale has changed,
            // because the resampling is still to be done elsewhere. A speed of 1.25 gives a scale
            // of 0.8 here, with a nominal scale of 1.
            return s.speed_tempo ? AF_OK : AF_UNKNOWN;
        }
        case AF_CONTROL_SCALETEMPO_AMOUNT:
            s.scale = s.speed * s.scale_nominal;
            return AF_OK;
        case AF_CONTROL_SCALETEMPO_AMOUNT | AF_CONTROL_GET:
            *static_cast<float*>(argument) = s.scale;
            return AF_OK;
    }
    return AF_UNKNOWN;
}

}  // namespace

extern const af_info_t af_info_scaletempo = {.info = "Scale audio tempo while maintaining pitch",
                                             .name = "scaletempo",
                                             .author = "",
                                             .comment = "",
                                             .flags = AF_FLAGS_REENTRANT,
                                             .open = af_open_with<scaletempo_priv, control, play>};
