// FLI and FLC animations: a header, and a chunk for each frame.
#include <cstring>

#include "engine/demux/chunks.h"
#include "engine/demux/older/packet_table.h"
#include "engine/demux/older/simple_tracks.h"
#include "engine/demux/readers.h"

namespace {

constexpr unsigned FLI_MAGIC = 0xAF11, FLC_MAGIC = 0xAF12;
constexpr int HEADER_SIZE = 128, CHUNK_HEAD_SIZE = 6;

int fli_check_file(demuxer_t& demuxer) {
    stream_skip(demuxer.stream, 4);
    const unsigned magic = stream_read_word_le(demuxer.stream);
    // So weak a mark is no reason to send the file anywhere.
    return demuxer.forced && (magic == FLI_MAGIC || magic == FLC_MAGIC) ? DEMUXER_TYPE_FLI : 0;
}

demuxer_t* demux_open_fli(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    stream_seek(stream, 0);
    const auto bytes = read_block(stream, HEADER_SIZE);
    if (!bytes) return nullptr;
    byte_reader header(*bytes);
    demuxer.movi_start = HEADER_SIZE;
    // The file begins with its own total size.
    demuxer.movi_end = header.le32();
    const unsigned magic = header.le16(), frames = header.le16();
    const int width = header.le16(), height = header.le16();
    if (magic != FLI_MAGIC && magic != FLC_MAGIC) return nullptr;
    header.skip(4);
    // FLI counts in steps of 1/70 second, about 14 ms, and FLC in milliseconds. A delay of 5 in
    // FLI is 70 ms, and 0 is taken as 1 so that the division below is possible.
    const int milliseconds = std::max<int>(header.le16(), 1) * (magic == FLI_MAGIC ? 14 : 1);
    // Up to a second the division is one of integers, so 70 ms gives 14 frames per second. Above
    // that it would give 0, hence the floating point.
    const double fps = milliseconds > 1000 ? 1000.0 / milliseconds : 1000 / milliseconds;

    sh_video_t& sh = add_only_video(demuxer, fourcc("flic"), width, height, fps);
    // The decoder gets the whole file header behind the bitmap header. make() comes first, as the
    // fields and the extra bytes are in what it provides.
    sh.bih.make(HEADER_SIZE).biSize = sizeof(BITMAPINFOHEADER) + HEADER_SIZE;
    sh.bih->biWidth = width;
    sh.bih->biHeight = height;
    memcpy(sh.bih.extra(), bytes->data(), HEADER_SIZE);

    auto& rows = demuxer.priv.make<packet_table>().rows;
    while (rows.size() < frames) {
        // The position is taken before the head is read, so a row covers the head as well.
        const int64_t pos = stream_tell(stream), size = stream_read_dword_le(stream);
        const unsigned type = stream_read_word_le(stream);
        // A size below that of the head would make the skip negative, and the scan could not move
        // on.
        if (stream_eof(stream) || size < CHUNK_HEAD_SIZE) break;
        // Only the first frame is sure to stand alone.
        if (type == 0xF1FA || type == 0xF5FA)
            rows.push_back({pos, size, double(rows.size()) / fps, false, rows.empty()});
        // Chunks of other types are stepped over without a row, so they don't count towards the
        // frames or their times.
        if (!stream_skip(stream, size - CHUNK_HEAD_SIZE)) break;
    }
    stream_reset(stream);
    demuxer.duration = double(rows.size()) / fps;
    return &demuxer;
}

}  // namespace

const demuxer_desc_t demuxer_desc_fli = {
    .info = "Autodesk FLIC demuxer",
    .name = "fli",
    .shortdesc = "FLI",
    .author = "",
    .comment = "Supports also some extensions",
    .type = DEMUXER_TYPE_FLI,
    .safe_check = 0,
    .check_file = fli_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_fli,
    .seek = packet_table_seek,
    .control = control_timed_packets,
};
