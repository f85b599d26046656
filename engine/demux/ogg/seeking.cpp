// The length of an Ogg file and places in it, both by the times on its pages.
#include <algorithm>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/ogg/ogg.h"

namespace {

// Tails of 8, 32, 128 and 512 KB and 2 MB are tried, five at most.
constexpr int64_t SHORTEST_TAIL = 8 << 10, LONGEST_TAIL = 2 << 20;
constexpr double PREROLL = 0.1;  // seconds: sound decoders need some packets before theirs is right

// The picture, or else the sound; null when both are switched off.
ogg_track* reference_track(const demuxer_t& demuxer, ogg_demux_priv_t& priv) {
    // Its slot is the queue's id, which is only valid while the queue has a header.
    const demux_stream_t* ds = demuxer.video->sh ? demuxer.video : demuxer.audio;
    return ds->sh ? &priv.tracks[size_t(ds->id)] : nullptr;
}

void jump(demuxer_t& demuxer, ogg_demux_priv_t& priv, int64_t position) {
    priv.pages.jump(demuxer.stream, position);
    // Otherwise a packet cut off by the jump would be completed with bytes from the new place.
    for (ogg_track& track : priv.tracks) track.restart();
}

struct file_tail {
    // read_tail keeps the largest time, so this start value has to lie below real ones.
    double end_time = MP_NOPTS_VALUE;
    bool has_reference = false, has_other_song = false;
};

file_tail read_tail(demuxer_t& demuxer, ogg_demux_priv_t& priv, const ogg_track& reference, int64_t size) {
    file_tail tail;
    // A finder of its own: that of the reader keeps its bytes and its place, so ogg_scan_granules
    // only has to put the stream back.
    ogg_page_finder pages;
    pages.jump(demuxer.stream, std::max(demuxer.movi_end - size, demuxer.movi_start));
    while (const auto page = pages.read(demuxer.stream)) {
        const ogg_track* track = priv.find(page->serial());
        // Only a file with one track can have further songs. As in ogg_find_page_stream, either an
        // unknown serial number or a first page behind link_pos gives them away.
        tail.has_other_song |=
            priv.tracks.size() == 1 && (!track || (page->begins_stream() && page->pos > priv.link_pos));
        const auto granule = page->granule();
        if (!track || !granule || track->format.is_text || track->format.rate <= 0) continue;
        // A picture's granule is taken as the number of its last frame, which still has to be
        // shown: 249 at 25 per second ends at 10 s. Sound is counted to its end, with the lead-in
        // taken off.
        const double end = *granule + bool(track->format.video) - track->format.lead_in;
        tail.end_time = std::max(tail.end_time, end / track->format.rate);
        tail.has_reference |= track == &reference;
    }
    return tail;
}

// Leaves the reader anywhere.
void build_seek_points(demuxer_t& demuxer, ogg_demux_priv_t& priv, ogg_track& reference) {
    jump(demuxer, priv, demuxer.movi_start);
    int percent = -1;
    while (auto page = priv.pages.read(demuxer.stream)) {
        if (page->follows_rubbish && index_mode == 2)
            mp_msg(MSGT_DEMUX, MSGL_ERR, "Bad page sync while building syncpoints table (%lld)\n",
                   static_cast<long long>(page->pos));
        // Taken before take_page moves the end on. It is the same time that ogg_find_page_stream
        // gives to begin_link, so enter_link can later repeat the step exactly.
        const seek_point link{reference.end_time(), page->pos};
        if (ogg_find_page_stream(priv, *page) != &reference) continue;
        // link_pos only equals this position if the page has just begun a song. The first song
        // isn't listed; enter_link falls back on it.
        if (priv.link_pos == page->pos && page->pos != demuxer.movi_start) priv.links.push_back(link);
        for (const ogg_frame_t& frame : reference.take_page(*page)) {
            if (!frame.is_key || frame.pts == MP_NOPTS_VALUE) continue;
            // The last page of sound may be padded, and then its times are only right if the page
            // before was read, which a seek straight to it wouldn't do.
            if (reference.format.video || !page->ends_stream()) priv.seek_points.add({frame.pts, frame.pos});
            // One point per page is enough for sound, while each key frame of a picture gets its
            // own.
            if (!reference.format.video) break;
        }
        if (const auto now = int(page->pos * 100 / demuxer.movi_end); index_mode == 2 && now != percent)
            mp_msg(MSGT_DEMUX, MSGL_INFO, "Building syncpoint table %d%%\r", percent = now);
    }
    if (index_mode == 2) mp_msg(MSGT_DEMUX, MSGL_INFO, "\n");
    mp_msg(MSGT_DEMUX, MSGL_V, "Ogg syncpoints table builed: %zu syncpoints\n", priv.seek_points.points().size());
}

// In a file of several songs: goes through the headers and the first packets of the one that plays at that time, so
// that the decoder hears of it and its times count as they did when the file was read through. Where it begins.
int64_t enter_link(demuxer_t& demuxer, ogg_demux_priv_t& priv, double time) {
    // The last song that begins no later than `time`: with links at 180 and 400 s, 250 gives the
    // one at 180, and 100 gives the first song, whose times are its own.
    const auto later = std::ranges::upper_bound(priv.links, time, {}, &seek_point::time);
    const seek_point link = later == priv.links.begin() ? seek_point{MP_NOPTS_VALUE, demuxer.movi_start} : later[-1];
    ogg_track& track = priv.tracks[0];
    // Setting link_pos keeps this page from counting as a further song, and lets the songs behind
    // it be recognised again.
    priv.pages.jump(demuxer.stream, priv.link_pos = link.pos);
    while (auto page = priv.pages.read(demuxer.stream)) {
        if (page->pos == link.pos) track.begin_link(page->serial(), link.time, page->begins_stream());
        // Once frames have come, give_times has had its chance to fix the song's offset, and that
        // survives the restart in the jump that follows.
        if (page->serial() != track.serial() || !track.take_page(*page).empty()) break;
    }
    track.has_new_headers = true;
    return link.pos;
}

// The first key frame that begins in this range; of several on one page, the last that isn't behind the target.
std::optional<seek_point> find_key(demuxer_t& demuxer, ogg_demux_priv_t& priv, ogg_track& track, int64_t from,
                                   int64_t limit, double target) {
    priv.pages.jump(demuxer.stream, from);
    track.restart();
    std::optional<seek_point> found;
    // A packet that began before the limit may end behind it, so the limit is lifted while one is
    // open.
    while (auto page = priv.pages.read(demuxer.stream, track.has_open_packet() ? NO_END : limit)) {
        if (page->serial() != track.serial()) continue;
        if (page->ends_stream() && !track.format.video) break;  // its times are only right after the page before
        for (const ogg_frame_t& frame : track.take_page(*page)) {
            // With the limit lifted, frames that begin too late can turn up, and they end the
            // search.
            if (frame.pos >= limit) return found;
            // The first key frame is taken even if it is behind the target, so that the bisection
            // learns a time for this range. For a picture, later ones on the page replace it while
            // they don't pass the target.
            if (frame.is_key && frame.pts != MP_NOPTS_VALUE && (!found || (track.format.video && frame.pts <= target)))
                found = seek_point{frame.pts, frame.pos};
        }
        if (found) break;
    }
    return found;
}

}  // namespace

