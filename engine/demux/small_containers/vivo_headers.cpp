/*
 * Turns "key: value" lines into the fields of a vivo_text_header, and reads size and key flag from
 * the first bits of an H.263 picture. Repeated calls of parse add to the same fields, a later
 * value replacing an earlier one, and the sound codec is picked by matching numbers. Both picture
 * functions go through one bit parser, which hands back a fault as text instead of logging it, so
 * the size reader reports damage while the key test stays quiet.
 */
#include "engine/demux/small_containers/vivo_headers.h"

#include <algorithm>
#include <charconv>

#include "engine/base/bit_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

constexpr std::pair<const char*, const char*> info_keys[] = {
    {"Title", "title"}, {"Author", "author"}, {"Copyright", "copyright"}, {"Producer", "encoder"}};

template <class Number>
Number number_in(std::string_view text) {
    // Stays zero when the text begins with no number or the number doesn't fit; what follows the
    // digits is ignored, so "25 fps" gives 25.
    Number number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

struct h263_header {
    const char* fault = nullptr;
    int format = 0;
    picture_size size = {};
    bool is_key = false;
};

h263_header parse_h263_header(std::span<const uint8_t> picture) {
    constexpr int EXTENDED = 7, CUSTOM = 6;
    bit_reader bits(picture);
    // Sixteen zeros, a one and five zeros: the picture start code of H.263.
    if (bits.get(22) != 0x20) return {"bad picture header\n"};
    bits.skip(8);
    if (!bits.flag()) return {"bad marker\n"};
    if (bits.flag()) return {"bad h263 id\n"};
    bits.skip(3);
    h263_header header{.format = int(bits.get(3))};
    if (header.format != EXTENDED) {
        // Three bits without the 7 leave 0 to 6, all inside the table; format 2 gives 176 x 144.
        header.size = h263_format[header.format];
        header.is_key = !bits.flag();
        return header;
    }
    if (bits.get(3) != 1) return {"H.263v2 A error\n"};
    if (bits.get(3) != CUSTOM) return {"custom source format\n"};
    bits.skip(15);
    header.is_key = bits.get(3) == 0;
    // The rest of the picture type, one flag and four bits of pixel shape stand before the width.
    bits.skip(11);
    // Width is stored in fours less one, height in plain fours: 43 gives 176, and 36 gives 144.
    header.size.width = int(bits.get(9) + 1) * 4;
    bits.skip(1);
    header.size.height = int(bits.get(9)) * 4;
    return header;
}

}  // namespace

void vivo_text_header::parse(demuxer_t& demuxer, const std::string& block, int64_t pos) {
    // Each of the three numbers can pick the codec by itself: a samplerate of 16000 finds siren. A
    // value that matches none leaves the earlier choice.
    const auto note_sound = [&](int& field, int value, int vivo_sound_codec::*usual) {
        field = value;
        for (const vivo_sound_codec& codec : vivo_sound_codecs)
            if (codec.*usual == value) sound = &codec;
    };
    // Starts afresh with each block, so a "Length" counts only after a "RecordType" of 3 or 4 in
    // the same block.
    bool in_sound_record = false;
    for (const std::string& whole_line : split(block, '\n')) {
        const std::string line(trimmed(whole_line));
        if (line.empty()) continue;
        const size_t colon = line.find(':');
        if (colon == line.npos)
            return mp_msg(MSGT_DEMUX, MSGL_V, "viv_text_header_parser: bad line: '%s' at ~%#llx\n", line.c_str(),
                          static_cast<unsigned long long>(pos));
        const std::string key = line.substr(0, colon), value(trimmed(std::string_view(line).substr(colon + 1)));
        const int number = number_in<int>(value);
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "%s: %s\n", key.c_str(), value.c_str());
        if (key == "Version" && (value.starts_with("Vivo/1") || value.starts_with("Vivo/2"))) version = value[5];
        if (key == "FPS") fps = number_in<double>(value);
        if (key == "Duration") seconds = number / 1000.0;
        if (key == "Width") width = number;
        if (key == "Height") height = number;
        if (key == "RecordType") in_sound_record = number == 3 || number == 4;
        if (key == "NominalBitrate") note_sound(bytes_per_second, number, &vivo_sound_codec::bytes_per_second);
        if (key == "SamplingFrequency") note_sound(samplerate, number, &vivo_sound_codec::samplerate);
        if (key == "Length" && in_sound_record) note_sound(block_size, number, &vivo_sound_codec::block_size);
        for (const auto& [theirs, ours] : info_keys)
            if (key == theirs) demux_info_add(&demuxer, ours, value);
    }
}

picture_size read_h263_picture_size(std::span<const uint8_t> picture) {
    const h263_header header = parse_h263_header(picture);
    if (header.fault) {
        mp_msg(MSGT_DEMUX, MSGL_FATAL, "%s", header.fault);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "h263_plus = %d  format = %d\n", header.format == 7, header.format);
        mp_msg(MSGT_DEMUX, MSGL_V, "%d x %d\n", header.size.width, header.size.height);
    }
    return header.size;
}

bool is_h263_key_picture(std::span<const uint8_t> picture) {
    return parse_h263_header(picture).is_key;
}
