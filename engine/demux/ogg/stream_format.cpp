// Xiph's own mappings: Vorbis, Opus, Speex and FLAC.
#include "engine/demux/ogg/stream_format.h"

#include <tremor/ivorbiscodec.h>

#include <algorithm>
#include <climits>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/headers/xiph_lacing.h"
#include "engine/demux/sound/flac_frames.h"

namespace {

using packet_bytes = ogg_stream_format::packet_bytes;

// VORBIS_MARK_SIZE counts the type byte in front of "vorbis", and FLAC_PREFIX_SIZE counts what
// stands in front of the native "fLaC" mark when a packet has "FLAC" at offset 1.
constexpr size_t VORBIS_MARK_SIZE = 7, OPUS_MARK_SIZE = 8, OPUS_HEADER_SIZE = 19, SPEEX_HEADER_SIZE = 80,
                 FLAC_PREFIX_SIZE = 9, FLAC_STREAM_INFO_SIZE = 34;

// The size is tested first, so a packet too short for the mark gives false and is never read past
// its end.
bool has_at(packet_bytes packet, size_t offset, std::string_view mark) {
    return packet.size() >= offset + mark.size() && !memcmp(packet.data() + offset, mark.data(), mark.size());
}

// The result borrows the bytes, so the packet must outlive it. The cast is there because
// ogg_packet has a pointer to mutable data. `first` must be set for the Vorbis identification
// header, which the library refuses without b_o_s.
ogg_packet as_ogg_packet(packet_bytes packet, bool first = false) {
    return {.packet = const_cast<uint8_t*>(packet.data()), .bytes = long(packet.size()), .b_o_s = first};
}

sh_audio_t sound_of(uint32_t format, AVCodecID codec) {
    sh_audio_t sh;
    sh.format = format;
    sh.av_codec = codec;
    return sh;
}

// Expects sh.format to be set, as it becomes the wave tag. A rate above INT_MAX is capped in
// sh.samplerate, where it would turn negative, while wf keeps it as it is. A negative byte rate
// becomes 0.
void fill_wave_format(sh_audio_t& sh, uint32_t samplerate, int channels, int bytes_per_second, packet_bytes setup) {
    sh.samplerate = int(std::min<uint32_t>(samplerate, INT_MAX));
    sh.channels = channels;
    sh.i_bps = std::max(bytes_per_second, 0);
    // cbSize has 16 bits, so 65535 bytes is the most that can follow the structure. A larger setup
    // goes to codecdata instead, and cbSize is then 0.
    const bool fits = setup.size() <= UINT16_MAX;  // comments with a cover don't
    sh.wf.make(fits ? setup.size() : 0) = {.wFormatTag = uint16_t(sh.format),
                                           .nChannels = uint16_t(channels),
                                           .nSamplesPerSec = samplerate,
                                           .nAvgBytesPerSec = uint32_t(sh.i_bps),
                                           .nBlockAlign = 0,
                                           .wBitsPerSample = 16,
                                           .cbSize = uint16_t(fits ? setup.size() : 0)};
    if (fits)
        std::ranges::copy(setup, sh.wf.extra());
    else
        sh.codecdata.assign(setup.begin(), setup.end());
}

// Null after a message when one is broken.
std::shared_ptr<vorbis_info> parse_vorbis_headers(const std::vector<std::vector<uint8_t>>& headers) {
    // The deleter has to clear before it deletes, as the library hangs memory of its own on the
    // structure. It also runs when a broken header resets the pointer below.
    std::shared_ptr<vorbis_info> info(new vorbis_info, [](vorbis_info* used) {
        vorbis_info_clear(used);
        delete used;
    });
    vorbis_info_init(info.get());
    vorbis_comment comments;
    vorbis_comment_init(&comments);
    // Needs all three headers, in their order, since the library reads the later ones by what the
    // earlier ones set up. A failure empties `info`, which ends the loop but still lets the
    // comments be cleared.
    for (int number = 0; number < 3 && info; number++) {
        ogg_packet packet = as_ogg_packet(headers[number], number == 0);
        mp_msg(MSGT_DEMUX, MSGL_V, "fixup_vorbis_wf: i=%d, size=%ld\n", number, packet.bytes);
        if (const int code = vorbis_synthesis_headerin(info.get(), &comments, &packet); code < 0) {
            mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DEMUX_OGG: header n. %d broken! len=%ld, code: %d\n", number, packet.bytes,
                   code);
            info = nullptr;
        }
    }
    vorbis_comment_clear(&comments);
    return info;
}

// Its first byte tells the length of its frames, and mostly their number.
double opus_samples(packet_bytes packet) {
    // The upper five bits choose the frame length in samples at 48 kHz, the lower two how many
    // frames there are. For 0xFC, kind is 31 and step 3, so a frame has 120 << 3 = 960 samples,
    // and the low bits 0 mean a single one.
    const int kind = packet[0] >> 3, step = kind & 3;
    const int frame = kind >= 16 ? 120 << step : kind >= 12 ? 480 << (step & 1) : step == 3 ? 2880 : 480 << step;
    switch (packet[0] & 3) {
        case 0:
            return frame;
        case 3:
            // Here the second byte has the number of frames in its low six bits. Without that byte
            // the length can't be told.
            return packet.size() > 1 ? frame * (packet[1] & 0x3F) : 0;
        default:
            return 2 * frame;
    }
}

