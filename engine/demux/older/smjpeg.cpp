// SMJPEG: header chunks, then pictures and sound with their times.
#include "engine/demux/chunks.h"
#include "engine/demux/older/simple_tracks.h"
#include "engine/demux/readers.h"

namespace {

int smjpeg_check_file(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    const int64_t start = stream_tell(stream);
    // The version after the eight bytes of the mark must be 0. Only a match seeks back to the
    // start, because the open function counts its own skip from there.
    if (stream_read_qword(stream) != 0x000A534D4A504547 || stream_read_dword(stream)) return 0;  // mark, version
    stream_seek(stream, start);
    return accept_when_named(demuxer);
}

demuxer_t* demux_open_smjpeg(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    // Passes the mark (8 bytes) and the version (4) that the check has already compared. The
    // length that follows is in milliseconds.
    stream_skip(stream, 12);
    demuxer.duration = stream_read_dword(stream) / 1000.0;
    demuxer.seekable = false;
    // Only the end tag leaves this loop normally. A chunk over 1 MiB, or a stream that ends first,
    // makes the open fail, and chunks of other types are read and ignored.
    for (uint32_t type; (type = stream_read_dword_le(stream)) != fourcc("HEND");) {
        const auto bytes = read_block(stream, stream_read_dword(stream), 1 << 20);
        if (!bytes || stream_eof(stream)) return nullptr;
        byte_reader body(*bytes);
        if (type == fourcc("_VID")) {
            const uint32_t frames = body.be32();
            const int width = body.be16(), height = body.be16();
            // 300 pictures in 10 seconds give 30 a second. Without a duration the rate passed is
            // 0, which add_only_video turns into 25.
            add_only_video(demuxer, body.le32(), width, height, demuxer.duration > 0 ? frames / demuxer.duration : 0);
        } else if (type == fourcc("_SND")) {
            const int rate = body.be16(), bits = body.u8(), channels = body.u8();
            const uint32_t format = body.le32();
            add_only_audio(demuxer, format == fourcc("NONE") ? 1 : format, rate, channels, bits);
        }
    }
    return &demuxer;
}

int demux_smjpeg_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    stream_t* stream = demuxer.stream;
    // Taken before the chunk's header, so a packet's position is that of its tag, not of its data.
    demuxer.filepos = stream_tell(stream);
    const uint32_t type = stream_read_dword_le(stream), time = stream_read_dword(stream),
                   size = stream_read_dword(stream);
    // Any other tag, or a size the stream can't supply, ends the reading.
    if ((type != fourcc("sndD") && type != fourcc("vidD")) || !stream_holds(stream, size)) return 0;
    demux_stream_t* ds = type == fourcc("sndD") ? demuxer.audio : demuxer.video;
    // No track was bound to this queue, so the data is passed over to reach the next chunk.
    if (!ds->sh) return stream_skip(stream, size);
    return ds_read_packet(ds, stream, size, time / 1000.0, demuxer.filepos, DP_FLAG_KEY);
}

}  // namespace

const demuxer_desc_t demuxer_desc_smjpeg = {
    .info = "smjpeg demuxer",
    .name = "smjpeg",
    .shortdesc = "SMJPEG",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_SMJPEG,
    .safe_check = 1,
    .check_file = smjpeg_check_file,
    .fill_buffer = demux_smjpeg_fill_buffer,
    .open = demux_open_smjpeg,
    .control = control_timed_packets,
};
