// The description of a sound track as our header.
#include <algorithm>
#include <bit>
#include <climits>

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/headers/xiph_lacing.h"
#include "engine/demux/mov/esds.h"
#include "engine/demux/mov/mov.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff.h"

namespace mov {

namespace {

// Builds the sound header from a track's sample description. gen_sh_audio runs the steps on one
// sound_reader: the fixed fields, then the atoms behind them, then the naming of plain samples,
// and last the wave header. Each step may overrule what an earlier one put into sh, bits or
// track.packing, so their order decides which source wins. The packing outlives this work, since
// indexing the track uses it to cut chunks into packets.
constexpr size_t SHORTEST_DESCRIPTION = 26;
constexpr int aac_rates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};

// Codecs older than the fields that would tell it; bytes are those of one channel.
constexpr struct {
    uint32_t format;
    sound_packing packing;
} old_packings[] = {
    {fourcc("ima4"), {64, 34}}, {fourcc("MAC3"), {6, 2}}, {fourcc("MAC6"), {6, 1}}, {fourcc("agsm"), {160, 33}}};

// Speakers by the number of their layout, where they aren't those that are usual for so many channels. Layouts whose
// channels come in another order than in a WAVE file's are left out.
constexpr struct {
    uint16_t layout;
    uint64_t speakers;
} named_layouts[] = {{115, AV_CH_LAYOUT_4POINT0}, {125, AV_CH_LAYOUT_6POINT1}, {126, AV_CH_LAYOUT_7POINT1_WIDE_BACK},
                     {131, AV_CH_LAYOUT_2_1},     {133, AV_CH_LAYOUT_2POINT1}, {136, AV_CH_LAYOUT_3POINT1},
                     {137, AV_CH_LAYOUT_4POINT1}};

// From a "chan" atom. 0 when it doesn't name them.
uint64_t read_speakers(byte_reader layout) {
    // The first two are whole tags. The last is the highest label that has a bit in a WAVE mask,
    // where label n stands for bit n - 1.
    constexpr uint32_t ONE_BY_ONE = 0, AS_MASK = 1 << 16, LAST_OF_MASK = 18;
    layout.skip(4);
    const uint32_t tag = layout.be32(), mask = layout.be32(), count = layout.be32();
    uint64_t speakers = tag == AS_MASK ? mask : 0;
    // The upper half of a tag is the number of the layout and the lower half the count of
    // channels: 0x00730004 is layout 115 with 4 channels.
    for (const auto& [number, named] : named_layouts)
        if (number == tag >> 16) speakers = named;
    for (uint32_t i = 0; tag == ONE_BY_ONE && i < count && !layout.failed(); i++) {
        const uint32_t label = layout.be32(), speaker = label && label <= LAST_OF_MASK ? 1u << (label - 1) : 0;
        // `speakers` is a sum of lower bits, so a new bit exceeds it only if it lies above them
        // all. Labels 1, 2, 3 add up to 1 + 2 + 4 = 7, while 2 followed by 1 compares 1 with 2 and
        // gives up. A label without a bit yields 0 and ends here as well.
        if (speaker <= speakers) return 0;  // it has no speaker, or comes in another order
        speakers |= speaker;
        layout.skip(16);
    }
    return speakers;
}

// Working state for one track, on top of references to the header and track being filled. Samples
// are taken as 16 bits and big-endian until a field or atom says otherwise, and speakers of 0
// means that no layout was named.
struct sound_reader {
    sh_audio_t& sh;
    mov_track_t& track;
    int bits = 16;
    bool little_endian = false;
    uint64_t speakers = 0;

