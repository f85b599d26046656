// Numbers and pieces of untrusted bytes in memory. A read beyond the end gives zeros or nothing and fails the reader
// for good, so a parser reads on without fear and asks once. It doesn't own the bytes.
#pragma once
#include <cstdint>
#include <span>
#include <string>

// Four letters as they stand in a file, read with le32(). Also the `format` of a stream header.
constexpr uint32_t fourcc(const char (&letters)[5]) {
    uint32_t tag = 0;
    for (int i = 3; i >= 0; i--) tag = tag << 8 | uint8_t(letters[i]);
    return tag;
}

class byte_reader {
  public:
    byte_reader() = default;
    explicit byte_reader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    bool failed() const { return failed_; }
    size_t position() const { return position_; }
    size_t left() const { return bytes_.size() - position_; }                    // 0 after a failure
    std::span<const uint8_t> rest() const { return bytes_.subspan(position_); }  // takes nothing
    void fail() {
        failed_ = true;
        position_ = bytes_.size();
    }

    std::span<const uint8_t> bytes(uint64_t length) {  // all of them or none
        if (length > left()) {
            fail();
            return {};
        }
        position_ += length;
        return bytes_.subspan(position_ - length, length);
    }
    void skip(uint64_t length) { bytes(length); }
    // The next bytes as a reader of their own, whose failures don't touch this one. Both fail when they aren't there.
    byte_reader sub(uint64_t length) {
        byte_reader part(bytes(length));
        part.failed_ = failed_;
        return part;
    }
    std::string text(uint64_t length) {  // takes the whole field, and gives what stands before its first zero
        const auto field = bytes(length);
        const std::string whole(field.begin(), field.end());
        return whole.substr(0, whole.find('\0'));
    }
    // How many of the rows that a file promises are really there: safe to allocate and to loop over.
    size_t capped_count(uint64_t promised, size_t row_size) const {
        const size_t there = left() / (row_size ? row_size : 1);
        return promised < there ? size_t(promised) : there;
    }

    uint64_t be(size_t size) {  // of at most 8 bytes
        uint64_t value = 0;
        for (const uint8_t byte : bytes(size)) value = value << 8 | byte;
        return value;
    }
    uint64_t le(size_t size) {
        const auto field = bytes(size);
        uint64_t value = 0;
        for (size_t i = field.size(); i--;) value = value << 8 | field[i];
        return value;
    }
    uint8_t u8() { return uint8_t(be(1)); }
    uint16_t be16() { return uint16_t(be(2)); }
    uint32_t be24() { return uint32_t(be(3)); }
    uint32_t be32() { return uint32_t(be(4)); }
    uint64_t be64() { return be(8); }
    uint16_t le16() { return uint16_t(le(2)); }
    uint32_t le24() { return uint32_t(le(3)); }
    uint32_t le32() { return uint32_t(le(4)); }
    uint64_t le64() { return le(8); }

  private:
    std::span<const uint8_t> bytes_;
    size_t position_ = 0;
    bool failed_ = false;
};
