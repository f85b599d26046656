// Smooths noise by pulling each pixel towards what became of its left neighbour, of the one above it, and of itself in
// the picture before: the more, the less they differ.
#pragma once
#include <cmath>

#include "engine/video/vf.h"

// The difference in levels at which a quarter of the pull is left. Those that aren't given follow from the others.
struct denoiser_strengths {
    double luma_spatial = NAN, chroma_spatial = NAN, luma_temporal = NAN, chroma_temporal = NAN;
};

enum class denoiser_precision { whole_levels, fractions };

// For `vf_open`: makes `vf` such a filter.
void vf_become_denoiser(vf_instance_t& vf, denoiser_strengths strengths, denoiser_precision precision);
