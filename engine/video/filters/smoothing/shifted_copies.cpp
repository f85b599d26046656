/*
 * Walks the whole grid row by row and keeps each place that passes a rule picked by the number of
 * copies, `1 << level`. That level is kept within its bounds here when the player asks for
 * another, and requests of other kinds go on to the next filter.
 */
#include "engine/video/filters/smoothing/shifted_copies.h"

#include <algorithm>

namespace {

bool is_taken(int x, int y, int grid, int copies) {
    constexpr int of_four_rows[] = {0, 1, 3, 2};
    const int quarter = grid / 4;
    if (copies <= 4) {
        const bool on_quarters = x % quarter == 0 && y % quarter == 0;
        if (copies == 4) return on_quarters && x / quarter == of_four_rows[y / quarter];
        return x == y && x % (grid / copies) == 0;
    }
    // Eight copies on a 16 x 16 grid give 32, one place in every second row; 16 copies on 8 x 8
    // give 4, two in each row.
    switch (const int apart = grid * grid / copies) {  // on average, within a row
        case 32:
            return y % 2 == 0 && x == 5 * y % grid;
        case 4:
            return x % 4 == of_four_rows[y % 4];
        default:
            return x % apart == 5 * y % apart;
    }
}

}  // namespace

std::vector<grid_offset> grid_offsets(int grid, int level) {
    std::vector<grid_offset> offsets;
    for (int y = 0; y < grid; y++)
        for (int x = 0; x < grid; x++)
            if (is_taken(x, y, grid, 1 << level)) offsets.push_back({x, y});
    return offsets;
}

int copies_level::control(vf_instance_t& vf, int request, void* data) {
    if (request == VFCTRL_QUERY_MAX_PP_LEVEL) return highest;
    if (request != VFCTRL_SET_PP_LEVEL) return vf_next_control(vf, request, data);
    level = std::clamp(*static_cast<int*>(data), lowest, highest);
    return CONTROL_TRUE;
}
