// Ogg and OGM files: opening, and switching of tracks.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/ogg/ogg.h"
#include "engine/demux/track_choice.h"

namespace {

// The first packets behind the headers.
struct first_frames {
    ogg_track* track = nullptr;
    // The list is a copy, but its bytes are still the track's. They have to be queued before that
    // takes another page.
    std::vector<ogg_frame_t> frames;
};

// All streams begin before any goes on, and all headers stand before the first packet of anything else.
first_frames read_headers(demuxer_t& demuxer, ogg_demux_priv_t& priv) {
    const auto is_known = [](const ogg_track& track) { return track.format.mapping != ogg_mapping::unknown; };
    bool has_begun = false;
    while (auto page = priv.pages.read(demuxer.stream)) {
        ogg_track* track = priv.find(page->serial());
        // The first page that begins no stream ends the time in which tracks are added.
        has_begun |= !page->begins_stream();
        // Without a single known format there is nothing to wait for, and the loop would run
        // through the whole file.
        if (has_begun && std::ranges::none_of(priv.tracks, is_known)) break;
        if (!track && !has_begun && priv.tracks.size() < MAX_A_STREAMS) {
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "Ogg : Found a stream with serial=%d\n", page->serial());
            // The index is the count before this one joins, so it equals the slot in `tracks`. A
            // deque can grow without moving its tracks, which can't be copied.
            track = &priv.tracks.emplace_back(page->serial(), int(priv.tracks.size()));
        } else if (!track && has_begun && !(track = ogg_find_page_stream(priv, *page))) {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "Ogg : Warning found none bos page from unknown stream %d\n", page->serial());
        }
        // Until the beginnings are over an unknown track must be let in, since take_page is what
        // identifies it. Afterwards its pages are passed over.
        if (!track || (has_begun && !is_known(*track) && !page->begins_stream())) continue;
        // The finder now stands right behind this page, where demux_ogg_fill_buffer goes on. The
        // page itself can't be had again without a seek, so its frames are handed back.
        if (const auto& frames = track->take_page(*page); !frames.empty()) return {track, frames};
    }
    return {};
}

bool is_playable(const ogg_track& track) {
    // Text doesn't count: a file with nothing else isn't opened.
    if (track.format.is_complete()) return track.format.audio || track.format.video;
    mp_msg(MSGT_DEMUX, MSGL_ERR, "Ogg demuxer error!, fixup_vorbis_wf: bad packet n. %zu\n",
           track.format.vorbis_headers.size());
    return false;
}

// Sound or video without a codec, or a stream that is neither of these nor text.
bool is_beyond_us(const ogg_track& track) {
    const ogg_stream_format& format = track.format;
    return format.audio ? !format.audio->av_codec : format.video ? !format.video->av_codec : !format.is_text;
}

void take_when_free(demux_stream_t* ds, int slot) {
    // An id of -1 stands for no choice made yet, so the first track of a kind gets the queue and
    // later ones leave it alone.
    if (ds->id == -1) select_slot(ds, slot);
}

void announce_sound(demuxer_t& demuxer, const ogg_track& track, int number, const std::string& language) {
    const ogg_stream_format& format = track.format;
    announce_audio(&demuxer, track.index, number, *format.audio, language);
    if (format.mapping == ogg_mapping::ogm)
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[Ogg] stream %d: audio (format 0x%04x), -aid %d\n", track.index,
               format.audio->format, number);
    else
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[Ogg] stream %d: audio (%s), -aid %d\n", track.index, format.codec_name, number);
    take_when_free(demuxer.audio, track.index);
}

void announce_picture(demuxer_t& demuxer, const ogg_track& track, int number) {
    const sh_video_t* sh = announce_video(&demuxer, track.index, number, *track.format.video);
    // Limited to four characters, as no zero follows the tag.
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[Ogg] stream %d: video (FOURCC %.4s), -vid %d\n", track.index,
           reinterpret_cast<const char*>(&sh->format), number);
    take_when_free(demuxer.video, track.index);
}

void announce_text(demuxer_t& demuxer, const ogg_track& track, int number, const std::string& language) {
    new_sh_sub_sid(&demuxer, track.index, number, language.c_str())->type = 't';
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[Ogg] stream %d: subtitles (SRT-like text subtitles), -sid %d\n", track.index,
           number);
    if (!language.empty())
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[Ogg] Language for -sid %d is '-slang \"%s\"'\n", number, language.c_str());
}

