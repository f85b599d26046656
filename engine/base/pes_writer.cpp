/*
 * Cuts a payload into PES packets and hands each to a sink in two calls, header and then data.
 * Both public functions end in `send`, which builds a new header for every packet and moves on by
 * as many bytes as the sink took.
 */
#include "engine/base/pes_writer.h"

#include <algorithm>
#include <span>
#include <vector>

#include "engine/base/mp_msg.h"

namespace {

// The length field doesn't count the 6 bytes up to and including itself.
constexpr int largest_packet = 2048, before_length = 6;

// All but its length.
std::vector<uint8_t> packet_header(int id, uint64_t pts, int type, std::span<const uint8_t> extra) {
    std::vector<uint8_t> header = {0, 0, 1, uint8_t(id), 0, 0};
    const auto add = [&](auto... bytes) { (header.push_back(uint8_t(bytes)), ...); };
    if (type == 2) add(0x81, pts ? 0x80 : 0, pts ? 5 : 0);
    // The time's 33 bits are spread over five bytes, with marker bits between them: 90000 becomes
    // 21 00 05 BF 21.
    if (pts)
        add(0x21 | (pts >> 30 & 7) << 1, pts >> 22, pts >> 15 << 1 | 1, pts >> 7, pts << 1 | 1);
    else if (type != 2)
        add(0x0F);
    for (const uint8_t byte : extra) add(byte);
    return header;
}

int send(const uint8_t* data, int len, int id, uint64_t pts, int type, std::span<const uint8_t> extra, int unit,
         pes_sink my_write) {
    mp_msg(MSGT_HEADER, MSGL_DBG2, "MPEG%d PES packet: 0x%x => %llu   \n", type, id,
           static_cast<unsigned long long>(pts));
    if (len <= 0) return 0;
    int taken;
    do {
        std::vector<uint8_t> header = packet_header(id, pts, type, extra);
        // Whole units only: an LPCM header with a time has 21 bytes, which leaves 2027, so 2024
        // are sent.
        const int header_size = int(header.size()), payload = std::min(len, largest_packet - header_size) / unit * unit;
        const int length = header_size - before_length + payload;
        header[4] = uint8_t(length >> 8), header[5] = uint8_t(length);
        my_write(header.data(), header_size);
        taken = my_write(data, payload);
        // Only the first packet carries the time.
        data += taken, len -= taken, pts = 0;
    } while (taken > 0 && len >= unit);
    return taken;
}

}  // namespace

int send_mpeg_pes_packet(const uint8_t* data, int len, int id, uint64_t pts, int type, pes_sink my_write) {
    return send(data, len, id, pts, type, {}, 1, my_write);
}

int send_mpeg_lpcm_packet(const uint8_t* data, int len, int, uint64_t pts, int freq_id, pes_sink my_write) {
    // Follows every packet's header. The unit of 4 keeps both channels' samples together.
    const uint8_t substream[] = {0xA0, 0x07, 0x00, 0x04, 0x0C, uint8_t(freq_id << 4 | 1), 0x80};
    return send(data, len, 0xBD, pts, 2, substream, 4, my_write);
}
