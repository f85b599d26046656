// Where the parts of a table's row stand.
#pragma once

namespace row_measures {

constexpr int iconLeft = 20;
constexpr int textLeft = 62;  // rows with an icon line up, whatever its size
constexpr int gap = 12;
constexpr int lineGap = 3;
constexpr int editWidth = 40;  // of what edit mode shows at both ends

}  // namespace row_measures
