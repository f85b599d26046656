// Sizes as Xiph's codecs write them, in setup data that is made of several headers.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

inline void store_ughvlc(std::vector<uint8_t>& bytes, size_t length) {
    bytes.insert(bytes.end(), length / 255, 255);
    bytes.push_back(uint8_t(length % 255));
}
