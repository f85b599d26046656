// From the audio stream to the sound device: building the chain, and keeping the device filled.
#include <algorithm>
#include <cmath>

#include "engine/audio/af.h"
#include "engine/audio/output/file_outputs.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/picture_time.h"
#include "engine/codecs/dec_audio.h"
#include "engine/control/player.h"

namespace {

constexpr int most_at_once = 131072;  // bytes decoded for one pass
constexpr int pieces_a_second = 10;   // beside pictures, so that none waits long for its turn

// What `--fast` has for a sound device: it takes everything at once.
int fast_init(int rate, int channels, int, int) {
    ao_data = {.samplerate = rate,
               .channels = channels,
               .format = AF_FORMAT_S16_LE,
               .bps = rate * channels * 2,
               .outburst = channels * 1024,
               .buffersize = most_at_once,
               .pts = 0};
    return rate > 0 && channels > 0;
}
const ao_info_t fast_info = {"No sound at all", "fast", "", ""};
const ao_functions_t audio_out_fast = sound_writer(
    &fast_info, fast_init, [](int) {}, [] { return most_at_once / ao_data.outburst * ao_data.outburst; },
    [](const void*, int len, int) { return len; });

// The speed is the filters' business when one of them can keep the pitch; otherwise samples go through faster.
int input_rate(const sh_audio_t& sh, float& speed, int output_rate) {
    if (is_passed_through(sh.sample_format)) speed = 1;  // the receiver has only one
    if (speed != 1 && sh.afilter && af_control_any_rev(sh.afilter.get(), AF_CONTROL_PLAYBACK_SPEED, &speed))
        return sh.samplerate;
    int rate = int(std::lround(sh.samplerate * speed));
    if (rate != output_rate) rate = std::clamp(rate, std::min(8000, sh.samplerate), std::max(192000, sh.samplerate));
    speed = float(rate) / float(sh.samplerate);
    return rate;
}

// Time stamp of the next sample that goes to the filters.
double decoded_pts(const sh_audio_t& sh) {
    const demux_stream_t& ds = *sh.ds;
    double pts = sh.pts;
    if (pts != MP_NOPTS_VALUE && sh.o_bps > 0) {
        pts += double(sh.pts_bytes) / sh.o_bps;
    } else {  // the decoder doesn't tell: where the reader is
        pts = ds.pts == MP_NOPTS_VALUE ? 0 : ds.pts;
        if (sh.i_bps > 0) pts += double(ds_tell_pts(&ds) - sh.a_in_buffer_len) / sh.i_bps;
    }
    if (sh.o_bps > 0) pts -= double(sh.a_buffer_len) / sh.o_bps;
    return pts;
}

// Time stamp of the next filtered sample.
double next_sample_pts(const mp_context_t& player) {
    const sh_audio_t& sh = *player.sh_audio;
    const double filtered = sh.a_out_buffer_len + af_calc_delay(sh.afilter.get());
    return decoded_pts(sh) - filtered * player.load.playback_speed / ao_data.bps;
}

// As outputs want it that keep the sound in step with the pictures.
int output_pts(const mp_context_t& player, double pts) {
    return int(std::fmod((pts - player.load.audio_delay) * 90000, 2147483648.0));
}

void drop_samples(sh_audio_t& sh, int bytes) {
    sh.a_out_buffer_len -= bytes;
    std::copy_n(sh.a_out_buffer.begin() + bytes, sh.a_out_buffer_len, sh.a_out_buffer.begin());
}

// Pictures go by this sound, also where another player shows them.
bool has_pictures(const mp_context_t& player) {
    return player.sh_video || player.load.only_play_audio;
}

// Decodes until so many filtered bytes are there. False when no more will come.
bool decode_sound(mp_context_t& player, int bytes) {
    sh_audio_t& sh = *player.sh_audio;
    sh.fills_gaps = has_pictures(player);
    while (sh.a_out_buffer_len < bytes) {
        const int answer = mp_decode_audio(&sh, bytes);
        if (answer == 0) return true;
        if (answer != -2 || !sh.afilter || !rebuild_audio_filters(player)) return false;
    }
    return true;
}

// After a start, a seek or a change of tracks the first sample rarely lies where the sound has to begin: what is too
// early is dropped, and what is missing beside a picture is silence. False while more has to be decoded.
bool place_sound(mp_context_t& player) {
    sh_audio_t& sh = *player.sh_audio;
    const int frame = ao_data.channels * af_fmt2bits(ao_data.format) / 8;
    if (player.place_sound_at == MP_NOPTS_VALUE || frame <= 0) return true;
    const double place = player.place_sound_at + player.load.audio_delay;
    const double seconds = (next_sample_pts(player) - place) / player.load.playback_speed;
    if (seconds >= 0) {
        if (has_pictures(player) && !fast_mode && is_gap_in_sound(*player.demuxer, place, next_sample_pts(player)))
            player.silence = int64_t(seconds * ao_data.samplerate) * frame;
        return true;
    }
    if (!player.exact_sound) return true;
    const int64_t early = int64_t(std::min(-seconds * ao_data.samplerate + 0.5, 1e12)) * frame;
    const int there = sh.a_out_buffer_len / frame * frame;
    if (is_passed_through(sh.sample_format)) {
        if (2 * early < there) return true;
        sh.a_out_buffer_len = 0;
        return false;
    }
    drop_samples(sh, int(std::min<int64_t>(early, there)));
    return early <= there;
}

// The decoder has given all it had. False when that was the end of the sound.
bool enter_next_sound_codec(mp_context_t& player) {
    sh_audio_t& sh = *player.sh_audio;
    if (!ds_enter_next_codec(sh.ds)) return false;
    player.audio_filters = sh.afilter;
    uninit_player(player, INITIALIZED_ACODEC);
    sh.afilter = player.audio_filters;
    sh.wf.reset();
    sh.codecdata.clear();
    return true;
}

}  // namespace

