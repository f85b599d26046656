#include "engine/codecs/dec_audio.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

#include "engine/audio/af.h"
#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr double shortest_gap = 0.1;  // seconds; what is shorter may be a coarse time stamp

uint8_t silent_byte(int format) {
    return format == AF_FORMAT_U8 ? 0x80 : format == AF_FORMAT_MU_LAW ? 0xFF : format == AF_FORMAT_A_LAW ? 0xD5 : 0;
}

// Like a driver's decode_audio.
int put_silence(sh_audio_t* sh, uint8_t* buffer, int maxlen) {
    const int frame = sh->channels * sh->samplesize;
    const int length = int(std::min<int64_t>(sh->a_silence, maxlen / frame * frame));
    std::fill_n(buffer, length, silent_byte(sh->sample_format));
    sh->a_silence -= length;
    sh->pts_bytes += length;
    return length;
}

void remember(sh_audio_t* sh, const uint8_t* samples, int length) {
    const size_t most = size_t(sh->o_bps) * remembered_sound;
    sh->a_history.insert(sh->a_history.end(), samples, samples + length);
    if (sh->a_history.size() > 2 * most) sh->a_history.erase(sh->a_history.begin(), sh->a_history.end() - long(most));
}

void append_output(sh_audio_t* sh, const uint8_t* samples, int length) {
    const size_t needed = size_t(sh->a_out_buffer_len) + size_t(length);
    if (sh->a_out_buffer.size() < needed) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Increasing filtered audio buffer size from %d to %d\n",
               int(sh->a_out_buffer.size()), int(needed));
        sh->a_out_buffer.resize(needed);
    }
    std::copy_n(samples, length, sh->a_out_buffer.data() + sh->a_out_buffer_len);
    sh->a_out_buffer_len = int(needed);
}

// Some filters hold samples back until more come. At the end of the sound silence drives them out.
void empty_filters(sh_audio_t* sh) {
    af_stream_t& chain = *sh->afilter;
    const int frame = chain.output.nch * chain.output.bps;
    const int held_back = frame ? int(af_calc_delay(&chain)) / frame * frame : 0;
    const int end = std::max(sh->a_out_buffer_len + held_back, 0);  // some may have come out, and be gone, too early
    std::vector<uint8_t> silence(size_t(chain.input.nch * chain.input.bps) * 1024);
    for (int blocks = 0; sh->a_out_buffer_len < end && blocks < 200; blocks++) {
        std::ranges::fill(silence, silent_byte(chain.input.format));
        af_data_t block = chain.input;
        block.audio = silence.data();
        block.len = int(silence.size());
        const af_data_t* filtered = af_play(&chain, &block);
        if (!filtered) break;
        append_output(sh, filtered->audio, filtered->len);
    }
    if (!is_passed_through(chain.output.format)) sh->a_out_buffer_len = std::min(sh->a_out_buffer_len, end);
    for (af_instance_t* af = chain.first; af; af = af->next) af->delay = 0;
}

// Decodes until `length` bytes wait in a_buffer, and passes them through the filters to the end of a_out_buffer.
int filter_n_bytes(sh_audio_t* sh, int length) {
    af_data_t block = {.rate = sh->samplerate, .nch = sh->channels, .format = sh->sample_format};
    af_fix_parameters(&block);
    const int frame = sh->channels * sh->samplesize;
    int error = 0;
    while (sh->a_buffer_len < length) {
        uint8_t* end = &sh->a_buffer[sh->a_buffer_len];
        const int room = int(sh->a_buffer.size()) - sh->a_buffer_len;
        const bool silent = sh->a_silence;
        int got = silent ? put_silence(sh, end, std::min(room, length - sh->a_buffer_len))
                         : sh->ad_driver->decode_audio(*sh, end, length - sh->a_buffer_len, room);
        if (got > 0) got -= got % frame;  // a file may end in the middle of one
        if (got <= 0 && sh->a_silence) continue;
        const bool changed =
            sh->samplerate != block.rate || sh->channels != block.nch || sh->sample_format != block.format;
        if (got <= 0 || changed) {
            error = changed ? -2 : -1;
            length = sh->a_buffer_len;
            break;
        }
        sh->a_buffer_len += silent ? got : trim_padding(*sh, end, got);
    }

    if (is_passed_through(block.format)) length = sh->a_buffer_len;
    block.audio = sh->a_buffer.data();
    block.len = length;
    remember(sh, block.audio, length);  // filters may work on the block itself
    if (error == -2) sh->a_history.clear();
    const af_data_t* filtered = af_play(sh->afilter.get(), &block);
    if (filtered) append_output(sh, filtered->audio, filtered->len);
    if (filtered && (error == -2 || (error && sh->ds->eof))) empty_filters(sh);
    sh->a_buffer_len -= length;
    memmove(sh->a_buffer.data(), sh->a_buffer.data() + length, size_t(sh->a_buffer_len));
    return filtered ? error : -1;
}

}  // namespace

bool is_passed_through(int format) {
    return (format & AF_FORMAT_SPECIAL_MASK) >= AF_FORMAT_MPEG2;
}

