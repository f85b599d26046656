// Counts in how many blocks of a picture the fields have changed or comb, and how much.
#pragma once
#include "engine/video/plane_view.h"

struct field_measures {
    int64_t even = 0, odd = 0;  // the change of the first and of the second field
    int64_t noise = 0;          // the comb of the new picture
    int64_t temp = 0;           // the comb of its first field with the old second one
};

struct frame_stats {
    field_measures tiny, low, high;  // blocks above the threshold, twice and four times that
    field_measures bigger, twox;     // blocks where it is clearly above its partner, and about twice that
    field_measures max, sad;         // the largest; 16 times the mean of those that count
    int64_t interlaced_high = 0, interlaced_low = 0, blocks = 0;
};

struct stats_settings {
    int diff_thres = 128, comb_thres = 128, sad_thres = 64;
    int fast = 3;  // from 2 on with halved samples, from 4 on with a simpler comb
};

// All is 0 for planes too small to have blocks.
frame_stats diff_fields(const stats_settings& settings, plane_view old, plane_view now, bool bottom_first);

// Stand in for the measurement of a picture that repeats a field, and of the one after it: both fields are new, and
// belong together.
inline constexpr field_measures clean_change = {2000, 2000, 0, 2000};
inline constexpr frame_stats ppzs = {
    clean_change, clean_change, clean_change, clean_change, clean_change, clean_change, clean_change, 0, 0, 9999};
inline constexpr frame_stats pprs = ppzs;