void announce_tracks(demuxer_t& demuxer, ogg_demux_priv_t& priv) {
    int sounds = 0, pictures = 0, texts = 0;
    for (ogg_track& track : priv.tracks) {
        // read_headers may have met a further song and set this. Its headers are part of what is
        // announced now, so they needn't be sent to the decoder again.
        track.has_new_headers = false;
        const std::string language = ogg_read_comments(demuxer, track);
        // Sound with incomplete headers isn't announced and uses up no number.
        if (track.format.audio && track.format.is_complete()) announce_sound(demuxer, track, sounds++, language);
        if (track.format.video) announce_picture(demuxer, track, pictures++);
        if (track.format.is_text) announce_text(demuxer, track, texts++, language);
    }
    // Comes after the loop, which may still fill a queue. One without a track then gives up its
    // wish, and take_when_free would no longer take it for free.
    for (demux_stream_t* ds : {demuxer.video, demuxer.audio, demuxer.sub})
        if (!ds->sh) ds->id = -2;
    const auto plural = [](int count) { return count > 1 ? "s" : ""; };
    mp_msg(MSGT_DEMUX, MSGL_V, "Ogg demuxer : found %d audio stream%s, %d video stream%s and %d text stream%s\n",
           sounds, plural(sounds), pictures, plural(pictures), texts, plural(texts));
}

int demux_ogg_open(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    uint8_t mark[4] = {};
    stream_read(stream, mark, sizeof mark);
    if (byte_reader(mark).le32() != fourcc("OggS")) {
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "Ogg demuxer : Bad page sync\n");
        return 0;
    }
    auto& priv = demuxer.priv.make<ogg_demux_priv_t>();
    // The restart has to come before add(), as it throws away what the finder holds. With link_pos
    // at the first page, that page isn't taken for a further song.
    priv.pages.restart(priv.link_pos = demuxer.movi_start);
    // These four bytes have left the stream already, and without them the first page wouldn't be
    // found.
    priv.pages.add(mark);
    const first_frames first = read_headers(demuxer, priv);
    // One unknown codec is enough to offer the file to others. If demux_decline says no, opening
    // goes on with what there is.
    if (std::ranges::any_of(priv.tracks, is_beyond_us) && demux_decline(demuxer, "a codec that it doesn't know"))
        return 0;
    if (std::ranges::none_of(priv.tracks, is_playable)) return 0;

    announce_tracks(demuxer, priv);
    const bool tells_start = first.track && !first.track->format.is_text && first.frames[0].pts != MP_NOPTS_VALUE;
    // The lead-in isn't part of the recording: with 312 samples of it at 48000, the first frame is
    // at -0.0065 s and the file starts at 0.
    priv.last_time = demuxer.start_time =
        tells_start ? first.frames[0].pts + first.frames[0].skip_start / first.track->format.rate : 0;
    if (first.track) demux_ogg_add_packets(demuxer, *first.track, first.frames);
    demuxer.seekable = is_seekable_file(stream);
    // Needs start_time, which it takes off the end to get the duration. It may also read pages
    // into the tracks, so the first frames had to be queued before.
    if (demuxer.seekable) ogg_scan_granules(demuxer);
    return DEMUXER_TYPE_OGG;
}

int demux_ogg_control(demuxer_t& demuxer, int command, void* argument) {
    auto& priv = demuxer.priv.get<ogg_demux_priv_t>();
    return control_timed_tracks(demuxer, command, argument, priv.last_time, [&](demux_stream_t* ds) {
        // The track took no pages while it was off, so a packet left open back then must not be
        // joined to what comes now.
        priv.tracks[size_t(ds->id)].restart();
        priv.tracks[size_t(ds->id)].awaits_key = true;
    });
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_ogg = {
    .info = "Ogg demuxer",
    .name = "ogg",
    .shortdesc = "Ogg",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_OGG,
    .safe_check = 1,
    .check_file = demux_ogg_open,
    .fill_buffer = demux_ogg_fill_buffer,
    .open =
        [](demuxer_t& demuxer) { return demuxer.priv ? &demuxer : nullptr; },  // "+ogg" passes over the check's answer
    .seek = demux_ogg_seek,
    .control = demux_ogg_control,
    .lengths = frame_lengths::until_next,
    .times_in_decoding_order = true,
};
