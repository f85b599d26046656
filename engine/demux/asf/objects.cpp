// From payloads to whole pictures and blocks of sound.
#include "engine/base/mp_msg.h"
#include "engine/demux/asf/asf.h"
#include "engine/demux/riff/riff_tracks.h"

namespace {

// Room that an object gets on the strength of its own word; a larger one grows as its bytes come.
constexpr uint32_t TRUSTED_SIZE = 4 << 20;

// Puts back chunks that were spread over a block of rows by columns. With 2 rows and 3 columns the
// stored chunks are taken in the order 0, 3, 1, 4, 2, 5. A rest smaller than a block stays as it
// is.
void descramble(const asf_track& track, demux_packet_t& object) {
    const int64_t rows = track.scramble_span, columns = track.scramble_width, chunk = track.scramble_chunk;
    if (rows <= 1 || columns <= 1 || !chunk) return;
    // The result is written over the object itself, so the source has to be a copy.
    const std::vector<uint8_t> spread(object.buffer, object.buffer + object.len);
    uint8_t* out = object.buffer;
    for (int64_t block = 0; block + rows * columns * chunk <= object.len; block += rows * columns * chunk)
        for (int64_t x = 0; x < columns; x++)
            for (int64_t y = 0; y < rows; y++)
                out = std::copy_n(&spread[block + (y * columns + x) * chunk], chunk, out);
}

void finish_object(const asf_track& track, demux_stream_t& ds) {
    // The buffer may be larger than what has arrived. It is cut first because descramble goes by
    // its length.
    resize_demux_packet(*ds.unfinished, track.filled);
    descramble(track, *ds.unfinished);
    // The move leaves ds.unfinished empty, which is how the others know that a new object may
    // begin.
    ds_add_packet(&ds, std::move(ds.unfinished));
}

// May leave ds.unfinished empty: when the start of the object was lost, when video waits for a key
// frame, or when there is no memory. The caller then drops the payload.
void begin_object(demuxer_t& demuxer, asf_track& track, demux_stream_t& ds, const asf_payload& payload) {
    if (payload.offset)
        return mp_msg(MSGT_DEMUX, MSGL_V, "warning!  broken fragment, %d bytes missing  \n", int(payload.offset));
    if (track.video && track.awaits_key && !payload.key) return;
    // A recording's frame has size 0 here, so its buffer grows from nothing as the payloads come.
    ds.unfinished = new_demux_packet(std::min(payload.object_size, TRUSTED_SIZE));
    if (!ds.unfinished) return;
    ds.unfinished->pts = payload.time;
    ds.unfinished->flags = payload.key || track.audio ? DP_FLAG_KEY : 0;
    ds.unfinished->pos = demuxer.filepos;
    track.object = payload.object;
    track.awaits_key = false;
    track.filled = 0;
    track.object_size = payload.object_size;
}

// Ends the current object if this payload belongs to another, begins one if needed, then appends
// the data.
void demux_asf_read_packet(demuxer_t& demuxer, asf_priv_t& priv, demux_stream_t& ds, asf_payload& payload) {
    asf_track& track = priv.tracks.at(payload.stream);
    if (demuxer.filepos < track.first_packet) return;
    const bool by_frames = priv.dvr_ms && track.video;
    if (priv.dvr_ms) {
        // The clock has to see a payload before the tests below, since it sets the offset, key
        // flag and time that they use.
        by_frames ? priv.clock.stamp_video(track, payload) : priv.clock.stamp_audio(track, payload);
        // While video is chosen, sound is held back too until the first key frame has started the
        // clock.
        if (!priv.clock.started() && demuxer.video->id >= 0) return;
    }
    // Some writers give all objects one number.
    const bool goes_on =
        by_frames ? payload.offset : payload.object == track.object && (payload.offset || !track.object_size);
    // An object whose size is known goes on only at an offset above 0; one of size 0 goes on for
    // as long as its number repeats. Whatever has come of the old object is passed on, even if
    // incomplete.
    if (ds.unfinished && !goes_on) finish_object(track, ds);
    if (!ds.unfinished) begin_object(demuxer, track, ds, payload);
    if (!ds.unfinished) return;
    if (payload.time != MP_NOPTS_VALUE) priv.last_time = payload.time;

    if (!by_frames && payload.offset != uint32_t(track.filled))
        mp_msg(MSGT_DEMUX, MSGL_V, "warning! fragment.len=%d BUT next fragment offset=%d  \n", track.filled,
               int(payload.offset));
    demux_packet_t& object = *ds.unfinished;
    // Counted in 64 bits, so that neither the sum nor the doubling below can overflow. Doubling
    // keeps a long object from being moved for each payload.
    const int64_t needed = track.filled + int64_t(payload.data.size());
    if (needed > object.len && !resize_demux_packet(object, std::max<int64_t>(needed, 2 * int64_t(object.len))))
        return ds.unfinished.reset();
    std::ranges::copy(payload.data, object.buffer + track.filled);
    track.filled = int(needed);
    // An object of unknown size has no such end; the next object or the end of the file finishes
    // it.
    if (track.object_size && needed >= track.object_size) {
        track.filled = int(track.object_size);  // the rest is padding that wasn't declared
        finish_object(track, ds);
    }
}

}  // namespace

int demux_asf_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<asf_priv_t>();
    if (priv.next_packet + priv.packet_size > demuxer.movi_end) follow_growth(demuxer);
    if (!read_asf_packet(demuxer, priv, priv.next_packet)) {
        bool queued = false;
        // At the end nothing more will come to finish an object, so what each queue holds is sent
        // now. Returning true gives the caller these last packets; the next call finds none and
        // returns false.
        for (demux_stream_t* ds : {demuxer.video, demuxer.audio}) {
            if (!ds->unfinished) continue;
            finish_object(priv.tracks.at(ds->id), *ds);
            queued = true;
        }
        return queued;
    }
    // Set before the payloads are handled: they compare it with the track's first packet and store
    // it as their position.
    demuxer.filepos = priv.next_packet;
    priv.next_packet += priv.packet_size;
    // The payloads must be used up here, as the next read_asf_packet clears the list.
    for (asf_payload& payload : priv.payloads)
        if (demux_stream_t* ds = queue_of_track(demuxer, payload.stream))
            demux_asf_read_packet(demuxer, priv, *ds, payload);
    return 1;
}
