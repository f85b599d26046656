// What a VobSub set says about itself: its ".idx" and its ".ifo".
#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/pictures/vobsub.h"

namespace {

constexpr int sector_size = 2048;

// Fractions are cut off, not rounded: 235.7 becomes 235. A caller that wants rounding adds a half.
uint32_t yuv(double y, double u, double v) {
    const auto byte = [](double value) { return uint32_t(std::clamp(value, 0.0, 255.0)); };
    return byte(y) << 16 | byte(u) << 8 | byte(v);
}

// "hh:mm:ss:mmm" as ticks; `text` is left behind it.
std::optional<int64_t> read_time(const char*& text) {
    int hours, minutes, seconds, milliseconds, length = 0;
    // The widths keep the numbers small enough for an int. %n isn't counted in the result, and on
    // failure `text` stays where it was.
    if (std::sscanf(text, " %4d:%2d:%2d:%3d%n", &hours, &minutes, &seconds, &milliseconds, &length) != 4)
        return std::nullopt;
    text += length;
    // There are 90 ticks in a millisecond: "00:01:02:500" is 62500 ms, or 5625000 ticks.
    return (((hours * 60LL + minutes) * 60 + seconds) * 1000 + milliseconds) * 90;
}

// Goes through the index line by line. A track and a delay hold for the timestamps below them
// until another line changes them, so the lines must come in the order of the file. False from
// take() ends the reading.
class index_reader {
  public:
    explicit index_reader(vobsub_t& set) : set_(set) {}

    bool take(const std::string& line) {
        const size_t colon = line.find(':');
        // An empty line has no colon either, so it is gone before its first character is looked
        // at.
        if (colon == line.npos || line[0] == '#') return true;
        const std::string_view key(line.data(), colon);
        const char* const value = line.c_str() + colon + 1;
        if (key == "timestamp") return take_timestamp(value);
        if (key == "id") return take_id(value);
        if (key == "delay")
            take_delay(std::string(trimmed(value)));
        else if (key == "langidx")
            std::sscanf(value, "%4d", &set_.langidx);
        else if (key != "org")
            mp_msg(MSGT_VOBSUB, MSGL_V, "vobsub: ignoring %.200s\n", line.c_str());
        // Tracks and timestamps have returned above. The other keys are kept for the decoder, even
        // those that mean nothing here.
        set_.extradata += line + '\n';
        return true;
    }

  private:
    bool take_id(const char* value) {
        char language[16];
        unsigned index;
        // Takes "en, index: 0": %*c swallows the comma and isn't counted. Fifteen letters leave
        // room for the final zero.
        if (std::sscanf(value, " %15[-A-Za-z]%*c index: %4u", language, &index) != 2 || index >= set_.tracks.size())
            return false;
        track_ = &set_.tracks[index];
        track_->language = language;
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_VOBSUB_ID=%u\nID_VSID_%u_LANG=%s\n", index, index, language);
        return true;
    }

    void take_delay(const std::string& value) {
        // The sign is taken off first, because in "-00:00:01:000" it would belong to the hours
        // alone and be lost with their zero. This way the delay is -90000.
        const char* digits = value.c_str() + (value[0] == '-');
        if (const auto time = read_time(digits)) delay_ = value[0] == '-' ? -*time : *time;
    }

    bool take_timestamp(const char* value) {
        const std::optional<int64_t> time = read_time(value);
        uint64_t position;
        // Twelve hexadecimal digits fill 48 bits, but scanning accepts a minus sign too and wraps
        // such a number to a huge one. The shift refuses that.
        if (!time || std::sscanf(value, ", filepos: %12" SCNx64, &position) != 1 || position >> 48) return false;
        if (!track_) {
            mp_msg(MSGT_VOBSUB, MSGL_WARN, "[vobsub] warning, binning some index entries.  Check your index file\n");
            return false;
        }
        // Done even if the new entry is dropped below, since its packets still end those of the
        // one before.
        if (!track_->entries.empty()) track_->entries.back().next_position = int64_t(position);
        // A negative delay can move an entry to before the start of the film: 1 s with a delay of
        // -2 s is left out.
        if (*time + delay_ >= 0) track_->entries.push_back({*time + delay_, int64_t(position)});
        return true;
    }

