#include "engine/demux/sound/flac_metadata.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "engine/base/abort_flag.h"
#include "engine/base/text.h"

namespace {

enum block_type { STREAM_INFO = 0, SEEK_TABLE = 3, COMMENTS = 4, CUE_SHEET = 5, PICTURE = 6, LAST = 0x80 };
constexpr size_t STREAM_INFO_SIZE = 34, SEEK_POINT_SIZE = 18, MOST_COMMENTS = 4096;

constexpr std::pair<const char*, const char*> renamed_keys[] = {
    {"TRACKNUMBER", "Track"}, {"DISCNUMBER", "Disc"}, {"ALBUMARTIST", "Album_Artist"}, {"DESCRIPTION", "Comment"}};

void read_stream_info(byte_reader block, flac_metadata& metadata) {
    const auto bytes = block.bytes(STREAM_INFO_SIZE);
    metadata.stream_info.assign(bytes.begin(), bytes.end());
    block = byte_reader(bytes);
    block.skip(10);  // sizes of blocks and frames
    const uint64_t fields = block.be64();
    metadata.samplerate = int(fields >> 44);
    metadata.samples = int64_t(fields & 0xFFFFFFFFF);
}

void read_seek_table(byte_reader block, flac_metadata& metadata) {
    metadata.seek_table.clear();
    while (block.left() >= SEEK_POINT_SIZE) {
        const uint64_t sample = block.be64(), offset = block.be64();
        block.skip(2);
        if (!(sample >> 36) && !(offset >> 48)) metadata.seek_table.push_back({int64_t(sample), int64_t(offset)});
    }
}

// CHAPTER001=00:01:02.500 and CHAPTER001NAME=...
bool note_chapter(const std::string& key, const std::string& value, std::map<int, demux_chapter_t>& chapters) {
    int number = 0, length = 0;
    if (!starts_ignoring_case(key, "CHAPTER") || sscanf(key.c_str() + 7, "%3d%n", &number, &length) != 1) return false;
    const std::string rest = key.substr(7 + size_t(length));
    unsigned hours, minutes, seconds, thousandths;
    if (equals_ignoring_case(rest, "NAME"))
        chapters[number].name = value;
    else if (rest.empty() && sscanf(value.c_str(), "%3u:%2u:%2u.%3u", &hours, &minutes, &seconds, &thousandths) == 4)
        chapters[number].start = ((hours * 60ull + minutes) * 60 + seconds) * 1000 + thousandths;
    else
        return false;
    return true;
}

void read_comments(demuxer_t& demuxer, byte_reader block) {
    std::map<int, demux_chapter_t> chapters;
    block.skip(block.le32());  // the encoder's name
    for (size_t count = std::min(block.capped_count(block.le32(), 4), MOST_COMMENTS); count; count--) {
        const std::string comment = block.text(block.le32());
        const size_t sign = comment.find('=');
        if (!sign || sign == comment.npos || sign + 1 == comment.size()) continue;
        std::string key = comment.substr(0, sign);
        const std::string value = comment.substr(sign + 1);
        if (note_chapter(key, value, chapters)) continue;
        for (const auto& [theirs, ours] : renamed_keys)
            if (equals_ignoring_case(key, theirs)) key = ours;
        const auto known =
            std::ranges::find_if(demuxer.info, [&](auto& row) { return equals_ignoring_case(row.first, key); });
        if (known == demuxer.info.end())
            demux_info_add(&demuxer, key, value);
        else if (known->second != value)
            known->second += ";" + value;  // several artists, say
    }
    if (!demuxer.chapters.empty()) return;
    for (const auto& [number, chapter] : chapters) demuxer_add_chapter(&demuxer, chapter.name, chapter.start, 0);
}

void read_cue_sheet(demuxer_t& demuxer, byte_reader block, int samplerate) {
    if (!samplerate || !demuxer.chapters.empty()) return;
    block.skip(395);
    for (int tracks = block.u8(); tracks > 1; tracks--) {  // the last one is the disc's end
        const uint64_t sample = block.be64();
        const int number = block.u8();
        block.skip(26);
        block.skip(block.u8() * 12u);
        if (block.failed()) return;
        demuxer_add_chapter(&demuxer, std::to_string(number), sample * 1000 / uint64_t(samplerate), 0);
    }
}

void read_picture(demuxer_t& demuxer, byte_reader block) {
    block.skip(4);  // what it shows
    const std::string type = block.text(block.be32());
    const std::string name = block.text(block.be32());
    block.skip(16);  // size and colours
    const auto picture = block.bytes(block.be32());
    if (!picture.empty()) demuxer_add_attachment(&demuxer, name, type, picture.data(), picture.size());
}

}  // namespace

flac_metadata read_flac_metadata(demuxer_t& demuxer, byte_window& window) {
    flac_metadata metadata;
    for (bool last = false; !last && ContinueCacheLoop();) {
        byte_reader head = window.read(4);
        const int type = head.u8();
        const uint32_t size = head.be24();
        if (head.failed()) break;
        last = type & LAST;
        switch (type & ~LAST) {
            case STREAM_INFO:
                if (!metadata.stream_info.empty()) return metadata;  // lost in zeros
                read_stream_info(window.read(size), metadata);
                break;
            case SEEK_TABLE:
                read_seek_table(window.read(size), metadata);
                break;
            case COMMENTS:
                read_comments(demuxer, window.read(size));
                break;
            case CUE_SHEET:
                read_cue_sheet(demuxer, window.read(size), metadata.samplerate);
                break;
            case PICTURE:
                read_picture(demuxer, window.read(size));
                break;
            default:
                window.skip(size);
        }
    }
    return metadata;
}
