// One packet, taken apart. A damaged one is given up where it stops making sense; the next begins at a known place.
#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/asf/asf.h"

namespace {

constexpr uint8_t HAS_ERROR_CORRECTION = 0x80, HAS_SEVERAL_PAYLOADS = 0x01;

// Two bits tell how wide a field is.
uint32_t take_field(byte_reader& bytes, int code) {
    // The mask lets callers shift a byte of flags without cutting off the higher bits. Code 3
    // means four bytes, not three, and code 0 means that the field is absent.
    constexpr int widths[] = {0, 1, 2, 4};
    return uint32_t(bytes.le(widths[code & 3]));
}

void dump_first_bytes(const byte_reader& bytes) {
    for (const uint8_t byte : bytes.rest().first(std::min<size_t>(bytes.left(), 16)))
        mp_msg(MSGT_DEMUX, MSGL_DBG2, " %02X", byte);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "\n");
}

// Small whole objects, each behind its length.
void add_group(asf_priv_t& priv, asf_payload payload, int step_ms) {
    // In this compact form the offset field holds the time, so it is moved before being cleared.
    // With 5000, a preroll of 3 s and a step of 20 ms the objects get 2.00, 2.02, 2.04.
    payload.time = payload.offset / 1000.0 - priv.preroll;
    payload.offset = 0;
    for (byte_reader group(payload.data); group.left(); payload.object++, payload.time += step_ms / 1000.0) {
        payload.object_size = group.u8();
        payload.data = group.bytes(payload.object_size);
        // An empty object isn't queued, but it still uses up a number and a step of time.
        if (!payload.data.empty()) priv.payloads.push_back(payload);
        if (group.failed()) mp_msg(MSGT_DEMUX, MSGL_V, "ASF_parser: warning! groups total != len\n");
    }
}

// `length_code` 0: it takes the rest.
void take_payload(asf_priv_t& priv, byte_reader& packet, uint8_t properties, int length_code) {
    const uint8_t stream = packet.u8();
    asf_payload payload{.stream = stream & 0x7F, .time = MP_NOPTS_VALUE, .key = bool(stream & 0x80)};
    // The fields stand in this order, each with its own pair of bits. Properties of 0x5D give one
    // byte for the number, four for the offset and one for the size of the replicated data.
    payload.object = take_field(packet, properties >> 4);
    payload.offset = take_field(packet, properties >> 2);
    const uint32_t replicated_size = take_field(packet, properties);
    if (replicated_size > packet.left()) {
        mp_msg(MSGT_DEMUX, MSGL_V, "invalid rlen=%d\n", int(replicated_size));
        // Without a believable size there is no telling where the data begins, so the packet is
        // given up, while payloads already collected stay.
        return packet.fail();
    }
    byte_reader replicated = packet.sub(replicated_size);
    size_t length = length_code ? take_field(packet, length_code) : packet.left();
    if (packet.failed()) return mp_msg(MSGT_DEMUX, MSGL_V, "Warning! invalid packet 1, aborting parsing...\n");
    // Here the start is known and only the length is wrong, so what there is gets used.
    if (length > packet.left()) {
        mp_msg(MSGT_DEMUX, MSGL_V, "ASF_parser: warning! segment len=%d\n", int(length));
        length = packet.left();
    }
    payload.data = packet.bytes(length);
    // A single replicated byte marks a group of small objects; it is the time between them in
    // milliseconds.
    if (replicated.left() == 1) return add_group(priv, payload, replicated.u8());
    // Eight bytes are the object's size and time; any more are the records for asf_extension_of.
    // With fewer, the size stays 0 and the time unknown, but the data is still used.
    if (replicated.left() >= 8) {
        payload.object_size = replicated.le32();
        payload.time = replicated.le32() / 1000.0 - priv.preroll;
        payload.extensions = replicated.rest();
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "unknown segment type (rlen): 0x%02X  \n", int(replicated.left()));
    }
    if (length) priv.payloads.push_back(payload);
}

// Needs at least one byte, which read_asf_packet checks.
void take_apart(asf_priv_t& priv, std::span<const uint8_t> bytes) {
    const bool dumps = mp_msg_test(MSGT_DEMUX, MSGL_DBG2);
    byte_reader head(bytes);
    if (dumps) dump_first_bytes(head);
    // The low four bits give the length of the correction data behind this byte: 0x82 skips 3
    // bytes in all.
    if (bytes[0] & HAS_ERROR_CORRECTION) head.skip(1 + (bytes[0] & 0x0F));
    const uint8_t flags = head.u8(), properties = head.u8();
    uint32_t length = take_field(head, flags >> 5);
    // Its value isn't needed, but it stands between length and padding and has to be read past.
    take_field(head, flags >> 1);  // sequence
    const uint32_t padding = take_field(head, flags >> 3);
    head.skip(6);  // when it is sent, and for how long
    // The low six bits count the payloads and the upper two give the width of their lengths: 0x83
    // is three payloads with lengths of two bytes. The 1 for a single payload means a count of one
    // and no length.
    const uint8_t several = flags & HAS_SEVERAL_PAYLOADS ? head.u8() : 1;
    if (length > priv.packet_size)
        mp_msg(MSGT_DEMUX, MSGL_V, "Warning! plen>packetsize! (%d>%d)  \n", int(length), int(priv.packet_size));
    // An absent or impossible length is replaced by the fixed size of packets.
    if (!length || length > priv.packet_size) length = priv.packet_size;
    // Payloads that tell their lengths know better than the padding does.
    const int64_t end = several >> 6 ? length : int64_t(length) - padding;
    if (head.failed() || end < int64_t(head.position())) return;
    // The end counts from the start of the packet, but the reader begins behind its head, hence
    // the subtraction. A last packet that is cut short has less left than that.
    byte_reader packet(head.rest().first(std::min(size_t(end) - head.position(), head.left())));
    for (int number = 0; number < (several & 0x3F) && packet.left(); number++) {
        if (dumps) {
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "seg %d:", number);
            dump_first_bytes(packet);
        }
        take_payload(priv, packet, properties, several >> 6);
    }
}

}  // namespace

// Replaces priv.payloads with those of the packet at `position`. False means that there is no
// packet; a damaged one still gives true, perhaps with an empty list, so that the caller goes on
// to the next.
bool read_asf_packet(demuxer_t& demuxer, asf_priv_t& priv, int64_t position) {
    priv.payloads.clear();
    // An end of 0 means unknown. The last packet may be shorter than the others.
    const int64_t size = std::min<int64_t>(priv.packet_size, (demuxer.movi_end ? demuxer.movi_end : NO_END) - position);
    if (size <= 0 || !may_wait()) return false;
    priv.window.seek(position);
    const byte_reader packet = priv.window.read(size_t(size));
    // A file that doesn't tell where its packets end runs into its index.
    if (byte_reader start = packet; !packet.left() || take_guid(start) == asf_simple_index_guid) return false;
    take_apart(priv, packet.rest());
    return true;
}

// Records carry no names; they lie one behind another as the track declared them, so each earlier
// one has to be stepped over. Gives an empty reader when the track has no such extension.
byte_reader asf_extension_of(const asf_track& track, const asf_payload& payload, const asf_guid& guid) {
    byte_reader records(payload.extensions);
    for (const asf_extension& extension : track.extensions) {
        // The size 0xFFFF means that it varies and stands in two bytes before the record.
        const byte_reader record = records.sub(extension.size == 0xFFFF ? records.le16() : extension.size);
        if (extension.guid == guid) return record;
    }
    return {};
}