    byte_reader read_fields();
    void read_version_2(byte_reader& bytes);
    void correct_rate();
    void read_vorbis(byte_reader setup);
    void read_aac(byte_span setup);
    void read_descriptor(const esds_t& esds);
    void read_opus(byte_reader body);
    void read_atoms(byte_reader atoms, bool in_wave);
    void name_plain_samples();
    void make_wave_header();
};

// Gives the atoms behind them.
byte_reader sound_reader::read_fields() {
    // gen_sh_audio has checked the size, so the first 8 bytes are there to be dropped.
    byte_reader bytes(track.desc_data.subspan(8));
    const int version = bytes.be16();
    bytes.skip(6);
    sh.channels = bytes.be16();
    bits = bytes.be16();
    bytes.skip(4);
    sh.samplerate = bytes.be16();
    // The rate is a fixed-point number of 16.16 bits; this passes over its fraction.
    bytes.skip(2);
    // The two AMR codecs have a fixed rate and a single channel, so the fields are overruled.
    if (track.fourcc == fourcc("samr") || track.fourcc == fourcc("sawb")) {
        sh.channels = 1;
        // Version 2 carries its rate as a floating-point number further on, so only the older
        // fields need correcting.
        sh.samplerate = track.fourcc == fourcc("samr") ? 8000 : 16000;
    } else if (version < 2) {
        correct_rate();
    }
    if (version == 1) {
        const uint32_t samples = bytes.be32(), packet = bytes.be32(), frame = bytes.be32(), sample = bytes.be32();
        mp_msg(MSGT_DEMUX, MSGL_V, "Audio header: samp/pack=%u bytes/pack=%u bytes/frame=%u bytes/samp=%u  \n", samples,
               packet, frame, sample);
        // The bytes of a frame cover all channels, those of a packet just one. Stereo ima4 has 64
        // samples, 34 bytes per packet and 68 per frame, and 68 is what a packing needs. Zeros are
        // refused because packing.samples is a divisor later.
        if (samples && frame) track.packing = {samples, frame};
    } else if (version > 1) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: version %d sound atom may not parse correctly!\n", version);
        if (version > 2)
            mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: unknown sound atom version (%d); may not work!\n", version);
        read_version_2(bytes);
    }
    // Comes after version 2 has replaced the count, whose 32 bits may turn negative as an int.
    // Later products with the channels rely on the range 1 to 64.
    if (sh.channels < 1 || sh.channels > 64) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: unable to determine audio channels, assuming 2 (got %d)\n", sh.channels);
        sh.channels = 2;
    }
    return bytes;
}

// Takes the reader by reference so that read_fields goes on behind these fields, where the atoms
// start.
void sound_reader::read_version_2(byte_reader& bytes) {
    enum { FLOAT = 1, BIG_ENDIAN_SAMPLES = 2, SIGNED = 4 };
    bytes.skip(4);
    const double rate = std::bit_cast<double>(bytes.be64());
    // Converting a double that doesn't fit an int is undefined, hence the bounds. A NaN fails the
    // first comparison and gives 0 too.
    sh.samplerate = rate > 0 && rate < 1e8 ? int(rate) : 0;
    sh.channels = int(bytes.be32());
    bytes.skip(4);
    bits = uint16_t(bytes.be32());
    const uint32_t flags = bytes.be32(), size = bytes.be32(), samples = bytes.be32();
    if (samples && size) track.packing = {samples, size};
    // The flags describe plain samples only. They are mapped to older codes, and
    // name_plain_samples then picks the codec from code, bits and byte order: 24 bits with just
    // SIGNED set become "twos" with little_endian, thus PCM_S24LE.
    if (sh.format != fourcc("lpcm")) return;
    little_endian = !(flags & BIG_ENDIAN_SAMPLES);
    if (flags & FLOAT)
        sh.format = bits == 64 ? fourcc("fl64") : fourcc("fl32");
    else
        sh.format = bits == 8 && !(flags & SIGNED) ? fourcc("raw ") : fourcc("twos");
}

// The field has only 16 bits, and some writers leave it empty.
void sound_reader::correct_rate() {
    // The field keeps the low 16 bits of a high rate: 96000 is stored as 96000 - 65536 = 30464. If
    // it matches the timescale in this way, or is 0, the timescale is taken for the rate.
    if (track.timescale > 0xFFFF && track.timescale < 1e6 &&
        (!sh.samplerate || sh.samplerate == uint16_t(track.timescale))) {
        sh.samplerate = int(track.timescale);
    } else if (sh.samplerate < 7000 && track.first_duration() > 1 && uint32_t(sh.samplerate) != track.timescale) {
        const uint32_t frames = uint32_t(sh.samplerate) / track.first_duration();
        if (frames != 43 && frames != 47 && frames != 31)
            mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: unable to determine audio samplerate, assuming 44.1kHz (got %u)\n",
                   frames);
        sh.samplerate = frames == 47 ? 48000 : frames == 31 ? 32000 : 44100;
    }
}

