/*
 * Works out windows and filter coefficients into arrays that the caller owns, and keeps nothing
 * between calls. The FIR design fills w with a window, multiplies the wanted response into the
 * same taps from the middle outwards, adds up the gain on the way and divides by it at the end.
 * The second-order transform stands apart and carries one analogue section over to a sample rate.
 * The window functions can also be called by themselves.
 */
#include "engine/audio/filter_design.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// From a part of half the sample rate to cycles per sample: 0.5 becomes 0.25. What lies outside 0
// to 1, and 0 itself, falls back to 0.25 instead of failing.
float cut_off(float c) {
    return c > 0 && c <= 1 ? c / 2 : 0.25f;
}

// False, with w untouched, when the masked bits name no window, as 0 does. A design therefore has
// to be given a window as well as a kind of filter.
bool fill_window(unsigned n, float* w, unsigned flags, float opt) {
    switch (flags & AF_WINDOW_MASK) {
        case AF_WINDOW_BOXCAR:
            af_window_boxcar(int(n), w);
            return true;
        case AF_WINDOW_TRIANG:
            af_window_triang(int(n), w);
            return true;
        case AF_WINDOW_HAMMING:
            af_window_hamming(int(n), w);
            return true;
        case AF_WINDOW_HANNING:
            af_window_hanning(int(n), w);
            return true;
        case AF_WINDOW_BLACKMAN:
            af_window_blackman(int(n), w);
            return true;
        case AF_WINDOW_FLATTOP:
            af_window_flattop(int(n), w);
            return true;
        case AF_WINDOW_KAISER:
            af_window_kaiser(int(n), w, opt);
            return true;
        default:
            return false;
    }
}

// The zeroth-order modified Bessel function of the first kind, by its series.
double bessel_i0(double x) {
    double sum = 1, term = 1;
    // Each term is the one before times (x / 2 / m) squared. For x = 2 they are 1, 1, 0.25, 0.0278
    // and so on. For x = 0 the second term is 0, which ends the loop with a sum of 1.
    for (int m = 1; term >= 1e-21 * sum; m++) {
        term *= (x / 2 / m) * (x / 2 / m);
        sum += term;
    }
    return sum;
}

}  // namespace

float af_filter_fir(unsigned n, const float* w, const float* x) {
    float sum = 0;
    while (n--) sum += w[n] * x[n];
    return sum;
}

int af_filter_design_fir(unsigned n, float* w, const float* fc, unsigned flags, float opt) {
    if (!n || !w || !fill_window(n, w, flags, opt)) return -1;
    // The number of taps on one side, without the middle one: 2 for n = 5, where w[2] is the
    // middle, and 2 for n = 4, which has none.
    const unsigned odd = n & 1, end = ((n + 1) >> 1) - odd;
    const float half = odd ? 0 : 0.5f;  // the middle of an even filter lies between two taps
    float gain = 0;
    // Taps are the same on both sides of the middle.
    const auto set = [&](unsigned i, float value) { w[end - 1 - i] = w[n - end + i] = value; };

    if (flags & (AF_FILTER_LP | AF_FILTER_HP)) {
        const float f1 = cut_off(fc[0]), k1 = 2 * pi * f1;
        if (flags & AF_FILTER_LP) {
            // At t = 0 the quotient in the loop would be 0 / 0, so the middle tap gets its limit,
            // 2 * f1, by hand. The gain is the sum of the taps, which is the response to a
            // constant signal.
            if (odd) gain = w[end] = 2 * f1 * w[end];
            for (unsigned i = 0; i < end; i++) {
                const float t = float(i + 1) - half;
                set(i, w[end - 1 - i] * std::sin(k1 * t) / (pi * t));
                gain += 2 * w[end - 1 - i];
            }
        } else {
            // An even symmetrical filter cancels the highest frequency, so it can't be a high
            // pass. By now w already holds the window, so its old contents are lost even though
            // the call fails.
            if (!odd) return -1;
            // A single 1 minus the low pass. The gain is measured at half the sample rate, where
            // neighbouring samples have opposite signs; hence the alternating -2 and 2 below.
            gain = w[end] = 1 - 2 * f1 * w[end];
            for (unsigned i = 0; i < end; i++) {
                const float t = float(i + 1);
                set(i, -w[end - 1 - i] * std::sin(k1 * t) / (pi * t));
                gain += (i & 1 ? 2 : -2) * w[end - 1 - i];
            }
        }
    } else {
        const float f1 = cut_off(fc[0]), f2 = cut_off(fc[1]), k1 = 2 * pi * f1, k3 = 2 * pi * f2;
        if (flags & AF_FILTER_BP) {
            if (odd) {
                // A band pass gives next to nothing for a constant signal, so the sum of its own
                // taps can't serve as the gain. This takes the mean of what the low passes at f1
                // and f2 would sum to. It needs the bare window, so it must come before the tap is
                // overwritten, here and in the loop.
                gain = w[end] * (f1 + f2);
                w[end] = 2 * (f2 - f1) * w[end];
            }
            for (unsigned i = 0; i < end; i++) {
                const float t = float(i + 1) - half;
                const float upper = std::sin(k3 * t) / (pi * t), lower = std::sin(k1 * t) / (pi * t);
                gain += w[end - 1 - i] * (lower + upper);
                set(i, w[end - 1 - i] * (upper - lower));
            }
        } else {
            if (!odd) return -1;
            gain = w[end] = 1 - 2 * (f2 - f1) * w[end];
            for (unsigned i = 0; i < end; i++) {
                const float t = float(i + 1);
                set(i, w[end - 1 - i] * (std::sin(k1 * t) - std::sin(k3 * t)) / (pi * t));
                gain += 2 * w[end - 1 - i];
            }
        }
    }
    std::for_each(w, w + n, [&](float& tap) { tap /= gain; });
    return 0;
}

