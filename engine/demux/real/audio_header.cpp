/*
 * Reads the header of a RealAudio track, whether it stands in a file of its own or inside another
 * container, and turns it into what decoders and the packet reader need. The reading function
 * picks a layout by version, then corrects the byte rate for codecs where it is fixed. Callers can
 * then ask whether the track is playable, how its packets are interleaved, and have a sound track
 * described from it. DNET packets also need their bytes swapped before they are decoded.
 */
#include "engine/demux/real/audio_header.h"

#include <algorithm>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/riff/riff.h"

namespace {

constexpr uint32_t RA_144 = fourcc("14_4"), RA_288 = fourcc("28_8"), SIPR = fourcc("sipr"), DNET = fourcc("dnet");
constexpr uint32_t COOK = fourcc("cook"), ATRAC = fourcc("atrc"), LOSSLESS = fourcc("LSD:"), ADU = fourcc("adu\x55");

constexpr struct {
    uint32_t tag;
    AVCodecID id;
} codecs[] = {
    {RA_144, AV_CODEC_ID_RA_144},      {RA_288, AV_CODEC_ID_RA_288},      {SIPR, AV_CODEC_ID_SIPR},
    {DNET, AV_CODEC_ID_AC3},           {COOK, AV_CODEC_ID_COOK},          {ATRAC, AV_CODEC_ID_ATRAC3},
    {fourcc("raac"), AV_CODEC_ID_AAC}, {fourcc("racp"), AV_CODEC_ID_AAC}, {LOSSLESS, AV_CODEC_ID_RALF},
    {ADU, AV_CODEC_ID_MP3ADU},
};

// The header's flavor is the index, so the order of the rows matters. is_known_sipr must hold
// before a row is read.
constexpr struct {
    double byte_rate;
    int packet_size;  // by which the decoder knows the flavor
} sipr_flavors[] = {{812.5, 29}, {1062.5, 19}, {625, 37}, {2000, 20}};

AVCodecID codec_id(uint32_t tag) {
    for (const auto& row : codecs)
        if (row.tag == tag) return row.id;
    return AV_CODEC_ID_NONE;
}

bool is_known_sipr(const real_audio_header& header) {
    return header.codec == SIPR && size_t(header.flavor) < std::size(sipr_flavors);
}

// Empty for any other tag. Such a track has no layout, which is_playable doesn't count against it.
std::optional<real_interleaver> interleaver_of(uint32_t tag) {
    if (tag == fourcc("Int4")) return real_interleaver::int4;
    if (tag == fourcc("genr")) return real_interleaver::genr;
    if (tag == SIPR) return real_interleaver::sipr;
    return {};
}

// `what` names it in a warning.
uint32_t read_tag(byte_reader& bytes, const char* what) {
    const int length = bytes.u8();
    if (length != 4 && !bytes.failed())
        mp_msg(MSGT_DEMUX, MSGL_WARN, "%s size is not 4 (%d), please report to Tovarin developers\n", what, length);
    // Takes as many bytes as the length says, even if that isn't 4, so that the next field is read
    // from its right place.
    return bytes.sub(uint64_t(length)).le32();
}

// Four texts in fixed order, each after a byte with its length. Empty ones are read but not added.
void read_texts(demuxer_t& demuxer, byte_reader& bytes) {
    for (const char* key : {"Title", "Author", "Copyright", "Comment"})
        if (const std::string text = bytes.text(bytes.u8()); !text.empty()) demux_info_add(&demuxer, key, text);
}

void read_version_3(demuxer_t& demuxer, byte_reader& bytes, real_audio_header& header, bool own_file) {
    // This header states its own length, so it is read through a part of that size and can't run
    // into the data behind it.
    byte_reader rest = bytes.sub(bytes.be16());
    rest.skip(14);
    read_texts(demuxer, rest);
    // The tag may be absent, and an unexpected one only causes a warning: the values below are
    // fixed for this version.
    if (rest.left() >= 2) {
        rest.skip(1);
        if (const uint32_t tag = read_tag(rest, own_file ? "[RealAudio] FourCC" : "Audio FourCC");
            tag != fourcc("lpcJ"))
            mp_msg(MSGT_DEMUX, MSGL_WARN, "%s with FourCC %8x, please report to Tovarin developers\n",
                   own_file ? "[RealAudio] Version 3" : "Version 3 audio", tag);
    }
    header.codec = RA_144;
    header.channels = 1;
    header.samplerate = 8000;
    header.frame_size = 240;
}

void read_later_version(byte_reader& bytes, real_audio_header& header) {
    const bool fifth = header.version == 5;
    bytes.skip(16);  // the same again, and sizes
    header.flavor = bytes.be16();
    // Held to 16 bits, so that it fits an int and the wave header's block size, which block_align
    // may fill from it.
    header.coded_frame_size = int(std::min<uint32_t>(bytes.be32(), 0xFFFF));
    bytes.skip(4);
    // Stored per minute: 120000 becomes 2000 bytes a second.
    header.byte_rate = bytes.be32() / 60.0;
    bytes.skip(4);
    header.sub_packet_h = bytes.be16();
    header.frame_size = bytes.be16();
    header.sub_packet_size = bytes.be16();
    bytes.skip(fifth ? 8 : 2);
    header.samplerate = bytes.be16();
    bytes.skip(2);
    header.bits = bytes.be16();
    header.channels = bytes.be16();
    // Version 5 has the two tags bare, earlier ones put a length byte before each. The interleaver
    // comes first in both.
    header.interleaver = fifth ? bytes.le32() : read_tag(bytes, "[RealAudio] Interleaver Id");
    header.codec = fifth ? bytes.le32() : read_tag(bytes, "[RealAudio] FourCC");
    if (header.codec == fourcc("lpcJ")) header.codec = RA_144;
}

void read_extra(byte_reader& bytes, real_audio_header& header) {
    bytes.skip(header.version == 5 ? 4 : 3);
    const uint32_t size = bytes.be32();
    // The bound also keeps the size within the 16 bits of `cbSize` in describe. Failing the reader
    // is how the caller learns of it.
    if (size > 0xFFFF) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Extradata too big (%d)\n", int(size));
        return bytes.fail();
    }
    auto extra = bytes.bytes(size);
    if (header.is_aac() && !extra.empty()) extra = extra.subspan(1);  // says what kind of description follows
    header.extra.assign(extra.begin(), extra.end());
}

