/*
 * Makes one subtitle_t of a file's due entry or of a list of events, and show() copies it to
 * `shown`, to which the display is given a pointer.
 */
#include "engine/subtitles/plain_subtitles.h"

#include <algorithm>

#include "engine/subtitles/osd/osd.h"

namespace {

subtitle_t& shown = *new subtitle_t;  // the engine's thread may outlive the end of main()

void show(const subtitle_t& entry) {
    const bool is_ours = vo_sub == &shown;
    // An empty entry clears the display only if its text came from here. The same text in the same
    // place isn't set again.
    if (entry.text.empty() ? !is_ours : is_ours && entry.text == shown.text && entry.alignment == shown.alignment)
        return;
    shown = entry;
    set_osd_subtitle(entry.text.empty() ? nullptr : &shown);
}

}  // namespace

void show_entry_at(const sub_data_t& set, int64_t key) {
    const auto next =
        std::ranges::upper_bound(set.subtitles, key, {}, [](const subtitle_t& entry) { return int64_t(entry.start); });
    // The end still counts: an entry from 100 to 200 is shown at 200 but not at 201.
    const bool is_due = key > 0 && next != set.subtitles.begin() && key <= next[-1].end;
    if (!is_due) return show({});
    subtitle_t plain = {.alignment = next[-1].alignment};
    for (const std::string& line : next[-1].text) sub_add_text(plain, line, MP_NOPTS_VALUE, true);
    show(plain);
}

void show_plain_events(const std::vector<ass_event_t>& events) {
    subtitle_t entry;
    for (const ass_event_t& event : events) sub_add_text(entry, event.Text, MP_NOPTS_VALUE, true);
    show(entry);
}
