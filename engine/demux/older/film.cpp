// FILM (CPK): a description, a table of all chunks, and their data.
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/demux/chunks.h"
#include "engine/demux/older/packet_table.h"
#include "engine/demux/older/simple_tracks.h"
#include "engine/demux/readers.h"

namespace {

constexpr int CINEPAK_HEAD_SIZE = 10;

// Takes out the bytes that this container puts behind a frame's head.
void repack_cinepak(demux_packet_t& packet, int extra) {
    // A packet too short to have both the head and the extra bytes is left as it is.
    if (packet.len < CINEPAK_HEAD_SIZE + extra) return;
    const int size = packet.len - extra;
    uint8_t* body = packet.buffer + CINEPAK_HEAD_SIZE;
    memmove(body, body + extra, size_t(size - CINEPAK_HEAD_SIZE));
    // The frame's head states its own length in bytes 1 to 3, big-endian, so it must shrink too. A
    // size of 0x012345 is stored as 01 23 45, and byte 0 stays.
    for (int i = 0; i < 3; i++) packet.buffer[3 - i] = uint8_t(size >> 8 * i);
    resize_demux_packet(packet, size);
}

// From signed big-endian samples, one channel after the other, to those of a WAV file.
void repack_sound(demux_packet_t& packet, const WAVEFORMATEX& format) {
    // The result is written over the same buffer, so the source has to be a copy.
    const std::vector<uint8_t> planes(packet.buffer, packet.buffer + packet.len);
    const size_t width = format.wBitsPerSample == 8 ? 1 : 2, count = planes.size() / width / format.nChannels;
    uint8_t* out = packet.buffer;
    for (size_t i = 0; i < count; i++) {
        for (size_t channel = 0; channel < format.nChannels; channel++) {
            // With 16 bits and 4 samples per channel, sample 2 of channel 1 is at (1 * 4 + 2) * 2
            // = byte 12. The two bytes are then swapped, while an 8-bit sample has its sign bit
            // flipped, as WAV has those unsigned.
            const uint8_t* sample = &planes[(channel * count + i) * width];
            if (width == 2) *out++ = sample[1];
            *out++ = width == 2 ? sample[0] : sample[0] ^ 0x80;
        }
    }
}

// The early layout has no fields for the sound, which is then taken as 8-bit mono at 22050 Hz. A
// zero format or an oversized picture leaves the file without video.
void read_description(demuxer_t& demuxer, byte_reader body, bool early) {
    const uint32_t format = body.le32(), height = body.be32(), width = body.be32();
    if (format && width <= MAX_PICTURE_SIDE && height <= MAX_PICTURE_SIDE)
        add_only_video(demuxer, format, int(width), int(height), 0);
    body.skip(1);
    const int channels = early ? 1 : body.u8(), bits = early ? 8 : body.u8();
    body.skip(1);
    const int rate = early ? 22050 : body.be16();
    if (channels && rate && (bits == 8 || bits == 16)) add_only_audio(demuxer, 1, rate, channels, bits);
}

// Takes the reader by reference, so that the caller goes on behind the entries really read. The
// description must come before it: without an audio stream the sound rows are dropped.
void read_table(demuxer_t& demuxer, byte_reader& body, packet_table& table) {
    const uint32_t stated_rate = body.be32(), promised = body.be32();
    const double rate = stated_rate ? stated_rate : 25;
    if (sh_video_t* sh = demuxer.v_streams[0]) {
        sh->fps = float(rate);
        sh->frametime = 1 / sh->fps;
    }
    double sound_time = 0;
    // An entry has 16 bytes: offset, size, time and ticks.
    for (size_t left = body.capped_count(promised, 16); left; left--) {
        const int64_t pos = demuxer.movi_start + body.be32(), size = body.be32();
        const uint32_t time = body.be32(), ticks = body.be32();
        // All bits set mark a sound chunk. Otherwise the top bit means that the frame is no key
        // frame, and the rest is its time: 0x80000258 at a rate of 600 is second 1, not a key.
        if (time != UINT32_MAX) {
            table.rows.push_back({pos, size, (time & INT32_MAX) / rate, false, !(time >> 31)});
            demuxer.duration = std::max(demuxer.duration, table.rows.back().pts + ticks / rate);
        } else if (const sh_audio_t* sh = demuxer.a_streams[0]) {
            table.rows.push_back({pos, size, sound_time, true, true});
            // Sound has no times of its own, so each chunk starts where the sizes before it end.
            sound_time += double(size) / sh->wf->nAvgBytesPerSec;
        }
    }
    demuxer.duration = std::max(demuxer.duration, sound_time);
}

int film_check_file(demuxer_t& demuxer) {
    return stream_read_dword_le(demuxer.stream) == fourcc("FILM") ? accept_when_named(demuxer) : 0;
}

demuxer_t* demux_open_film(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    stream_seek(stream, 0);
    if (stream_read_dword_le(stream) != fourcc("FILM")) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Not a FILM file\n");
        return nullptr;
    }
    // The header's length is also where the data starts, and the offsets in the table count from
    // there. Eight bytes of it are read by now.
    demuxer.movi_start = stream_read_dword(stream);
    const auto bytes = read_block(stream, uint64_t(demuxer.movi_start - 8));
    if (!bytes) return nullptr;
    byte_reader header(*bytes);
    const bool early = header.be32() == 0;
    header.skip(4);
    auto& table = demuxer.priv.make<packet_table>();
    // Ends with the first table that gives a row; what follows in the header isn't looked at.
    while (table.rows.empty() && header.left()) {
        const uint32_t tag = header.le32(), size = header.be32();
        if (tag == fourcc("FDSC")) {
            // The stated size includes the chunk's head of 8 bytes.
            read_description(demuxer, header.sub(uint64_t(size) - 8), early);
        } else if (tag == fourcc("STAB")) {
            read_table(demuxer, header, table);  // its size isn't always right
        } else {
            mp_msg(MSGT_DEMUX, MSGL_ERR, "Unrecognized FILM header chunk: %08X\n", tag);
            return nullptr;
        }
    }
    // Runs for each packet as it is read, long after this function returns, so `early` is captured
    // by value.
    table.repack = [&demuxer, early](const packet_table::row& row, demux_packet_t& packet) {
        if (row.is_sound)
            repack_sound(packet, *demuxer.a_streams[0]->wf);
        else if (demuxer.video->sh->format == fourcc("cvid"))
            repack_cinepak(packet, early ? 6 : 2);
    };
    return &demuxer;
}

}  // namespace

const demuxer_desc_t demuxer_desc_film = {
    .info = "FILM/CPK demuxer for Sega Saturn CD-ROM games",
    .name = "film",
    .shortdesc = "FILM",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_FILM,
    .safe_check = 0,
    .check_file = film_check_file,
    .fill_buffer = packet_table_fill_buffer,
    .open = demux_open_film,
    .seek = packet_table_seek,
    .control = control_timed_packets,
};