void report_own_file(const real_audio_header& header) {
    mp_msg(MSGT_DEMUX, MSGL_V,
           "[RealAudio] File version: %d\n[RealAudio] Flavor: %d\n[RealAudio] Coded frame size: %d\n"
           "[RealAudio] Sub packet h: %d\n[RealAudio] Frame size: %d\n[RealAudio] Sub packet size: %d\n"
           "[RealAudio] %d channel, %d bit, %dHz\n",
           header.version, header.flavor, header.coded_frame_size, header.sub_packet_h, header.frame_size,
           header.sub_packet_size, header.channels, header.bits, header.samplerate);
    const char* name = header.codec == RA_144   ? "14_4"
                       : header.codec == RA_288 ? "28_8"
                       : header.codec == SIPR   ? "SIPR"
                       : header.codec == DNET   ? "DNET -> AC3"
                                                : nullptr;
    if (name)
        mp_msg(MSGT_DEMUX, MSGL_V, "Audio: %s\n", name);
    else
        mp_msg(MSGT_DEMUX, MSGL_V, "Audio: Unknown (%d)\n", int(header.codec));
}

void report_in_container(const real_audio_header& header) {
    mp_msg(MSGT_DEMUX, MSGL_V,
           "Found audio stream!\nversion: %d\ncoded_frame_size: %d\nsub_packet_h: %d\nframe_size: %d\n"
           "sub_packet_size: %d\nsamplerate: %d, channels: %d\n",
           header.version, header.coded_frame_size, header.sub_packet_h, header.frame_size, header.sub_packet_size,
           header.samplerate, header.channels);
    // The tag was read in little-endian order, so its bytes in memory are the letters in order.
    // Nothing ends them, hence the "%.4s".
    const auto* letters = reinterpret_cast<const char*>(&header.codec);
    if (header.codec == DNET) mp_msg(MSGT_DEMUX, MSGL_V, "Audio: DNET -> AC3\n");
    if (!codec_id(header.codec)) mp_msg(MSGT_DEMUX, MSGL_V, "Audio: Unknown (%.4s)\n", letters);
    mp_msg(MSGT_DEMUX, MSGL_V, "audio fourcc: %.4s (%x)\n", letters, header.codec);
}

}  // namespace

