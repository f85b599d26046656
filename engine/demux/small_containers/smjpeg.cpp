// SMJPEG: header chunks, then pictures and sound with their times.
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/packet_table.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// Makes the tracks from the header chunks of an SMJPEG clip, then leaves the data chunks to a
// `packet_table`. Opening reads the stream directly up to the end mark of the header, and the
// table goes on from there. Each data chunk states its kind, time and size, so a row needs nothing
// from the rows before.
constexpr int CHUNK_HEAD_SIZE = 12;

class smjpeg_chunks : public packet_table {
  public:
    using packet_table::packet_table;

  private:
    bool list_more() override {
        byte_reader head = peek(unlisted_, CHUNK_HEAD_SIZE);
        // The declarators read in this order, the type little-endian and the numbers big-endian.
        const uint32_t type = head.le32(), milliseconds = head.be32(), size = head.be32();
        const bool is_sound = type == fourcc("sndD");
        // Any other type ends the list, as does a head that is cut short.
        if (head.failed() || (!is_sound && type != fourcc("vidD"))) return false;
        // The row starts behind the head, so packets hold the payload alone. The chunk doesn't say
        // how long it lasts, hence the 0.
        add({.pos = unlisted_ + CHUNK_HEAD_SIZE, .size = size, .pts = milliseconds / 1000.0, .is_sound = is_sound}, 0);
        unlisted_ += CHUNK_HEAD_SIZE + int64_t(size);
        return true;
    }
};

void add_picture(demuxer_t& demuxer, byte_reader body) {
    const uint32_t frames = body.be32();
    const int width = body.be16(), height = body.be16();
    // The average rate: 300 frames in 20 s give 15. Without a duration it is 0, which
    // `add_only_video` turns into 25.
    const double fps = demuxer.duration > 0 ? frames / demuxer.duration : 0;
    add_bitmap_header(add_only_video(demuxer, body.le32(), width, height, fps), 3, 12);
}

void add_sound(demuxer_t& demuxer, byte_reader body) {
    const int rate = body.be16(), bits = body.u8(), channels = body.u8();
    const uint32_t format = body.le32();
    // Sound that isn't compressed is named "NONE" here, and gets the wave tag for PCM, 1.
    add_only_audio(demuxer, format == fourcc("NONE") ? 1 : format, rate, channels, bits);
}

int smjpeg_check_file(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    mp_msg(MSGT_DEMUX, MSGL_V, "Checking for SMJPEG\n");
    const int64_t start = stream_tell(stream);
    if (stream_read_word(stream) != 10) return 0;
    if (stream_read_be<6>(stream) != 0x534D4A504547) {
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "Failed: SMJPEG\n");
        return 0;
    }
    if (const unsigned version = stream_read_dword(stream)) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Unknown version (%d) of SMJPEG. Please report!\n", int(version));
        return 0;
    }
    // Put back because opening counts its 12 bytes from the start of the file.
    stream_seek(stream, start);
    return DEMUXER_TYPE_SMJPEG;
}

demuxer_t* demux_open_smjpeg(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    // Passes over the 2-byte mark, the 6-byte name and the 4-byte version.
    stream_skip(stream, 12);
    demuxer.duration = stream_read_dword(stream) / 1000.0;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "This clip is %d seconds\n", int(demuxer.duration));
    for (uint32_t type; (type = stream_read_dword_le(stream)) != fourcc("HEND");) {
        const auto bytes = read_block(stream, stream_read_dword(stream), 1 << 20);
        // Also ends the loop when a file stops before its end mark.
        if (!bytes || !type || stream_eof(stream)) return nullptr;
        byte_reader body(*bytes);
        if (type == fourcc("_VID")) add_picture(demuxer, body);
        if (type == fourcc("_SND")) add_sound(demuxer, body);
        if (type == fourcc("_TXT")) demux_info_add(&demuxer, "Comment", body.text(body.left()));
    }
    // The stream now stands at the first data chunk, where the table made next begins to list.
    demuxer.movi_start = stream_tell(stream);
    return packet_table::start(std::make_unique<smjpeg_chunks>(demuxer));
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_smjpeg = {
    .info = "smjpeg demuxer",
    .name = "smjpeg",
    .shortdesc = "SMJPEG",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_SMJPEG,
    .safe_check = 1,
    .check_file = smjpeg_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_smjpeg,
    .seek = packet_table_seek,
    .control = control_timed_packets,
};
