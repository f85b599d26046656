// Television and camcorders take the two fields of a picture one after the other: shown together, they make a comb of
// every edge that moves. Here such pictures are found and mended; where nothing moves they stay as sharp as they are.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

// Eight bits a sample. Owns nothing.
struct PicturePlane {
    uint8_t* data = nullptr;
    ptrdiff_t stride = 0;
    int width = 0, height = 0;

    uint8_t* row(int y) const { return data + y * stride; }
    uint8_t* nearestRow(int y) const { return row(std::clamp(y, 0, height - 1)); }  // beyond the edges
};

// For the pictures of one film that say of themselves that they are interlaced. Many only say so.
class CombWatch {
  public:
    // Combs are better than pictures that come too late: when one after the other does, the next ten seconds or so stay
    // as they are.
    bool hasTime(bool isLate);
    // Has this picture combs, by its brightness? Also while it had some a moment ago, or its sharpness would flicker.
    bool sees(const PicturePlane& luma);

  private:
    int combed_ = 0, rest_ = 0;  // pictures to go
    int late_ = 0;               // in a row
};

// Writes the rows from `first` to `end`: those of the earlier field as they are, those of the later one rebuilt.
// `previous` is the same plane of the picture before, or null.
void mendCombs(const PicturePlane& to, const PicturePlane& from, const PicturePlane* previous, bool topFirst, int first,
               int end);
