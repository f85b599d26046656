// AAC in ADTS frames: a packet for each.
#include "engine/demux/sound/aac.h"

#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/sound/frame_walk.h"
#include "engine/demux/sound/id3.h"
#include "engine/demux/sound/sound_file.h"

namespace {

constexpr int HEADER_SIZE = 8;
constexpr int srates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000};
constexpr double RUN_UP = 0.1;  // seconds; frames overlap

// Needs seven readable bytes, which HEADER_SIZE covers, and gives empty facts for what is no frame
// header. The length takes 13 bits over three bytes and counts the header too: 0x80, 0x2E, 0x7F
// give 46 * 8 + 3 = 371.
frame_facts aac_parse_frame(const uint8_t* bytes) {
    const size_t rate_index = bytes[2] >> 2 & 15;
    const int size = (bytes[3] & 3) << 11 | bytes[4] << 3 | bytes[5] >> 5;
    // The mask leaves out the MPEG version and the checksum flag, so 0xF0, 0xF1, 0xF8 and 0xF9
    // pass. Rate codes 12 to 15 have no entry in the table.
    if (bytes[0] != 0xFF || (bytes[1] & 0xF6) != 0xF0 || rate_index >= std::size(srates) || size < HEADER_SIZE)
        return {};
    // The low two bits hold the number of 1024-sample blocks, less one.
    return {size, ((bytes[6] & 3) + 1) * 1024, srates[rate_index]};
}

// Place and time both live in `walk`, which reading and seeking share.
struct aac_file : sound_file {
    frame_walk walk;

    explicit aac_file(byte_window window) : walk(std::move(window), {HEADER_SIZE, aac_parse_frame}) {}
    double next_pts() const override { return walk.here().time; }
    void seek(demuxer_t&, double time, bool early) override { walk.seek(time - (early ? RUN_UP : 0)); }

    bool read_packet(demuxer_t& demuxer) override {
        // A zero leaves the duration as it was.
        if (const double length = walk.count_on()) demuxer.duration = length;
        const frame_facts frame = walk.find();
        if (!frame.size) return false;
        const auto bytes = walk.window().peek(size_t(frame.size));
        demuxer.filepos = walk.here().pos;
        auto packet = packet_of(bytes.first(std::min(bytes.size(), size_t(frame.size))), next_pts(), demuxer.filepos);
        if (!packet || !resize_demux_packet(*packet, frame.size)) {  // zeros for what was cut off
            mp_msg(MSGT_DEMUX, MSGL_ERR, "fill_buffer, NEW_ADD_PACKET(%d)FAILED\n", frame.size);
            return false;
        }
        // Comes after pts and filepos are taken, since both are read from the walk's present
        // place. A failed packet returns before this and leaves the walk at its frame.
        walk.pass(frame);
        ds_add_packet(demuxer.audio, std::move(packet));
        return true;
    }
};

int demux_aac_probe(demuxer_t& demuxer) {
    constexpr int CONVINCING_FRAMES = 8, SEARCHED = 32768;
    byte_window window(demuxer.stream);
    read_leading_id3v2(demuxer, window);
    // demux_aac_open begins from this place.
    const int64_t start = demuxer.movi_start = window.tell();
    int frames = 0;
    while (frames < CONVINCING_FRAMES && window.tell() - start <= SEARCHED) {
        const auto bytes = window.peek(HEADER_SIZE);
        if (bytes.size() < HEADER_SIZE) break;
        const int size = aac_parse_frame(bytes.data()).size;
        frames += size > 0;
        // A frame is passed whole, anything else by a single byte, so the loop moves on each time.
        // Misses don't reset the count: the eight frames needn't follow one another directly.
        window.skip(std::max(size, 1));
    }
    if (frames < CONVINCING_FRAMES) {
        mp_msg(MSGT_DEMUX, MSGL_V, "demux_aac_probe, failed to detect an AAC stream\n");
        return 0;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_aac_probe, INIT: %lld, PROBED: %lld, cnt: %d\n", static_cast<long long>(start),
           static_cast<long long>(window.tell()), frames);
    return DEMUXER_TYPE_AAC;
}

demuxer_t* demux_aac_open(demuxer_t& demuxer) {
    byte_window window(demuxer.stream);
    window.seek(demuxer.movi_start);
    read_trailing_id3(demuxer);
    const auto file = std::make_shared<aac_file>(std::move(window));
    // Without a known end, the duration is left to count_on() in read_packet.
    if (demuxer.movi_end) demuxer.duration = file->walk.measure(demuxer.stream, demuxer.movi_end);
    sh_audio_t& sh = begin_sound_file(demuxer, file, fourcc("MP4A"));
    // find() doesn't pass the frame, so the first read_packet still gets it.
    sh.samplerate = file->walk.find().samplerate;
    return &demuxer;
}

}  // namespace

std::shared_ptr<frame_walk> aac_frames(stream_t* stream) {
    byte_window window(stream);
    // Begins at the stream's start, wherever the stream stood before.
    window.seek(stream->start_pos);
    const auto walk = std::make_shared<frame_walk>(std::move(window), frame_syntax{HEADER_SIZE, aac_parse_frame});
    walk->find();  // behind tags
    return walk;
}

extern const demuxer_desc_t demuxer_desc_aac = {
    .info = "AAC demuxer",
    .name = "aac",
    .shortdesc = "AAC",
    .author = "",
    .comment = "Raw AAC files ",
    .type = DEMUXER_TYPE_AAC,
    .safe_check = 0,
    .check_file = demux_aac_probe,
    .fill_buffer = sound_file_fill_buffer,
    .open = demux_aac_open,
    .seek = sound_file_seek,
    .control = sound_file_control,
};
