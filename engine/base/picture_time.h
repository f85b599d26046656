// For outputs that keep the sound in step with the pictures. Engine thread only.
#pragma once

// Of the picture that was last sent to the output, at 90 kHz and in 31 bits; 0 while none is to be waited for.
inline int vo_pts = 0;

// By how many ticks that picture is ahead of a time on the same scale, which may have wrapped.
inline int picture_lead(int pts) {
    return int((unsigned(vo_pts) - unsigned(pts)) << 1) >> 1;
}
