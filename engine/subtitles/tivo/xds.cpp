/*
 * Puts byte pairs together into packets and turns those that bring news into lines for people.
 * add_pair() opens a packet, collects its data and checks it at its end; describe() then picks the
 * wording by class and type. known_ holds the last packet of each class and type: it filters out
 * repeats, and it supplies the time zone when a time of day arrives.
 */
#include "engine/subtitles/tivo/xds.h"

#include <cstdio>
#include <ctime>
#include <utility>

#include "engine/base/mp_msg.h"

namespace {

enum xds_class { CURRENT = 0, FUTURE = 1, CHANNEL = 2, MISCELLANEOUS = 3 };
constexpr int END_OF_PACKET = 0x0F, TYPES = 25, TIME_OF_DAY = 1, LENGTH = 2, TIME_ZONE = 4;
constexpr size_t LONGEST_PACKET = 34;

constexpr const char* TY_XDS_modes[8] = {"CURRENT", "FUTURE ", "CHANNEL", "MISC.  ",
                                         "PUBLIC ", "RESERV.", "UNDEF. ", "INVALID"};
constexpr const char* TY_XDS_CHIP[16] = {
    "(NOT APPLICABLE)", "G",    "PG",    "PG-13", "R",     "NC-17", "X",     "(NOT RATED)",
    "(NOT RATED)",      "TV-Y", "TV-Y7", "TV-G",  "TV-PG", "TV-14", "TV-MA", "(NOT RATED)"};
constexpr const char* months[16] = {"0",   "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul",
                                    "Aug", "Sep", "Oct", "Nov", "Dec", "13",  "14",  "15"};

template <class... Values>
std::string line_of(const char* format, Values... values) {
    char line[80];
    snprintf(line, sizeof line, format, values...);
    return line;
}

// Missing bytes read as 0, so callers need not check the length of the packet.
int byte_at(const std::string& packet, size_t at) {
    return at < packet.size() ? packet[at] : 0;
}

std::string zone_name(int zone) {
    return line_of("UTC-%d%s", zone & 0x1F, zone & 0x20 ? " DST" : "");
}

// tm wants months from 0 and years from 1900, while the packet counts months from 1 and years from
// 1990: a year of 10 becomes 100, which is 2000.
std::string time_of_day(const std::string& packet, int zone) {
    tm told{.tm_min = byte_at(packet, 0) & 0x3F,
            .tm_hour = byte_at(packet, 1) & 0x1F,
            .tm_mday = byte_at(packet, 2) & 0x1F,
            .tm_mon = (byte_at(packet, 3) & 0x0F) - 1,
            .tm_year = (byte_at(packet, 5) & 0x3F) + 90};
    // The hours to take off are the zone, less one for DST: 0x25 gives 5 - 1 = 4. So 02:00 becomes
    // 22:00 of the day before, and gmtime_r() works out the date and weekday anew.
    const time_t local = timegm(&told) - ((zone & 0x1F) - (zone & 0x20) / 32) * 3600;
    char text[40] = "";
    strftime(text, sizeof text, "%a %b %e %H:%M:%S %Y", gmtime_r(&local, &told));
    return text;
}

std::vector<std::string> describe_programme(int type, const std::string& packet) {
    const auto byte = [&](size_t at, int mask = 0xFF) { return byte_at(packet, at) & mask; };
    switch (type) {
        case 1: {
            const std::string date = line_of("AIR DATE: %s %2d %d:%02d:00", months[byte(3, 0x0F)], byte(2, 0x1F),
                                             byte(1, 0x1F), byte(0, 0x3F));
            if (byte(3, 0x10)) return {date, " TAPE"};
            return {date};
        }
        case LENGTH:
            // Minutes come before hours in the packet: the bytes 5E 41 4F 40 40 read as 0:15:00 of
            // 1:30:00.
            return {line_of("DURATION: %d:%02d:%02d of %d:%02d:00", byte(3, 0x3F), byte(2, 0x3F), byte(4, 0x3F),
                            byte(1, 0x3F), byte(0, 0x3F))};
        case 3:
            return {line_of("TITLE: %s", packet.c_str())};
        case 4: {
            std::string genres = "GENRE:";
            for (const char genre : packet) genres += line_of(" %02x", genre);
            return {genres};
        }
        case 5:
            // Bit 3 of the first byte chooses the half of the table: 48 45 gives 8 + 5 = 13,
            // TV-14.
            return {line_of("RATING: %s%s%s%s%s", TY_XDS_CHIP[byte(0, 8) + byte(1, 7)],
                            byte(0, 0x20) ? " DIALOGUE" : "", byte(1, 8) ? " LANGUAGE" : "",
                            byte(1, 0x10) ? " SEXUAL" : "", byte(1, 0x20) ? " VIOLENCE" : "")};
        case 6:
            return {line_of("AUDIO: %02x %02x", byte(0), byte(1))};
        case 9:
            return {line_of("ASPECT: %02x %02x", byte(0), byte(1))};
        default:
            return {};
    }
}

}  // namespace

