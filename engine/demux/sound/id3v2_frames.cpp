// What is inside an ID3v2 tag, of versions 2.2 to 2.4.
#include <algorithm>
#include <charconv>

#include "engine/base/text.h"
#include "engine/demux/sound/genres.h"
#include "engine/demux/sound/id3.h"

namespace {

constexpr struct {
    std::string_view id, old_id;
    const char* key;
} text_frames[] = {
    {"TIT2", "TT2", "Title"},      {"TPE1", "TP1", "Artist"},
    {"TALB", "TAL", "Album"},      {"TYER", "TYE", "Year"},
    {"TDRC", "", "Date"},          {"TRCK", "TRK", "Track"},
    {"TCON", "TCO", "Genre"},      {"TPE2", "TP2", "Album_Artist"},
    {"TPE3", "TP3", "Performer"},  {"TCOM", "TCM", "Composer"},
    {"TPOS", "TPA", "Disc"},       {"TCOP", "TCR", "Copyright"},
    {"TPUB", "TPB", "Publisher"},  {"TLAN", "TLA", "Language"},
    {"TENC", "TEN", "Encoded_By"}, {"TSSE", "TSS", "Encoder"},
};
constexpr int MOST_FRAMES = 4096;

enum encoding { LATIN1, UTF16_WITH_MARK, UTF16_BE, UTF8 };
enum tag_flags { UNSYNCHRONISED = 0x80, EXTENDED_HEAD = 0x40 };

struct frame {
    std::string id;
    byte_reader body;
    std::vector<uint8_t> restored = {};  // what `body` reads, when it was unsynchronised
};

// Writers put a zero behind every 0xFF, so that nothing in a tag looks like sound.
std::vector<uint8_t> resynchronised(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> result;
    result.reserve(bytes.size());
    for (size_t i = 0; i < bytes.size(); i++)
        if (bytes[i] || !i || bytes[i - 1] != 0xFF) result.push_back(bytes[i]);
    return result;
}

uint32_t from_seven_bits(uint32_t word) {
    return (word & 0x7F) | (word >> 8 & 0x7F) << 7 | (word >> 16 & 0x7F) << 14 | (word >> 24 & 0x7F) << 21;
}

bool is_frame_id(std::span<const uint8_t> id) {
    return std::ranges::all_of(id, [](uint8_t c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); });
}

// Version 2.4 counts in seven bits a byte, which some writers overlook.
uint32_t frame_size_of_v4(uint32_t word, std::span<const uint8_t> rest) {
    const auto frame_follows = [&](size_t size) {
        return size + 4 <= rest.size() ? is_frame_id(rest.subspan(size, 4)) : size == rest.size();
    };
    if (word & 0x80808080) return word;
    const uint32_t proper = from_seven_bits(word);
    return !frame_follows(proper) && frame_follows(word) ? word : proper;
}

// Compressed and encrypted frames come with an empty body.
std::optional<frame> next_frame(byte_reader& tag, int version, bool unsynchronised) {
    const size_t width = version == 2 ? 3 : 4;
    const auto id = tag.bytes(width);
    auto size = uint32_t(tag.be(width));
    const int flags = version == 2 ? 0 : tag.be16();
    if (version == 4) size = frame_size_of_v4(size, tag.rest());
    frame result{{id.begin(), id.end()}, tag.sub(size)};
    if (tag.failed() || !is_frame_id(id)) return {};
    if (flags & (version == 4 ? 0x0C : 0xC0)) result.body = {};
    if (flags & (version == 4 ? 0x40 : 0x20)) result.body.skip(1);  // its group
    if (version == 4 && flags & 1) result.body.skip(4);             // its length once more
    if (version == 4 && (unsynchronised || flags & 2)) {
        result.restored = resynchronised(result.body.rest());
        result.body = byte_reader(result.restored);
    }
    return result;
}

// Up to the next terminator, which is taken too; as UTF-8.
std::string take_text(byte_reader& body, int encoding) {
    const size_t unit = encoding == UTF16_WITH_MARK || encoding == UTF16_BE ? 2 : 1;
    std::string text;
    while (body.left() >= unit) {
        const auto letter = body.bytes(unit);
        if (!letter.front() && !letter.back()) break;
        text.append(letter.begin(), letter.end());
    }
    if (unit == 1) return to_utf8(text);
    const bool big_mark = text.starts_with("\xFE\xFF"), little_mark = text.starts_with("\xFF\xFE");
    if (big_mark || little_mark) text.erase(0, 2);
    const bool big_endian = big_mark || (!little_mark && encoding == UTF16_BE);
    return text.empty() ? text : convert_text(text, big_endian ? "UTF-16BE" : "UTF-16LE", "UTF-8");
}

