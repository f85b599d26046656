// The shape of a logo: 0 outside it, and inside how far each pixel has to look for the picture around.
#pragma once
#include "engine/video/plane_view.h"

// From a raw PGM or PPM file, in which the logo is whatever isn't black; `halved` is for the chroma planes. False,
// after a message, when the file is no such picture.
bool read_logo_mask(const char* path, plane_buffer& mask, plane_buffer& halved);