std::function<void(const void*, int)> sound_listener;

bool rebuild_audio_filters(mp_context_t& player) {
    sh_audio_t& sh = *player.sh_audio;
    // When a chain can't be made to fit, one without the filters added since may.
    for (int attempt = 0; attempt < 2; attempt++) {
        int rate = ao_data.samplerate, channels = ao_data.channels, format = ao_data.format;
        const bool built =
            init_audio_filters(&sh, input_rate(sh, player.load.playback_speed, rate), &rate, &channels, &format);
        player.mixer.afilter = sh.afilter.get();
        if (built) return true;
    }
    mp_msg(MSGT_CPLAYER, MSGL_ERR, "Couldn't find matching filter/ao format!\n");
    return false;
}

void lose_sound(mp_context_t& player) {
    uninit_player(player, INITIALIZED_AO | INITIALIZED_ACODEC);
    if (player.sh_audio) demuxer_switch_audio(player.demuxer, -2);
    player.sh_audio = nullptr;
}

bool reinit_audio_chain(mp_context_t& player) {
    if (!player.sh_audio) return false;
    sh_audio_t& sh = *player.sh_audio;
    current_module = "init_audio_codec";
    if (!sh.initialized) {
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "==========================================================================\n");
        const bool found = init_best_audio_codec(&sh, audio_codec_list, audio_driver_families);
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "==========================================================================\n");
        if (!found) return false;
        player.initialized |= INITIALIZED_ACODEC;
    }
    current_module = "af_preinit";
    int rate = 0, channels = 0, format = AF_FORMAT_NOT_SET;
    const bool is_coded_now = is_passed_through(sh.sample_format);  // which has no filters in common with samples
    if (sh.afilter && is_passed_through(sh.afilter->input.format) != is_coded_now) sh.afilter = nullptr;
    const auto build = [&] { return init_audio_filters(&sh, sh.samplerate, &rate, &channels, &format); };
    if (!build() && !build()) {  // the second time without the filters of the sound before
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "Error at audio filter chain pre-init!\n");
        return false;
    }
    current_module = "ao2_init";
    // No filter makes samples of coded sound, nor the other way round: the device begins anew.
    const bool is_coded = is_for_receiver(format), was_coded = is_for_receiver(ao_data.format);
    if ((is_coded || was_coded) &&
        (is_coded != was_coded || rate != ao_data.samplerate || channels != ao_data.channels))
        uninit_player(player, INITIALIZED_AO);
    if (!(player.initialized & INITIALIZED_AO)) {
        const bool nowhere = fast_mode && audio_driver_list.empty();
        player.audio_out =
            nowhere ? &audio_out_fast : init_best_audio_out(audio_driver_list, rate, channels, format, 0);
        if (!player.audio_out || (nowhere && !fast_init(rate, channels, format, 0))) {
            mp_msg(MSGT_CPLAYER, MSGL_ERR, "Could not open/initialize audio device -> no sound.\n");
            player.audio_out = nullptr;
            return false;
        }
        player.initialized |= INITIALIZED_AO;
    }
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "AO: [%s] %dHz %dch %s (%d bytes per sample)\n", player.audio_out->info->short_name,
           ao_data.samplerate, ao_data.channels, af_fmt2str_short(ao_data.format), af_fmt2bits(ao_data.format) / 8);
    current_module = "af_init";
    if (!rebuild_audio_filters(player)) return false;
    player.mixer.audio_out = player.audio_out;
    player.mixer.volstep = volstep;
    player.mixer.soft_vol |= soft_vol != 0;
    return true;
}