std::string only_text(byte_reader& body) {
    const int encoding = body.u8();
    return take_text(body, encoding);
}

// "17" and "(17)" stand for a genre of the table.
std::string named_genre(const std::string& text) {
    const char *start = text.data() + text.starts_with('('), *end = text.data() + text.size();
    size_t number = 0;
    const auto [behind, error] = std::from_chars(start, end, number);
    const bool is_number = error == std::errc() && (behind == end || *behind == ')');
    return is_number && number < std::size(genres) ? genres[number] : text;
}

void add(demuxer_t& demuxer, const std::string& key, const std::string& value) {
    if (!key.empty() && !value.empty() && !demux_info_get(&demuxer, key)) demux_info_add(&demuxer, key, value);
}

// Comments and texts of the user's own, which bring their name.
void read_named_text(demuxer_t& demuxer, byte_reader& body, bool is_comment) {
    const int encoding = body.u8();
    if (is_comment) body.skip(3);  // language
    const std::string name = take_text(body, encoding);
    add(demuxer, is_comment && name.empty() ? "Comment" : name, take_text(body, encoding));
}

void read_picture(demuxer_t& demuxer, byte_reader& body, int version) {
    const int encoding = body.u8();
    const std::string type = version > 2 ? take_text(body, LATIN1) : body.text(3) == "PNG" ? "image/png" : "image/jpeg";
    body.skip(1);  // what it shows
    const std::string name = take_text(body, encoding);
    if (body.left()) demuxer_add_attachment(&demuxer, name, type, body.rest().data(), body.left());
}

demux_chapter_t read_chapter(byte_reader& body, int version) {
    demux_chapter_t chapter;
    take_text(body, LATIN1);
    chapter.start = body.be32();
    chapter.end = body.be32();
    body.skip(8);  // the same in bytes
    while (auto part = next_frame(body, version, false))
        if (part->id == "TIT2") chapter.name = only_text(part->body);
    return chapter;
}

void read_frame(demuxer_t& demuxer, frame& frame, int version) {
    const std::string& id = frame.id;
    if (id == "COMM" || id == "COM") return read_named_text(demuxer, frame.body, true);
    if (id == "TXXX" || id == "TXX") return read_named_text(demuxer, frame.body, false);
    if (id == "APIC" || id == "PIC") return read_picture(demuxer, frame.body, version);
    for (const auto& row : text_frames) {
        if (id != row.id && id != row.old_id) continue;
        const std::string text = only_text(frame.body);
        add(demuxer, row.key, row.id == "TCON" ? named_genre(text) : text);
    }
}

}  // namespace

void read_id3v2(demuxer_t& demuxer, std::span<const uint8_t> bytes) {
    if (!id3v2_tag_size(bytes) || bytes[3] > 4) return;
    const int version = bytes[3], flags = bytes[5];
    byte_reader tag(bytes.subspan(ID3V2_HEAD_SIZE));
    std::vector<uint8_t> restored;
    if (version < 4 && flags & UNSYNCHRONISED) {
        restored = resynchronised(tag.rest());
        tag = byte_reader(restored);
    }
    if (flags & EXTENDED_HEAD) {
        const uint32_t size = tag.be32();
        tag.skip(version == 4 ? from_seven_bits(size) - 4 : size);
    }
    std::vector<demux_chapter_t> chapters;
    for (int count = 0; count < MOST_FRAMES; count++) {
        auto frame = next_frame(tag, version, flags & UNSYNCHRONISED);
        if (!frame) break;
        if (frame->id == "CHAP")
            chapters.push_back(read_chapter(frame->body, version));
        else
            read_frame(demuxer, *frame, version);
    }
    std::ranges::stable_sort(chapters, {}, &demux_chapter_t::start);
    for (const auto& chapter : chapters) demuxer_add_chapter(&demuxer, chapter.name, chapter.start, chapter.end);
}