bool ogg_joins_songs(stream_t* stream) {
    constexpr int LOOKS = 16;
    constexpr int64_t LARGEST_PAGE = 64 << 10;
    const int64_t start = stream->start_pos, size = stream->end_pos - start;
    ogg_page_finder pages;
    pages.jump(stream, start);
    auto page = pages.read(stream);
    if (!page || !page->begins_stream()) return false;
    const int serial = page->serial();
    page = pages.read(stream);
    if (!page || page->begins_stream()) return false;  // several tracks
    // Each song counts its pages from 0 again. Its serial number tells nothing: some writers always take the same.
    auto is_of_next_song = [serial, last = page->number()](const ogg_found_page& found) mutable {
        return found.serial() != serial || found.number() < std::exchange(last, found.number());
    };
    int64_t place = start;
    for (int look = 1; look < LOOKS; look++) {
        // Looks at 15 places, a sixteenth of the file apart.
        pages.jump(stream, place += size / LOOKS);
        page = pages.read(stream);
        if (page && is_of_next_song(*page)) return true;
    }
    // A page is smaller than 64 KB, so the last one begins within this stretch. It mustn't start
    // before the last look, or lower page numbers there would pass for a new song.
    for (pages.jump(stream, std::max(stream->end_pos - LARGEST_PAGE, place)); (page = pages.read(stream));)
        if (is_of_next_song(*page)) return true;
    return false;
}