std::vector<std::string> xds_decoder::describe(const std::string& packet) const {
    if (class_ == CURRENT && type_ >= 0x10 && type_ <= 0x17) return {line_of("DESCRIP: %s", packet.c_str())};
    // The time that has passed comes every second, the time of day too: once a minute is enough.
    if (class_ == CURRENT && type_ == LENGTH && (byte_at(packet, 4) & 0x3F) >= 2) return {};
    if (class_ <= FUTURE)
        if (auto lines = describe_programme(type_, packet); !lines.empty()) return lines;
    if (class_ == CHANNEL && type_ == 1) return {line_of("NETWORK: %s", packet.c_str())};
    if (class_ == CHANNEL && type_ == 2) return {line_of("CALLSIGN: %s", packet.c_str())};
    if (class_ == MISCELLANEOUS && type_ == TIME_ZONE) return {"TIMEZONE: " + zone_name(byte_at(packet, 0))};
    if (class_ == MISCELLANEOUS && type_ == TIME_OF_DAY) {
        if (!(byte_at(packet, 3) & 0x20)) return {};
        const auto told = known_.find({MISCELLANEOUS, TIME_ZONE});
        // Without a zone packet so far, or with a zone of 0, the time stays as it was sent and is
        // called UTC.
        const int zone = told == known_.end() ? 0 : byte_at(told->second, 0);
        return {"CUR.TIME: " + time_of_day(packet, zone) + " " + (zone ? zone_name(zone) : "UTC")};
    }
    mp_msg(MSGT_DEMUX, MSGL_DBG3, "UNKNOWN CLASS %d TYPE %d", class_ * 2 + 1, type_);
    return {};
}

std::vector<std::string> xds_decoder::add_pair(uint8_t first, uint8_t second) {
    // A first byte below 0x0F opens a packet and names its class: 0x05 gives 2, CHANNEL. A packet
    // still unfinished is dropped.
    if (first < END_OF_PACKET) {
        class_ = first >> 1;
        type_ = second;
        packet_.clear();
        checksum_ = 0;
    }
    // The opening and closing pairs count too, and the low seven bits must come to 0: 01 03, 48
    // 69, 0F 3C add up to 256 and give the title Hi.
    checksum_ = uint8_t(checksum_ + first + second);
    // Data beyond LONGEST_PACKET is left out of the text but still counts in the sum.
    if (first > END_OF_PACKET && packet_.size() < LONGEST_PACKET) packet_ += {char(first), char(second)};
    if (first != END_OF_PACKET) return {};
    const std::string packet = std::exchange(packet_, {});
    if (packet.empty() || checksum_ & 0x7F || type_ >= TYPES) return {};
    // A type that comes for the first time is compared with an empty string, and so counts as new.
    if (std::exchange(known_[{class_, type_}], packet) == packet) return {};
    mp_msg(MSGT_DEMUX, MSGL_DBG3, "%% %s ", TY_XDS_modes[class_]);
    return describe(packet);
}