int trim_padding(sh_audio_t& sh, uint8_t* samples, int length) {
    demux_stream_t& ds = *sh.ds;
    const bool cut_out = ds.flags & DP_FLAG_HIDDEN;  // by an edit list
    if (length <= 0 || (!ds.skip_start && !ds.skip_end && !cut_out) || is_passed_through(sh.sample_format))
        return length;
    const int frame = sh.channels * sh.samplesize;
    const int early = std::min(ds.skip_start, length / frame);
    ds.skip_start -= early;
    length -= early * frame;
    memmove(samples, samples + early * frame, size_t(length));
    const int late = std::exchange(ds.skip_end, 0);
    if (cut_out) return 0;
    if (late > length / frame) return length;  // more than there is: the container is wrong
    sh.pts_bytes -= late * frame;
    return length - late * frame;
}

bool take_container_format(sh_audio_t& sh) {
    if (!sh.wf || sh.wf->nChannels > AF_NCH || sh.wf->nSamplesPerSec > highest_sample_rate) return false;
    sh.channels = sh.wf->nChannels;
    sh.samplerate = int(sh.wf->nSamplesPerSec);
    return sh.channels > 0 && sh.samplerate > 0;
}

uint32_t speakers_of(const sh_audio_t& sh) {
    // The extension of a WAVE header: two bytes, the mask, and the name of a format, which ends like this.
    constexpr uint8_t name_end[] = {0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
    constexpr size_t name_end_at = 10;
    if (sh.wf.extra_size() < name_end_at + sizeof name_end ||
        !std::equal(std::begin(name_end), std::end(name_end), sh.wf.extra() + name_end_at))
        return 0;
    const uint32_t mask = byte_reader({sh.wf.extra() + 2, 4}).le32();
    return sh.wf->nChannels > 2 && std::popcount(mask) == sh.wf->nChannels ? mask : 0;
}

bool audio_gap(sh_audio_t& sh, double pts) {
    if (!sh.fills_gaps || pts == MP_NOPTS_VALUE || sh.pts == MP_NOPTS_VALUE || sh.o_bps <= 0) return false;
    const double gap = pts - sh.pts - double(sh.pts_bytes) / sh.o_bps;
    if (gap < shortest_gap || !is_gap_in_sound(*sh.ds->demuxer, pts - gap, pts)) return false;
    sh.a_silence = std::llround(gap * sh.samplerate) * sh.channels * sh.samplesize;
    return true;
}

void note_audio_time(sh_audio_t& sh, double pts) {
    if (pts == MP_NOPTS_VALUE) return;
    sh.pts = pts;
    sh.pts_bytes = 0;
}

bool begin_audio_packet(sh_audio_t& sh) {
    if (sh.ds->buffer_pos < sh.ds->buffer_size) return true;
    const double pts = ds_get_next_pts(sh.ds);
    if (audio_gap(sh, pts)) return false;
    note_audio_time(sh, pts);
    ds_fill_buffer(sh.ds);
    return true;
}

bool rewind_audio(sh_audio_t* sh, double seconds) {
    const auto length = std::llround(seconds * sh->samplerate) * sh->channels * sh->samplesize;
    if (length < 0 || length > int64_t(sh->a_history.size())) return false;
    sh->a_buffer.resize(std::max(sh->a_buffer.size(), size_t(sh->a_buffer_len + length)));
    std::copy_backward(sh->a_buffer.begin(), sh->a_buffer.begin() + sh->a_buffer_len,
                       sh->a_buffer.begin() + sh->a_buffer_len + length);
    std::copy(sh->a_history.end() - length, sh->a_history.end(), sh->a_buffer.begin());
    sh->a_history.resize(sh->a_history.size() - size_t(length));
    sh->a_buffer_len += int(length);
    sh->a_out_buffer_len = 0;
    return true;
}

int mp_decode_audio(sh_audio_t* sh, int minlen) {
    // Decoded sound is cut between frames, and in pieces that filters can work on quickly.
    const int unit = sh->channels * sh->samplesize * 16;
    if (!unit || !sh->initialized || !sh->afilter) return -1;
    const double multiplier = af_calc_filter_multiplier(sh->afilter.get());
    const int most = (int(sh->a_buffer.size()) - sh->audio_out_minsize) / unit * unit;

    bool holding_back = false;  // the filters keep more than expected: go on in small steps
    while (sh->a_out_buffer_len < minlen) {
        double wanted = (minlen - sh->a_out_buffer_len) / multiplier + unit * 32;
        if (holding_back) wanted = 2000;
        int length = int(std::min(wanted, double(most))) / unit * unit;
        if (wanted < most) holding_back = true;
        const int error = filter_n_bytes(sh, std::max(length, unit));
        if (error < 0) return error;
    }
    return 0;
}

void resync_audio_stream(sh_audio_t* sh) {
    sh->a_in_buffer_len = sh->a_buffer_len = sh->a_out_buffer_len = 0;
    sh->a_silence = 0;
    sh->a_history.clear();
    sh->pts = MP_NOPTS_VALUE;
    sh->pts_bytes = 0;
    if (sh->initialized) sh->ad_driver->control(*sh, ADCTRL_RESYNC_STREAM, nullptr);
}

void skip_audio_frame(sh_audio_t* sh) {
    if (!sh->initialized) return;
    if (sh->ad_driver->control(*sh, ADCTRL_SKIP_FRAME, nullptr) != CONTROL_TRUE) ds_fill_buffer(sh->ds);
}