// A bilinear transform. a and b hold the factors of rising powers of s, and Q divides only the
// middle one of b. k is multiplied and not set, so it needs a starting value and gathers the gain
// of sections done one after another.
int af_filter_szxform(const float* a, const float* b, float Q, float fc, float fs, float* k, float* coef) {
    if (!a || !b || !k || !coef || Q < 1 || Q > 1000) return -1;
    // Bends the cut-off beforehand so that it lands on fc after the transform. At fc = fs / 4 the
    // tangent is 1, wp is 2 * fs, and ad comes to a[0] + a[1] + a[2].
    const double wp = 2.0 * fs * std::tan(std::numbers::pi * fc / fs);
    const double a0 = a[0], a1 = a[1] / wp, a2 = a[2] / (wp * wp);
    const double b0 = b[0], b1 = b[1] / Q / wp, b2 = b[2] / (wp * wp);
    const double square = 4.0 * fs * fs, twice = 2.0 * fs;
    const double ad = a2 * square + a1 * twice + a0, bd = b2 * square + b1 * twice + b0;
    *k = float(*k * ad / bd);
    // The two feedback factors come first, then the two of the numerator. Both pairs are divided
    // by their own leading factor, and the ratio of those factors is what went into k.
    coef[0] = float((2 * b0 - 2 * b2 * square) / bd);
    coef[1] = float((b2 * square - b1 * twice + b0) / bd);
    coef[2] = float((2 * a0 - 2 * a2 * square) / ad);
    coef[3] = float((a2 * square - a1 * twice + a0) / ad);
    return 0;
}

void af_window_boxcar(int n, float* w) {
    std::fill_n(w, n, 1.0f);
}

void af_window_triang(int n, float* w) {
    const float odd = float(n & 1), scale = 1 / (float(n) + odd);
    // Runs up to and including the middle, mirroring as it goes: 0.25, 0.75, 0.75, 0.25 for n = 4,
    // and 1/3, 2/3, 1, 2/3, 1/3 for n = 5.
    for (int i = 0; i < (n + 1) >> 1; i++) w[i] = w[n - 1 - i] = (2 * float(i + 1) - (1 - odd)) * scale;
}

void af_window_hanning(int n, float* w) {
    // Counts from 1 and divides by n + 1, so the zeros fall just outside the window and no tap is
    // wasted on them: n = 3 gives 0.5, 1, 0.5.
    for (int i = 0; i < n; i++) w[i] = 0.5f * (1 - std::cos(2 * pi * float(i + 1) / float(n + 1)));
}

void af_window_hamming(int n, float* w) {
    const float k = 2 * pi / float(n - 1);
    for (int i = 0; i < n; i++) w[i] = 0.54f - 0.46f * std::cos(k * float(i));
}

void af_window_blackman(int n, float* w) {
    const float k = 2 * pi / float(n - 1);
    for (int i = 0; i < n; i++) w[i] = 0.42f - 0.5f * std::cos(k * float(i)) + 0.08f * std::cos(2 * k * float(i));
}

void af_window_flattop(int n, float* w) {
    const float k = 2 * pi / float(n - 1);
    for (int i = 0; i < n; i++) {
        w[i] = 0.2810638602f - 0.5208971735f * std::cos(k * float(i)) + 0.1980389663f * std::cos(2 * k * float(i));
    }
}

void af_window_kaiser(int n, float* w, float b) {
    const double scale = 1 / bessel_i0(b);
    const int odd = n & 1, end = (n + 1) >> 1;
    for (int i = 0; i < end; i++) {
        // The distance from the middle, from 0 to 1: 0, 0.5, 1 for n = 5, and 1/3, 1 for n = 4. A
        // single tap gets 0, which spares a division by zero.
        const double t = n > 1 ? (2.0 * i + 1 - odd) / (n - 1.0) : 0;
        // Written from the middle outwards; for odd n the first round sets the same tap twice. The
        // max() keeps rounding from handing a negative number to the square root.
        w[end - 1 - i] = w[end - odd + i] = float(scale * bessel_i0(b * std::sqrt(std::max(0.0, 1 - t * t))));
    }
}
