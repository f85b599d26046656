// Content encodings: what a writer has done to frames to save room.
#include <zlib.h>
extern "C" {
#include <libavutil/lzo.h>
}

#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/matroska/matroska.h"

namespace mkv {

namespace {

// Room of exactly this size is still tried in both decoders; one more doubling gives up.
constexpr int64_t LARGEST_FRAME = 64 << 20;  // a few bytes can claim gigabytes

// A guess at the decompressed size: 1000 bytes get 7000. It is cut to the limit so that even a
// large input has one try, and the sum is made in 64 bits, where tripling an int can't overflow.
int64_t first_room(const demux_packet_t& input) {
    return std::min(int64_t(input.len) * 3 + 4000, LARGEST_FRAME);
}

demux_packet_ptr inflated(const demux_packet_t& input) {
    z_stream zlib{};
    if (inflateInit(&zlib) != Z_OK) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] zlib initialization failed.\n");
        return nullptr;
    }
    zlib.next_in = input.buffer;
    zlib.avail_in = uInt(input.len);
    demux_packet_ptr output = new_demux_packet(0);
    int result = Z_OK;
    // avail_out starts at zero, so the loop is entered. It goes on only while inflate has filled
    // all its room and wants more: 7000, 14000, 28000 and so on for an input of 1000 bytes.
    for (int64_t room = first_room(input); result == Z_OK && !zlib.avail_out; room *= 2) {
        if (room > LARGEST_FRAME || !resize_demux_packet(*output, room)) {
            result = Z_MEM_ERROR;
            break;
        }
        // total_out tells how much is written, so each pass goes on behind it, wherever the buffer
        // is after the resize.
        zlib.next_out = output->buffer + zlib.total_out;
        zlib.avail_out = uInt(room - int64_t(zlib.total_out));
        result = inflate(&zlib, Z_NO_FLUSH);
    }
    // Z_OK without an end mark means that the input ran out with room to spare; what came out is
    // kept. The last resize cuts the packet to what was written.
    const bool good =
        (result == Z_OK || result == Z_STREAM_END) && resize_demux_packet(*output, int64_t(zlib.total_out));
    inflateEnd(&zlib);
    if (good) return output;
    mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] zlib decompression failed.\n");
    return nullptr;
}

demux_packet_ptr lzo_decoded(const demux_packet_t& input) {
    // The decoder may touch a few bytes behind both buffers, which the padding of packets has to
    // cover.
    static_assert(MP_INPUT_BUFFER_PADDING_SIZE >= std::max(AV_LZO_INPUT_PADDING, AV_LZO_OUTPUT_PADDING));
    // Unlike inflate, this decoder can't go on where it stopped, so each try begins anew in a
    // fresh packet of twice the size.
    for (int64_t room = first_room(input); room <= LARGEST_FRAME; room *= 2) {
        demux_packet_ptr output = new_demux_packet(room);
        if (!output) break;
        // Both go in as sizes and come back as what is left: of 7000 bytes of room with 2000
        // unused, 5000 are the frame.
        int unused = output->len, unread = input.len;
        const int result = av_lzo1x_decode(output->buffer, &unused, input.buffer, &unread);
        if (!result && resize_demux_packet(*output, room - unused)) return output;
        if (!(result & AV_LZO_OUTPUT_FULL)) break;
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "[mkv] lzo decompression buffer too small.\n");
    }
    mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] lzo decompression failed.\n");
    return nullptr;
}

demux_packet_ptr with_header(const std::vector<uint8_t>& header, const demux_packet_t& input) {
    demux_packet_ptr output = new_demux_packet(int64_t(header.size()) + input.len);
    if (output) std::copy_n(input.buffer, input.len, std::ranges::copy(header, output->buffer).out);
    return output;
}

}  // namespace

demux_packet_ptr demux_mkv_decode(const mkv_track_entry_t& track, demux_packet_ptr packet, encoding_scope scope) {
    for (const mkv_encoding_t& encoding : track.encodings) {
        // Null from one step passes by the remaining ones and is returned. The scope is a set of
        // bits, so one encoding can hold for frames and private data alike.
        if (!packet || !(encoding.scope & scope)) continue;
        // An empty frame still gets its header back, for all of it may have been stripped, but
        // there is nothing in it to decompress. What is neither this nor zlib is taken for LZO.
        if (encoding.algorithm == STRIPPED_HEADER)
            packet = with_header(encoding.settings, *packet);
        else if (packet->len)
            packet = encoding.algorithm == ZLIB ? inflated(*packet) : lzo_decoded(*packet);
    }
    return packet;
}

}  // namespace mkv
