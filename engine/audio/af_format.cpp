/*
 * Translates sample format codes to and from widths, names and FFmpeg's sample formats. A code is
 * a set of bit fields: byte order, sign, float, width and a family for coded sound, so most
 * answers come from masking. Short names go through one table in both directions, while the long
 * description is put together from the fields.
 */
#include "engine/audio/af_format.h"

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

struct format_name {
    const char* name;
    int format;
};
// The first name of a code is the one that is shown.
constexpr format_name af_fmtstr_table[] = {
    {"mulaw", AF_FORMAT_MU_LAW},
    {"alaw", AF_FORMAT_A_LAW},
    {"mpeg2", AF_FORMAT_MPEG2},
    {"ac3le", AF_FORMAT_AC3_LE},
    {"ac3be", AF_FORMAT_AC3_BE},
    {"ac3ne", AF_FORMAT_AC3_LE},
    {"iec61937le", AF_FORMAT_IEC61937_LE},
    {"iec61937be", AF_FORMAT_IEC61937_BE},
    {"iec61937ne", AF_FORMAT_IEC61937_LE},
    {"imaadpcm", AF_FORMAT_IMA_ADPCM},
    {"u8", AF_FORMAT_U8},
    {"s8", AF_FORMAT_S8},
    {"u16le", AF_FORMAT_U16_LE},
    {"u16be", AF_FORMAT_U16_BE},
    {"u16ne", AF_FORMAT_U16_LE},
    {"s16le", AF_FORMAT_S16_LE},
    {"s16be", AF_FORMAT_S16_BE},
    {"s16ne", AF_FORMAT_S16_NE},
    {"u24le", 0x13},
    {"u24be", 0x12},
    {"u24ne", 0x13},
    {"s24le", AF_FORMAT_S24_LE},
    {"s24be", AF_FORMAT_S24_BE},
    {"s24ne", AF_FORMAT_S24_LE},
    {"u32le", 0x1B},
    {"u32be", 0x1A},
    {"u32ne", 0x1B},
    {"s32le", AF_FORMAT_S32_LE},
    {"s32be", AF_FORMAT_S32_BE},
    {"s32ne", AF_FORMAT_S32_NE},
    {"floatle", AF_FORMAT_FLOAT_LE},
    {"floatbe", AF_FORMAT_FLOAT_BE},
    {"floatne", AF_FORMAT_FLOAT_NE},
};

}  // namespace

// The width field counts in steps of 8 from 8 bits: AF_FORMAT_S16_LE is 9, the mask leaves 8, and
// 8 + 8 is 16. Mu-law has no width bits and gives 8.
int af_fmt2bits(int format) {
    // Frames that are passed on coded take the room of the samples that they stand for.
    const int special = format & AF_FORMAT_SPECIAL_MASK;
    if (special == AF_FORMAT_AC3 || special == AF_FORMAT_MPEG2) return 16;
    return (format & AF_FORMAT_BITS_MASK) + 8;
}

// Gives the width field alone, to be joined with the other bits: 24 bits make (3 - 1) * 8 = 16,
// AF_FORMAT_24BIT. Needs at least 8 bits, as less gives a negative number.
int af_bits2fmt(int bits) {
    return (bits / 8 - 1) * 8;
}

const char* af_fmt2str_short(int format) {
    // Compares the whole code, so one whose width bits are missing isn't found.
    for (const format_name& entry : af_fmtstr_table) {
        if (entry.format == format) return entry.name;
    }
    return "??";
}

int af_str2fmt_short(std::string_view name) {
    for (const format_name& entry : af_fmtstr_table) {
        if (equals_ignoring_case(entry.name, name)) return entry.format;
    }
    return -1;
}

std::string af_fmt2str(int format) {
    const std::string order = format & AF_FORMAT_LE ? "little-endian " : "big-endian ";
    // A coded family is named without width or sign; only plain samples, with 0 here, go on to the
    // end.
    switch (format & AF_FORMAT_SPECIAL_MASK) {
        case 0:
            break;
        case AF_FORMAT_MPEG2:
            return order + "MPEG-2";
        case AF_FORMAT_MU_LAW:
            return order + "mu-law";
        case AF_FORMAT_A_LAW:
            return order + "A-law";
        case AF_FORMAT_IMA_ADPCM:
            return order + "IMA-ADPCM";
        case AF_FORMAT_IEC61937:
            return order + "IEC61937";
        case AF_FORMAT_AC3:
            return order + "AC3";
        default:
            return order + "unknown format";
    }
    return order + std::to_string(af_fmt2bits(format)) + "-bit " +
           (format & AF_FORMAT_F    ? "float"
            : format & AF_FORMAT_US ? "unsigned int"
                                    : "signed int");
}

int samplefmt2affmt(int sample_fmt) {
    // Planar formats are turned into their packed partners first, so the code doesn't tell how the
    // samples lie in memory.
    switch (av_get_packed_sample_fmt(AVSampleFormat(sample_fmt))) {
        case AV_SAMPLE_FMT_U8:
            return AF_FORMAT_U8;
        case AV_SAMPLE_FMT_S16:
            return AF_FORMAT_S16_NE;
        case AV_SAMPLE_FMT_S32:
            return AF_FORMAT_S32_NE;
        case AV_SAMPLE_FMT_FLT:
            return AF_FORMAT_FLOAT_NE;
        default:
            mp_msg(MSGT_GLOBAL, MSGL_ERR, "Unsupported AVSampleFormat %i\n", sample_fmt);
            // Doubles, for example, have no code here and end up at this 0.
            return 0;
    }
}
