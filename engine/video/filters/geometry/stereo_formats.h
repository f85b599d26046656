// The ways in which one picture holds the views of both eyes.
#pragma once

// An anaglyph mixes both views into the colours of each pixel and mono keeps one view; the other
// three give each view pixels of its own.
enum class stereo_layout { anaglyph, mono, side_by_side, above_below, interleaved };

// Entries of the table may stop early: the flags then default to false and the matrix to zeros, so
// the matrix means something for anaglyphs only.
struct stereo_format {
    const char *short_name, *long_name;
    stereo_layout layout;
    // For mono, right_first selects the view that is kept, as mr sets it and ml does not. With
    // squeezed, each view has half its width side by side, or half its height above and below, so
    // the pair fits the size of one full view.
    bool right_first = false, squeezed = false;
    // Each row adds up to 65536, so white in both views stays white: 19595 + 38470 + 7471 for
    // grey, for instance. The rows of arcd have negative weights and can leave the range of a
    // byte: with white on the left and black on the right, red is 255 * 74250 / 65536, about 289.
    // Whoever applies the matrix has to limit the result to 0 to 255.
    int matrix[3][6] = {};  // of an anaglyph: red, green and blue from those of the left and the right view, in 1/65536
};

// By their codes.
// clang-format off
inline constexpr stereo_format stereo_formats[] = {
    {"arcg", "anaglyph_red_cyan_gray", stereo_layout::anaglyph, false, false,
     {{19595, 38470, 7471, 0, 0, 0}, {0, 0, 0, 19595, 38470, 7471}, {0, 0, 0, 19595, 38470, 7471}}},
    {"arch", "anaglyph_red_cyan_half_color", stereo_layout::anaglyph, false, false,
     {{19595, 38470, 7471, 0, 0, 0}, {0, 0, 0, 0, 65536, 0}, {0, 0, 0, 0, 0, 65536}}},
    {"arcc", "anaglyph_red_cyan_color", stereo_layout::anaglyph, false, false,
     {{65536, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 65536, 0}, {0, 0, 0, 0, 0, 65536}}},
    {"arcd", "anaglyph_red_cyan_dubios", stereo_layout::anaglyph, false, false,
     {{29891, 32800, 11559, -2849, -5763, -102},
      {-2627, -2479, -1033, 24804, 48080, -1209},
      {-997, -1350, -358, -4729, -7403, 80373}}},
    {"agmg", "anaglyph_green_magenta_gray", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 19595, 38470, 7471}, {19595, 38470, 7471, 0, 0, 0}, {0, 0, 0, 19595, 38470, 7471}}},
    {"agmh", "anaglyph_green_magenta_half_color", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 65536, 0, 0}, {19595, 38470, 7471, 0, 0, 0}, {0, 0, 0, 0, 0, 65536}}},
    {"agmc", "anaglyph_green_magenta_color", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 65536, 0, 0}, {0, 65536, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 65536}}},
    {"aybg", "anaglyph_yellow_blue_gray", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 19595, 38470, 7471}, {0, 0, 0, 19595, 38470, 7471}, {19595, 38470, 7471, 0, 0, 0}}},
    {"aybh", "anaglyph_yellow_blue_half_color", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 65536, 0, 0}, {0, 0, 0, 0, 65536, 0}, {19595, 38470, 7471, 0, 0, 0}}},
    {"aybc", "anaglyph_yellow_blue_color", stereo_layout::anaglyph, false, false,
     {{0, 0, 0, 65536, 0, 0}, {0, 0, 0, 0, 65536, 0}, {0, 0, 65536, 0, 0, 0}}},
    {"ml", "mono_left", stereo_layout::mono, false},
    {"mr", "mono_right", stereo_layout::mono, true},
    {"sbsl", "side_by_side_left_first", stereo_layout::side_by_side, false},
    {"sbsr", "side_by_side_right_first", stereo_layout::side_by_side, true},
    {"sbs2l", "side_by_side_half_width_left_first", stereo_layout::side_by_side, false, true},
    {"sbs2r", "side_by_side_half_width_right_first", stereo_layout::side_by_side, true, true},
    {"abl", "above_below_left_first", stereo_layout::above_below, false},
    {"abr", "above_below_right_first", stereo_layout::above_below, true},
    {"ab2l", "above_below_half_height_left_first", stereo_layout::above_below, false, true},
    {"ab2r", "above_below_half_height_right_first", stereo_layout::above_below, true, true},
    {"irl", "interleave_rows_left_first", stereo_layout::interleaved, false},
    {"irr", "interleave_rows_right_first", stereo_layout::interleaved, true},
};
// clang-format on
