// Films that a server offers in several qualities, by a list of them (HLS, DASH). FFmpeg would open them all, one after
// the other, before the film begins; it gets a list with one of them instead.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct film_quality {
    std::string name;  // "720p"
    int width = 0, height = 0;
    int64_t rate = 0;  // bytes a second
    std::string list;  // of this one alone, with whatever belongs to it
};

bool is_dash(std::string_view list);
bool is_live_dash(std::string_view list);  // it will name other pieces later

// Best first. Empty unless there is a choice.
std::vector<film_quality> read_qualities(const std::string& list);

// An HLS list of pieces without those that end before a place, in seconds; other lists stay as they are.
std::string hls_list_from(const std::string& list, double begin);

// The one that looks best where `pixels` is the longer side of the screen, and that a link of this speed can carry; 0
// when that isn't known.
size_t best_quality(const std::vector<film_quality>& qualities, int pixels, int64_t bytes_per_second);
