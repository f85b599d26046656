// Matroska's names of codecs. A name also stands for all that go on with a "/", as "A_AC3/BSID9" does.
#pragma once
#include <string_view>

#include "engine/base/byte_reader.h"
#include "engine/base/ffmpeg.h"

namespace mkv {

// One codec under its three names: Matroska's id, the tag and FFmpeg's id. The tag is either a
// four-letter code or a small number, so it can't be assumed to be printable.
struct codec_row {
    std::string_view id;
    uint32_t tag;
    AVCodecID codec;
};

// No id here continues another after a "/", so the order of the rows doesn't matter. A bare
// "V_MPEG4" row would change that, as it would also stand for the ISO and MS names.
inline constexpr codec_row vinfo[] = {
    {"V_MPEG1", fourcc("mpg1"), AV_CODEC_ID_MPEG1VIDEO},
    {"V_MPEG2", fourcc("mpg2"), AV_CODEC_ID_MPEG2VIDEO},
    {"V_MPEG4/ISO/SP", fourcc("mp4v"), AV_CODEC_ID_MPEG4},
    {"V_MPEG4/ISO/ASP", fourcc("mp4v"), AV_CODEC_ID_MPEG4},
    {"V_MPEG4/ISO/AP", fourcc("mp4v"), AV_CODEC_ID_MPEG4},
    {"V_MPEG4/ISO/AVC", fourcc("avc1"), AV_CODEC_ID_H264},
    {"V_MPEG4/MS/V3", fourcc("MP43"), AV_CODEC_ID_MSMPEG4V3},
    {"V_MPEGH/ISO/HEVC", fourcc("hvc1"), AV_CODEC_ID_HEVC},
    {"V_THEORA", fourcc("theo"), AV_CODEC_ID_THEORA},
    {"V_VP8", fourcc("VP80"), AV_CODEC_ID_VP8},
    {"V_VP9", fourcc("VP90"), AV_CODEC_ID_VP9},
    {"V_AV1", fourcc("AV01"), AV_CODEC_ID_AV1},
    {"V_MJPEG", fourcc("MJPG"), AV_CODEC_ID_MJPEG},
    {"V_REAL/RV10", fourcc("RV10"), AV_CODEC_ID_RV10},
    {"V_REAL/RV20", fourcc("RV20"), AV_CODEC_ID_RV20},
    {"V_REAL/RV30", fourcc("RV30"), AV_CODEC_ID_RV30},
    {"V_REAL/RV40", fourcc("RV40"), AV_CODEC_ID_RV40},
};

// Tags aren't unique: L3 and L2 share 0x55, and only the codec tells them apart. AV_CODEC_ID_NONE
// in the PCM rows means that the id alone doesn't settle the decoder. "A_AAC/MPEG4/LC" belongs to
// the A_AAC row by the rule of the "/".
inline constexpr codec_row audio_codecs[] = {
    {"A_MPEG/L3", 0x55, AV_CODEC_ID_MP3},
    {"A_MPEG/L2", 0x55, AV_CODEC_ID_MP2},
    {"A_AC3", 0x2000, AV_CODEC_ID_AC3},
    {"A_DTS", 0x2001, AV_CODEC_ID_DTS},
    {"A_EAC3", fourcc("EAC3"), AV_CODEC_ID_EAC3},
    {"A_PCM/INT/LIT", 1, AV_CODEC_ID_NONE},  // the size of the samples tells
    {"A_PCM/INT/BIG", fourcc("twos"), AV_CODEC_ID_NONE},
    {"A_PCM/FLOAT/IEEE", 3, AV_CODEC_ID_NONE},
    {"A_AAC", fourcc("MP4A"), AV_CODEC_ID_AAC},
    {"A_VORBIS", fourcc("vrbs"), AV_CODEC_ID_VORBIS},
    {"A_OPUS", fourcc("opus"), AV_CODEC_ID_OPUS},
    {"A_QUICKTIME/QDMC", fourcc("QDMC"), AV_CODEC_ID_QDMC},
    {"A_QUICKTIME/QDM2", fourcc("QDM2"), AV_CODEC_ID_QDM2},
    {"A_WAVPACK4", fourcc("WVPK"), AV_CODEC_ID_WAVPACK},
    {"A_TRUEHD", fourcc("TRHD"), AV_CODEC_ID_TRUEHD},
    {"A_FLAC", fourcc("fLaC"), AV_CODEC_ID_FLAC},
    {"A_ALAC", fourcc("alac"), AV_CODEC_ID_ALAC},
    {"A_REAL/14_4", fourcc("14_4"), AV_CODEC_ID_RA_144},
    {"A_REAL/28_8", fourcc("28_8"), AV_CODEC_ID_RA_288},
    {"A_REAL/ATRC", fourcc("atrc"), AV_CODEC_ID_ATRAC3},
    {"A_REAL/COOK", fourcc("cook"), AV_CODEC_ID_COOK},
    {"A_REAL/DNET", fourcc("dnet"), AV_CODEC_ID_AC3},
    {"A_REAL/SIPR", fourcc("sipr"), AV_CODEC_ID_SIPR},
};

// Subtitles need no tag or FFmpeg id here, just the letter of their type.
struct subtitle_row {
    std::string_view id;
    char type;  // see sh_sub_type2str
};

// Several ids share a type, such as the old and new names of SSA and ASS. "D_WEBVTT/SUBTITLES"
// falls under D_WEBVTT.
inline constexpr subtitle_row subtitle_codecs[] = {
    {"S_TEXT/ASCII", 't'}, {"S_TEXT/UTF8", 't'}, {"S_TEXT/WEBVTT", 't'}, {"D_WEBVTT", 't'},
    {"S_TEXT/SSA", 'a'},   {"S_TEXT/ASS", 'a'},  {"S_SSA", 'a'},         {"S_ASS", 'a'},
    {"S_VOBSUB", 'v'},     {"S_HDMV/PGS", 'p'},  {"S_DVBSUB", 'b'},
};

// The lowest rate that each of AAC's indexes stands for.
inline constexpr int srates[] = {92017, 75132, 55426, 46009, 37566, 27713, 23004, 18783, 13856, 11502, 9391, 0};

// Bytes a second of RealAudio, by flavor.
inline constexpr int atrc_fl2bps[] = {8269, 11714, 13092, 16538, 18260, 22050, 33075, 44100};
// The position is the flavor, so entries can't be sorted or merged though rates repeat: flavors 4
// and 7 are both 4005. Valid flavors are 0 to 33. Flavor 6, at 8010 bytes, makes 64080 bits a
// second.
inline constexpr int cook_fl2bps[] = {1000, 1378,  2024, 2584, 4005,  5513, 8010,  4005,  750,   2498, 4048, 5513,
                                      8010, 11973, 8010, 2584, 4005,  2067, 2584,  2584,  4005,  4005, 5513, 5513,
                                      8010, 12059, 1550, 8010, 12059, 5513, 12016, 16408, 22911, 33506};

}  // namespace mkv
