/*
 * Has libswscale scale a plane to its own size, with the Gaussian as its filter. prepare() builds
 * the scaler and must succeed before of() is called.
 */
#include "engine/video/filters/smoothing/gaussian_blur.h"

std::vector<double> gaussian_weights(double radius, double quality) {
    const av_owned<SwsVector> vector(sws_getGaussianVec(radius, quality));
    if (!vector || vector->length == 1) return {1.0};  // a radius of 0 would give 0 / 0
    return {vector->coeff, vector->coeff + vector->length};
}

double limited_radius(double radius, int w, int h) {
    // At quality 3 the weights reach 1.5 times the radius to each side, which must stay below the
    // shorter side.
    return std::min({radius, (std::min(w, h) - 1) / 1.5, 64.0});
}

bool gaussian_blur::prepare(int w, int h, double radius, double strength, int scaler_flags) {
    std::vector<double> weights = gaussian_weights(limited_radius(radius, w, h), 3);
    for (double& weight : weights) weight *= strength;
    // Keeps the sum at 1, so flat areas hold their level: -1 gives twice the original minus the
    // blur.
    weights[weights.size() / 2] += 1 - strength;
    SwsVector vector = {weights.data(), int(weights.size())};
    SwsFilter filter = {.lumH = &vector, .lumV = &vector};
    scaler_.reset(
        sws_getContext(w, h, AV_PIX_FMT_GRAY8, w, h, AV_PIX_FMT_GRAY8, scaler_flags, &filter, nullptr, nullptr));
    return bool(scaler_);
}

plane_view gaussian_blur::of(plane_view plane) {
    constexpr int margin = 32;  // the scaler reads and writes beyond the ends of rows
    source_.take(plane, margin);
    result_.resize(plane.w, plane.h, margin);
    const plane_view from = source_.view(), to = result_.view();
    const uint8_t* const from_planes[4] = {from.data};
    uint8_t* const to_planes[4] = {to.data};
    // Both buffers have the same width and margin, so one stride serves both.
    const int strides[4] = {int(from.stride)};
    sws_scale(scaler_.get(), from_planes, strides, 0, plane.h, to_planes, strides);
    return to;
}
