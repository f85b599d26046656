// FLI and FLC animations: a header, and a chunk for each frame.
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

constexpr unsigned FLI_MAGIC = 0xAF11, FLC_MAGIC = 0xAF12;
constexpr unsigned FRAME = 0xF1FA, OTHER_FRAME = 0xF5FA, PREFIX = 0xF100;
constexpr int HEADER_SIZE = 128, CHUNK_HEAD_SIZE = 6;

class fli_frames_t : public packet_table {
  public:
    fli_frames_t(demuxer_t& demuxer, int announced, double fps)
        : packet_table(demuxer), announced_(announced), fps_(fps) {
        // The first frame is the one key, so a seek has no reason to list further for later keys.
        // It starts again from row 0, whatever the target.
        has_later_keys_ = false;
    }

  private:
    bool list_more() override {
        byte_reader head = peek(unlisted_, CHUNK_HEAD_SIZE);
        const int64_t size = head.le32();
        const unsigned type = head.le16();
        // A size below 6 can't cover the chunk's own head, and a size of 0 would keep the listing
        // on the same spot for ever. A header that announces 0 frames ends the list at once.
        if (found_ == announced_ || head.failed() || size < CHUNK_HEAD_SIZE) return false;
        if (type == FRAME || type == OTHER_FRAME) {
            // Later frames change the picture and its colours bit by bit.
            add({.pos = unlisted_, .size = size, .pts = found_ / fps_, .is_sound = false, .is_key = !found_}, 1 / fps_);
            found_++;
        }
        // The size counts the chunk's own head, so adding it leads to the next chunk. Chunks of
        // other types, such as a prefix, are stepped over this way and take no number or time.
        unlisted_ += size;
        return true;
    }

    const int announced_;
    const double fps_;
    int found_ = 0;
};

int fli_check_file(demuxer_t& demuxer) {
    stream_skip(demuxer.stream, 4);
    const unsigned magic = stream_read_word_le(demuxer.stream);
    if (magic != FLI_MAGIC && magic != FLC_MAGIC) return 0;
    // Two bytes are a weak mark, and games have variants with other headers and with sound.
    stream_skip(demuxer.stream, HEADER_SIZE - 2);
    // The skips and the magic make 4 + 2 + 126 = 132 bytes: the header of 128, then the size field
    // of the first chunk. What follows is that chunk's type.
    const unsigned type = stream_read_word_le(demuxer.stream);
    return demuxer.forced || type == FRAME || type == OTHER_FRAME || type == PREFIX ? DEMUXER_TYPE_FLI : 0;
}

demuxer_t* demux_open_fli(demuxer_t& demuxer) {
    stream_seek(demuxer.stream, 0);
    const auto bytes = read_block(demuxer.stream, HEADER_SIZE);
    if (!bytes) return nullptr;
    byte_reader header(*bytes);
    demuxer.movi_start = HEADER_SIZE;
    demuxer.movi_end = header.le32();
    const unsigned magic = header.le16();
    const int frames = header.le16(), width = header.le16(), height = header.le16();
    header.skip(4);
    const int speed = header.le16();
    if (magic != FLI_MAGIC && magic != FLC_MAGIC) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Bad/unknown magic number (%04x)\n", magic);
        return nullptr;
    }
    // When the file isn't declined here, opening goes on with the gaps, and a speed of 0 becomes 1
    // below, so that nothing is divided by 0.
    if ((!frames || !width || !height || !speed) && demux_decline(demuxer, "a header with gaps")) return nullptr;
    // FLI counts its speed in steps of 14 ms, FLC in milliseconds. An FLI speed of 5 is 70 ms, and
    // the whole division below makes that 14 frames a second. Above 1000 ms it would give 0, hence
    // the other branch.
    const int milliseconds = std::max(speed, 1) * (magic == FLI_MAGIC ? 14 : 1);
    const double fps = milliseconds > 1000 ? 1000.0 / milliseconds : 1000 / milliseconds;
    add_bitmap_header(add_only_video(demuxer, fourcc("flic"), width, height, fps), 0, 0, *bytes);
    // With a positive duration set here, start() doesn't walk the file to estimate one.
    demuxer.duration = frames / fps;
    return packet_table::start(std::make_unique<fli_frames_t>(demuxer, frames, fps));
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_fli = {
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
