#pragma once

#include <optional>

// What a disk tells of something: the answer, or that it isn't known yet, since the disk is away, asleep or in trouble.
// That is no answer: nothing is deleted, left out, overwritten or called broken for it, but asked again at its turn. So
// the only way to the answer is to say what counts until it is known.
template <class T>
class DiskAnswer {
  public:
    DiskAnswer(T answer) : answer_(answer) {}
    static DiskAnswer notYet() { return DiskAnswer(); }

    bool isKnown() const { return answer_.has_value(); }
    T untilKnown(T meanwhile) const { return answer_.value_or(meanwhile); }

  private:
    DiskAnswer() = default;
    std::optional<T> answer_;
};
