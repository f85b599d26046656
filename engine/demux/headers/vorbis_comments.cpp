#include "engine/demux/headers/vorbis_comments.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "engine/base/text.h"

namespace {

constexpr size_t MOST_COMMENTS = 4096;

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

}  // namespace

std::vector<vorbis_comment_t> read_vorbis_comments(demuxer_t& demuxer, byte_reader block) {
    std::vector<vorbis_comment_t> comments;
    std::map<int, demux_chapter_t> chapters;
    block.skip(block.le32());  // the encoder's name
    for (size_t count = std::min(block.capped_count(block.le32(), 4), MOST_COMMENTS); count; count--) {
        const std::string line = block.text(block.le32());
        const size_t sign = line.find('=');
        if (!sign || sign == line.npos || sign + 1 == line.size()) continue;
        vorbis_comment_t comment{line.substr(0, sign), line.substr(sign + 1)};
        if (!note_chapter(comment.key, comment.value, chapters)) comments.push_back(std::move(comment));
    }
    if (demuxer.chapters.empty())
        for (const auto& [number, chapter] : chapters) demuxer_add_chapter(&demuxer, chapter.name, chapter.start, 0);
    return comments;
}
