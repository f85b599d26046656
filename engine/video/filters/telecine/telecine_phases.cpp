/*
 * Scores the five possible phases against a fixed pattern and takes the best, with its lead as a
 * measure of trust. For a whole film, each group is judged together with its neighbours, and only
 * groups with a strong enough lead fix a phase. Gaps between them are then filled with at most one
 * change of phase, and the two ends copy the nearest phase found.
 */
#include "engine/video/filters/telecine/telecine_phases.h"

#include <algorithm>

namespace {

// Each pattern adds up to 0, so an equal difference in all five pictures scores nothing. With the
// first, sums of 10, 50, 50, 50, 50 score 160 for phase 0 and -40 for the others, a strength of
// 1.25.
constexpr int pattern1[] = {-4, 1, 1, 1, 1}, pattern2[] = {-2, -3, 4, 4, -3};
constexpr int open_phase = -1;

phase_sums scores_of(const phase_sums& sums, bool ghosts) {
    const int* const pattern = ghosts ? pattern2 : pattern1;
    phase_sums scores = {};
    for (size_t phase = 0; phase < 5; phase++)
        for (size_t i = 0; i < 5; i++) scores[phase] += sums[i] * pattern[(i + 5 - phase) % 5];
    return scores;
}

// The seven groups around one. Beyond each end, the three groups at that end come again.
phase_sums window_at(const film_differences& groups, int centre) {
    const int count = int(groups.size());
    phase_sums sums = {};
    for (int i = centre - 3; i <= centre + 3; i++) {
        // Around group 0 this takes 0, 1, 2, 0, 1, 2, 3. The remainder below keeps the index valid
        // when the film has very few groups.
        const int group = i < 0 ? i + 3 : i >= count ? i - 3 : i;
        for (size_t k = 0; k < 5; k++) sums[k] += groups[size_t((group % count + count) % count)][k];
    }
    return sums;
}

// Gives the open groups from `first` to before `end` the phases on either side, with one change between them.
void bridge(int* phases, int first, int end, const film_differences& groups, bool ghosts) {
    const int before = phases[first - 1], after = phases[end];
    const auto [lower, higher] = std::minmax(before, after);
    int change = first;
    for (int i = first; i < end; i++) {
        const phase_sums scores = scores_of(window_at(groups, i), ghosts);
        phases[i] = scores[size_t(higher)] > scores[size_t(lower)] ? higher : lower;
        // Counts the groups that prefer the earlier phase, which puts the change where both sides
        // get their share. Equal phases on both sides put it at the end.
        change += phases[i] == before;
    }
    // Moves the change to the nearest place where the preference really turns, the earlier one on
    // a tie. If groups 10 to 15 prefer before, before, after, before, after, after, the count
    // gives 13, and 12 and 14 are equally near, so it becomes 12.
    if (change > first && change < end) {
        const auto changes_at = [&](int i) { return phases[i - 1] == before && phases[i] == after; };
        int down = change, up = change;
        while (down > first && !changes_at(down)) down--;
        while (up < end && !changes_at(up)) up++;
        change = change - down <= up - change ? down : up;
    }
    std::fill(phases + first, phases + change, before);
    std::fill(phases + change, phases + end, after);
}

}  // namespace

phase_match match_phase(const phase_sums& sums, bool ghosts) {
    phase_sums scores = scores_of(sums, ghosts);
    const int phase = int(std::ranges::max_element(scores) - scores.begin());
    std::ranges::sort(scores);
    return {phase, scores[4] < 1 ? 0 : double(scores[4] - scores[3]) / double(scores[4])};
}

double pattern_strength(const film_differences& groups, bool ghosts) {
    double sum = 0;
    for (const phase_sums& group : groups) sum += match_phase(group, ghosts).strength;
    return sum;
}

std::vector<int> find_phases(const film_differences& groups, bool ghosts, double threshold) {
    std::vector<int> phases(groups.size(), open_phase);
    int last_found = -1;
    for (int i = 0; i < int(groups.size()); i++) {
        const phase_match match = match_phase(window_at(groups, i), ghosts);
        if (match.strength < threshold) continue;
        phases[size_t(i)] = match.phase;
        if (last_found < 0)
            std::fill_n(phases.begin(), i, match.phase);
        else
            bridge(phases.data(), last_found + 1, i, groups, ghosts);
        last_found = i;
    }
    if (last_found < 0) return {};
    std::fill(phases.begin() + last_found + 1, phases.end(), phases[size_t(last_found)]);
    return phases;
}