    vobsub_t& set_;
    vobsub_track* track_ = nullptr;
    int64_t delay_ = 0;
};

std::vector<uint8_t> read_sector(stream_t* stream, int64_t number) {
    std::vector<uint8_t> sector(sector_size);
    // A sector is whole or empty, so the caller can read fixed offsets after one test.
    if (!stream_seek(stream, number * sector_size) || stream_read(stream, sector.data(), sector_size) != sector_size)
        sector.clear();
    return sector;
}

byte_reader field_at(const std::vector<uint8_t>& sector, uint64_t offset) {
    byte_reader bytes(sector);
    bytes.skip(offset);
    return bytes;
}

}  // namespace

void vobsub_parse_index(vobsub_t& set, std::string_view text) {
    index_reader reader(set);
    for (const std::string& line : split(text, '\n')) {
        if (reader.take(line)) continue;
        mp_msg(MSGT_VOBSUB, MSGL_ERR, "ERROR in %.200s\n", line.c_str());
        break;
    }
    // Comes after all lines, because each next position is taken from the neighbour in the file,
    // not in time.
    for (vobsub_track& track : set.tracks) std::ranges::stable_sort(track.entries, {}, &vobsub_entry::time);
    set.extradata.append(sizeof(spu_palette) + 1, '\n');  // a text of just that size would be taken for a palette
}

std::optional<vobsub_ifo> vobsub_parse_ifo(const std::string& path, bool force) {
    const auto refuse = [&](const char* why) {
        mp_msg(MSGT_VOBSUB, force ? MSGL_ERR : MSGL_V, "VobSub: %s\n", why);
        return std::nullopt;
    };
    const stream_ptr file = rar_open(path);
    if (!file) return refuse("Can't open IFO file");
    const std::vector<uint8_t> header = read_sector(file.get(), 0);
    if (header.empty()) return refuse("Can't read IFO header");
    if (field_at(header, 0).text(13) != "DVDVIDEO-VTS") return refuse("Bad magic in IFO header");

    constexpr int widths[] = {720, 704, 352, 352};
    const int resolution = header[0x201] >> 2 & 3;
    // Only the last resolution has half the lines: 0x0C in the byte at 0x201 gives 3, hence 352 by
    // 288 or 240.
    vobsub_ifo ifo = {.width = widths[resolution], .height = (header[0x200] & 0x30 ? 576 : 480) >> (resolution == 3)};
    const std::vector<uint8_t> chains = read_sector(file.get(), field_at(header, 0xCC).be32());
    // The first offset is itself read from the sector. Adding in 64 bits keeps a large one from
    // wrapping round to a place inside it.
    byte_reader colours = field_at(chains, uint64_t(field_at(chains, 0x0C).be32()) + 0xA4);
    for (uint32_t& colour : ifo.palette) colour = colours.be32();
    if (colours.failed()) return refuse("Can't read IFO PGCI");
    return ifo;
}

// Undoes the formula by which such palettes are written.
uint32_t vobsub_palette_to_yuv(uint32_t colour) {
    const double r = colour >> 16 & 255, g = colour >> 8 & 255, b = colour & 255;
    const int full_range = std::min(int(0.1494 * r + 0.6061 * g + 0.2445 * b), 255);
    // The brightness is scaled in whole numbers: 100 gives 85 + 16 = 101. Black comes out as
    // 0x108080.
    return yuv(full_range * 219 / 255 + 16, 0.6066 * r - 0.4322 * g - 0.1744 * b + 128,
               -0.08435 * r - 0.3422 * g + 0.4266 * b + 128);
}

uint32_t vobsub_rgb_to_yuv(uint32_t colour) {
    const double r = colour >> 16 & 255, g = colour >> 8 & 255, b = colour & 255;
    // The halves make yuv() round: white gives 235.5, 128.5 and 128.5, hence 0xEB8080.
    return yuv((0.299 * r + 0.587 * g + 0.114 * b) * 219 / 255 + 16.5,
               (-0.16874 * r - 0.33126 * g + 0.5 * b) * 224 / 255 + 128.5,
               (0.5 * r - 0.41869 * g - 0.08131 * b) * 224 / 255 + 128.5);
}
