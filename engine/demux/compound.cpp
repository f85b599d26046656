/*
 * Makes one demuxer out of up to three, so that picture, sound and subtitles can come from
 * different files, or from a container packed inside another's stream. The compound has no packets
 * of its own: it points at the streams of its parts, and each request is passed to the part that
 * owns the stream. The picture leads: after a seek the others go to where it landed. Closing the
 * compound frees the parts.
 */
#include "engine/demux/compound.h"

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

namespace {

struct parts {
    demuxer_t *video, *audio, *sub;
    demuxer_t* outer = nullptr;  // whose packets are the stream of `video`
    // The same demuxer may stand in several places. These tell whether it is a separate one, which
    // has to be shifted and freed by itself.
    bool own_audio() const { return audio != video; }
    bool own_sub() const { return sub != video && sub != audio; }
};

double start_time(demuxer_t* demuxer) {
    double start = 0;
    return demux_control(demuxer, DEMUXER_CTRL_GET_START_TIME, &start) == DEMUXER_CTRL_OK ? start : 0;
}

int compound_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    // Not when the subtitles themselves are being filled, since asking for their next time may
    // fill them in turn.
    const parts& part = demuxer.priv.get<parts>();
    // Subtitles of their own file come along by the time of the others.
    if (part.own_sub() && &ds != part.sub->sub) ds_get_next_pts(part.sub->sub);
    if (&ds == part.video->video) return demux_fill_buffer(part.video, &ds);
    if (&ds == part.audio->audio) return demux_fill_buffer(part.audio, &ds);
    if (&ds == part.sub->sub) return demux_fill_buffer(part.sub, &ds);
    mp_msg(MSGT_DEMUX, MSGL_WARN, "fill_buffer error: bad demuxer: not vd, ad or sd.\n");
    return 0;
}

void compound_seek(demuxer_t& demuxer, float x, float audio_delay, int flags) {
    const parts& part = demuxer.priv.get<parts>();
    part.audio->stream->eof = part.sub->stream->eof = false;
    demux_seek(part.video, x, audio_delay, flags);
    demux_stream_t& video = *part.video->video;
    double pts = video.pts;
    if (!pts) {
        // The seek left no time, so a few fills try to bring a picture whose time can be taken.
        // The packet stays in the queue for the decoder.
        for (int tries = 0; tries < 10 && !video.packs; tries++)
            if (!demux_fill_buffer(part.video, &video)) break;
        if (video.packs && video.queue.front()->pts != MP_NOPTS_VALUE) pts = video.queue.front()->pts;
    }
    // Packet times include the start of the recording, seek positions don't. If it starts at 3600
    // and the picture lands on 3655, the others are sent to 55, even if 60 was asked for.
    const float pos = pts ? float(pts - start_time(part.video)) : x;  // no more pictures there
    // `pos` counts from the start, even where `x` was a relative step, so only the direction is
    // kept of the flags.
    const int absolute = SEEK_ABSOLUTE | (flags & SEEK_BACKWARD);
    if (part.own_audio() && part.audio->audio->sh) {
        demux_stream_t& audio = *part.audio->audio;
        const auto& sh = static_cast<sh_audio_t&>(*audio.sh);
        demux_seek(part.audio, pos, audio_delay, absolute);
        if (!audio.pts) {
            audio.pts = pts;
            // Without a time of its own, sound is set back from the picture's time by the bytes
            // counted here: 4000 less 800 at 16000 a second is 0.2 seconds.
            if (sh.i_bps) audio.pts -= float(ds_tell_pts(&audio) - sh.a_in_buffer_len) / float(sh.i_bps);
        }
    }
    if (part.sub != part.video) demux_seek(part.sub, pos, audio_delay, absolute);
}

void compound_close(demuxer_t& demuxer) {
    const parts part = demuxer.priv.get<parts>();
    auto free_with_stream = [](demuxer_t* owned) {
        // Fetched first, because the demuxer is gone after the next call.
        stream_t* stream = owned->stream;
        free_demuxer(owned);
        free_stream(stream);
    };
    if (part.own_sub()) free_with_stream(part.sub);
    if (part.own_audio()) free_with_stream(part.audio);
    // The stream of `video` is also the compound's own and isn't freed here.
    if (!part.outer) return free_demuxer(part.video);
    // The inner stream reads packets of `outer`, so it has to go before that.
    free_with_stream(part.video);
    free_demuxer(part.outer);
}

