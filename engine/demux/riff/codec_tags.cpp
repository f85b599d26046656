// The tags by which our codec table knows streams that FFmpeg names by codec id.
#include "engine/demux/riff/codec_tags.h"

#include <array>
#include <cstring>
#include <span>
#include <string_view>

#include "engine/base/byte_reader.h"
#include "engine/demux/stheader.h"

namespace {

// One row serves both directions. Ids and tags may repeat within a table, and both searches take
// the first match, so the order of rows matters.
struct codec_tag {
    AVCodecID id;
    uint32_t tag;
};

// These win over whatever tag the container gives.
constexpr codec_tag mp_codecid_override_tags[] = {
    {AV_CODEC_ID_8SVX_EXP, MKTAG('8', 'e', 'x', 'p')},
    {AV_CODEC_ID_8SVX_FIB, MKTAG('8', 'f', 'i', 'b')},
    {AV_CODEC_ID_AAC, MKTAG('M', 'P', '4', 'A')},
    {AV_CODEC_ID_AAC_LATM, MKTAG('M', 'P', '4', 'L')},
    {AV_CODEC_ID_AC3, 0x2000},
    {AV_CODEC_ID_ADPCM_IMA_EA_SEAD, MKTAG('S', 'E', 'A', 'D')},
    {AV_CODEC_ID_ADPCM_IMA_AMV, MKTAG('A', 'M', 'V', 'A')},
    {AV_CODEC_ID_DTS, 0x2001},
    {AV_CODEC_ID_DVVIDEO, MKTAG('d', 'v', 's', 'd')},
    {AV_CODEC_ID_EAC3, MKTAG('E', 'A', 'C', '3')},
    {AV_CODEC_ID_ESCAPE124, MKTAG('E', '1', '2', '4')},
    {AV_CODEC_ID_ESCAPE130, MKTAG('E', '1', '3', '0')},
    {AV_CODEC_ID_FLV1, MKTAG('F', 'L', 'V', '1')},
    {AV_CODEC_ID_G729, MKTAG('G', '7', '2', '9')},
    {AV_CODEC_ID_H264, MKTAG('H', '2', '6', '4')},
    {AV_CODEC_ID_MP3, 0x55},
    {AV_CODEC_ID_MPEG4, MKTAG('M', 'P', '4', 'V')},
    {AV_CODEC_ID_PAF_AUDIO, MKTAG('P', 'A', 'F', 'A')},
    {AV_CODEC_ID_PAF_VIDEO, MKTAG('P', 'A', 'F', 'V')},
    {AV_CODEC_ID_PCM_BLURAY, MKTAG('B', 'P', 'C', 'M')},
    {AV_CODEC_ID_PCM_F32BE, MKTAG('f', 'l', '3', '2')},
    {AV_CODEC_ID_PCM_F32LE, 0x3},
    {AV_CODEC_ID_PCM_S8, MKTAG('t', 'w', 'o', 's')},
    {AV_CODEC_ID_PCM_U8, 0x1},
    {AV_CODEC_ID_PCM_S16BE, MKTAG('t', 'w', 'o', 's')},
    {AV_CODEC_ID_PCM_S16LE, 0x1},
    {AV_CODEC_ID_PCM_S24BE, MKTAG('i', 'n', '2', '4')},
    {AV_CODEC_ID_PCM_S24LE, 0x1},
    {AV_CODEC_ID_PCM_S32BE, MKTAG('i', 'n', '3', '2')},
    {AV_CODEC_ID_PCM_S32LE, 0x1},
    {AV_CODEC_ID_MP2, 0x50},
    {AV_CODEC_ID_MPEG2VIDEO, MKTAG('M', 'P', 'G', '2')},
    {AV_CODEC_ID_TRUEHD, MKTAG('T', 'R', 'H', 'D')},
};

// Audio tags that are asked before FFmpeg's tables. Some rows only matter when reading a tag: DTS
// and EAC3 get their outgoing tag from the override table, so 0x86 and 0xA7FB87AF here just lead
// back to the id. In the other direction 0x50 never comes back as layer 1, since the override
// table is searched first and gives MP2.
constexpr codec_tag mp_wav_tags[] = {
    {AV_CODEC_ID_ADPCM_4XM, MKTAG('4', 'X', 'M', 'A')},
    {AV_CODEC_ID_ADPCM_ADX, MKTAG('S', 'a', 'd', 'x')},
    {AV_CODEC_ID_ADPCM_IMA_APC, MKTAG('A', 'P', 'C', 'A')},
    {AV_CODEC_ID_ADPCM_EA, MKTAG('A', 'D', 'E', 'A')},
    {AV_CODEC_ID_ADPCM_EA_R1, MKTAG('E', 'A', 'R', '1')},
    {AV_CODEC_ID_ADPCM_EA_R2, MKTAG('E', 'A', 'R', '2')},
    {AV_CODEC_ID_ADPCM_EA_R3, MKTAG('E', 'A', 'R', '3')},
    {AV_CODEC_ID_ADPCM_EA_MAXIS_XA, MKTAG('A', 'D', 'X', 'A')},
    {AV_CODEC_ID_ADPCM_IMA_EA_EACS, MKTAG('E', 'A', 'C', 'S')},
    {AV_CODEC_ID_ADPCM_IMA_ISS, MKTAG('A', 'I', 'S', 'S')},
    {AV_CODEC_ID_ADPCM_IMA_WS, MKTAG('A', 'I', 'W', 'S')},
    {AV_CODEC_ID_ADPCM_THP, MKTAG('T', 'H', 'P', 'A')},
    {AV_CODEC_ID_ADPCM_XA, MKTAG('P', 'S', 'X', 'A')},
    {AV_CODEC_ID_AMR_NB, 0x626E},
    {AV_CODEC_ID_ATRAC1, MKTAG('A', 'T', 'R', '1')},
    {AV_CODEC_ID_BINKAUDIO_DCT, MKTAG('B', 'A', 'U', '1')},
    {AV_CODEC_ID_BINKAUDIO_RDFT, MKTAG('B', 'A', 'U', '2')},
    {AV_CODEC_ID_BMV_AUDIO, MKTAG('B', 'M', 'V', 'A')},
    {AV_CODEC_ID_COOK, MKTAG('c', 'o', 'o', 'k')},
    {AV_CODEC_ID_DSICINAUDIO, MKTAG('D', 'C', 'I', 'A')},
    {AV_CODEC_ID_DTS, 0x86},
    {AV_CODEC_ID_EAC3, MKTAG('E', 'A', 'C', '3')},
    {AV_CODEC_ID_EAC3, 0xA7FB87AF},  // extensible records name it by a whole GUID, which begins so
    {AV_CODEC_ID_FFWAVESYNTH, MKTAG('F', 'F', 'W', 'S')},
    {AV_CODEC_ID_G723_1, MKTAG('7', '2', '3', '1')},
    {AV_CODEC_ID_INTERPLAY_DPCM, MKTAG('I', 'N', 'P', 'A')},
    {AV_CODEC_ID_MLP, MKTAG('M', 'L', 'P', ' ')},
    {AV_CODEC_ID_MP1, 0x50},  // as layer 2, which is far more common
    {AV_CODEC_ID_MP4ALS, MKTAG('A', 'L', 'S', ' ')},
    {AV_CODEC_ID_MUSEPACK7, MKTAG('M', 'P', 'C', ' ')},
    {AV_CODEC_ID_MUSEPACK8, MKTAG('M', 'P', 'C', '8')},
    {AV_CODEC_ID_NELLYMOSER, MKTAG('n', 'm', 'o', 's')},
    {AV_CODEC_ID_OPUS, MKTAG('o', 'p', 'u', 's')},
    {AV_CODEC_ID_PCM_LXF, MKTAG('P', 'L', 'X', 'F')},
    {AV_CODEC_ID_PCM_S16LE_PLANAR, MKTAG('1', '6', 'P', 'L')},
    {AV_CODEC_ID_QCELP, MKTAG('Q', 'c', 'l', 'p')},
    {AV_CODEC_ID_QDM2, MKTAG('Q', 'D', 'M', '2')},
    {AV_CODEC_ID_RA_144, MKTAG('1', '4', '_', '4')},
    {AV_CODEC_ID_RA_288, MKTAG('2', '8', '_', '8')},
    {AV_CODEC_ID_ROQ_DPCM, MKTAG('R', 'o', 'Q', 'A')},
    {AV_CODEC_ID_SHORTEN, MKTAG('s', 'h', 'r', 'n')},
    {AV_CODEC_ID_SPEEX, MKTAG('s', 'p', 'x', ' ')},
    {AV_CODEC_ID_TTA, MKTAG('T', 'T', 'A', '1')},
    {AV_CODEC_ID_TWINVQ, MKTAG('T', 'W', 'I', '2')},
    {AV_CODEC_ID_ADPCM_VIMA, MKTAG('V', 'I', 'M', 'A')},
    {AV_CODEC_ID_VMDAUDIO, MKTAG('V', 'M', 'D', 'A')},
    {AV_CODEC_ID_WAVPACK, MKTAG('W', 'V', 'P', 'K')},
    {AV_CODEC_ID_WESTWOOD_SND1, MKTAG('S', 'N', 'D', '1')},
    {AV_CODEC_ID_XAN_DPCM, MKTAG('A', 'x', 'a', 'n')},
};

// The counterpart for everything that isn't audio. It is asked ahead of FFmpeg's tables too, so a
// row here decides where both know the codec.
constexpr codec_tag mp_bmp_tags[] = {
    {AV_CODEC_ID_AMV, MKTAG('A', 'M', 'V', 'V')},
    {AV_CODEC_ID_ANM, MKTAG('A', 'N', 'M', ' ')},
    {AV_CODEC_ID_ANSI, MKTAG('T', 'X', 'T', '4')},
    {AV_CODEC_ID_AVS, MKTAG('A', 'V', 'S', ' ')},
    {AV_CODEC_ID_BETHSOFTVID, MKTAG('B', 'E', 'T', 'H')},
    {AV_CODEC_ID_BFI, MKTAG('B', 'F', 'I', 'V')},
    {AV_CODEC_ID_BMV_VIDEO, MKTAG('B', 'M', 'V', 'V')},
    {AV_CODEC_ID_C93, MKTAG('C', '9', '3', 'V')},
    {AV_CODEC_ID_CDGRAPHICS, MKTAG('C', 'D', 'G', 'R')},
    {AV_CODEC_ID_CDXL, MKTAG('C', 'D', 'X', 'L')},
    {AV_CODEC_ID_CMV, MKTAG('M', 'V', 'I', 'f')},
    {AV_CODEC_ID_DFA, MKTAG('C', 'D', 'F', 'A')},
    {AV_CODEC_ID_DNXHD, MKTAG('A', 'V', 'd', 'n')},
    {AV_CODEC_ID_DSICINVIDEO, MKTAG('D', 'C', 'I', 'V')},
    {AV_CODEC_ID_DXA, MKTAG('D', 'X', 'A', '1')},
    {AV_CODEC_ID_FLIC, MKTAG('f', 'l', 'i', 'c')},
    {AV_CODEC_ID_IDCIN, MKTAG('I', 'D', 'C', 'I')},
    {AV_CODEC_ID_INTERPLAY_VIDEO, MKTAG('I', 'N', 'P', 'V')},
    {AV_CODEC_ID_JV, MKTAG('F', 'F', 'J', 'V')},
    {AV_CODEC_ID_MAD, MKTAG('M', 'A', 'D', 'k')},
    {AV_CODEC_ID_MDEC, MKTAG('M', 'D', 'E', 'C')},
    {AV_CODEC_ID_MMVIDEO, MKTAG('M', 'M', 'V', ' ')},
    {AV_CODEC_ID_MOTIONPIXELS, MKTAG('M', 'V', 'I', '1')},
    {AV_CODEC_ID_MXPEG, MKTAG('M', 'X', 'P', 'G')},
    {AV_CODEC_ID_NUV, MKTAG('N', 'U', 'V', '1')},
    {AV_CODEC_ID_RL2, MKTAG('R', 'L', '2', 'V')},
    {AV_CODEC_ID_ROQ, MKTAG('R', 'o', 'Q', 'V')},
    {AV_CODEC_ID_RV10, MKTAG('R', 'V', '1', '0')},
    {AV_CODEC_ID_RV20, MKTAG('R', 'V', '2', '0')},
    {AV_CODEC_ID_RV30, MKTAG('R', 'V', '3', '0')},
    {AV_CODEC_ID_RV40, MKTAG('R', 'V', '4', '0')},
    {AV_CODEC_ID_SANM, MKTAG('S', 'A', 'N', 'M')},
    {AV_CODEC_ID_SVQ3, MKTAG('S', 'V', 'Q', '3')},
    {AV_CODEC_ID_TMV, MKTAG('t', 'm', 'v', '8')},
    {AV_CODEC_ID_TGV, MKTAG('f', 'V', 'G', 'T')},
    {AV_CODEC_ID_THP, MKTAG('T', 'H', 'P', 'V')},
    {AV_CODEC_ID_TIERTEXSEQVIDEO, MKTAG('T', 'S', 'E', 'Q')},
    {AV_CODEC_ID_TXD, MKTAG('T', 'X', 'D', 'V')},
    {AV_CODEC_ID_VP6A, MKTAG('V', 'P', '6', 'A')},
    {AV_CODEC_ID_VMDVIDEO, MKTAG('V', 'M', 'D', 'V')},
    {AV_CODEC_ID_WS_VQA, MKTAG('V', 'Q', 'A', 'V')},
    {AV_CODEC_ID_XAN_WC3, MKTAG('W', 'C', '3', 'V')},
};

// What readers call elementary MPEG streams, which bring no tag.
constexpr codec_tag elementary_tags[] = {
    {AV_CODEC_ID_MPEG1VIDEO, 0x10000001}, {AV_CODEC_ID_MPEG2VIDEO, 0x10000002}, {AV_CODEC_ID_MPEG4, 0x10000004},
    {AV_CODEC_ID_H264, 0x10000005},       {AV_CODEC_ID_PCM_DVD, 0x10001},
};

// 0 means that no row has the id, which lets callers go on to their next source. No row may
// therefore use 0 as its tag.
uint32_t tag_of(std::span<const codec_tag> table, AVCodecID id) {
    for (const codec_tag& row : table)
        if (row.id == id) return row.tag;
    return 0;
}

// The first row wins where codecs share a tag: in the override table 0x1 gives PCM_U8, though four
// more rows have it. This is why wave_codec_id settles tags 1 and 3 by sample size and doesn't
// bring them here.
AVCodecID id_of(std::span<const codec_tag> table, uint32_t tag) {
    for (const codec_tag& row : table)
        if (row.tag == tag) return row.id;
    return AV_CODEC_ID_NONE;
}

std::span<const codec_tag> own_tags(bool audio) {
    // The two arrays differ in length and so in type; the cast on one arm gives both a common
    // type. The spans look at static tables and stay valid after the return.
    return audio ? std::span<const codec_tag>(mp_wav_tags) : mp_bmp_tags;
}

// FFmpeg walks such a list up to a null pointer, so the last element must stay null. RIFF tables
// come before MOV ones, so a codec found in both gets its RIFF tag. The array is returned by
// value: its data() is good only within the expression that makes the call.
std::array<const AVCodecTag*, 3> common_tags(bool audio) {
    if (audio) return {avformat_get_riff_audio_tags(), avformat_get_mov_audio_tags(), nullptr};
    return {avformat_get_riff_video_tags(), avformat_get_mov_video_tags(), nullptr};
}

// A codec that no table has a tag for is known by its id.
constexpr uint32_t tag_of_id = 0x46000000, max_id = 0x1FFFF;

// Plain samples share their tags; the size tells them apart. Extensible records have the real tag further back.
AVCodecID wave_codec_id(uint32_t tag, const riff_record<WAVEFORMATEX>& wf) {
    // The 22 bytes are 2 for the valid bits, 4 for the speaker mask and 16 for the GUID, which
    // starts at offset 6. Its first four bytes hold the real tag, and all 32 bits are needed to
    // match the long EAC3 tag in mp_wav_tags. A record with less keeps 0xFFFE and is looked up by
    // that.
    if (tag == 0xFFFE && wf.extra_size() >= 22) tag = byte_reader({wf.extra() + 6, 4}).le32();
    // Bits are rounded up to whole bytes: 20 bits make (20 + 7) / 8 = 3 and so become 24-bit
    // samples.
    const int size = (wf->wBitsPerSample + 7) / 8;
    // Any size but 8 bytes counts as 32-bit float, a missing size of 0 included.
    if (tag == 3) return size == 8 ? AV_CODEC_ID_PCM_F64LE : AV_CODEC_ID_PCM_F32LE;
    if (tag != 1) return mp_tag2codec_id(tag, true);
    switch (size) {
        case 1:
            return AV_CODEC_ID_PCM_U8;
        case 3:
            return AV_CODEC_ID_PCM_S24LE;
        case 4:
            return AV_CODEC_ID_PCM_S32LE;
        case 8:
            return AV_CODEC_ID_PCM_S64LE;
        // Catches 16 bits and also sizes with no case of their own, such as 0 when the record
        // leaves the field empty.
        default:
            return AV_CODEC_ID_PCM_S16LE;
    }
}

// Two codecs have the tag AVRn. Motion JPEG is the usual one.
bool is_uncompressed_avrn(const riff_record<BITMAPINFOHEADER>& bih) {
    // The mark sits 28 bytes into the data behind the header, so at least 31 bytes must be there.
    // The size is tested first, which keeps memcmp inside the record.
    constexpr std::string_view mark = "1:1";
    constexpr size_t mark_at = 28;
    return bih.extra_size() >= mark_at + mark.size() && !memcmp(bih.extra() + mark_at, mark.data(), mark.size());
}

}  // namespace

