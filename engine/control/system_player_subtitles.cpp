/*
 * Holds the subtitle files of the present item and answers which events are visible at a given
 * time. A file is read without the lock and then stored under it, provided that the serial noted
 * before reading is still the present one. Clearing empties the list and sets the new serial in
 * one step, so a slow read can't put its file into the next item's list.
 */
#include "engine/control/system_player_subtitles.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/track.h"

namespace {

struct subtitle_set {
    std::mutex mutex;
    std::vector<std::shared_ptr<external_subtitle>> files;
    unsigned serial = 0;
};
subtitle_set& loaded = *new subtitle_set;  // threads may outlive the end of main()

unsigned present_serial() {
    const std::lock_guard lock(loaded.mutex);
    return loaded.serial;
}

// Its index; -1 when there is no room, or its item is over.
int keep(std::shared_ptr<external_subtitle> file, unsigned serial) {
    const std::lock_guard lock(loaded.mutex);
    auto& files = loaded.files;
    const auto old = std::ranges::find(files, file->path, &external_subtitle::path);
    const int index = int(old - files.begin());
    // A new path has the list's size as its index, so the 129th file is refused, while a known one
    // can still be replaced in a full list.
    if (serial != loaded.serial || index >= most_system_player_subtitles) return -1;
    if (old == files.end())
        files.push_back(std::move(file));
    else
        *old = std::move(file);
    return index;
}

}  // namespace

void clear_system_player_subtitles(unsigned serial) {
    const std::lock_guard lock(loaded.mutex);
    loaded.files.clear();
    loaded.serial = serial;
}

std::optional<int> add_system_player_subtitles(const std::string& path, float fps, bool quiet) {
    // Must be taken before the file is read, or a change of item meanwhile would go unnoticed.
    const unsigned serial = present_serial();
    auto file = load_subtitle_file(path, double(fps), "", nullptr, quiet);
    const int index = file ? keep(std::move(file), serial) : -1;
    if (index < 0) return {};
    // The lock is free again by now, so these notices don't hold up other threads.
    addTextSubTrack(index, mp_basename(path).c_str());
    subtitleTrackSelected(index);
    tell_player(player_notice::SubLoadedSuccessful, serial, {});
    return index;
}

int set_of_sub_size_hardwaredecoding() {
    const std::lock_guard lock(loaded.mutex);
    return int(loaded.files.size());
}

std::vector<ass_event_t> system_player_subtitles_at(int index, double seconds) {
    const std::lock_guard lock(loaded.mutex);
    if (index < 0 || size_t(index) >= loaded.files.size()) return {};
    int64_t next_change;
    // Tracks count in milliseconds: 2.5 seconds become 2500. The time of the next change isn't
    // passed on.
    return loaded.files[size_t(index)]->track->visible(std::llround(seconds * 1000), next_change);
}