void change_sound(mp_context_t& player, const std::function<void()>& change) {
    if (!player.sh_audio) return change();
    sh_audio_t& sh = *player.sh_audio;
    const ao_functions_t& out = *player.audio_out;
    float queued = 0;
    const bool waits = player.heard.started() && !player.silence && out.control(AOCONTROL_GET_QUEUED, &queued) == 1;
    const double from = player.heard.before(queued);
    const bool again = waits && queued > 0 && rewind_audio(&sh, decoded_pts(sh) - from);
    change();
    if (!rebuild_audio_filters(player)) return lose_sound(player);
    if (!again) return;

    // The device goes on meanwhile; the new sound takes over where that has got to.
    decode_sound(player, ao_data.bps / 4);
    out.control(AOCONTROL_GET_QUEUED, &queued);
    const double late = (player.heard.before(queued) - from) / player.load.playback_speed;
    const int frame = ao_data.channels * af_fmt2bits(ao_data.format) / 8;
    drop_samples(sh, std::min(int(std::lround(late * ao_data.samplerate)) * frame, sh.a_out_buffer_len));
    out.reset();
    player.heard.take_back(queued);
    player.sound_ended = false;
    play_sound(player);
}

void restart_sound(mp_context_t& player, double from_pts) {
    // The device smooths what follows a reset; but the beginning of a file is meant as it is.
    if (player.audio_out && from_pts != MP_NOPTS_VALUE) player.audio_out->reset();
    player.heard.reset();
    player.sound_ended = false;
    player.sound_placed = false;
    player.place_sound_at = from_pts;
    player.silence = 0;
}

static void watch_device(mp_context_t& player, bool has_space) {
    constexpr uint32_t stuck_after = 3'000'000;  // microseconds
    std::optional<uint32_t>& since = player.device_full_since;
    if (has_space) return since.reset();
    if (!since) since = microseconds_now();
    if (microseconds_now() - *since < stuck_after) return;
    mp_msg(MSGT_CPLAYER, MSGL_WARN, "Audio device got stuck!\n");
    since.reset();
}

bool play_sound(mp_context_t& player) {
    if (!player.sh_audio) return false;
    sh_audio_t& sh = *player.sh_audio;
    if (player.sound_ended) {
        if (!sh.ds->packs) return false;
        // It wasn't the end, but a gap for which nobody could read ahead far enough.
        resync_audio_stream(&sh);
        restart_sound(player, player.screen.position());
    }
    const ao_functions_t& out = *player.audio_out;
    current_module = "play_audio";
    const bool is_slow = player.sh_video && player.screen.position() < player.slow_until;
    // No more than can be taken back when somebody changes the speed. The end of a download may be near.
    constexpr float most_ahead = remembered_sound - 0.2f;
    float lead = is_slow && !player.is_arriving ? most_ahead / player.load.playback_speed : 0;
    out.control(AOCONTROL_SET_LEAD, &lead);
    while (true) {
        // An output that waits for the pictures isn't ahead of them before it has got anything.
        const bool started = player.heard.started();
        ao_data.pts = started ? output_pts(player, player.heard.written()) : vo_pts - 90000;
        int space = std::min(out.get_space(), most_at_once);
        if (player.sh_video && !fast_mode)
            space = std::min(space, std::max(ao_data.bps / pieces_a_second, ao_data.outburst));
        space = space / ao_data.outburst * ao_data.outburst;
        watch_device(player, space > 0);
        if (space <= 0) return true;
        // Coded frames are played whole or not at all, so they come one by one until the sound has its place.
        const bool one_frame = !player.sound_placed && is_passed_through(sh.sample_format);
        const bool more = decode_sound(player, one_frame ? 1 : player.silence ? ao_data.outburst : space);
        if (!sh.afilter) {  // the stream has become something that can't be played
            lose_sound(player);
            return false;
        }
        if (!more && !sh.a_out_buffer_len) {
            if (!sh.ds->eof) return true;  // a damaged stretch
            if (enter_next_sound_codec(player)) {
                if (reinit_audio_chain(player)) continue;
                lose_sound(player);
                return false;
            }
            player.sound_ended = true;
            return false;
        }
        if (!player.sound_placed) {
            player.sound_placed = place_sound(player);
            continue;
        }
        static const std::vector<uint8_t> silence(most_at_once);
        const uint8_t* samples = player.silence ? silence.data() : sh.a_out_buffer.data();
        const int length = int(std::min<int64_t>(player.silence ? player.silence : sh.a_out_buffer_len, space));
        const double pts = next_sample_pts(player) - double(player.silence) * player.load.playback_speed / ao_data.bps;
        if (!started) ao_data.pts = output_pts(player, pts);
        const bool last = !more || player.silence;
        const int played = out.play(samples, length, last ? AOPLAY_FINAL_CHUNK : 0);
        if (played <= 0) return true;
        if (sound_listener) sound_listener(samples, played);
        player.heard.write(double(played) / ao_data.bps, pts, player.load.playback_speed);
        if (player.silence)
            player.silence -= played;
        else
            drop_samples(sh, played);
        if (out.get_delay() <= 0 || fast_mode) return true;  // a file is never full, and commands want to be heard
        // On a slow machine the device has to be full before that, since a picture may take long.
        if (is_picture_due(player) && !is_slow) return true;
        // One that gives sound no faster than it is heard would keep us here for good.
        if (!stream_is_ready(player.stream, bytes_for(player, 0.3))) return true;
    }
}
