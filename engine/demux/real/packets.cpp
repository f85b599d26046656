// The packets of a RealMedia file, and their way to the queues.
#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/real/real.h"

namespace {

// Finds packets and brings their contents to the audio and video queues. Each track has its own
// position, `next`; read_packet() goes to the earliest of them and gives a packet only to tracks
// that haven't passed it, so two tracks can share data while standing at different places.
// demux_real_fill_buffer() reads one packet from shared data, or a stretch for one track of a
// multirate file. After a jump, restart_real_track() must clear what was half assembled.
constexpr size_t HEAD_SIZE = 12;

// The number of frames, their sizes, then the frames.
void queue_aac(const real_packet_head& head, byte_reader payload, double pts, demux_stream_t* ds) {
    // The count is in bits 4 to 7: 0x0040 means 4 frames, whose sizes take the next 8 bytes. The
    // time belongs to the first frame; the loop clears it for the others.
    for (byte_reader sizes = payload.sub(2 * (payload.be16() >> 4 & 15)); sizes.left(); pts = MP_NOPTS_VALUE) {
        const auto frame = payload.bytes(sizes.be16());
        // A frame that is cut short ends the packet; those before it are already queued.
        if (payload.failed()) return;
        if (auto packet = packet_of(frame, pts, head.pos)) ds_add_packet(ds, std::move(packet));
    }
}

void queue_audio(real_track& track, const real_packet_head& head, byte_reader payload, demux_stream_t* ds) {
    // A packet that repeats the previous timestamp is queued without a time, as its sound comes
    // after that of its predecessor.
    const double pts = head.timestamp == track.last_timestamp ? MP_NOPTS_VALUE : head.time();
    track.last_timestamp = head.timestamp;
    if (track.audio->is_aac()) return queue_aac(head, payload, pts, ds);
    if (track.rows) {
        // A key packet opens a new interleaved block. Rows left from an unfinished block are
        // dropped, as they can't be combined with the new ones.
        if (head.key) {
            track.rows->restart();
            track.waits_for_key = false;
        }
        // Later rows are stamped with when they were sent, which needn't be when anything in them is heard.
        if (!track.waits_for_key)
            track.rows->add_row(payload.rest(), track.rows->rows() ? MP_NOPTS_VALUE : pts, head.pos, ds);
    } else if (auto packet = packet_of(payload.rest(), pts, head.pos)) {
        restore_byte_order(*track.audio, *packet);
        ds_add_packet(ds, std::move(packet));
    }
}

void trace_packet(const real_packet_head& head, byte_reader bytes, const real_track* audio, const real_track* video) {
    bytes.skip(HEAD_SIZE);
    if (head.head_size > HEAD_SIZE) mp_msg(MSGT_DEMUX, MSGL_DBG2, "Version: %d, skipped byte is %d\n", 1, bytes.u8());
    if ((!audio || audio->number != head.stream) && (!video || video->number != head.stream))
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "unknown stream id (%d)\n", head.stream);
}

// Reads the next packet for one of these tracks, which share their data. False at its end.
bool read_packet(demuxer_t& demuxer, real_demux_state_t& state, real_track* audio, real_track* video) {
    // If audio stands at 5000 and video at 9000, reading starts at 5000, and video ignores what
    // lies before 9000.
    state.window.seek(std::min(audio ? audio->next : NO_END, video ? video->next : NO_END));
    const auto head = find_real_packet(state);
    // At the end of the data, the last picture may still be in assembly, and finishing it can
    // count as one more success.
    if (!head) return video && video->frames.finish(demuxer.video);
    demuxer.filepos = head->pos;
    // The size includes the head, so this read leaves the window at the next packet, whose
    // position becomes `next` below.
    byte_reader payload = state.window.read(head->size);
    if (state.traces) trace_packet(*head, payload, audio, video);
    payload.skip(head->head_size);
    for (real_track* track : {audio, video}) {
        if (!track || head->pos < track->next) continue;
        // Moved on for packets of other streams too, or the track would come back to them.
        track->next = state.window.tell();
        if (track->number != head->stream) continue;
        if (track->notes_keys) note_real_key(*track, *head);
        // The time follows the picture, and the sound only when no video is selected.
        if (track == video || !demuxer.video->sh) state.last_time = head->time();
        if (track == video)
            track->frames.add_packet(*head, payload, demuxer.video);
        else
            queue_audio(*track, *head, payload, demuxer.audio);
    }
    return true;
}

