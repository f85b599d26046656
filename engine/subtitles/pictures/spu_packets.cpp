// The packets of DVD subtitles: a picture of four colours in runs, then sequences of commands that show and hide it.
#include <algorithm>
#include <utility>

#include "engine/base/bit_reader.h"
#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/subtitles/pictures/spudec.h"

namespace {

// The values are the command bytes themselves, counted from 0, so the order must stay.
enum command { FORCED_START, START, STOP, SET_PALETTE, SET_ALPHA, SET_AREA, SET_FIELDS, END_OF_SEQUENCE = 0xFF };
// A sequence whose delay word is 90 thus runs 92160 ticks, or 1.024 s, after the packet's time.
constexpr int delay_unit = 1024;  // ticks

size_t word_at(std::span<const uint8_t> packet, size_t offset) {
    byte_reader bytes(packet);
    bytes.skip(offset);
    return bytes.be16();
}

// Where they begin; nothing when their chain is broken.
std::vector<size_t> sequences_of(std::span<const uint8_t> packet) {
    std::vector<size_t> starts;
    for (size_t here = 0;;) {
        const size_t next = word_at(packet, here + 2);
        if (here >= 4 && next == here) return starts;
        if (next <= here || next < 4 || next + 4 > packet.size()) {
            mp_msg(MSGT_SPUDEC, MSGL_WARN, "SPUtest: broken packet!!!!! y=%zu < x=%zu\n", next, here);
            return {};
        }
        starts.push_back(here = next);
    }
}

// Each three bytes hold two numbers of 12 bits, the first and the last place. Columns 0x0002CF
// mean 0 to 719, so `x` is 0 and `w` 720. Reversed places give a size of 0 instead of a negative
// one.
void read_area(byte_reader& commands, osd_planes& image) {
    const int columns = int(commands.be24()), rows = int(commands.be24());
    image.x = columns >> 12;
    image.y = rows >> 12;
    image.w = std::max((columns & 0xFFF) - image.x + 1, 0);
    image.h = std::max((rows & 0xFFF) - image.y, 0);
}

// `started` tells whether this sequence or one before it has shown the picture.
void run_sequence(byte_reader& commands, int64_t time, spu_packet_t& subtitle, bool& started) {
    while (commands.left()) {
        switch (const int command = commands.u8()) {
            case FORCED_START:
            case START:
                subtitle.start = time;
                subtitle.end = SPU_OPEN_END;
                subtitle.forced = command == FORCED_START;
                started = true;
                break;
            case STOP:
                subtitle.end = time;
                break;
            case SET_PALETTE:
            case SET_ALPHA: {
                const int nibbles = commands.be16();
                auto& [palette, alpha] = subtitle.colours;
                // The first alpha that a packet names replaces the one inherited from the subtitle
                // before; only later ones, once the picture is shown, are steps of a fade. Hence
                // `names_alpha` is set after the loop.
                const bool fades = started && subtitle.names_alpha;
                for (size_t i = 0; i < 4; i++) {
                    // The highest nibble comes first: 0x1234 gives 1, 2, 3, 4.
                    const uint8_t nibble = nibbles >> (12 - 4 * i) & 15;
                    if (command == SET_PALETTE)
                        palette[i] = nibble;
                    else  // of a fade, the strongest moment counts
                        alpha[i] = fades ? std::max(alpha[i], nibble) : nibble;
                }
                subtitle.names_alpha |= command == SET_ALPHA;
                break;
            }
            case SET_AREA:
                read_area(commands, subtitle.image);
                break;
            case SET_FIELDS:
                for (size_t& start : subtitle.field_start) start = commands.be16();
                break;
            case END_OF_SEQUENCE:
                return;
            default:
                mp_msg(MSGT_SPUDEC, MSGL_WARN, "spudec: Error determining control type 0x%02x.  Skipping %zu bytes.\n",
                       command, commands.left());
                // The length of an unknown command isn't known either, so the rest of the sequence
                // can't be read.
                return;
        }
    }
}

// Takes the first of the larger frames that holds the picture and keeps it for later subtitles
// too. A picture that ends at row 560 moves a guess of 720x480 to 720x576 if that is listed. If
// none fits, the guess stays.
void correct_guessed_frame(spudec_handle_t& spu, const osd_planes& image) {
    const auto fits = [&](int width, int height) { return image.x + image.w <= width && image.y + image.h <= height; };
    for (const auto& [width, height] : spu.larger_frames) {
        if (fits(spu.orig_frame_width, spu.orig_frame_height) || !fits(width, height)) continue;
        spu.orig_frame_width = width;
        spu.orig_frame_height = height;
    }
}

void process_packet(spudec_handle_t& spu, std::vector<uint8_t> bytes, int64_t pts) {
    spu_packet_t subtitle = {.coded = std::make_shared<const std::vector<uint8_t>>(std::move(bytes)),
                             .colours = spu.colours};
    const std::span<const uint8_t> packet = *subtitle.coded;
    const auto time_of = [&](size_t sequence) { return pts + int64_t(word_at(packet, sequence)) * delay_unit; };
    const std::vector<size_t> starts = sequences_of(packet);
    std::map<int64_t, spu_packet_t> showings;
    bool started = false;
    for (size_t i = 0; i < starts.size(); i++) {
        byte_reader commands(packet.subspan(starts[i] + 4));
        run_sequence(commands, time_of(starts[i]), subtitle, started);
        if (commands.failed()) {
            mp_msg(MSGT_SPUDEC, MSGL_WARN, "spudec: A command goes beyond its packet.\n");
            return;
        }
        // Keyed by start, so a later sequence that only stops or fades the picture updates the
        // same showing, while a new START adds another. The copies share the coded bytes.
        if (started) showings[subtitle.start] = subtitle;
    }
    // Reached only if no command ran beyond the packet, so that such a packet leaves no colours
    // behind for the next.
    spu.colours = subtitle.colours;
    correct_guessed_frame(spu, subtitle.image);
    for (auto& [start, showing] : showings) {
        showing.frame_width = spu.orig_frame_width;
        showing.frame_height = spu.orig_frame_height;
        spudec_queue(spu, std::move(showing));
    }
}

// Without a palette, the colours that are seen get greys from dark to bright.
spu_palette automatic_palette(const spu_packet_t& subtitle, int darkest) {
    const auto& [colours, alpha] = subtitle.colours;
    std::vector<uint8_t> seen;
    for (size_t i = 0; i < 4; i++)
        if (alpha[i] && !std::ranges::count(seen, colours[i])) seen.push_back(colours[i]);
    spu_palette palette = {};
    const int step = seen.size() > 1 ? (240 - darkest) / int(seen.size() - 1) : 0;
    for (size_t i = 0; i < seen.size(); i++)
        palette[seen[i]] = uint32_t(seen.size() > 1 ? darkest + int(i) * step : 0x80) << 16;
    return palette;
}

// Its length, then two bits of colour: the longer the run, the more nibbles.
uint32_t read_run(bit_reader& bits) {
    uint32_t code = bits.get(4);
    for (uint32_t least = 4; code < least && least <= 0x40; least *= 4) code = code << 4 | bits.get(4);
    return code;
}

}  // namespace

