// The heart of the deinterlacer: rebuilds a row of the field that isn't kept.
#pragma once
#include <cstdint>

struct RowPair {
    const uint8_t *above, *below;
};

// What lies around a missing row.
struct RowSurroundings {
    RowPair current, previous, next;  // the field that is kept
    const uint8_t *earlier, *later;   // the row itself, half a picture's time away
    RowPair farEarlier, farLater;     // and its neighbours in that field
};

// Along the edges in the field that is kept, and as near to what the row is before and after as the motion there
// allows.
enum class RowCheck {
    motion,
    motionAndCombs,  // rows that stand out from their neighbours aren't believed, either
    none             // nobody knows what it was before
};
void rebuildRow(uint8_t* to, const RowSurroundings& around, int width, RowCheck check);
