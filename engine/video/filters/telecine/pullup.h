// Field matching: takes fields one by one, and finds which of them make a frame. Knows nothing of the filter chain.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "engine/video/mp_image.h"

// A picture, shared by its fields and by the frames that use them. All in one context have the same size.
struct pullup_buffer {
    mp_image_t picture;
    std::vector<uint8_t> quantisers;
};
using pullup_buffer_ref = std::shared_ptr<const pullup_buffer>;

struct pullup_field {
    int parity = 0;  // 0 is the top field
    pullup_buffer_ref buffer;
    bool has_breaks = false, has_affinity = false;
    bool begins_frame = false, ends_frame = false;
    int affinity = 0;  // -1: it belongs with the field before, 1: with the next
    // For each block: against the last field of this parity; woven with the field before; within itself, and the same
    // of the field before.
    std::vector<int> difference, comb, variance, variance_before;
};

struct pullup_frame {
    int length = 0;               // in fields, 1 to 3
    pullup_buffer_ref fields[2];  // top and bottom; one is null when the length is 1
};

struct pullup_context {
    int left = 1, right = 1;  // not measured, in units of 8 columns
    int top = 4, bottom = 4;  // in units of 2 rows, at least 1
    int strict_breaks = 0, metric_plane = 0;
    bool verbose = false;
    std::deque<pullup_field> queue;
};

// A field of the same parity as the one before it is ignored.
void pullup_submit_field(pullup_context& c, const pullup_buffer_ref& buffer, int parity);
std::optional<pullup_frame> pullup_get_frame(pullup_context& c);  // none until four fields wait
bool pullup_is_full(const pullup_context& c);                     // it holds as many pictures as it should
