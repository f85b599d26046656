// Bits of a frame, most significant first, a word at a time. Behind the end come zeros.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

namespace mpegaudio {

class frame_bits {
  public:
    static constexpr size_t padding = 8;  // bytes of zero that must follow the data

    frame_bits(const uint8_t* bytes, size_t size) : bytes_(bytes), size_(size) {}

    // The next 57 bits or more, at the top.
    uint64_t peek() const {
        uint64_t word;
        memcpy(&word, bytes_ + std::min(position / 8, size_), sizeof word);
        if constexpr (std::endian::native == std::endian::little) word = __builtin_bswap64(word);
        return word << position % 8;
    }
    int take_bits(int count) {  // 0 to 16
        const int value = int(peek() >> 32 >> (32 - count));
        position += size_t(count);
        return value;
    }
    bool take_bit() { return take_bits(1); }
    size_t size() const { return size_ * 8; }

    size_t position = 0;

  private:
    const uint8_t* bytes_;
    size_t size_;
};

}  // namespace mpegaudio
