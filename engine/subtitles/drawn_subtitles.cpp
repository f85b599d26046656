/*
 * Keeps the latest packets of streams whose subtitles are drawn, and feeds those of the selected
 * stream to its decoder when they are due. keep_drawn_subtitle() puts packets into a queue that
 * hangs on the stream, so it outlasts a change of track. update_drawn_subtitles() compares the
 * selection with `drawn`, rebuilds the decoders if it differs, then decodes and lets the display
 * know. A VobSub set beside the film has no queue here and is asked for its packets directly.
 * Captions and teletext do without `vo_spudec`, which is therefore null while they are selected.
 */
#include "engine/subtitles/drawn_subtitles.h"

#include <algorithm>
#include <cstdio>
#include <deque>

#include "engine/base/byte_reader.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/subtitles/captions.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/subtitles/pictures/avsub.h"
#include "engine/subtitles/pictures/vobsub.h"
#include "engine/subtitles/teletext.h"

std::unique_ptr<vobsub_t>& vo_vobsub = *new std::unique_ptr<vobsub_t>;  // outlives the end of main()

namespace {

// Serves twice: as the age at which held packets may go, and as the lead over the newest packet
// from which a time stamp is taken for one from before a jump.
constexpr double held_time = 30;  // seconds
constexpr size_t most_held = 4000, most_bytes_held = 16 << 20;
constexpr double far_away = 20;  // seconds between a subtitle and its picture: its clock is another one

struct held_packet {
    double pts, endpts;
    std::vector<uint8_t> data;
};

// The private record of a stream's header.
struct held_packets {
    std::deque<held_packet> packets;
    size_t bytes = 0;
    size_t decoded = 0;  // the first so many
};

// The decoder is an opaque pointer that is ended by a command, so clearing `drawn` is enough to
// stop teletext.
struct teletext_stopper {
    void operator()(void* decoder) const { teletext_control(decoder, TV_VBI_CONTROL_STOP, nullptr); }
};

// What the decoders have been made for.
struct drawn_track {
    sh_sub_t* stream = nullptr;
    int vobsub_track = -1;
    std::optional<avsub_decoder> avsub;
    std::unique_ptr<void, teletext_stopper> teletext;
};
drawn_track& drawn = *new drawn_track;

// The colours that subtitles don't name are still those of the one before when a seek has begun anew with their track.
struct {
    // Is compared with the new stream but never followed, as the stream may be gone by then.
    const sh_sub_t* stream = nullptr;
    int vobsub_track = -1;
    spu_colours colours;
} last_painted;

// The queue is made at the first use, be it a packet or a selection, so callers needn't ask
// whether there is one.
held_packets& held_by(sh_sub_t& stream) {
    return stream.context ? stream.context.get<held_packets>() : stream.context.make<held_packets>();
}

// AVI only counts these packets; each begins with its true time.
double time_of_xsub(std::span<const uint8_t> data) {
    // Thirteen characters reach just to the end of the milliseconds: "[00:01:02.500" gives 62.5.
    // If a number is missing the time is unknown, and hold() then treats the packet as a
    // continuation of the last one.
    const std::string text = byte_reader(data).text(13);
    int hours, minutes, seconds, milliseconds;
    if (std::sscanf(text.c_str(), "[%2d:%2d:%2d.%3d", &hours, &minutes, &seconds, &milliseconds) != 4)
        return MP_NOPTS_VALUE;
    return hours * 3600 + minutes * 60 + seconds + milliseconds / 1000.0;
}

void hold(sh_sub_t& stream, std::span<const uint8_t> data, double pts, double endpts) {
    held_packets& held = held_by(stream);
    std::deque<held_packet>& packets = held.packets;
    if (stream.type == 'x') pts = time_of_xsub(data);
    if (pts == MP_NOPTS_VALUE && !packets.empty()) pts = packets.back().pts;  // the rest of that one
    // A packet without a time and with none before it can't be placed, so it is dropped.
    if (pts == MP_NOPTS_VALUE || data.empty()) return;
    // What lies before the place of a seek is read twice.
    const auto is_same = [&](const held_packet& old) { return old.pts == pts && std::ranges::equal(old.data, data); };
    if (std::ranges::any_of(packets, is_same)) return;
    packets.push_back({pts, endpts, {data.begin(), data.end()}});
    held.bytes += data.size();
    // The selected stream keeps old packets until something has been decoded, since its decoder
    // may still need them; other streams just keep the last 30 seconds. A packet at 100 thus
    // pushes out one at 69, but not one at 71.
    const auto is_old = [&] {
        return packets.front().pts < pts - held_time && (held.decoded || &stream != drawn.stream);
    };
    // The limits on number and bytes hold even for packets not yet decoded. The new packet itself
    // goes if it alone is too large, which is why emptiness is tested before front() is used.
    while (!packets.empty() && (packets.size() > most_held || held.bytes > most_bytes_held || is_old())) {
        held.bytes -= packets.front().data.size();
        packets.pop_front();
        // The count starts at the front, so it has to shrink with the queue, but not below zero.
        held.decoded -= held.decoded > 0;
    }
}

// No stream means the set beside the film, and `vo_vobsub` must exist then. Size and palette come
// from the IFO data if there are any, otherwise the film's size is used, or a guess for a set
// whose index gives no size.
void init_vo_spudec(int film_width, int film_height, const sh_sub_t* stream) {
    std::optional<vobsub_ifo> ifo;
    std::string_view extradata;
    if (!stream) {
        ifo = vo_vobsub->ifo;
        extradata = vo_vobsub->extradata;
    } else if (stream->type == 'v' || !stream->type) {
        if (!spudec_ifo.empty()) ifo = vobsub_parse_ifo(spudec_ifo, true);
        if (!ifo) extradata = {reinterpret_cast<const char*>(stream->extradata.data()), stream->extradata.size()};
    }
    if (ifo) {
        vo_spudec = spudec_new_scaled(ifo->palette, ifo->width, ifo->height, extradata);
    } else if (stream || extradata.find("size: ") != extradata.npos) {
        vo_spudec = spudec_new_scaled(std::nullopt, film_width, film_height, extradata);
    } else {  // a set without its index mostly comes from a DVD, however large the film has been made
        // A film of 1080 lines gives 576 here, one of 480 lines keeps 480.
        vo_spudec = spudec_new_scaled(std::nullopt, 0, std::min(film_height, 576), extradata);
        vo_spudec->larger_frames = {{film_width, film_height}, {1920, 1080}};
    }
    // Relies on start_decoders() having filled in `drawn` before the call.
    if (last_painted.stream == drawn.stream && last_painted.vobsub_track == drawn.vobsub_track)
        vo_spudec->colours = last_painted.colours;
    spudec_set_font_factor(*vo_spudec, font_factor);
    spudec_set_forced_subs_only(*vo_spudec, vo_spudec->forced_subs_only || subtitle_look.forced_subs_only);
}

// A broadcast lists its pages, two bytes each: their kind and magazine, and their number.
int announced_page(const sh_sub_t& stream) {
    constexpr int subtitles = 2, for_the_deaf = 5;
    for (size_t i = 0; i + 1 < stream.extradata.size(); i += 2) {
        const int kind = stream.extradata[i] >> 3, magazine = stream.extradata[i] & 7;
        // The result has the page's digits in hexadecimal, with magazine 0 standing for 8: the
        // bytes 0x10 0x88 give 0x888, and 0x29 0x50 give 0x150.
        if (kind == subtitles || kind == for_the_deaf) return (magazine ? magazine : 8) << 8 | stream.extradata[i + 1];
    }
    return 0;
}

void start_teletext(const sh_sub_t& stream) {
    // Turns the decimal option into the same form, one digit for each four bits: 777 becomes
    // 0x777. With 0 the page that the broadcast announces is taken.
    const int asked = teletext_page / 100 << 8 | teletext_page / 10 % 10 << 4 | teletext_page % 10;
    tt_stream_props props = {asked ? asked : announced_page(stream), teletext_format, teletext_half};
    // This pointer goes in with the properties and comes back as the decoder. It is kept on
    // success alone, because until then it points to a local variable.
    void* decoder = &props;
    if (teletext_control(nullptr, TV_VBI_CONTROL_START, &decoder) == VBI_CONTROL_TRUE) drawn.teletext.reset(decoder);
}

void stop_decoders() {
    if (drawn.stream && drawn.stream->type == 'c') subcc_reset();
    // Has to come before the next two lines, which clear both the track and the colours that are
    // saved here.
    if (vo_spudec) last_painted = {drawn.stream, drawn.vobsub_track, vo_spudec->colours};
    drawn = {};
    vo_spudec.reset();
    vo_osd_changed(OSDTYPE_SPU);
}

void start_decoders(const sh_video_t& film, sh_sub_t* stream, int vobsub_track) {
    stop_decoders();
    drawn.stream = stream;
    drawn.vobsub_track = vobsub_track;
    if (vobsub_track >= 0) {
        vobsub_seek(*vo_vobsub);
        return init_vo_spudec(film.disp_w, film.disp_h, nullptr);
    }
    if (!stream) return;
    // A new decoder knows nothing yet, so what is held counts as undecoded and the next
    // decode_due() runs through it again up to the present.
    held_by(*stream).decoded = 0;
    if (stream->type == 'c') return;
    if (stream->type == 'd') return start_teletext(*stream);
    init_vo_spudec(film.disp_w, film.disp_h, stream);
    // These decoders deliver into `vo_spudec`, so it is made first. Types 0 and 'v' need none, as
    // their packets go straight to spudec_assemble().
    if (stream->type && stream->type != 'v') drawn.avsub.emplace(*stream, film.disp_w, film.disp_h);
}

void decode_teletext(std::span<const uint8_t> data) {
    constexpr int of_a_page = 2, of_subtitles = 3;
    // The first byte belongs to the packet; hold() lets no empty one in, so it is there. Then come
    // units of a kind, a length and their data: a length of 44 moves on by 46 bytes. A length
    // beyond the end is cut to what is left, which ends the loop.
    for (data = data.subspan(1); data.size() >= 2 + TT_UNIT_SIZE;) {
        if (data[0] == of_a_page || data[0] == of_subtitles)
            teletext_control(drawn.teletext.get(), TV_VBI_CONTROL_DECODE_DVB, const_cast<uint8_t*>(&data[2]));
        data = data.subspan(std::min<size_t>(data[1] + 2u, data.size()));
    }
}

void decode(char type, const held_packet& packet) {
    if (type == 'c')
        subcc_process_packet(packet.data);
    else if (type == 'd')
        decode_teletext(packet.data);
    else if (!drawn.avsub)
        spudec_assemble(*vo_spudec, packet.data, spu_ticks(packet.pts));
    else if (!drawn.avsub->decode_avsub(*vo_spudec, packet.data, packet.pts, packet.endpts))
        mp_msg(MSGT_SPUDEC, MSGL_WARN, "lavc failed decoding subtitle\n");
}

// Time stamps may jump back: a packet from before that doesn't hold up those behind it for ever.
void decode_due(sh_sub_t& stream, double now) {
    held_packets& held = held_by(stream);
    for (; held.decoded < held.packets.size(); held.decoded++) {
        const held_packet& packet = held.packets[held.decoded];
        // With the time at 50 and the newest packet at 52, a packet at 60 is waited for, while one
        // at 1000 is more than 30 seconds past the newest and is decoded at once.
        if (packet.pts > now && packet.pts < held.packets.back().pts + held_time) break;
        decode(stream.type, packet);
    }
}

}  // namespace

