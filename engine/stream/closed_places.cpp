#include "engine/stream/closed_places.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/stream/address.h"

closed_places::closed_places(const std::vector<std::string>& folders, const std::string& list) {
    std::error_code error;
    for (const std::string& folder : folders) folders_.push_back(std::filesystem::weakly_canonical(folder, error));
    if (hold(list)) folders_.clear();
}

bool closed_places::hold(const std::string& place) const {
    if (has_scheme(place) && !starts_ignoring_case(place, "file://")) return false;
    std::error_code error;
    const std::filesystem::path path = std::filesystem::weakly_canonical(local_path(place), error);
    return std::ranges::any_of(folders_, [&](const std::filesystem::path& folder) {
        return std::ranges::mismatch(folder, path).in1 == folder.end();
    });
}
