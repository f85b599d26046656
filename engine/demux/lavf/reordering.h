#pragma once

struct sh_video_t;

// How many pictures are decoded before one that is shown earlier, at the most. -1: nobody knows that, since it isn't
// FFmpeg's reader that has the film, or its header alone has told what is in it.
int reordered_pictures(const sh_video_t& sh);