// Packs the three headers into one block: the number of packets less one, the sizes of the first
// two, then all the data. The third needs no size because it reaches to the end of the block.
std::vector<uint8_t> laced(const std::vector<std::vector<uint8_t>>& headers) {
    std::vector<uint8_t> block = {2};
    store_ughvlc(block, headers[0].size());
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_ogg, offset after 1st len = %zu\n", block.size());
    store_ughvlc(block, headers[1].size());
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_ogg, offset after 2nd len = %zu\n", block.size());
    for (int number = 0; const auto& header : headers) {
        mp_msg(MSGT_DEMUX, MSGL_V, "demux_ogg, i=%d, bytes: %zu, offset: %zu\n", number++, header.size(), block.size());
        block.insert(block.end(), header.begin(), header.end());
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_ogg, extradata size: %zu\n", block.size());
    return block;
}

}  // namespace

// Only finds out the mapping and the codec. Rate and wave format of Xiph's mappings come from
// take_header(), which therefore needs this same packet again. The marks are tried before the two
// other readers, which fill in this object themselves; if both decline, the mapping stays unknown.
ogg_stream_format::ogg_stream_format(packet_bytes packet, int index) {
    if (has_at(packet, 1, "vorbis")) {
        mapping = ogg_mapping::vorbis;
        codec_name = "Vorbis";
        audio = sound_of(fourcc("vrbs"), AV_CODEC_ID_VORBIS);
    } else if (has_at(packet, 0, "OpusHead") && packet.size() >= OPUS_HEADER_SIZE) {
        mapping = ogg_mapping::opus;
        codec_name = "Opus";
        audio = sound_of(fourcc("opus"), AV_CODEC_ID_OPUS);
    } else if (has_at(packet, 0, "Speex") && packet.size() >= SPEEX_HEADER_SIZE) {
        mapping = ogg_mapping::speex;
        codec_name = "Speex";
        audio = sound_of(fourcc("spx "), AV_CODEC_ID_SPEEX);
    } else if (has_at(packet, 0, "fLaC") || has_at(packet, 1, "FLAC")) {
        mapping = ogg_mapping::flac;
        codec_name = packet[0] == 'f' ? "FLAC" : "FLAC, try 2";
        audio = sound_of(fourcc("fLaC"), AV_CODEC_ID_FLAC);
    } else if (!read_directshow_header(*this, packet, index) && !read_ogm_header(*this, packet, index)) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Ogg stream %d is of an unknown type\n", index);
    }
}

bool ogg_stream_format::is_header(packet_bytes packet) const {
    if (mapping == ogg_mapping::opus) return has_at(packet, 0, "OpusHead") || has_at(packet, 0, "OpusTags");
    // Only the first Speex header has a mark. Those after it are known by the count that
    // read_speex_header() keeps, so is_header() and take_header() must be called in turn, packet
    // by packet.
    if (mapping == ogg_mapping::speex)
        return speex_headers_left_ || (has_at(packet, 0, "Speex") && packet.size() >= SPEEX_HEADER_SIZE);
    // A FLAC frame begins with a sync code whose first byte is 0xFF, which no header here starts
    // with. For the rest, an odd first byte means a header: Vorbis numbers them 1, 3 and 5, and
    // its sound packets are even.
    return mapping == ogg_mapping::flac ? packet[0] != 0xFF : packet[0] & 1;
}

void ogg_stream_format::take_header(packet_bytes packet) {
    if (mapping == ogg_mapping::opus) return read_opus_header(packet);
    if (mapping == ogg_mapping::speex) return read_speex_header(packet);
    if (mapping == ogg_mapping::flac) return read_flac_blocks(packet);
    if (has_at(packet, 0, "\3vorbis") && comments.empty())
        comments.assign(packet.begin() + VORBIS_MARK_SIZE, packet.end());
    // They are numbered 1, 3 and 5. One that comes twice would stand in the place of the next.
    if (is_complete() || packet[0] != 2 * vorbis_headers.size() + 1) return;
    vorbis_headers.emplace_back(packet.begin(), packet.end());
    // Runs once, when the third header has come, because later ones return above.
    if (is_complete()) fixup_vorbis_wf();
}