bool is_drawn(const sh_sub_t& stream) {
    return !stream.type || std::string_view("vpbxdc").find(stream.type) != std::string_view::npos;
}

void keep_drawn_subtitle(sh_sub_t& stream, std::span<const uint8_t> data, double pts, double endpts,
                         double picture_pts) {
    // Without a picture's time this value and `is_far` mean nothing; the code below relies on them
    // only where `has_picture` holds.
    const double now = picture_pts + double(load_of(stream).sub_delay);
    // Being near the picture either with or without the delay is enough. At a picture time of 100
    // and a delay of 60, a subtitle at 158 is only 2 seconds off and keeps its time, while one at
    // 5000 is far.
    const bool is_far = pts != MP_NOPTS_VALUE && std::min(std::abs(pts - picture_pts), std::abs(pts - now)) >= far_away;
    const bool has_picture = picture_pts != MP_NOPTS_VALUE;
    // Teletext is meant to be shown as it comes: broadcasters give it any time, or none. It never comes in pieces.
    const bool is_untimed_teletext = stream.type == 'd' && pts == MP_NOPTS_VALUE;
    if (is_untimed_teletext && !has_picture) return;
    const bool has_own_clock = (stream.type == 'v' || stream.type == 'd') && has_picture && is_far;
    hold(stream, data, is_untimed_teletext || has_own_clock ? now : pts, endpts);
}

