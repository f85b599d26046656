/*
 * Walks the nested descriptors of an esds atom front to back with one reader: version word, stream
 * fields, decoder settings, setup bytes, sync layer. Each step leaves the reader where the next
 * one begins, so their order is fixed. Without a decoder descriptor there is no result; a later
 * one that is missing only ends the walk early, and the fields read so far are returned.
 */
#include "engine/demux/mov/esds.h"

#include "engine/base/mp_msg.h"

namespace {

enum descriptor_tag { STREAM = 3, DECODER = 4, DECODER_SETUP = 5, SYNC_LAYER = 6 };

// Seven bits per byte, highest first; a set top bit says that another byte follows. 0x81 0x00
// gives 1 << 7 | 0 = 128. At most four bytes are read, so the result stays below 1 << 28.
uint32_t read_length(byte_reader& bytes) {
    uint32_t length = 0;
    for (int i = 0, byte = 0x80; i < 4 && byte & 0x80; i++) {
        byte = bytes.u8();
        length = length << 7 | (byte & 0x7F);
    }
    return length;
}

void skip_stream_fields(byte_reader& bytes) {
    if (bytes.u8() != STREAM) {
        const int id = bytes.be16();
        mp_msg(MSGT_DEMUX, MSGL_V, "ESDS MPEG4 ES Descriptor (%dBytes):\n -> ESId: %d\n", 2, id);
        return;
    }
    const uint32_t length = read_length(bytes);
    const int id = bytes.be16(), flags = bytes.u8();
    mp_msg(MSGT_DEMUX, MSGL_V, "ESDS MPEG4 ES Descriptor (%uBytes):\n -> ESId: %d\n -> streamPriority: %d\n", length,
           id, flags);
    if (length < 20) bytes.fail();
}

}  // namespace

std::optional<esds_t> mp4_parse_esds(byte_reader bytes) {
    const uint32_t version = bytes.be32();
    mp_msg(MSGT_DEMUX, MSGL_V, "ESDS MPEG4 version: %u  flags: 0x%06X\n", version >> 24, version & 0xFFFFFF);
    skip_stream_fields(bytes);
    if (bytes.u8() != DECODER) return {};
    const uint32_t length = read_length(bytes);
    // Braces evaluate from left to right, so the fields are read in the order of the file.
    esds_t esds{bytes.u8(), bytes.u8(), bytes.be24(), bytes.be32(), bytes.be32(), {}};
    mp_msg(MSGT_DEMUX, MSGL_V,
           "ESDS MPEG4 Decoder Config Descriptor (%uBytes):\n -> objectTypeId: %d\n -> streamType: 0x%02X\n"
           " -> bufferSizeDB: 0x%06X\n -> maxBitrate: %.3fkbit/s\n -> avgBitrate: %.3fkbit/s\n",
           length, esds.objectTypeId, esds.streamType, esds.bufferSizeDB, esds.maxBitrate * 0.001,
           esds.avgBitrate * 0.001);
    // The fixed fields take 13 bytes and a nested descriptor at least 2 more, its tag and length.
    if (length <= 14 || bytes.u8() != DECODER_SETUP) return esds;
    const uint32_t setup_length = read_length(bytes);
    esds.decoderConfig = bytes.bytes(bytes.capped_count(setup_length, 1));
    mp_msg(MSGT_DEMUX, MSGL_V, "ESDS MPEG4 Decoder Specific Descriptor (%uBytes)\n", setup_length);
    if (bytes.u8() != SYNC_LAYER) return esds;
    if (const uint32_t size = read_length(bytes); size && bytes.left())
        mp_msg(MSGT_DEMUX, MSGL_V, "ESDS MPEG4 Sync Layer Config Descriptor (%uBytes)\n -> predefined: %d\n", size,
               bytes.u8());
    return esds;
}
