// Where ID3 tags stand in a file, and the first version of them.
#include "engine/demux/sound/id3.h"

#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/sound/genres.h"

namespace {

constexpr int64_t ID3V1_SIZE = 128, LARGEST_READ = 32 << 20;

// Gives an empty vector when seeking or reading fails, which `id3v2_tag_size` takes for no tag.
// Sizes come from the file, so one read is capped at 32 MiB.
std::vector<uint8_t> bytes_at(stream_t* stream, int64_t position, int64_t size) {
    if (!stream_seek(stream, position)) return {};
    return read_block(stream, uint64_t(std::min(size, LARGEST_READ))).value_or(std::vector<uint8_t>());
}

void read_id3v1(demuxer_t& demuxer, byte_reader tag) {
    const auto add = [&](const char* key, const std::string& value) {
        // What is already known stays. The value has been read by then, so the reader moves on to
        // the next field either way.
        if (!demux_info_get(&demuxer, key)) demux_info_add(&demuxer, key, value);
    };
    for (const char* key : {"Title", "Artist", "Album"}) add(key, tag.text(30));
    const std::string year = tag.text(4);
    if (!demux_info_get(&demuxer, "Date")) add("Year", year);
    const auto comment = tag.bytes(30);
    add("Comment", byte_reader(comment).text(30));
    // A zero followed by another value at the comment's end means that the last byte is the track
    // number.
    if (!comment[28] && comment[29]) add("Track", std::to_string(comment[29]));
    add("Genre", genre_name(tag.u8()));
}

// How much to cut off for it.
int64_t read_appended_id3v2(demuxer_t& demuxer) {
    const int64_t length = demuxer.movi_end - demuxer.movi_start, footer_size = ID3V2_HEAD_SIZE;
    if (length < footer_size) return 0;
    const auto footer = bytes_at(demuxer.stream, demuxer.movi_end - footer_size, footer_size);
    const int64_t size = id3v2_tag_size(footer, "3DI");
    if (!size || footer[3] < 4) return 0;
    if (size > length) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Audio demuxer: bad ID3v2 tag size: larger than stream (%u).\n", unsigned(size));
        // When the size can't be right, only the footer itself is cut off, and the bytes before it
        // stay with the sound.
        return footer_size;
    }
    const auto tag = bytes_at(demuxer.stream, demuxer.movi_end - size, size);
    // The head at the computed start must tell the same size as the footer, which shows that both
    // belong to one tag.
    if (id3v2_tag_size(tag) != size || tag[3] < 4) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Audio demuxer: damaged appended ID3v2 tag detected.\n");
        return footer_size;
    }
    read_id3v2(demuxer, tag);
    return size;
}

}  // namespace

int64_t id3v2_tag_size(std::span<const uint8_t> bytes, std::string_view magic) {
    if (bytes.size() < ID3V2_HEAD_SIZE || !std::ranges::equal(bytes.first(3), magic)) return 0;
    const int version = bytes[3], revision = bytes[4], flags = bytes[5];
    if (version < 2 || version == 255 || revision == 255) return 0;
    int64_t size = 0;
    for (const uint8_t digit : bytes.subspan(6, 4)) {
        if (digit & 0x80) return 0;
        // Each byte carries seven bits: 00 00 02 01 is 2 * 128 + 1 = 257. The result adds the head
        // of 10 bytes, so 267, or 277 with a footer.
        size = size << 7 | digit;
    }
    const bool has_footer = version >= 4 && flags & 0x10;
    return size + int64_t(ID3V2_HEAD_SIZE) * (1 + has_footer);
}

void read_leading_id3v2(demuxer_t& demuxer, byte_window& window) {
    // Several tags may stand one behind the other, so this goes on until none is found.
    while (may_wait()) {
        const int64_t size = id3v2_tag_size(window.peek(ID3V2_HEAD_SIZE)), start = window.tell();
        if (!size) return;
        read_id3v2(demuxer, window.read(size_t(std::min(size, LARGEST_READ))).rest());
        // A tag beyond the cap is read only in part, so the window is set behind its full size.
        window.seek(start + size);
    }
}

bool read_trailing_id3(demuxer_t& demuxer) {
    const int64_t whole = demuxer.movi_end;
    // A further request to a server isn't worth it when the beginning has told everything.
    if (!is_seekable_file(demuxer.stream) || (!is_local_file(demuxer.stream) && !demuxer.info.empty())) return false;
    std::vector<uint8_t> last;
    if (demuxer.movi_end - demuxer.movi_start >= ID3V1_SIZE)
        last = bytes_at(demuxer.stream, demuxer.movi_end - ID3V1_SIZE, ID3V1_SIZE);
    byte_reader first_version(last);
    const bool has_first_version = first_version.text(3) == "TAG";
    // The old tag stands last, so it is cut off first and the footer of an appended one is looked
    // for in front of it. Its fields are read only afterwards: they hold 30 characters at most and
    // should just fill what the fuller tag left open.
    if (has_first_version) demuxer.movi_end -= ID3V1_SIZE;
    demuxer.movi_end -= read_appended_id3v2(demuxer);
    if (has_first_version) read_id3v1(demuxer, first_version);
    return demuxer.movi_end != whole;
}