// Its three headers, each behind a 16-bit length; or laced already, as decoders take them.
void sound_reader::read_vorbis(byte_reader setup) {
    constexpr int FIRST_LENGTH = 30;
    sh.format = fourcc("vrbs");
    sh.av_codec = AV_CODEC_ID_VORBIS;
    // Reads from a copy, so the loop below still starts at this first length.
    if (byte_reader(setup).be16() != FIRST_LENGTH) return;
    const size_t whole = setup.left();
    // The braces make a single byte of value 2, the number of headers less one, not two bytes.
    std::vector<uint8_t> laced{2}, headers;
    for (int i = 0; i < 3; i++) {
        const size_t size = setup.be16(), offset = setup.position();
        const byte_span header = setup.bytes(size);
        if (setup.failed()) {
            mp_msg(MSGT_DEMUX, MSGL_FATAL,
                   "MOV: ERROR!, not enough vorbis extradata to read: offset = %zu, k=%d, size=%zu, len: %zu\n", offset,
                   i, size, whole);
            // Drops the caller's copy as well, so that no incomplete headers reach a decoder.
            return sh.codecdata.clear();
        }
        // The third size isn't stored, as that header takes up whatever remains.
        if (i < 2) store_ughvlc(laced, size);
        headers.insert(headers.end(), header.begin(), header.end());
    }
    laced.insert(laced.end(), headers.begin(), headers.end());
    sh.codecdata = std::move(laced);
    mp_msg(MSGT_DEMUX, MSGL_V, "demux_mov, vorbis extradata size: %zu\n", sh.codecdata.size());
}

void sound_reader::read_aac(byte_span setup) {
    constexpr unsigned PARAMETRIC_STEREO = 29;
    bit_reader fields(setup);
    const unsigned object = fields.get(5), rate = fields.get(4);
    fields.skip(4);
    // A draft gave the same number to MP3 with many channels.
    if (const unsigned next = fields.get(9); object == PARAMETRIC_STEREO && next & 0xC0 && !(next & 0x3F)) {
        sh.format = fourcc("m4a\x1D");
        sh.av_codec = AV_CODEC_ID_MP3ON4;
    } else if (object < 31 && rate < std::size(aac_rates) && sh.samplerate != 2 * aac_rates[rate]) {
        sh.samplerate = aac_rates[rate];
    }
}

// Copies the decoder's setup before looking at the type, because read_vorbis may replace or clear
// that copy. The bit rate turns from bits into bytes a second, 128000 into 16000, and
// make_wave_header overrules it for samples of a fixed size.
void sound_reader::read_descriptor(const esds_t& esds) {
    sh.i_bps = int(esds.avgBitrate / 8);
    sh.codecdata.assign(esds.decoderConfig.begin(), esds.decoderConfig.end());
    switch (esds.objectTypeId) {
        case 0x69:
        case 0x6B:
            sh.format = 0x55;
            break;
        case 0xA5:
            sh.format = 0x2000;
            break;
        case 0xA9:
            sh.format = 0x2001;
            break;
        case 0xDD:
            if (esds.decoderConfig.size() > 8) read_vorbis(byte_reader(esds.decoderConfig));
            break;
        case 0xE1:
            sh.format = fourcc("Qclp");
            sh.channels = 1;
            break;
        default:
            // Types without a case of their own come here, and their setup is read as that of AAC.
            if (!esds.decoderConfig.empty()) read_aac(esds.decoderConfig);
    }
}

// The header of Ogg Opus, but for its name and its byte order.
void sound_reader::read_opus(byte_reader body) {
    constexpr std::string_view NAME = "OpusHead\1";
    sh.samplerate = 48000;
    sh.codecdata.assign(NAME.begin(), NAME.end());
    body.skip(1);
    for (const size_t size : {1, 2, 4, 2}) {
        const byte_span number = body.bytes(size);
        sh.codecdata.insert(sh.codecdata.end(), number.rbegin(), number.rend());
    }
    // What is left consists of single bytes, which have no order to turn.
    sh.codecdata.insert(sh.codecdata.end(), body.rest().begin(), body.rest().end());
}