bool ogg_has_directshow_sound(stream_t* stream) {
    const int64_t limit = stream->start_pos + (64 << 10);
    ogg_page_finder pages;
    pages.jump(stream, stream->start_pos);
    for (auto page = pages.read(stream, limit); page && page->begins_stream(); page = pages.read(stream, limit))
        if (is_directshow_sound({page->body, size_t(page->body_len)})) return true;
    return false;
}

void ogg_scan_granules(demuxer_t& demuxer) {
    auto& priv = demuxer.priv.get<ogg_demux_priv_t>();
    ogg_track* reference = reference_track(demuxer, priv);
    if (!reference) return;
    // Where the reader's finder will want its next bytes.
    const int64_t position = stream_tell(demuxer.stream);
    file_tail tail;
    // Grows until the reference track has told a time. Another song ends it too, since its
    // granules are no measure of the whole.
    for (int64_t size = SHORTEST_TAIL; size <= LONGEST_TAIL && !tail.has_reference && !tail.has_other_song; size *= 4)
        tail = read_tail(demuxer, priv, *reference, size);
    const bool has_other_song = is_local_file(demuxer.stream) &&
                                (tail.has_other_song || (priv.tracks.size() == 1 && ogg_joins_songs(demuxer.stream)));

    if (index_mode == 2 || has_other_song) {
        build_seek_points(demuxer, priv, *reference);
        // The tail only told times within the last song, while the reading has added up the songs
        // before.
        if (!priv.links.empty()) tail.end_time = reference->end_time();
        // The seek to the start brings the packets that opening has queued once more.
        demux_flush(&demuxer);
        demux_ogg_seek(demuxer, 0, 0, SEEK_ABSOLUTE);
        // enter_link has set this, but the decoder got these headers when the file was opened.
        reference->has_new_headers = false;
    } else {
        // The reader's own finder wasn't touched on this path, so it goes on as before.
        stream_seek(demuxer.stream, position);
        if (tail.has_other_song) demuxer.seekable = false;  // it would have to be fetched whole first
    }
    if (!demuxer.seekable || tail.end_time == MP_NOPTS_VALUE) return;
    demuxer.duration = std::max(tail.end_time - demuxer.start_time, 0.0);
    mp_msg(MSGT_DEMUX, MSGL_V, "Ogg stream length (granulepos): %.0f\n", tail.end_time * reference->format.rate);
}

void demux_ogg_seek(demuxer_t& demuxer, float x, float, int flags) {
    auto& priv = demuxer.priv.get<ogg_demux_priv_t>();
    ogg_track* reference = reference_track(demuxer, priv);
    if (!reference) return;
    const double place = priv.last_time = seek_target(demuxer, x, flags, priv.last_time);
    // Half a millisecond lets a frame exactly at the place count as reached despite rounding.
    // Sound is sought 0.1 s early: 60 becomes 59.9.
    const double target = reference->format.video ? place + 0.0005 : place - PREROLL;
    // Without a better point, reading starts at the head of the file or song, and the endless
    // negative time passes over nothing.
    seek_point point{-HUGE_VAL, priv.links.empty() ? demuxer.movi_start : enter_link(demuxer, priv, target)};
    if (const auto known = priv.seek_points.at_or_before(target)) {
        // A point in front of the song is of no use, as the decoder now has this song's headers
        // coming and the times count from its start.
        if (known->time <= target && known->pos > point.pos) point = *known;
    } else if (place > demuxer.start_time) {
        const auto find = [&](int64_t from, int64_t limit) {
            return find_key(demuxer, priv, *reference, from, limit, target);
        };
        // bisect_by_time narrows the range with find_key, from the start to the end of the file.
        point = bisect_by_time({demuxer.start_time, point.pos},
                               {demuxer.start_time + demuxer.duration, demuxer.movi_end}, target, find);
    }
    // Comes last, since enter_link and find_key leave the finder and the track somewhere else.
    jump(demuxer, priv, point.pos);
    const bool is_at_start = place <= demuxer.start_time;
    for (ogg_track& track : priv.tracks) {
        // Sound and text frames count as key frames, so in effect only pictures wait. With a key
        // frame at 10 s and 25 per second, wanted_from is 10.02: the frame that ends at 10 is
        // dropped, the key frame that ends at 10.04 passes.
        track.awaits_key = !is_at_start;
        // Half a frame, since sums of lengths aren't exact.
        track.wanted_from = is_at_start || track.format.is_text ? -HUGE_VAL
                            : track.format.video                ? point.time + 0.5 / track.format.rate
                                                                : place - PREROLL;
    }
}
