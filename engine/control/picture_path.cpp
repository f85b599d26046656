// From the video stream to the screen: building the chain, and decoding ahead of the clock.
#include <algorithm>
#include <cmath>

#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/control/file_settings.h"
#include "engine/control/player.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/output/drivers.h"
#include "engine/video/vf.h"

void (*show_picture)(std::shared_ptr<const shown_picture> picture) = show_film_picture;

namespace {

constexpr double too_late = 0.1;         // seconds behind the clock after which pictures are left out
constexpr double slow_for = 20;          // seconds for which a machine counts as slow after a late picture
constexpr uint32_t glimpse = 20'000;     // microseconds for which no late picture is worth showing
constexpr double same_moment = 0.001;    // times are rounded
constexpr int furthest_reordering = 12;  // pictures between the time of a packet and its own
constexpr double run_up = 1;             // seconds of sound before the place where it has to be whole
constexpr int most_dropped_in_row = 8;   // so that something moves however slow the machine is

// That may wait for a key frame. The reader stops at twice as many.
constexpr int most_late_packets = 2000;
constexpr int64_t most_late_bytes = 128 << 20;

// Seconds that the way from a key frame to the wanted place may take; whether it will is soon clear.
constexpr double longest_way = 6, soon = 0.6;
constexpr uint32_t longest_standstill = 100'000;  // microseconds without anything new on the screen

// What the video output has made of the last decoded picture.
std::vector<std::shared_ptr<const shown_picture>> finished_pictures;

void keep_picture(std::shared_ptr<const shown_picture> picture) {
    finished_pictures.push_back(std::move(picture));
}

// Time stamp of the next picture to go into the chain, from that of its packet. Containers without good ones count
// frames, and are only led back to what little the file says; not even that when the rate is forced.
double place_picture(mp_context_t& player, double pts, double duration) {
    const double last = player.decoded_pts;
    if (last == MP_NOPTS_VALUE) return pts == MP_NOPTS_VALUE ? 0 : pts;
    if (pts == MP_NOPTS_VALUE) return last + duration;
    if (player.packet_times_are_good) return pts;
    if (force_fps > 0) return last + duration;
    const double error = pts - (last + duration);
    if (std::abs(error) > 0.5) return pts;
    return last + duration + std::clamp(error, -0.1 * duration, 0.1 * duration);
}

void send_to_screen(mp_context_t& player, std::shared_ptr<const shown_picture> picture, double pts) {
    if (picture && picture->pts != pts) {
        auto timed = std::make_shared<shown_picture>(*picture);
        timed->pts = pts;
        picture = std::move(timed);
    }
    if (player.picture_pts == MP_NOPTS_VALUE) picture_arrived(player, pts);
    player.picture_pts = pts;
    player.dropped_in_row = player.swallowed_in_row = 0;
    player.waits_since = microseconds_now();
    const osd_layer layer = picture ? osd_layer_for(player, *picture) : nullptr;
    player.screen.add(std::move(picture), pts, layer);
}

// Sends what came out of the filter chain at the film's time `now` to the screen: one picture, or several.
void hand_on(mp_context_t& player, double now) {
    vf_instance_t& chain = *player.sh_video->vfilter;
    double last_pts = MP_NOPTS_VALUE;
    chain.control(chain, VFCTRL_GET_PTS, &last_pts);
    chain.control(chain, VFCTRL_FLIP_PAGE, nullptr);
    if (finished_pictures.empty()) finished_pictures.emplace_back();  // it went to another output
    const double share = player.picture_duration / double(finished_pictures.size());
    double before = MP_NOPTS_VALUE;
    for (auto& picture : std::exchange(finished_pictures, {})) {
        double pts = picture ? picture->pts : last_pts;
        if (pts == MP_NOPTS_VALUE)
            pts = player.spacing.next(now, player.picture_duration);
        else if (before != MP_NOPTS_VALUE && pts <= before)
            pts = before + share;
        send_to_screen(player, std::move(picture), pts);
        before = pts;
        now += share;
    }
}

void adjust_quality(mp_context_t& player, double margin) {
    if (player.best_quality < 1) return;
    int& quality = player.quality;
    if (margin > 0) {
        quality = std::min(quality + 1, player.best_quality);
    } else if (quality >= 2 && margin < 0) {
        quality--;
    } else if (quality == 1 && margin < -0.05) {
        quality = 0;
    }
    set_video_quality(player.sh_video, quality);
}

void mend_combs(mp_context_t& player, mp_image_t& picture, bool is_late) {
    if (!shows_combs && vf_settings.empty()) player.combs.mend(picture, is_late);
}

// `since` is when the picture came on the screen, if that was before its time.
void filter_picture(mp_context_t& player, timed_picture shown, double since) {
    player.filtered_picture = std::move(shown);
    auto& [picture, pts] = *player.filtered_picture;
    current_module = "update_subtitles";
    update_subtitles(pts, player.demuxer->sub, false);
    update_osd_subtitles(*player.demuxer, pts);
    const double margin = pts - player.screen.position();
    adjust_quality(player, margin);
    mend_combs(player, picture, !fast_mode && margin < -too_late / 2);
    current_module = "filter_video";
    player.decoded_pts = pts;
    player.pictures_end = since + player.picture_duration;
    vo_pts = int(std::fmod(pts * 90000, 2147483648.0));
    const int64_t before = vf_pictures_output(*player.sh_video->vfilter);
    filter_video(player.sh_video, &picture, pts);
    player.swallowed_in_row++;
    if (vf_pictures_output(*player.sh_video->vfilter) > before) hand_on(player, pts);
}

// The chain can't be configured for these pictures: the sound goes on alone, if there is any.
void give_up_video(mp_context_t& player) {
    const double position = player.screen.position();
    lose_video(player);
    engine_has_only_sound = true;
    player.screen.start(fast_mode, position, player.load.playback_speed);
    videoTrackSelected(-2);
    if (player.sh_audio) return;
    player.eof = file_end::failed;
    player.error = FailureCode::noDecoder;
}

// The decoder has given all it had. False when that was the end of the pictures. Those that wait for their time stay.
bool enter_next_picture_codec(mp_context_t& player) {
    sh_video_t& sh = *player.sh_video;
    if (!ds_enter_next_codec(sh.ds)) return false;
    player.initialized &= ~INITIALIZED_VCODEC;
    player.earlier_picture.reset();
    uninit_video(&sh);
    sh.bih.reset();
    sh.aspect = 0;
    if (!reinit_video_chain(player)) give_up_video(player);
    return true;
}

// Takes the next packet or frame from the reader. Its length, or -1 at the end.
int read_packet(mp_context_t& player, uint8_t** data, double* pts) {
    sh_video_t& sh = *player.sh_video;
    if (player.packet_times_are_good) return ds_get_packet_pts(sh.ds, data, pts);

    // Some readers count on the time that they have left in the header, but the decoder puts the picture's there.
    sh.pts = player.reader_pts;
    float duration = 0;
    const int length = video_read_frame(&sh, &duration, data, force_fps != 0);
    const bool new_time = sh.pts != player.reader_pts || player.packet_pts == MP_NOPTS_VALUE;
    player.reader_pts = sh.pts;
    if (duration > 0) player.picture_duration = duration;
    player.packet_pts = new_time ? sh.pts : player.packet_pts + player.picture_duration;
    *pts = player.packet_pts;
    return length;
}

bool may_leave_out(const mp_context_t& player) {
    if (player.video_out != &video_out_null) return false;  // files can wait for every picture
    return !fast_mode && frame_dropping && player.picture_pts != MP_NOPTS_VALUE && !player.paused;
}

// Is the decoder so far behind that it had better leave out this picture if no other one needs it?
bool must_hurry(const mp_context_t& player) {
    const double position = player.screen.position();
    if (!may_leave_out(player) || player.dropped_in_row >= most_dropped_in_row ||
        position <= player.pictures_reach() + player.picture_duration + too_late)
        return false;
    // Where pictures are rare, the next one isn't due yet, and this one stands until then.
    return !player.packet_times_are_good || ds_get_next_pts(player.sh_video->ds) <= position;
}

bool falls_behind(mp_context_t& player) {
    if (may_leave_out(player)) return player.lag.isSlower(player.screen.position(), player.pictures_reach());
    player.lag.reset();
    return false;
}

// Drops what stands before the latest key frame between these times. False when nothing does.
bool skip_to_key(demux_stream_t& ds, double from, double to) {
    const auto is_key = [&](const demux_packet_ptr& packet) {
        return packet->flags & DP_FLAG_KEY && packet->pts != MP_NOPTS_VALUE && packet->pts > from && packet->pts <= to;
    };
    const auto is_of_other_codec = [&](const demux_packet_ptr& packet) {
        return packet->av_codec && packet->av_codec != ds.sh->av_codec;
    };
    const std::reverse_iterator end(std::ranges::find_if(ds.queue, is_of_other_codec));
    const auto key = std::find_if(end, ds.queue.rend(), is_key);
    const auto passed_over = ds.queue.rend() - key - 1;
    for (auto i = passed_over; i > 0; i--) {
        ds.bytes -= ds.queue.front()->len;
        ds.packs--;
        ds.queue.pop_front();
    }
    return passed_over > 0;
}

bool is_overfull(const demux_stream_t& ds) {
    return ds.packs > most_late_packets || ds.bytes > most_late_bytes;
}

// Pictures that fall ever further behind would at last keep the sound from being read. They go on from the latest key
// frame whose time has come, or anywhere if there is none for minutes: that smears them for a while.
bool finds_shorter_way(mp_context_t& player) {
    if (!player.packet_times_are_good || !falls_behind(player)) return false;
    demux_stream_t& ds = *player.sh_video->ds;
    const double position = player.screen.position();
    // Nobody has read so far where there is no sound, or where it seemed to have ended since the queue was full.
    while ((!player.sh_audio || player.sound_ended) && !player.is_arriving && !is_overfull(ds) &&
           stream_is_ready(player.stream, bytes_for(player, 0.3)) &&
           (ds.queue.empty() || ds.queue.back()->pts < position))
        if (!demux_fill_buffer(player.demuxer, &ds)) break;
    const bool found = skip_to_key(ds, player.pictures_reach(), position);
    if (!found && is_overfull(ds)) ds_drop_before(&ds, position);
    if (found) player.lag.reset();
    return found;
}

// After a seek, pictures before the place that was asked for needn't be decoded if no other builds on them; but the
// last of them stands on the screen there. So another one between it and that place must be known.
bool is_passed_over(mp_context_t& player, double pts) {
    const double target = player.skip_pictures_to;
    if (target == MP_NOPTS_VALUE || pts == MP_NOPTS_VALUE) return false;
    if (!player.packet_times_are_good) return pts < target - furthest_reordering * player.picture_duration;
    for (const double time : {pts, ds_get_next_pts(player.sh_video->ds)})
        if (time <= target + same_moment) player.nearest_packet = std::max(player.nearest_packet, time);
    return pts < player.nearest_packet;
}

// Pictures up to the wanted one are only decoded. But a processor that is much too slow for that begins where it has
// got to. In a download it is the wanted place that hasn't come.
bool is_before_target(mp_context_t& player, double pts) {
    const double target = player.skip_pictures_to;
    if (target == MP_NOPTS_VALUE || pts >= target - same_moment) return false;
    if (!player.earlier_picture) player.way = {pts, microseconds_now()};
    const double seconds = (microseconds_now() - player.way.started) * 1e-6, done = pts - player.way.from;
    if (fast_mode || player.is_arriving || seconds < soon || seconds * (target - player.way.from) < longest_way * done)
        return true;
    player.skip_pictures_to = MP_NOPTS_VALUE;
    return false;
}

// Whoever taps on a place far behind a key frame sees at once where the way begins.
void show_way(mp_context_t& player, mp_image_t picture, double pts) {
    if (fast_mode || player.way_shown || player.video_out != &video_out_null) return;
    if (player.skip_pictures_to - pts < soon || microseconds_now() - player.waits_since < longest_standstill) return;
    player.way_shown = true;
    player.waits_since = microseconds_now();
    vf_instance_t& chain = *player.sh_video->vfilter;
    const int64_t before = vf_pictures_output(chain);
    mend_combs(player, picture, false);
    filter_video(player.sh_video, &picture, pts);
    if (vf_pictures_output(chain) > before) chain.control(chain, VFCTRL_FLIP_PAGE, nullptr);
    if (auto finished = std::exchange(finished_pictures, {}); !finished.empty())
        player.screen.show_meanwhile(std::move(finished.back()));
    vf_forget_pictures(&chain);
}

// After a seek, what stands on the screen at that place comes first.
void show(mp_context_t& player, const mp_image_t& picture, double pts) {
    timed_picture shown{picture, pts};
    const double target = std::exchange(player.skip_pictures_to, MP_NOPTS_VALUE);
    double since = pts;
    if (auto earlier = std::exchange(player.earlier_picture, {});
        earlier && target != MP_NOPTS_VALUE && pts > target + same_moment) {
        player.next_picture = std::move(shown);
        since = earlier->pts;
        shown = {std::move(earlier->image), target};
    }
    filter_picture(player, std::move(shown), since);
}

bool read_properties(mp_context_t& player) {
    sh_video_t& sh = *player.sh_video;
    current_module = "video_read_properties";
    if (!video_read_properties(&sh)) {
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "Video: Cannot read properties.\n");
        return false;
    }
    mp_msg(MSGT_CPLAYER, MSGL_V, "[V] filefmt:%d  fourcc:0x%X  size:%dx%d  fps:%5.3f  ftime:=%6.4f\n",
           player.demuxer->file_format, sh.format, sh.disp_w, sh.disp_h, sh.fps, sh.frametime);
    if (force_fps > 0) {
        sh.fps = float(force_fps);
        sh.frametime = float(1 / force_fps);
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "FPS forced to be %5.3f  (ftime: %5.3f).\n", sh.fps, sh.frametime);
    }
    player.picture_duration = sh.fps > 0 ? 1 / sh.fps : 0.04;
    vo_fps = sh.fps;
    return true;
}

