// What a container tells about itself: tags, chapters and attached files.

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/demux/demuxer.h"

// Nobody reads more. Files made to hurt have tens of thousands.
static constexpr size_t MOST_INFO = 256;

// Keys are compared without regard to case, so each key has one entry, under the spelling it first
// came with; a later text replaces the old value in place. The result is 1 only when an entry was
// appended. An update, an unchanged value and a full list all give 0, so 0 doesn't tell a caller
// that the text was dropped.
int demux_info_add(demuxer_t* demuxer, const std::string& key, const std::string& text) {
    const std::string value = to_utf8(text);
    for (auto& [known, old] : demuxer->info) {
        if (!equals_ignoring_case(known, key)) continue;
        if (old == value) {
            mp_msg(MSGT_DEMUX, MSGL_V, "Demuxer info %s set to unchanged value %s\n", key.c_str(), value.c_str());
        } else {
            mp_msg(MSGT_DEMUX, MSGL_INFO, "Demuxer info %s changed to %s\n", key.c_str(), value.c_str());
            old = value;
        }
        return 0;
    }
    // Checked only after the search, so a full list of 256 still takes new values for keys it
    // already has.
    if (demuxer->info.size() >= MOST_INFO) return 0;
    demuxer->info.emplace_back(key, value);
    return 1;
}

// The pointer leads into demuxer->info itself, so copy the string before adding more entries. Null
// means no such key, while an empty value still gives a pointer.
const std::string* demux_info_get(const demuxer_t* demuxer, const std::string& key) {
    for (const auto& [known, value] : demuxer->info)
        if (equals_ignoring_case(known, key)) return &value;
    return nullptr;
}

void demux_info_print(const demuxer_t* demuxer) {
    if (demuxer->info.empty()) return;
    mp_msg(MSGT_DEMUX, MSGL_INFO, "Clip info:\n");
    int index = 0;
    for (const auto& [key, value] : demuxer->info) {
        mp_msg(MSGT_DEMUX, MSGL_INFO, " %s: %s\n", key.c_str(), value.c_str());
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CLIP_INFO_NAME%d=%s\n", index, key.c_str());
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CLIP_INFO_VALUE%d=%s\n", index, value.c_str());
        index++;
    }
    // After the loop index equals the number of pairs printed, numbered from 0. An empty list
    // returned earlier, so no count of 0 is ever printed.
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CLIP_INFO_N=%d\n", index);
}

// Returns the chapter's index, counted from 0. A missing name is stored as "unknown" but not
// announced, and an end of 0 is taken as not given and also left out of the output.
int demuxer_add_chapter(demuxer_t* demuxer, const std::string& name, uint64_t start, uint64_t end) {
    int index = int(demuxer->chapters.size());
    demuxer->chapters.push_back({start, end, name.empty() ? "unknown" : name});
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CHAPTER_ID=%d\n", index);
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CHAPTER_%d_START=%llu\n", index, static_cast<unsigned long long>(start));
    if (end) mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CHAPTER_%d_END=%llu\n", index, static_cast<unsigned long long>(end));
    if (!name.empty()) mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_CHAPTER_%d_NAME=%s\n", index, name.c_str());
    return index;
}

// Chapters count from 0 inside and from 1 on display, so chapter 2 named Storm gives "(3) Storm".
// A chapter outside the list gets only its number, and the total where one is known.
std::string demuxer_chapter_display_name(demuxer_t* demuxer, int chapter) {
    std::string number = "(" + std::to_string(chapter + 1) + ")";
    int count = int(demuxer->chapters.size());
    if (chapter >= 0 && chapter < count) {
        std::string text = number + " " + demuxer->chapters[chapter].name;
        size_t length = 62;
        // The limit is in bytes. text[length] is the first byte to be cut; if it continues a UTF-8
        // character, the cut moves back to where that character starts. A two-byte character at 61
        // and 62 thus leaves 61 bytes.
        if (text.size() > length) {
            while (length && (text[length] & 0xC0) == 0x80) length--;  // not through a character
            text.resize(length);
        }
        return text;
    }
    // The stream is asked only if the demuxer has no chapters of its own. If it can't answer,
    // count goes back to 0 and the number stands alone.
    if (!count && stream_control(demuxer->stream, STREAM_CTRL_GET_NUM_CHAPTERS, &count) == -1) count = 0;
    return count > 0 ? number + " of " + std::to_string(count) : number;
}

// Returns the index of the new entry, counted from 0.
int demuxer_add_attachment(demuxer_t* demuxer, const std::string& name, const std::string& type, const uint8_t* data,
                           size_t size) {
    demuxer->attachments.push_back({name, type, {data, data + size}});
    return int(demuxer->attachments.size()) - 1;
}