// The fixed fields must have been read, as atoms correct them. It calls itself for the contents of
// a "wave" atom, and in_wave keeps that to one level however deep a file nests them.
void sound_reader::read_atoms(byte_reader atoms, bool in_wave) {
    for (byte_span from = atoms.rest(); auto atom = next_chunk(atoms, chunk_layout::atom); from = atoms.rest()) {
        byte_reader& body = atom->body;
        // The atom with its size and name, which `body` leaves out: what was there before it, less
        // what remains after it.
        const byte_span whole = from.first(from.size() - atoms.left());
        switch (atom->id) {
            case fourcc("wave"):
                if (in_wave) break;
                mp_msg(MSGT_DEMUX, MSGL_V, "Audio extra header: len=%zu  fcc=0x%X\n", whole.size(), 0x77617665);
                // These decoders take the whole contents as their setup. The copy is made before
                // the inner atoms are read, so one of those can still replace it.
                if (sh.format == fourcc("QDM2") || sh.format == fourcc("QDMC") || sh.format == fourcc("spex"))
                    sh.codecdata.assign(body.rest().begin(), body.rest().end());
                read_atoms(body, true);
                break;
            case fourcc("enda"):
                // Only noted here; name_plain_samples applies it once all atoms are read.
                little_endian = body.be16();
                if (little_endian)
                    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found little endian PCM data, reversed fourcc:%04x\n",
                           __builtin_bswap32(sh.format));
                break;
            case fourcc("alac"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found alac atom (%zu)!\n", whole.size());
                // The rate stands in the last 4 of 28 bytes, so reading it also proves the atom
                // long enough. A shorter one leaves codecdata as it was.
                body.skip(24);
                if (const uint32_t rate = body.be32(); rate && rate < 1e8) sh.samplerate = int(rate);
                // `whole` and not `body`, since the ALAC decoder of FFmpeg expects the atom's size
                // and name in front: 8 + 28 = 36 bytes.
                if (!body.failed()) sh.codecdata.assign(whole.begin(), whole.end());
                break;
            case fourcc("esds"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found MPEG4 audio Elementary Stream Descriptor atom (%zu)!\n",
                       whole.size());
                if (const auto esds = mp4_parse_esds(body)) read_descriptor(*esds);
                break;
            case fourcc("chan"):
                // Kept until make_wave_header, since the codec may not be known yet.
                speakers = read_speakers(body);
                break;
            case fourcc("dOps"):
                read_opus(body);
                break;
            case fourcc("dfLa"):
                body.skip(8);  // up to the stream's information
                sh.codecdata.assign(body.rest().begin(), body.rest().end());
                break;
            case fourcc("damr"):
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found AMR audio atom damr (%zu)!\n", whole.size());
                if (const byte_span amr = body.bytes(9); !amr.empty())
                    mp_msg(MSGT_DEMUX, MSGL_V,
                           "mov: vendor: %c%c%c%c Version: %d\nMOV: Modes set: %02x%02x\n"
                           "MOV: Mode change period: %d Frames per sample: %d\n",
                           amr[0], amr[1], amr[2], amr[3], amr[4], amr[5], amr[6], amr[7], amr[8]);
                break;
            default:
                mp_msg(MSGT_DEMUX, MSGL_V, "MOV: Found unknown audio atom %s (%zu)!\n", code_text(atom->id).c_str(),
                       whole.size());
        }
    }
}

// Their code alone tells neither size nor byte order.
void sound_reader::name_plain_samples() {
    const auto either = [&](AVCodecID little, AVCodecID big) { return little_endian ? little : big; };
    // This code means little-endian by itself, with or without an "enda" atom.
    if (sh.format == fourcc("sowt")) little_endian = true;
    if (sh.format == fourcc("in24")) bits = 24;
    if (sh.format == fourcc("in32")) bits = 32;
    AVCodecID id = AV_CODEC_ID_NONE;
    switch (sh.format) {
        case fourcc("fl32"):
            id = either(AV_CODEC_ID_PCM_F32LE, AV_CODEC_ID_PCM_F32BE);
            break;
        case fourcc("fl64"):
            id = either(AV_CODEC_ID_PCM_F64LE, AV_CODEC_ID_PCM_F64BE);
            break;
        case fourcc("raw "):
        case fourcc("NONE"):
        case fourcc("twos"):
        case fourcc("sowt"):
        case fourcc("in24"):
        case fourcc("in32"):
            // Bits other than 8, 24 and 32 count as 16. With 8 there is no byte order, only a
            // sign, and "raw " is the unsigned kind.
            id = bits == 8    ? (sh.format == fourcc("raw ") ? AV_CODEC_ID_PCM_U8 : AV_CODEC_ID_PCM_S8)
                 : bits == 24 ? either(AV_CODEC_ID_PCM_S24LE, AV_CODEC_ID_PCM_S24BE)
                 : bits == 32 ? either(AV_CODEC_ID_PCM_S32LE, AV_CODEC_ID_PCM_S32BE)
                              : either(AV_CODEC_ID_PCM_S16LE, AV_CODEC_ID_PCM_S16BE);
            break;
        case fourcc("ulaw"):
        case fourcc("alaw"):
            id = mp_tag2codec_id(sh.format, true);
            break;
        default:
            return;
    }
    sh.av_codec = id;
    sh.format = mp_codec_id2tag(id, little_endian ? 0 : sh.format, true);
    // Taken back from the codec, so that the size and the codec agree; for "ulaw" and "alaw" this
    // gives 8 whatever the field held.
    bits = av_get_bits_per_sample(id);
    // Replaces a packing from the fixed fields. 16 bits in stereo give {1, 4}, and the 1 also
    // tells first_needed that decoding needn't begin a packet early.
    track.packing = {1, uint32_t(bits / 8 * sh.channels)};
}

