// Which picture of every five repeats the one before it, found from the differences between pictures.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

using phase_sums = std::array<int64_t, 5>;  // differences, by the picture's number modulo 5

struct phase_match {
    int phase;
    double strength;  // how far it is ahead of the second best
};
// `ghosts`: the pictures around the repeated one are blends.
phase_match match_phase(const phase_sums& sums, bool ghosts);

// The differences of a whole film, five to a group; at least one group.
using film_differences = std::vector<phase_sums>;
double pattern_strength(const film_differences& groups, bool ghosts);
// The phase of each group. Empty when none has a pattern as strong as `threshold`.
std::vector<int> find_phases(const film_differences& groups, bool ghosts, double threshold);