double ogg_stream_format::length_of(packet_bytes packet) {
    switch (mapping) {
        case ogg_mapping::vorbis: {
            // Blocks overlap by half: a packet completes the samples between its middle and that of the one before.
            ogg_packet wrapped = as_ogg_packet(packet);
            // Without usable headers there is no block size to ask for, and the length is 0.
            const long block = vorbis_ ? vorbis_packet_blocksize(vorbis_.get(), &wrapped) : 0;
            // Returns before previous_block_ changes, so a packet that isn't sound doesn't disturb
            // the overlap of its neighbours.
            if (block <= 0) return 0;
            // A block of 256 followed by one of 2048 completes (256 + 2048) / 4 = 576 samples. The
            // first packet after restart() has no predecessor and gives 0.
            const long previous = std::exchange(previous_block_, block);
            return previous ? double(previous + block) / 4 : 0;
        }
        case ogg_mapping::opus:
            return opus_samples(packet);
        case ogg_mapping::speex:
            return speex_packet_samples_;
        case ogg_mapping::flac: {
            const auto frame = parse_flac_frame(packet);
            return frame ? frame->samples : 0;
        }
        default:
            // A video packet counts as at least one granule, a frame, even if it tells no length.
            // Sound and text may stay at 0.
            return double(std::max<uint64_t>(split_ogm_packet(packet).length, bool(video)));
    }
}

void ogg_stream_format::read_opus_header(packet_bytes packet) {
    if (has_at(packet, 0, "OpusTags")) return comments.assign(packet.begin() + OPUS_MARK_SIZE, packet.end());
    // Keeps the reads at offsets 9 and 10 inside the packet.
    if (packet.size() < OPUS_HEADER_SIZE) return;
    rate = 48000;  // always; the header tells what went into the encoder
    lead_in = byte_reader(packet.subspan(10)).le16();
    fill_wave_format(*audio, 48000, packet[9], 0, packet);
}

// The header says how many more follow the comments.
void ogg_stream_format::read_speex_header(packet_bytes packet) {
    // Tested first, as the packets after the main header have no mark. The first of them gives the
    // comments, the others are only counted off.
    if (speex_headers_left_) {
        if (comments.empty()) comments.assign(packet.begin(), packet.end());
        speex_headers_left_--;
        return;
    }
    const auto field = [&](size_t offset) { return byte_reader(packet.subspan(offset)).le32(); };
    // The bit rate is read as signed: -1 / 8 gives 0, and lower values are raised to 0 by
    // fill_wave_format().
    fill_wave_format(*audio, field(36), uint16_t(field(48)), int32_t(field(52)) / 8, packet);
    rate = field(36);
    // Samples in a frame times frames in a packet, where 0 frames count as one: 160 and 0 give
    // 160. The product is a double, so two large fields can't overflow.
    speex_packet_samples_ = double(field(56)) * std::max(field(64), 1u);
    // One for the comments plus the extra headers: 2 extra ones give 3. The cap of 16 keeps a
    // damaged field from passing a long run of sound off as headers.
    speex_headers_left_ = 1 + int(std::min(field(68), 16u));
}

void ogg_stream_format::read_flac_blocks(packet_bytes packet) {
    constexpr int STREAM_INFO = 0, COMMENTS = 4;
    byte_reader blocks(packet);
    // Leaves the reader at the native "fLaC" mark, which the next line skips. A packet with
    // neither mark starts directly with a metadata block.
    if (has_at(packet, 1, "FLAC")) blocks.skip(FLAC_PREFIX_SIZE);
    if (has_at(blocks.rest(), 0, "fLaC")) blocks.skip(4);
    while (blocks.left()) {
        // The top bit only flags the last block. It is masked off, as the loop ends with the
        // packet's data.
        const int type = blocks.u8() & 0x7F;
        const packet_bytes block = blocks.bytes(blocks.be24());
        if (type == COMMENTS) comments.assign(block.begin(), block.end());
        if (type != STREAM_INFO || block.size() != FLAC_STREAM_INFO_SIZE) continue;
        // Twenty bits of rate, three of channels less one, then the sample size. 0x0AC442F0 gives
        // 0xAC44 = 44100 Hz and 1 + 1 = 2 channels.
        const uint32_t fields = byte_reader(block.subspan(10)).be32();
        rate = fields >> 12;
        fill_wave_format(*audio, fields >> 12, (fields >> 9 & 7) + 1, 0, block);
    }
}

void ogg_stream_format::fixup_vorbis_wf() {
    // May be null. The wave format is filled all the same, but length_of() then returns 0 for each
    // packet.
    vorbis_ = parse_vorbis_headers(vorbis_headers);
    byte_reader identification(vorbis_headers[0]);
    identification.skip(VORBIS_MARK_SIZE + 4);
    const int channels = identification.u8();
    const uint32_t samplerate = identification.le32();
    const auto bit_rate = [&] { return std::max(int32_t(identification.le32()), 0); };
    // The three calls read one after the other from the same reader, so the order of these
    // variables is the order of the fields.
    const int most = bit_rate(), nominal = bit_rate(), least = bit_rate();
    // Takes the first rate that makes at least one byte per second: with most 0 and nominal 128000
    // it is 16000.
    const int bytes_per_second = (most >= 8 ? most : nominal >= 8 ? nominal : least) / 8;
    rate = samplerate;
    fill_wave_format(*audio, samplerate, channels, bytes_per_second, laced(vorbis_headers));
    mp_msg(
        MSGT_DEMUX, MSGL_V,
        "demux_ogg, vorbis stream features are: channels: %d, srate: %d, bitrate: %d, max: %u, nominal: %u, min: %u\n",
        channels, audio->samplerate, bytes_per_second, most, nominal, least);
}
