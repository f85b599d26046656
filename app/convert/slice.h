// What conversions leave for those who play them.
#pragma once

#include <QString>
#include <optional>

// Where a slice lies in its source, in microseconds.
struct SliceTimes {
    int64_t nextStart = 0;        // of the next one; 0 when the input has ended
    int64_t length = 80'000'000;  // of this one, as it was cut
    int64_t firstFrameTime = 0;
    int64_t firstKeyFrameTime = 0;  // when its picture is due in the source
    std::optional<int64_t> joint;   // when the next one's first picture is due; nothing when the input has ended
};

// How something that plays was made.
enum class ConversionKind { none = -1, wholeFile = 0, preview = 1, hybrid = 2 };

// A stretch of a film's pictures, in a file of its own.
struct Slice {
    QString path;
    SliceTimes times;
};
