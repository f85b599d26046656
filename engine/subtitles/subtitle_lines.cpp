// The lines of an entry that is put together while the film plays.
#include "engine/base/mp_msg.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/subtitles.h"

namespace {

constexpr size_t longest_line = 512;  // bytes

}  // namespace

void sub_add_text(subtitle_t& entry, std::string_view text, double endpts, bool strip) {
    // Lines that got into the entry by another way have no end yet. From here on `endpts` has one
    // value for each line, at the same index.
    entry.endpts.resize(entry.text.size(), MP_NOPTS_VALUE);
    const auto add = [&](std::string_view line) {
        if (line.empty()) return;
        entry.text.emplace_back(line);
        entry.endpts.push_back(endpts);
    };
    if (entry.text.size() >= SUB_MAX_TEXT) return;
    if (!strip) return add(subassconvert_subrip(text, longest_line));

    const std::string plain = ass_plain_text(text);
    for (std::string_view rest = plain; !rest.empty();) {
        if (entry.text.size() >= SUB_MAX_TEXT) {
            mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "Too many subtitle lines\n");
            return;
        }
        // A piece has up to 511 bytes. The line break behind it stays in `rest` and comes next as
        // an empty piece, for which one byte is dropped.
        const std::string_view line = cut_at_character(rest.substr(0, rest.find('\n')), longest_line - 1);
        add(line);
        rest.remove_prefix(line.empty() ? 1 : line.size());
    }
}

bool sub_clear_text(subtitle_t& entry, double pts) {
    const size_t before = entry.text.size();
    entry.endpts.resize(before, MP_NOPTS_VALUE);
    // From the back, so that erasing doesn't move lines still to be looked at.
    for (size_t i = before; i--;) {
        // A line that ends just at `pts` goes; one without a known end stays until all are
        // cleared.
        if (pts != MP_NOPTS_VALUE && (entry.endpts[i] == MP_NOPTS_VALUE || entry.endpts[i] > pts)) continue;
        entry.text.erase(entry.text.begin() + long(i));
        entry.endpts.erase(entry.endpts.begin() + long(i));
    }
    return entry.text.size() != before;
}