// Always returns a header; a header cut short shows only in the failed state of `bytes`. Texts are
// read only from a file of its own, codec data only inside a container.
real_audio_header read_real_audio_header(demuxer_t& demuxer, byte_reader& bytes, real_audio_place place) {
    real_audio_header header;
    header.version = bytes.be16();
    if (header.version == 3) {
        read_version_3(demuxer, bytes, header, place == real_audio_place::own_file);
    } else {
        read_later_version(bytes, header);
        if (place == real_audio_place::own_file) {
            bytes.skip(3);
            read_texts(demuxer, bytes);
        } else if (header.codec == COOK || header.codec == ATRAC || header.codec == SIPR || header.is_aac()) {
            read_extra(bytes, header);
        }
    }
    // Replaces what the header said. With blocks of 20 bytes, 1000 bytes a second make 50 blocks.
    if (header.codec == RA_144) header.byte_rate = 1000;
    if (is_known_sipr(header)) header.byte_rate = sipr_flavors[header.flavor].byte_rate;
    if (place == real_audio_place::own_file)
        report_own_file(header);
    else
        report_in_container(header);
    return header;
}

// The order of the tests matters: a SIPR track of flavor 3 has blocks of 20 bytes even if its
// interleaver is "genr". Only an unknown flavor goes on to the sizes in the header.
int real_audio_header::block_align() const {
    if (codec == RA_144) return 20;
    if (is_known_sipr(*this)) return sipr_flavors[flavor].packet_size;
    if (interleaver == fourcc("genr")) return sub_packet_size;
    return codec == RA_288 || codec == COOK || codec == ATRAC || codec == SIPR ? coded_frame_size : frame_size;
}

// Needs a known codec and, where the interleaver is a known one, sizes that make a valid layout.
bool real_audio_header::is_playable() const {
    return codec_id(codec) != AV_CODEC_ID_NONE && (!interleaver_of(interleaver) || layout());
}

std::optional<real_audio_layout> real_audio_header::layout() const {
    const auto kind = interleaver_of(interleaver);
    if (!kind) return {};
    const real_audio_layout result{*kind, sub_packet_h, frame_size, sub_packet_size, coded_frame_size, block_align()};
    return result.is_valid() ? std::optional(result) : std::nullopt;
}

void real_audio_header::describe(sh_audio_t& sh) const {
    // Both AAC tags become one, and DNET becomes 0x2000, a format for which ds_parse opens the
    // AC-3 parser.
    sh.format = is_aac() ? fourcc("MP4A") : codec == DNET ? 0x2000 : codec;
    sh.av_codec = codec_id(codec);
    sh.needs_parsing = codec == DNET;  // its frames differ in size, the packets don't
    sh.channels = channels;
    sh.samplerate = samplerate;
    sh.i_bps = int(byte_rate);
    // Room for the codec data is made together with the header, so the copy below must come after
    // it.
    sh.wf.make(extra.size()) = {.wFormatTag = uint16_t(sh.format),
                                .nChannels = uint16_t(channels),
                                .nSamplesPerSec = uint32_t(samplerate),
                                .nAvgBytesPerSec = uint32_t(byte_rate),
                                .nBlockAlign = uint16_t(block_align()),
                                .wBitsPerSample = uint16_t(bits),
                                .cbSize = uint16_t(extra.size())};
    std::ranges::copy(extra, sh.wf.extra());
    if (mp_msg_test(MSGT_DEMUX, MSGL_V)) print_wave_header(sh.wf, MSGL_V);
}

// Swaps each pair in place: 1 2 3 4 5 becomes 2 1 4 3 5, the odd last byte staying put. A second
// call would undo it, and clones that share the memory see the change.
void restore_byte_order(const real_audio_header& header, demux_packet_t& packet) {
    if (header.codec != DNET) return;
    for (int i = 0; i + 1 < packet.len; i += 2) std::swap(packet.buffer[i], packet.buffer[i + 1]);
}
