// The eight-point DCT of Arai, Agui and Nakajima in 16 bits, not normalised. Everything is inline and without
// branches, so that a loop over many columns or blocks is vectorised.
#pragma once
#include <array>
#include <cstdint>

namespace fast_dct {

using value = int16_t;
using eight = std::array<value, 8>;

// By `factor` / 65536. Factors beyond 16 bits are split, since processors have the high half of 16 x 16 bits only.
template <int Factor>
[[gnu::always_inline]] inline value times(int x) {
    constexpr int whole = (Factor + 32768) >> 16;
    return value(((value(x) * value(Factor - whole * 65536)) >> 16) + whole * x);
}
[[gnu::always_inline]] inline value shifted(int x, int bits) {
    return value(value(x) >> bits);
}
template <class... Values>
[[gnu::always_inline]] inline eight narrowed(Values... values) {
    return {value(values)...};
}

[[gnu::always_inline]] inline eight forward(const eight& x) {
    const int t0 = x[0] + x[7], t7 = x[0] - x[7], t1 = x[1] + x[6], t6 = x[1] - x[6];
    const int t2 = x[2] + x[5], t5 = x[2] - x[5], t3 = x[3] + x[4], t4 = x[3] - x[4];
    const int a = t0 + t3, b = t0 - t3, c = t1 + t2, z1 = times<46340>(b + t1 - t2);
    const int u = t4 + t5, v = t6 + t7, z5 = times<25080>(u - v);
    const int z2 = z5 + times<35468>(u), z4 = z5 + times<85628>(v), z3 = times<46340>(t5 + t6);
    const int p = t7 + z3, q = t7 - z3;
    return narrowed(a + c, p + z4, b + z1, q - z2, a - c, q + z2, b - z1, p - z4);
}

// Gives twice what went into forward().
[[gnu::always_inline]] inline eight inverse_along_row(const eight& g) {
    const int s10 = shifted(g[0] + g[4], 2), s11 = shifted(g[0] - g[4], 2), s13 = shifted(g[2] + g[6], 2);
    const int s12 = times<23170>(g[2] - g[6]) - s13;
    const int e0 = s10 + s13, e3 = s10 - s13, e1 = s11 + s12, e2 = s11 - s12;
    const int o7 = shifted(g[1] + g[7] + g[3] + g[5], 2), w = times<15137>(2 * (g[1] - g[7] + g[5] - g[3]));
    const int o6 = times<-42812>(g[5] - g[3]) + w - o7, o5 = times<23170>(g[1] + g[7] - g[3] - g[5]) - o6;
    const int o4 = times<17734>(g[1] - g[7]) + o5 - w;
    return narrowed(e0 + o7, e1 + o6, e2 + o5, e3 - o4, e3 + o4, e2 - o5, e1 - o6, e0 - o7);
}

// Gives what went into forward().
[[gnu::always_inline]] inline eight inverse_along_column(const eight& h) {
    const int m = h[2] + h[6], o = h[0] + h[4] + 4, r = h[1] + h[7], u = h[5] + h[3];
    const int k = times<15137>(h[1] - h[7] + h[5] - h[3]), v = h[0] - h[4] + 4, w = 4 * times<23170>(h[2] - h[6]) - m;
    const int a = 8 * (k + times<21406>(h[3] - h[5])) - r - u, b = 8 * times<11585>(r - u) - a;
    const int c = b + 8 * (times<8867>(h[1] - h[7]) - k);
    return {shifted(o + m + r + u, 3), shifted(v + w + a, 3), shifted(v - w + b, 3), shifted(o - m - c, 3),
            shifted(o - m + c, 3),     shifted(v - w - b, 3), shifted(v + w - a, 3), shifted(o + m - r - u, 3)};
}

}  // namespace fast_dct