// The quality is that of such a filter. The user may have named one.
vf_instance_t* with_post_processing(vf_instance_t* chain) {
    if (chain->control(*chain, VFCTRL_QUERY_MAX_PP_LEVEL, nullptr) > 0) return chain;
    vf_instance_t* const filter = vf_open_filter(chain, "pp");
    if (!filter) return chain;
    filter->optional = true;
    return filter;
}

}  // namespace

bool reinit_video_chain(mp_context_t& player) {
    if (!player.sh_video || !read_properties(player)) return false;
    sh_video_t& sh = *player.sh_video;
    drop_unfitting_switches(player);
    current_module = "init_video_out";
    show_picture = keep_picture;
    finished_pictures.clear();
    if (!(player.initialized & INITIALIZED_VO)) {
        output_configurations = 0;
        player.video_out = init_best_video_out(video_driver_list);
        if (!player.video_out) {
            mp_msg(MSGT_CPLAYER, MSGL_FATAL, "Error opening/initializing the selected video_out (-vo) device.\n");
            return false;
        }
        player.initialized |= INITIALIZED_VO;
    }

    current_module = "init_video_filters";
    const bool named_ass = std::any_of(vf_settings.begin(), vf_settings.end(),
                                       [](const vf_setting_t& setting) { return setting.name == "ass"; });
    sh.vfilter = vf_open_output(*player.video_out, {&player.load, sh.ds->correct_pts});
    // Coded pictures couldn't pass that filter.
    if (sh.vfilter && ass_enabled && !named_ass && !sh.vfilter->query_format(*sh.vfilter, IMGFMT_MPEGPES)) {
        if (vf_instance_t* filter = vf_open_filter(sh.vfilter, "ass", {{"auto", "1"}}))
            sh.vfilter = filter;
        else
            mp_msg(MSGT_CPLAYER, MSGL_ERR, "ASS: cannot add video filter\n");
    }
    if (sh.vfilter) sh.vfilter = append_filters(sh.vfilter);
    if (sh.vfilter && auto_quality > 0) sh.vfilter = with_post_processing(sh.vfilter);
    if (sh.vfilter && (player.load.is_mirrored > 0 || player.load.is_flipped > 0))
        if (vf_instance_t* filter = vf_open_filter(sh.vfilter, "mirror", {{"auto", "1"}})) sh.vfilter = filter;
    if (!sh.vfilter) return false;

    current_module = "init_video_codec";
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "==========================================================================\n");
    init_best_video_codec(&sh, video_codec_list, video_driver_families);
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "==========================================================================\n");
    if (!sh.initialized) {
        vf_uninit_filter_chain(sh.vfilter);
        sh.vfilter = nullptr;
        return false;
    }
    player.initialized |= INITIALIZED_VCODEC;
    if (sh.codec) mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VIDEO_CODEC=%s\n", sh.codec->name.c_str());
    if (auto_quality > 0) {
        player.quality = player.best_quality = std::min(auto_quality, get_video_quality_max(&sh));
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "AutoQ: setting quality to %d.\n", player.quality);
        set_video_quality(&sh, player.quality);
    }
    return true;
}

