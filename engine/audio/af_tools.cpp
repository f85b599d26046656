// The numeric tools that filters share.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/audio/af.h"

int af_from_dB(int n, const float* in, float* out, float k, float mn, float mx) {
    if (!in || !out) return AF_ERROR;
    for (int i = 0; i < n; i++) {
        // With `k` 20, -6 dB becomes about 0.5. From -200 down the result is 0, whatever `mn`
        // says.
        out[i] = in[i] > -200 ? std::pow(10.0f, std::clamp(in[i], mn, mx) / k) : 0;
    }
    return AF_OK;
}

int af_to_dB(int n, const float* in, float* out, float k) {
    if (!in || !out) return AF_ERROR;
    // Zero has no logarithm, so it becomes the -200 that af_from_dB() turns back into 0.
    for (int i = 0; i < n; i++) out[i] = in[i] == 0 ? -200 : k * std::log10(in[i]);
    return AF_OK;
}

int af_from_ms(int n, const float* in, int* out, int rate, float mn, float mx) {
    if (!in || !out) return AF_ERROR;
    // 10 ms at 48000 make 480 samples; fractions are cut off.
    for (int i = 0; i < n; i++) out[i] = int(double(rate) * std::clamp(in[i], mn, mx) * 0.001);
    return AF_OK;
}

int af_to_ms(int n, const int* in, float* out, int rate) {
    // The rate is a divisor, so 0 is refused.
    if (!in || !out || !rate) return AF_ERROR;
    for (int i = 0; i < n; i++) out[i] = float(1000.0 * in[i] / rate);
    return AF_OK;
}

float af_softclip(float a) {
    // The sine reaches 1 here with a flat slope, so it meets the limit without a step.
    constexpr float quarter = std::numbers::pi_v<float> / 2;
    return a >= quarter ? 1.0f : a <= -quarter ? -1.0f : std::sin(a);
}