void update_drawn_subtitles(demuxer_t& demuxer, double pts, double file_start) {
    const auto* const film = static_cast<const sh_video_t*>(demuxer.video->sh);
    if (!film) return;
    const int vobsub_track = vo_vobsub ? vo_vobsub->selected : -1;
    auto* stream = static_cast<sh_sub_t*>(demuxer.sub->sh);
    // A chosen VobSub set takes precedence over a stream of the film, so at most one of the two is
    // active.
    if (stream && (vobsub_track >= 0 || demuxer.sub->wanted < 0 || !is_drawn(*stream))) stream = nullptr;
    // After forget_drawn_subtitles() `drawn` is empty, so an unchanged selection also gets new
    // decoders here.
    if (stream != drawn.stream || vobsub_track != drawn.vobsub_track) start_decoders(*film, stream, vobsub_track);

    double now = pts + double(demuxer.load->sub_delay);
    if (stream) decode_due(*stream, now);
    if (vobsub_track >= 0) {
        // The set counts from the start of the film: at 610 in a file that starts at 600 its time
        // is 10. No stream is active in this case, so none sees the changed value.
        now -= file_start;
        while (const auto packet = vobsub_get_packet(*vo_vobsub, vobsub_track, spu_ticks(now)))
            spudec_assemble(*vo_spudec, packet->data, packet->time);
    }
    if (drawn.teletext) update_teletext(drawn.teletext.get());
    if (!vo_spudec) return;
    // Follows the handing over of packets, so that one that is due now counts in this same call.
    spudec_heartbeat(*vo_spudec, spu_ticks(now));
    if (spudec_changed(*vo_spudec)) vo_osd_changed(OSDTYPE_SPU);
}

void forget_drawn_subtitles(demuxer_t& demuxer) {
    stop_decoders();
    // stop_decoders() resets captions only if a track of them was selected; those inside the video
    // need this call.
    subcc_reset();
    // Contexts of other kinds of streams are not this code's and stay.
    for (sh_sub_t* stream : demuxer.s_streams)
        if (stream && is_drawn(*stream)) stream->context.reset();
}

void close_drawn_subtitles() {
    stop_decoders();
    // Must follow stop_decoders(), which fills it in. Otherwise a stream of the next film at the
    // same address could inherit these colours.
    last_painted = {};
    subcc_close();
    vo_vobsub.reset();
}
