/*
 * Recuts subtitles that overlap in time into successive ones that show the combined text.
 * merge_overlapping gathers entries into blocks that hang together, and merge_block goes through a
 * block's time while place gives each entry its lines on a shared screen. Entries must come sorted
 * by start. A block that needs too many lines is passed on unchanged.
 */
#include <algorithm>
#include <array>
#include <optional>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/sub_reader.h"

namespace {

// Which entry has each line of the screen; -1: none.
using taken_lines = std::array<int, SUB_MAX_TEXT>;

// Gives an entry the smallest free run of lines that it fits into. False when there is none.
bool place(taken_lines& screen, int entry, int count) {
    int best = -1, best_length = 0;
    for (int first = 0; first < SUB_MAX_TEXT; first++) {
        if (screen[size_t(first)] >= 0) continue;
        int end = first;
        while (end < SUB_MAX_TEXT && screen[size_t(end)] < 0) end++;
        // The tightest run wins, which saves long ones for larger entries: with free runs of 5 and
        // 2, an entry of two lines takes the 2.
        if (end - first >= count && (best < 0 || end - first < best_length)) best = first, best_length = end - first;
        first = end;
    }
    if (best < 0) return false;
    std::fill_n(screen.begin() + best, count, entry);
    return true;
}

// One block of entries that hang together, cut wherever one of them comes or goes. Nothing when they need too many
// lines.
std::optional<std::vector<subtitle_t>> merge_block(const subtitle_t* entries, int count) {
    std::vector<subtitle_t> result;
    std::vector<int> present;
    taken_lines screen;
    screen.fill(-1);
    size_t used = 0;
    uint32_t start = entries[0].start;
    // Each round writes one segment: entries at 100 to 300 and 200 to 400 become 100 to 199, 200
    // to 300 with both, and 301 to 400.
    for (int next = 0; next < count || !present.empty();) {
        for (; next < count && entries[next].start <= start; next++) {
            if (!place(screen, next, int(entries[next].text.size()))) return {};
            present.push_back(next);
        }
        uint32_t end = next < count ? entries[next].start - 1 : UINT32_MAX;
        // An entry that ends before `start` is treated as ending at it, so no segment runs
        // backwards.
        for (const int entry : present) end = std::min(end, std::max(entries[entry].end, start));

        subtitle_t& segment = result.emplace_back();
        segment.start = start;
        segment.end = end;
        segment.alignment = entries[0].alignment;
        for (size_t line = 0; line < SUB_MAX_TEXT; line++) {
            const int entry = screen[line];
            // An entry's lines lie together, so the distance from its first line is the index into
            // its text.
            const size_t first = size_t(std::find(screen.begin(), screen.end(), entry) - screen.begin());
            segment.text.push_back(entry < 0 ? " " : entries[entry].text[line - first]);
            if (entry >= 0) used = std::max(used, line + 1);
        }
        // Lines are freed only after the segment is written. Entries that stay keep theirs, so
        // their text does not jump.
        std::erase_if(present, [&](int entry) {
            if (entries[entry].end > end) return false;
            std::replace(screen.begin(), screen.end(), entry, -1);
            return true;
        });
        start = end + 1;
    }
    // One common line count for the block keeps each line at the same place in every segment.
    for (subtitle_t& segment : result) segment.text.resize(used);
    return result;
}

}  // namespace

std::vector<subtitle_t> merge_overlapping(std::vector<subtitle_t> entries) {
    std::vector<subtitle_t> result;
    for (size_t first = 0; first < entries.size();) {
        uint32_t end = entries[first].end;
        size_t behind = first + 1;
        // An entry that starts exactly when the block ends does not belong to it.
        for (; behind < entries.size() && entries[behind].start < end; behind++)
            end = std::max(end, entries[behind].end);
        const auto from = entries.begin() + long(first), to = entries.begin() + long(behind);
        std::optional<std::vector<subtitle_t>> merged;
        if (behind - first > 1) {
            // The texts are copied, not moved, so the entries are still whole if this fails and
            // they are passed on below.
            merged = merge_block(&entries[first], int(behind - first));
            if (!merged)
                mp_msg(MSGT_SUBREADER, MSGL_WARN,
                       "SUB: we could not find a suitable position for an overlapping subtitle\n");
        }
        if (merged)
            std::move(merged->begin(), merged->end(), std::back_inserter(result));
        else
            std::move(from, to, std::back_inserter(result));
        first = behind;
    }
    return result;
}
