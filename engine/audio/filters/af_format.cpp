// Converts sample formats.
#include <cmath>
#include <cstring>

#include "engine/audio/filters/filter_support.h"
#include "engine/audio/g711.h"
#include "engine/base/mp_msg.h"

namespace {

// Changes the format of samples and leaves rate and channels alone. The wanted output format is
// stored in af.data by control and must be there before reinit, which compares it with the input
// and picks the routine that play then calls. The general routine decodes a block into 32-bit
// slots and encodes these into the output; pure byte swaps and little-endian float to or from 16
// bits take direct loops instead. The routines all write to the filter's own buffer and finish in
// hand_over, which makes the caller's block describe it.
constexpr float full_scale = 2147483648.0f;

struct format_priv {
    af_data_t* (*play)(af_instance_t& af, af_data_t* data) = nullptr;
    // When the output is float, a slot holds the bits of a float instead of an integer.
    std::vector<int32_t> samples;  // on their way: signed, as large as 32 bits allow
};

int special(int format) {
    return format & AF_FORMAT_SPECIAL_MASK;
}

// The float flag counts just where the special bits are zero.
bool is_float(int format) {
    return !special(format) && format & AF_FORMAT_F;
}

// The 16-bit little-endian bytes 34 12 give 0x12340000. With the sample at the top, its sign bit
// is bit 31 whatever its width.
uint32_t load(const uint8_t* in, int bps, bool little) {  // the sample in the upper bytes
    uint32_t value = 0;
    for (int i = 0; i < bps; i++) value |= uint32_t(in[little ? i : bps - 1 - i]) << (8 * (4 - bps + i));
    return value;
}

// Reverses load. Lower bytes that do not fit are cut off without rounding: 0x12345678 in two bytes
// keeps 0x1234.
void store(uint8_t* out, uint32_t value, int bps, bool little) {
    for (int i = 0; i < bps; i++) out[little ? i : bps - 1 - i] = uint8_t(value >> (8 * (4 - bps + i)));
}

// What a float becomes in a sample of so many bytes, in the upper bytes.
int32_t from_float(float value, int bps) {
    // For two bytes there are 32768 steps, so 0.5 becomes 16384 and then 0x40000000, while 1.0 is
    // clipped to 32767. Double holds the limits of 32 bits exactly, which float could not. NaN
    // becomes 0 before the cast, since converting it to an integer is undefined.
    const double steps = double(1ll << (8 * bps - 1));
    const double scaled = std::nearbyint(double(value) * steps);
    const auto clipped = int64_t(std::isnan(scaled) ? 0 : std::min(std::max(scaled, -steps), steps - 1));
    return int32_t(uint32_t(clipped) << (8 * (4 - bps)));
}

// The width of the output, out_bps, matters for float input alone: rounding must happen at that
// width, because store merely cuts.
void decode(const af_data_t& in, int format, int bps, int count, int32_t* out, int out_bps, bool to_float) {
    const bool little = format & AF_FORMAT_LE;
    for (int i = 0; i < count; i++) {
        const uint8_t* sample = in.audio + size_t(i) * bps;
        if (special(format) == AF_FORMAT_MU_LAW) {
            out[i] = ulaw_decode(*sample) * 65536;
        } else if (special(format) == AF_FORMAT_A_LAW) {
            out[i] = alaw_decode(*sample) * 65536;
        } else if (is_float(format)) {
            const uint32_t bits = load(sample, 4, little);
            float value;
            memcpy(&value, &bits, 4);
            // Float to float copies the bits, so values beyond full scale survive.
            if (to_float) {
                memcpy(&out[i], &bits, 4);
            } else {
                out[i] = from_float(value, out_bps);
            }
            // The slot is already final; going on would take the bits of a float for an integer
            // and scale them.
            continue;
        } else {
            // Flipping the top bit turns unsigned samples into signed ones: the 8-bit middle value
            // 0x80 is loaded as 0x80000000 and becomes 0.
            out[i] = int32_t(load(sample, bps, little) ^ (format & AF_FORMAT_US ? 0x80000000u : 0));
        }
        if (to_float) {
            // Dividing by 2 to the 31st maps 0x40000000 to 0.5.
            const float value = float(out[i]) / full_scale;
            memcpy(&out[i], &value, 4);
        }
    }
}

void encode(const int32_t* in, int count, uint8_t* out, int format, int bps) {
    const bool little = format & AF_FORMAT_LE;
    for (int i = 0; i < count; i++, out += bps) {
        if (special(format) == AF_FORMAT_MU_LAW) {
            *out = ulaw_encode(in[i]);
        } else if (special(format) == AF_FORMAT_A_LAW) {
            *out = alaw_encode(in[i]);
        } else {
            // Float bits must not have their top bit flipped, as it is their sign, hence the extra
            // test.
            store(out, uint32_t(in[i]) ^ (!is_float(format) && format & AF_FORMAT_US ? 0x80000000u : 0), bps, little);
        }
    }
}

// Overwrites the address, width and format of the input block, so a caller must have read these
// beforehand. The count covers the samples of all channels together.
af_data_t* hand_over(af_instance_t& af, af_data_t* data, int count) {
    data->audio = af.data.audio;
    data->len = count * af.data.bps;
    data->bps = af.data.bps;
    data->format = af.data.format;
    return data;
}

af_data_t* play_any(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    auto& samples = af.setup.get<format_priv>().samples;
    const int count = data->len / data->bps;
    samples.resize(size_t(count));
    const int out_bps = special(af.data.format) ? 4 : af.data.bps;  // G.711 starts from the full sample
    decode(*data, data->format, data->bps, count, samples.data(), out_bps, is_float(af.data.format));
    encode(samples.data(), count, af.data.audio, af.data.format, af.data.bps);
    return hand_over(af, data, count);
}

// Reverses the bytes of each sample without decoding it, so it works for whatever width the block
// has.
af_data_t* play_swapped(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    const int bps = data->bps, count = data->len / bps;
    const uint8_t* in = data->audio;
    uint8_t* out = af.data.audio;
    for (int i = 0; i < count; i++, in += bps, out += bps) {
        for (int k = 0; k < bps; k++) out[k] = in[bps - 1 - k];
    }
    return hand_over(af, data, count);
}

af_data_t* play_float_s16(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    const int count = data->len / 4;
    const auto* in = reinterpret_cast<const float*>(data->audio);
    auto* out = reinterpret_cast<int16_t*>(af.data.audio);
    for (int i = 0; i < count; i++) {
        // Clamping comes before the narrowing cast: 1.0 scales to 32768, one more than 16 bits
        // hold, and becomes 32767.
        out[i] = int16_t(std::lrintf(std::min(std::max(in[i] * 32768.0f, -32768.0f), 32767.0f)));
    }
    return hand_over(af, data, count);
}

af_data_t* play_s16_float(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    const int count = data->len / 2;
    const auto* in = reinterpret_cast<const int16_t*>(data->audio);
    auto* out = reinterpret_cast<float*>(af.data.audio);
    for (int i = 0; i < count; i++) out[i] = float(in[i]) / 32768.0f;
    return hand_over(af, data, count);
}

// The pointer is null until reinit has chosen a routine, so a successful reinit must come first.
af_data_t* play(af_instance_t& af, af_data_t* data) {
    return af.setup.get<format_priv>().play(af, data);
}

// The shifts in load and store count from four bytes down, so wider samples would make them
// negative.
bool check_bps(int bps) {
    if (bps >= 1 && bps <= 4) return true;
    mp_msg(MSGT_AFILTER, MSGL_ERR,
           "[format] The number of bytes per sample must be 1, 2, 3 or 4. Current value is %i \n", bps);
    return false;
}

bool check_format(int format) {
    if (special(format) == 0 || special(format) == AF_FORMAT_MU_LAW || special(format) == AF_FORMAT_A_LAW) return true;
    mp_msg(MSGT_AFILTER, MSGL_ERR, "[format] Sample format %s not yet supported \n", af_fmt2str(format).c_str());
    return false;
}

int reinit(af_instance_t& af, const af_data_t& in) {
    const int from = in.format, to = af.data.format;
    // Nothing to convert, so the filter asks to be taken out of the chain.
    if (from == to && in.bps == af.data.bps) return AF_DETACH;
    // The XOR leaves the bits in which the formats differ. If that is the byte order flag alone,
    // the samples need no decoding and the checks below do not apply.
    const bool only_order = (from ^ to) == AF_FORMAT_LE;
    if (!only_order && !(check_bps(in.bps) && check_bps(af.data.bps) && check_format(from) && check_format(to))) {
        return AF_ERROR;
    }
    mp_msg(MSGT_AFILTER, MSGL_V, "[format] Changing sample format from %s to %s\n", af_fmt2str(from).c_str(),
           af_fmt2str(to).c_str());
    af.data.rate = in.rate;
    af.data.nch = in.nch;
    // Growth of a block in bytes: 16 bits to float gives 4 / 2 = 2.
    af.mul = double(af.data.bps) / in.bps;

    auto& chosen = af.setup.get<format_priv>().play;
    chosen = play_any;
    if (only_order) {
        mp_msg(MSGT_AFILTER, MSGL_V, "[format] Accelerated endianness conversion only\n");
        chosen = play_swapped;
    } else if (from == AF_FORMAT_FLOAT_LE && to == AF_FORMAT_S16_LE) {
        chosen = play_float_s16;
    } else if (from == AF_FORMAT_S16_LE && to == AF_FORMAT_FLOAT_LE) {
        chosen = play_s16_float;
    }
    if (chosen == play_float_s16 || chosen == play_s16_float) {
        mp_msg(MSGT_AFILTER, MSGL_V, "[format] Accelerated %s to %s conversion\n", af_fmt2str(from).c_str(),
               af_fmt2str(to).c_str());
    }
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    switch (command) {
        case AF_CONTROL_REINIT:
            return reinit(af, *static_cast<af_data_t*>(argument));
        case AF_CONTROL_COMMAND_LINE: {
            const auto* name = static_cast<const char*>(argument);
            int format = af_str2fmt_short(name);
            if (format == AF_FORMAT_NOT_SET) {
                mp_msg(MSGT_AFILTER, MSGL_ERR, "[format] %s is not a valid format\n", name);
                return AF_ERROR;
            }
            // The parsed name takes the same path as a format set by number, so both get the same
            // refusals.
            return control(af, AF_CONTROL_FORMAT_FMT, &format);
        }
        case AF_CONTROL_FORMAT_FMT: {
            const int format = *static_cast<int*>(argument);
            // Refused before af.data changes, so the earlier format stays. check_format is called
            // here for its message.
            if (special(format) == AF_FORMAT_IMA_ADPCM || special(format) == AF_FORMAT_MPEG2) {
                check_format(format);
                return AF_ERROR;
            }
            af.data.format = format;
            af.data.bps = af_fmt2bits(format) / 8;
            return AF_OK;
        }
    }
    return AF_UNKNOWN;
}

}  // namespace

extern const af_info_t af_info_format = {.info = "Sample format conversion",
                                         .name = "format",
                                         .author = "",
                                         .comment = "",
                                         .flags = AF_FLAGS_REENTRANT,
                                         .open = af_open_with<format_priv, control, play>};