// Collects pieces in `spu.fragments` until the size in the packet's first word is reached. A piece
// that would exceed it discards what was collected as well. The time that counts is the one given
// with the last piece.
void spudec_assemble(spudec_handle_t& spu, std::span<const uint8_t> data, int64_t pts) {
    if (data.size() < 2) {
        mp_msg(MSGT_SPUDEC, MSGL_WARN, "SPUasm: packet too short\n");
        return;
    }
    const bool is_first = spu.fragments.empty();
    const size_t size = word_at(is_first ? data : spu.fragments, 0);
    if (spu.fragments.size() + data.size() > size) {
        if (is_first)
            mp_msg(MSGT_SPUDEC, MSGL_WARN, "SPUasm: invalid frag len / len2: %zu / %zu \n", data.size(), size);
        else
            mp_msg(MSGT_SPUDEC, MSGL_WARN, "SPUasm: invalid fragment\n");
        spu.fragments.clear();
        return;
    }
    spu.fragments.insert(spu.fragments.end(), data.begin(), data.end());
    // Sizes are rounded up to even ones, and not everybody sends the last byte.
    if (spu.fragments.size() + 1 >= size) process_packet(spu, std::exchange(spu.fragments, {}), pts);
}

void spu_decode_image(const spudec_handle_t& spu, spu_packet_t& subtitle) {
    const spu_palette palette = spu.global_palette.value_or(automatic_palette(subtitle, spu.font_start_level));
    uint8_t greys[4], transparencies[4];
    for (size_t i = 0; i < 4; i++) {
        const uint32_t colour = spu.custom ? (*spu.custom)[i] : palette[subtitle.colours.palette[i]];
        // Alpha 0 to 15 becomes 0 to 255. Custom colours go by the place among the four, not by
        // the palette index.
        const int opacity = spu.custom && colour >> 31 ? 0 : subtitle.colours.alpha[i] * 17;
        greys[i] = uint8_t(std::min(int(colour >> 16 & 255), opacity));
        transparencies[i] = spu_negated(opacity);
    }

    // The runs end where the first sequence begins; sequences_of has made sure that this offset
    // lies within the packet.
    const std::span<const uint8_t> runs = std::span(*subtitle.coded).first(word_at(*subtitle.coded, 2));
    bit_reader fields[] = {bit_reader(runs, 8 * subtitle.field_start[0]),
                           bit_reader(runs, 8 * subtitle.field_start[1])};
    osd_planes& image = subtitle.image;
    image.allocate(image.w, image.h);
    for (int y = 0; y < image.h; y++) {
        bit_reader& bits = fields[y % 2];
        for (int x = 0; x < image.w;) {
            // What has been painted so far is kept.
            if (bits.at_end()) return mp_msg(MSGT_SPUDEC, MSGL_WARN, "SPUdec: ERROR: get_nibble past end of packet\n");
            // The nibbles were stored highest first, and the highest belongs to colour 3.
            const uint32_t code = read_run(bits), colour = 3 - (code & 3);
            // A length of 0 fills the rest of the row; longer runs are cut there, so none spills
            // into the next.
            const int length = code >> 2 ? std::min(int(code >> 2), image.w - x) : image.w - x;
            std::fill_n(&image.brightness[image.at(x, y)], length, greys[colour]);
            std::fill_n(&image.transparency[image.at(x, y)], length, transparencies[colour]);
            x += length;
        }
        // Runs are whole nibbles, so the position is 0 or 4 bits into a byte, and skipping as many
        // again reaches a boundary.
        bits.skip(bits.position() % 8);  // each row begins with a byte
    }
}
