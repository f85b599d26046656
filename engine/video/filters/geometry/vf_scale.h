// The scaler's settings, for all its users, and a context for filters that convert by themselves.
#pragma once
#include <cstdint>

struct SwsContext;

extern int sws_flags;  // algorithm: 0 fast bilinear, 1 bilinear, 2 bicubic, ... 10 spline
extern float sws_lum_gblur, sws_chr_gblur, sws_lum_sharpen, sws_chr_sharpen;
extern int sws_chr_hshift, sws_chr_vshift;

// Image format codes in, a context to be freed with sws_freeContext() out; null when the scaler can't do it.
SwsContext* sws_getContextFromCmdLine(int src_w, int src_h, uint32_t src_fmt, int dst_w, int dst_h, uint32_t dst_fmt);
