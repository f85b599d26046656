// Bits of a header, most significant first. Behind the end come zeros, so damaged headers end instead of running on.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

class bit_reader {
  public:
    explicit bit_reader(std::span<const uint8_t> bytes, size_t position = 0) : bytes_(bytes), position_(position) {}

    size_t position() const { return position_; }
    bool at_end() const { return position_ >= bytes_.size() * 8; }
    void skip(size_t count) { position_ += count; }

    uint32_t get(unsigned count) {  // at most 32
        uint32_t value = 0;
        while (count--) {
            value = value << 1 | (at_end() ? 0 : bytes_[position_ / 8] >> (7 - position_ % 8) & 1);
            position_++;
        }
        return value;
    }
    bool flag() { return get(1); }

    uint32_t golomb() {  // unsigned Exp-Golomb code
        unsigned zeros = 0;
        while (zeros < 32 && !at_end() && !flag()) zeros++;
        return zeros < 32 ? get(zeros) + (1u << zeros) - 1 : UINT32_MAX;
    }
    int32_t signed_golomb() {
        uint32_t code = golomb();
        return code & 1 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
    }

  private:
    std::span<const uint8_t> bytes_;
    size_t position_;
};
