/*
 * Tells whether a place lies in one of the closed folders; a list that itself lies in one clears
 * them all, so nothing is closed to it.
 */
#include "engine/stream/closed_places.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/stream/address.h"

// They are where they really lie: their disks may sleep.
closed_places::closed_places(const std::vector<std::string>& folders, const std::string& list)
    : folders_(folders.begin(), folders.end()) {
    if (hold(list)) folders_.clear();
}

bool closed_places::hold(const std::string& place) const {
    if (has_scheme(place) && !starts_ignoring_case(place, "file://")) return false;
    std::error_code error;
    const std::filesystem::path path = std::filesystem::weakly_canonical(local_path(place), error);
    // Compared name by name, not as text: "/a/b" holds "/a/b/c" but not "/a/bc".
    return std::ranges::any_of(folders_, [&](const std::filesystem::path& folder) {
        return std::ranges::mismatch(folder, path).in1 == folder.end();
    });
}
