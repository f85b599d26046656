// The MPEG video of a GXF file, got by leaving out all from a packet header of GXF up to the next picture. Only by
// name.
#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr int PACKET_SIZE = 2048;
constexpr uint32_t PICTURE_START = 0x100;

// Kept between calls, so a start code that is split over two packets is still found.
struct gxf_priv {
    uint32_t last_bytes = 0xFFFFFFFF;
};

// Gives 1 with a packet of up to 2048 bytes, 0 at the end of the stream or without memory.
int demux_mpg_gxf_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    uint32_t& last = demuxer.priv.get<gxf_priv>().last_bytes;
    demux_packet_ptr packet = new_demux_packet(PACKET_SIZE);
    if (!packet) return 0;
    packet->pos = demuxer.filepos = stream_tell(demuxer.stream);
    const auto take_byte = [&] {
        const int byte = stream_read_char(demuxer.stream);
        if (byte >= 0) last = last << 8 | uint32_t(byte);
        return byte >= 0;
    };
    int length = 0;
    while (length < PACKET_SIZE && take_byte()) {
        // Codes 0xBC to 0xBF all match. Bytes are then dropped until a picture starts; its last
        // byte, 0, joins the 00 00 01 already stored from the skipped header and so completes the
        // picture's start code.
        if ((last | 3) == 0x1BF)
            while (last != PICTURE_START && may_wait() && take_byte()) continue;
        packet->buffer[length++] = uint8_t(last);
    }
    if (!length) return 0;
    resize_demux_packet(*packet, length);
    ds_add_packet(demuxer.video, std::move(packet));
    return 1;
}

demuxer_t* demux_mpg_gxf_open(demuxer_t& demuxer) {
    // The state must exist before the first fill, which reads it.
    demuxer.priv.make<gxf_priv>();
    demuxer.video->id = 0;
    demuxer.video->sh = new_sh_video_vid(&demuxer, 0, 0);
    demuxer.seekable = false;
    return &demuxer;
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_mpeg_gxf = {
    .info = "MPEG ES in GXF demuxer",
    .name = "mpeggxf",
    .shortdesc = "MPEG-ES in GXF",
    .author = "",
    .comment = "Mpeg",
    .type = DEMUXER_TYPE_MPEG_GXF,
    .fill_buffer = demux_mpg_gxf_fill_buffer,
    .open = demux_mpg_gxf_open,
    .frames = video_frames::mpeg12,
};
