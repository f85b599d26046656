// What the drivers of films made of image files share: every packet has its own size and format.
#pragma once
#include "engine/codecs/dec_video.h"

int still_images_init(sh_video_t& sh);
int still_images_control(sh_video_t& sh, int command, void* argument);
// A picture to fill, with the packet's time; the output is configured anew when it must be. Null when it can't be had.
mp_image_t* get_still_image(sh_video_t& sh, int width, int height, uint32_t format);