// Sources are tried from strongest to weakest: the override table, the container's tag, our own
// table, FFmpeg's tables and last a tag made from the id. The order decides the result, as H264
// becomes 'H264' whatever old_tag says, while a codec without an override keeps the tag it came
// with.
uint32_t mp_codec_id2tag(AVCodecID id, uint32_t old_tag, bool audio) {
    if (uint32_t tag = tag_of(mp_codecid_override_tags, id)) return tag;
    // MP4 files use these two tags for several codecs, so they say too little and are treated like
    // no tag at all.
    uint32_t generic = audio ? MKTAG('m', 'p', '4', 'a') : MKTAG('m', 'p', '4', 'v');
    if (old_tag && old_tag != generic) return old_tag;
    if (uint32_t tag = tag_of(own_tags(audio), id)) return tag;
    if (uint32_t tag = av_codec_get_tag(common_tags(audio).data(), id)) return tag;
    // An id of 0x1234 becomes 0x46001234, which mp_tag2codec_id turns back. Only ids up to max_id
    // make that round trip. Id 0, AV_CODEC_ID_NONE, gives 0 and not a made-up tag.
    return id ? tag_of_id | id : 0;
}

// Goes through our tables first, then tags made from an id, then FFmpeg's tables. It needs no
// format record, so it can't tell apart codecs that share a tag; wave_codec_id and
// mp_stream_codec_id do that with the stream's header.
AVCodecID mp_tag2codec_id(uint32_t tag, bool audio) {
    for (auto table : std::initializer_list<std::span<const codec_tag>>{
             {mp_codecid_override_tags}, own_tags(audio), {elementary_tags}}) {
        AVCodecID id = id_of(table, tag);
        // The override and elementary tables mix audio and video, so a hit of the wrong kind is
        // passed over and the next table is tried. Tag 0x10001 gives PCM_DVD for audio, but for
        // video the search goes on. Anything that isn't audio, subtitles included, counts as the
        // other kind.
        if (id != AV_CODEC_ID_NONE && (avcodec_get_type(id) == AVMEDIA_TYPE_AUDIO) == audio) return id;
    }
    // Undoes what mp_codec_id2tag does for codecs without a tag: clearing the low 17 bits of
    // 0x46001234 leaves 0x46000000, and those low bits are the id 0x1234. The kind isn't compared
    // with audio here.
    if ((tag & ~max_id) == tag_of_id) return AVCodecID(tag & max_id);
    return av_codec_get_id(common_tags(audio).data(), tag);
}

// The audio flag picks the type that sh is cast to, so it must match the real object: sh_audio_t
// when true, and sh_video_t when false and the tag turns out to be AVRn.
AVCodecID mp_stream_codec_id(const sh_common_t& sh, bool audio) {
    if (sh.av_codec) return AVCodecID(sh.av_codec);
    // The format record is needed to tell sample sizes apart. Audio without one falls through to
    // the lookup by tag alone.
    if (audio)
        if (const auto& wf = static_cast<const sh_audio_t&>(sh).wf) return wave_codec_id(sh.format, wf);
    const AVCodecID id = mp_tag2codec_id(sh.format, audio);
    // The video header is looked at only once the tag has given AVRN; other ids return before the
    // cast. Without the mark the stream is taken for Motion JPEG.
    if (id != AV_CODEC_ID_AVRN || is_uncompressed_avrn(static_cast<const sh_video_t&>(sh).bih)) return id;
    return AV_CODEC_ID_MJPEG;
}
