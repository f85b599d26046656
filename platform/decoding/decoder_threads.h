// How many threads a film's decoder is worth. Each holds pictures of its own, which costs memory and puts off the
// first.
#pragma once
#include <algorithm>
#include <thread>

// Slides are minutes apart: no picture may wait for the next one.
inline bool areSlides(double picturesASecond) {
    return picturesASecond > 0 && picturesASecond < 5;
}

// Four keep up with H.264 in 1080p at 30 pictures a second, and with half of that in other codecs. A rate of 0 is
// unknown.
inline int decoderThreads(int width, int height, double picturesASecond, bool isH264) {
    const double effort = double(width) * height * picturesASecond * (isH264 ? 1 : 2);
    const int useful = effort > 0 && effort <= 1920 * 1088 * 30.5 ? 4 : 8;
    return std::clamp(int(std::thread::hardware_concurrency()), 1, useful);
}