// Comes last, because it copies the final rate, channels, bits and packing. The table of old
// codecs fills in only where the fields gave no packing.
void sound_reader::make_wave_header() {
    for (const auto& [format, packing] : old_packings)
        if (format == sh.format && !track.packing.bytes)
            track.packing = {packing.samples, packing.bytes * uint32_t(sh.channels)};
    const sound_packing& packing = track.packing;
    // Stereo ima4 is {64, 68}, so at 44100 it makes 68 * 44100 / 64 = 46856 bytes a second. The
    // product is formed in 64 bits and held to what an int can take.
    if (packing.bytes && track.samplesize)
        sh.i_bps =
            int(std::min<uint64_t>(uint64_t(packing.bytes) * uint32_t(sh.samplerate) / packing.samples, INT_MAX));
    // Codecs of less than 8 bits would come to 0 bytes here, so they leave samplesize alone.
    if (bits >= 8) sh.samplesize = bits / 8;
    // cbSize has 16 bits, so larger headers are left out of the wave header and stay in codecdata
    // only.
    const size_t extra = sh.av_codec == AV_CODEC_ID_VORBIS && sh.codecdata.size() <= 0xFFFF ? sh.codecdata.size() : 0;
    sh.wf.make(extra) = {.wFormatTag = 0,
                         .nChannels = uint16_t(sh.channels),
                         .nSamplesPerSec = uint32_t(sh.samplerate),
                         .nAvgBytesPerSec = uint32_t(sh.i_bps),
                         .nBlockAlign = uint16_t(packing.bytes),
                         .wBitsPerSample = uint16_t(bits),
                         .cbSize = uint16_t(extra)};
    std::copy_n(sh.codecdata.begin(), extra, sh.wf.extra());
    // The test is 0 for codecs whose samples have no exact size, so the speakers are named for PCM
    // and its like alone.
    if (av_get_exact_bits_per_sample(AVCodecID(sh.av_codec))) name_speakers(sh.wf, speakers);
}

}  // namespace

bool gen_sh_audio(sh_audio_t& sh, mov_track_t& track) {
    sh.format = track.fourcc;
    // The fields up to the 16-bit rate take 8 + 2 + 6 + 2 + 2 + 4 + 2 = 26 bytes. With fewer the
    // track has no usable header, and the file may be declined.
    if (track.desc_data.size() < SHORTEST_DESCRIPTION) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "MOV: broken (too small) sound atom!\n");
        return false;
    }
    // Codecs of Windows: "ms" and their tag.
    if (uint16_t(sh.format) == uint16_t(fourcc("ms  "))) sh.format = (sh.format >> 8 & 0xFF00) | sh.format >> 24;
    sound_reader reader{sh, track};
    // The argument is evaluated first, so the fixed fields are read before the atoms that correct
    // them.
    reader.read_atoms(reader.read_fields(), false);
    reader.name_plain_samples();
    // Such tags can come from a code like "ms" followed by the bytes 0x00 and 0x11, which gave
    // 0x11 above. It is set before make_wave_header, which copies bits into the header.
    if (sh.format == 0x2 || sh.format == 0x11) reader.bits = 4;
    reader.make_wave_header();
    mp_msg(MSGT_DEMUX, MSGL_V, "Audio bits: %d  chans: %d  rate: %d\n", reader.bits, sh.channels, sh.samplerate);
    mp_msg(MSGT_DEMUX, MSGL_V, "Fourcc: %s\n", code_text(track.fourcc).c_str());
    return true;
}

}  // namespace mov
