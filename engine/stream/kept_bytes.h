// The beginning of a stream, kept because its source can't give it a second time, or only slowly.
#pragma once
#include <cstdint>
#include <vector>

class kept_bytes {
  public:
    kept_bytes() = default;
    ~kept_bytes() { clear(); }
    kept_bytes(const kept_bytes&) = delete;

    int64_t size() const { return int64_t(first_.size()) + further_; }
    // What follows: the first 2 MiB are kept in memory, and all that comes after them on the disk if wanted. Takes
    // less when there is no room.
    void add(const uint8_t* bytes, int count, bool wants_all);
    int read(int64_t from, uint8_t* destination, int size) const;  // from any of them on; not above 0 on failure
    void clear();

    static int64_t room();  // how much could be kept now

  private:
    std::vector<uint8_t> first_;
    int file_ = -1;
    int64_t further_ = 0, most_further_ = 0;
};
