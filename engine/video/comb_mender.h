// Takes the combs out of the interlaced pictures of one film, before its filters see them. Others pass as they are, and
// cost nothing.
#pragma once
#include "engine/video/picture_history.h"
#include "platform/decoding/combs.h"

extern int shows_combs;  // leaves these pictures, too, as they are; so does whoever names filters of his own

class comb_mender {
  public:
    void mend(mp_image_t& picture, bool is_late);

  private:
    CombWatch watch_;
    picture_history pictures_{2};
    mp_image_t mended_;  // the last, for its memory
};