// Picture and sound lie far apart, and each jump between them may be a request to a server.
bool read_stretch(demuxer_t& demuxer, real_demux_state_t& state, real_track& track, const demux_stream_t& ds) {
    constexpr int PACKETS = 1000, BYTES = 512 << 10;
    const int64_t start = track.next;
    bool any = false;
    // Only the wanted track is passed on, so the other one keeps its place in its own data.
    while (read_packet(demuxer, state, track.audio ? &track : nullptr, track.video ? &track : nullptr)) {
        any = true;
        // A local file gives one packet per call. Elsewhere reading goes on until 1000 packets are
        // queued or 512 KiB are passed.
        if (is_local_file(demuxer.stream) || ds.packs >= PACKETS || track.next - start >= BYTES) break;
    }
    return any;
}

}  // namespace

std::optional<real_packet_head> find_real_packet(real_demux_state_t& state, bool in_step) {
    byte_window& window = state.window;
    while (may_wait()) {
        byte_reader bytes(window.peek(HEAD_SIZE));
        if (bytes.left() < HEAD_SIZE) break;
        // Read through a copy, as the same bytes are parsed again as a packet head below.
        const uint32_t id = byte_reader(bytes).le32();
        if (id == fourcc("INDX")) mp_msg(MSGT_DEMUX, MSGL_V, "demux_real: Found INDX chunk. EOF.\n");
        // In a multirate file the next data chunk belongs to another encoding, so it ends this
        // one. Otherwise its head is passed over and the packets continue.
        if (id == fourcc("INDX") || (id == fourcc("DATA") && state.multirate)) break;
        if (id == fourcc("DATA")) {
            mp_msg(MSGT_DEMUX, MSGL_INFO, "demux_real: New data chunk is coming!!!\n");
            window.skip(REAL_DATA_HEAD_SIZE);
            continue;
        }
        const size_t version = bytes.be16();
        const real_packet_head head{.pos = window.tell(),
                                    .size = bytes.be16(),
                                    .head_size = HEAD_SIZE + version,
                                    .stream = bytes.be16(),
                                    .timestamp = bytes.be32(),
                                    .key = bool(bytes.be16() & 2)};
        // Version 1 has one more byte of head, so its packets need at least 13 bytes, those of
        // version 0 at least 12.
        if (version <= 1 && head.size >= head.head_size) {
            if (in_step) return head;
            // After damage, a head is believed when another one follows its packet.
            if (state.tracks.contains(head.stream)) {
                byte_reader next(window.peek(head.size + HEAD_SIZE));
                next.skip(head.size);
                if (next.be16() == version && next.be16() >= HEAD_SIZE && state.tracks.contains(next.be16()))
                    return head;
            }
        }
        if (in_step) {
            mp_msg(MSGT_DEMUX, MSGL_V, "%08X: packet v%zu len=%zu  \n", unsigned(head.pos), version, head.size);
            mp_msg(MSGT_DEMUX, MSGL_WARN, "bad packet len (%d)\n", int(head.size));
        }
        // From here on the search moves byte by byte and demands the stricter proof; the warning
        // above isn't repeated.
        in_step = false;
        window.skip(1);
    }
    return {};
}

void note_real_key(real_track& track, const real_packet_head& head) {
    constexpr double SOUND_SPACING = 0.5;  // seconds
    const auto& known = track.keys.points();
    // Keys must rise in both position and time, so packets read again after a jump back add
    // nothing.
    if (!known.empty() && (head.pos <= known.back().pos || head.time() <= known.back().time)) return;
    // Sound that can begin anywhere needs no key flag, just some distance: after a point at 10.0
    // seconds, 10.3 is passed over and 10.5 is taken.
    if (track.begins_anywhere() ? known.empty() || head.time() >= known.back().time + SOUND_SPACING : head.key)
        track.keys.add({head.time(), head.pos});
}

void restart_real_track(real_track& track, int64_t position) {
    track.next = position;
    // Notes continue only from within the known stretch. With the last key at 50000, a restart at
    // 40000 will reach it again, but one at 90000 would leave a gap.
    track.notes_keys = position <= (track.keys.points().empty() ? track.first_packet : track.keys.points().back().pos);
    track.waits_for_key = position != track.first_packet;
    track.last_timestamp = -1;
    track.frames.restart();
    if (track.rows) track.rows->restart();
}

int demux_real_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    auto& state = demuxer.priv.get<real_demux_state_t>();
    real_track *audio = state.track_of(demuxer.audio), *video = state.track_of(demuxer.video);
    real_track* wanted = &ds == demuxer.audio ? audio : &ds == demuxer.video ? video : nullptr;
    if (!wanted) return 0;
    // Success means that reading went on; in shared data the packet may have been for the other
    // queue.
    return state.multirate ? read_stretch(demuxer, state, *wanted, ds) : read_packet(demuxer, state, audio, video);
}