osd_layer osd_layer_for(mp_context_t& player, const shown_picture& picture) {
    if (!vo_osd_requested) return nullptr;
    update_osd_subtitles(*player.demuxer, picture.pts);
    return vo_osd_layer(picture.width, picture.height);
}

void lose_video(mp_context_t& player) {
    uninit_player(player, INITIALIZED_VCODEC | INITIALIZED_VO);
    if (player.sh_video) demuxer_switch_video(player.demuxer, -2);
    player.sh_video = nullptr;
    vo_pts = 0;
}

bool play_picture(mp_context_t& player) {
    sh_video_t& sh = *player.sh_video;
    current_module = "filter_video";
    if (player.decoded_pts != MP_NOPTS_VALUE && vf_output_queued_frame(*sh.vfilter) > 0) {
        hand_on(player, player.decoded_pts + player.picture_duration / 2);
        return true;
    }
    player.filtered_picture.reset();
    if (player.next_picture) {
        timed_picture next = std::move(*player.next_picture);
        player.next_picture.reset();
        const double pts = next.pts;
        filter_picture(player, std::move(next), pts);
        return true;
    }

    current_module = "decode_video";
    uint8_t* data = nullptr;
    double pts = MP_NOPTS_VALUE;
    player.takes_shorter_way = player.takes_shorter_way || finds_shorter_way(player);
    const int length = player.takes_shorter_way ? -1 : read_packet(player, &data, &pts);
    if (length < 0 && sh.ds->held_up && !player.takes_shorter_way) return false;
    const bool passed_over = length >= 0 && is_passed_over(player, pts);
    const bool hurry = player.takes_shorter_way || (length >= 0 && !passed_over && must_hurry(player));
    if (hurry) player.slow_until = player.screen.position() + slow_for;
    mp_image_t* picture = length >= 0 ? decode_video(&sh, data, length, hurry || passed_over, pts, nullptr)
                                      : decode_video(&sh, nullptr, 0, 0, MP_NOPTS_VALUE, nullptr);
    if (sh.vf_initialized < 0) {
        give_up_video(player);
        return false;
    }
    if (!picture && std::exchange(player.takes_shorter_way, false)) {
        resync_video_stream(&sh);
        return true;
    }
    // A slow machine shows what it has decoded, unless it loses its time with that.
    if (hurry && (!picture || microseconds_now() - player.waits_since < glimpse)) {
        player.dropped_in_row++;
        player.picture_pts += player.picture_duration;
        player.decoded_pts += player.picture_duration;
        return true;
    }
    if (!picture) {
        if (length >= 0 || enter_next_picture_codec(player)) return player.sh_video;
        player.video_ended = true;
        // Whoever seeks to the very end sees the last picture.
        if (auto last = std::exchange(player.earlier_picture, {}))
            filter_picture(player, {std::move(last->image), player.skip_pictures_to}, last->pts);
        vo_pts = 0;  // outputs that keep the sound in step with it mustn't wait for more
        return false;
    }
    pts = place_picture(player, sh.pts, player.picture_duration);
    if (is_before_target(player, pts)) {
        player.earlier_picture = {*picture, pts};
        ds_drop_before(player.demuxer->audio, pts + player.load.audio_delay - run_up);
        show_way(player, *picture, pts);
    } else {
        show(player, *picture, pts);
    }
    return true;
}
