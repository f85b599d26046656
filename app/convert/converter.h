// The converter copies a film's H.264 pictures, and its sound, into an MP4 or QuickTime file. Nothing is decoded.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "app/convert/slice.h"

enum class ConversionOutcome {
    none = 0,
    notH264 = 1,
    noAudio = 2,
    headerRefused = 3,  // the container can't hold one of the streams
    notWritten = 4,     // or not read
    busy = 5,           // another run is under way
    diskFull = 6,
};

// All that belongs to one run beside its arguments.
struct ConvertRun {
    // For the run
    int preview_duration = 0;        // seconds, if only so much is converted
    bool beginsBeforeStart = false;  // it begins at the key frame before the start position, not after
    bool mayTakeItsTime = true;
    int64_t playingSliceLength = 0;
    std::function<void()> report;  // on the run's thread, twice a second and at the end

    // Any thread, while it runs
    std::atomic<bool> isCancelled = false;
    std::atomic<float> percentDone = 0;

    // Afterwards
    ConversionOutcome outcome = ConversionOutcome::none;
    SliceTimes times;
};

// One run on the calling thread. The arguments are those of the ffmpeg program: a name, "-ss", "-i", "-t", "-an",
// "-codec", "-vcodec" and "-acodec" with "copy", and the destination, whose ending chooses the container.
// 0 when it has completed or was cancelled, else 1. The destination appears whole or not at all, and is never
// overwritten. There is one run at a time: it waits for one that was cancelled, and fails beside any other.
int runConverter(const std::vector<std::string>& arguments, ConvertRun& run);
