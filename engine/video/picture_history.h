// The last few pictures, for filters that look back. They are held by reference; only those whose planes nobody keeps
// alive are copied. So they must not be written to, and each has strides of its own.
#pragma once
#include <deque>

#include "engine/video/mp_image.h"

class picture_history {
  public:
    explicit picture_history(int length) : length_(size_t(length)) {}

    // Keeps the picture with its attributes and `pts`, but without quantisers. One of another size or format begins the
    // history anew. False when memory runs out.
    bool push(const mp_image_t& mpi, double pts);
    void clear() { pictures_.clear(); }
    int size() const { return int(pictures_.size()); }
    // 0 is the newest; for one older than there is, the oldest. The history must not be empty.
    const mp_image_t& operator[](int age) const;

  private:
    size_t length_;
    std::deque<mp_image_t> pictures_;
};
