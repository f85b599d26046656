#pragma once

#include "app/convert/converter.h"

struct RemuxOrder {
    std::string source, destination;
    int64_t start = 0;  // microseconds
    std::optional<int64_t> length;
    bool sound = true;
};

// Writes to `path` what is meant for the order's destination. Whatever the outcome, that file is the caller's.
ConversionOutcome remux(const RemuxOrder& order, const std::string& path, ConvertRun& run);