// Length, position and times are the picture's, as it leads; only a switch of sound goes to the
// sound's demuxer.
int compound_control(demuxer_t& demuxer, int command, void* argument) {
    const parts& part = demuxer.priv.get<parts>();
    demuxer_t* video = part.video;
    switch (command) {
        case DEMUXER_CTRL_GET_TIME_LENGTH:
            *static_cast<double*>(argument) = demuxer_get_time_length(video);
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_PERCENT_POS:
            *static_cast<int*>(argument) = demuxer_get_percent_pos(video);
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return demux_control(part.audio, command, argument);
        case DEMUXER_CTRL_SWITCH_VIDEO:
        case DEMUXER_CTRL_CORRECT_PTS:
        case DEMUXER_CTRL_GET_START_TIME:
            return demux_control(video, command, argument);
        case DEMUXER_CTRL_GET_SUBTITLE_START:  // a file of their own has its own times
            return part.own_sub() ? DEMUXER_CTRL_NOTIMPL : demux_control(video, command, argument);
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

const demuxer_desc_t demuxer_desc_demuxers = {
    .info = "Demuxers demuxer",
    .name = "",
    .shortdesc = "",
    .author = "",
    .comment = "internal use only",
    .type = DEMUXER_TYPE_DEMUXERS,
    .safe_check = 0,
    .check_file = nullptr,
    .fill_buffer = compound_fill_buffer,
    .open = nullptr,
    .close = compound_close,
    .seek = compound_seek,
    .control = compound_control,
};

}  // namespace

demuxer_t* join_demuxers(demuxer_t* video, demuxer_t* audio, demuxer_t* sub) {
    demuxer_t* demuxer = alloc_demuxer(video->stream, 0, video->filename);
    demuxer->desc = &demuxer_desc_demuxers;
    demuxer->type = demuxer->file_format = DEMUXER_TYPE_DEMUXERS;
    demuxer->load = video->load;
    demuxer->seekable = video->seekable && audio->seekable && sub->seekable;
    demuxer->measured_size = video->measured_size;
    // Borrowed, not copied: compound_fill_buffer() finds the part by comparing these addresses.
    demuxer->video = video->video;
    demuxer->audio = audio->audio;
    demuxer->sub = sub->sub;
    demuxer->v_streams = video->v_streams;
    demuxer->a_streams = audio->a_streams;
    demuxer->s_streams = sub->s_streams;
    const parts& part = demuxer->priv.make<parts>(parts{video, audio, sub});
    // Recordings begin at any time; sound and subtitles from elsewhere begin with them.
    if (part.own_audio()) audio->audio->time_shift = start_time(video) - start_time(audio);
    if (part.own_sub()) {
        sub->sub->time_shift = start_time(video) - start_time(sub);
        sub->sub->non_interleaved = true;
    }
    return demuxer;
}

// Opens `reader` on the packets of one stream of `outer`. On success the result owns `outer` and
// frees it when closed. On failure the inner demuxer and its stream are freed, and `outer` remains
// the caller's.
demuxer_t* new_nested_demuxer(demuxer_t* outer, demux_stream_t* ds, const demuxer_desc_t& reader) {
    stream_ptr stream(new_ds_stream(ds));
    demuxer_t* inner = new_demuxer(stream.get(), reader.type, -1, -1, -1, "");
    inner->file_format = reader.type;
    inner->load = outer->load;
    // The choice of tracks has to be in place before the reader opens.
    inner->audio->wanted = outer->audio->wanted;
    inner->video->wanted = outer->video->wanted;
    inner->sub->wanted = outer->sub->wanted;
    inner->forced = true;  // no other reader is asked
    if (reader.check_file(*inner) != reader.type || !reader.open(*inner)) {
        free_demuxer(inner);
        return nullptr;
    }
    stream.release();  // now the compound's
    if (inner->duration <= 0) inner->duration = outer->duration;
    // One demuxer in three places, so compound_close() sees no separate sound or subtitles and
    // frees it once.
    demuxer_t* nested = join_demuxers(inner, inner, inner);
    nested->priv.get<parts>().outer = outer;
    return nested;
}
