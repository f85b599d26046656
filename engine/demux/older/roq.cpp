// RoQ game films: chunks of code books, pictures and sound, which keep their heads in the packets.
#include "engine/base/mp_msg.h"
#include "engine/demux/chunks.h"
#include "engine/demux/older/packet_table.h"
#include "engine/demux/older/simple_tracks.h"
#include "engine/demux/readers.h"

namespace {

enum : unsigned { INFO = 0x1001, CODEBOOK = 0x1002, PICTURE = 0x1011, MONO = 0x1020, STEREO = 0x1021 };
constexpr int HEAD_SIZE = 8, SAMPLE_RATE = 22050;

int roq_check_file(demuxer_t& demuxer) {
    return stream_read_be<6>(demuxer.stream) == 0x8410FFFFFFFF ? accept_when_named(demuxer) : 0;
}

demuxer_t* demux_open_roq(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    // The frame rate follows the six bytes that roq_check_file() compares.
    stream_seek(stream, 6);
    const unsigned stated_fps = stream_read_word_le(stream);
    const double fps = stated_fps ? stated_fps : 25;
    auto& rows = demuxer.priv.make<packet_table>().rows;
    int64_t pictures = 0, samples = 0;
    for (unsigned previous = 0;;) {
        const int64_t pos = stream_tell(stream);
        const unsigned id = stream_read_word_le(stream);
        // The stated size leaves out the head of 8 bytes, while the rows include it.
        const int64_t size = stream_read_dword_le(stream), whole = size + HEAD_SIZE;
        stream_read_word_le(stream);
        // A chunk cut off by the end of the file gets no row.
        if (stream_eof(stream) || !stream_holds(stream, uint64_t(size))) break;
        if (id == INFO) {
            const int width = uint16_t(stream_read_word_le(stream)), height = uint16_t(stream_read_word_le(stream));
            if (!demuxer.v_streams[0]) add_only_video(demuxer, fourcc("RoQV"), width, height, fps);
        } else if (id == MONO || id == STEREO) {
            const int channels = id == STEREO ? 2 : 1;
            if (!demuxer.a_streams[0]) add_only_audio(demuxer, fourcc("RoQA"), SAMPLE_RATE, channels, 16);
            rows.push_back({pos, whole, double(samples) / SAMPLE_RATE, true, true});
            // Each byte codes one 16-bit sample, so 4410 bytes of stereo are 2205 samples per
            // channel, or 0.1 s. The sum grows after the row is made, which gives the chunk its
            // starting time.
            samples += size / channels;
        } else if (id == PICTURE && previous == CODEBOOK) {
            // A code book and the picture right behind it form one packet. They adjoin in the
            // file, so a longer row is enough, and the last row is surely the code book's, since
            // `previous` is the chunk just before.
            rows.back().size += whole;
        } else if (id == PICTURE || id == CODEBOOK) {
            // Reached by a code book, or by a picture without one in front, so each row counts as
            // one frame. Only the first is marked as a key.
            rows.push_back({pos, whole, double(pictures) / fps, false, pictures == 0});
            pictures++;
        } else {
            mp_msg(MSGT_DECVIDEO, MSGL_WARN, "Unknown RoQ chunk ID: %04X\n", id);
        }
        previous = id;
        // Seeks from the chunk's start, so it doesn't matter how much of the body was read above.
        if (!stream_seek(stream, pos + whole)) break;
    }
    stream_reset(stream);
    // Matches the description below, which has no seek function.
    demuxer.seekable = false;
    demuxer.duration = std::max(double(pictures) / fps, double(samples) / SAMPLE_RATE);
    return &demuxer;
}

}  // namespace

const demuxer_desc_t demuxer_desc_roq = {
    .info = "RoQ demuxer",
    .name = "roq",
    .shortdesc = "ROQ",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_ROQ,
    .safe_check = 0,
    .check_file = roq_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_roq,
    .control = control_timed_packets,
};
