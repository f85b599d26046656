// How coarsely each place of a picture was coded, for the filters that take out what coding has put in.
#pragma once
#include <vector>

#include "engine/video/filter_pictures.h"

class block_quantisers {
  public:
    int fixed = 0;                    // above 0: holds everywhere, whatever the pictures say
    bool own_for_b_pictures = false;  // otherwise they go by the last picture of another kind

    bool take(const mp_image_t& mpi);  // false when nothing is known for this picture
    // On the scale of MPEG-1, from 0 to `highest`. The place is in samples of the plane, and may lie outside it.
    int at(int plane, int x, int y) const;
    void forget() { table_.clear(); }

    static constexpr int highest = 255;

  private:
    std::vector<int8_t> table_;
    bool from_reference_ = false;  // of a picture that is no B picture
    int columns_ = 0, rows_ = 0, type_ = 0;
    int chroma_x_shift_ = 0, chroma_y_shift_ = 0;
};
