// Moves each sample away from its blurred value, which sharpens, or with a negative amount towards it.
// unsharp=lWIDTHxHEIGHT:AMOUNT:cWIDTHxHEIGHT:AMOUNT, for luma, chroma or both
#include <cmath>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// The weights of a mask add up to 2^(2 * reach) and a sample has 8 bits, so the largest sum needs
// 2 * 28 + 8 = 64 bits.
constexpr int widest_reach = 28;  // across and down together: the sums then fill 64 bits

struct mask {
    int width = 0, height = 0;  // odd
    double amount = 0;

    int reach() const { return width / 2 + height / 2; }
};

// A mask that wasn't asked for keeps the amount 0, and its planes are then copied unfiltered.
struct unsharp_priv {
    mask masks[2];  // luma, chroma
    plane_buffer source;
};

// `letter` points at the mask's own letter, or is null when the text has none. Without an x the
// mask is square, and the amount is looked for behind the first colon after the height.
mask parse(const char* letter) {
    if (!letter) return {};
    // An even side goes up to the next odd one, so 4 becomes 5, which leaves a middle sample. Text
    // without a number gives 0 and so the smallest side, 3.
    const auto side = [](const char* text) { return int(std::clamp(strtol(text, nullptr, 10), 3L, 63L)) | 1; };
    const char* const times = strchr(letter, 'x');
    const char* const colon = strchr(times ? times : letter, ':');
    return {side(letter + 1), side(times && times[1] ? times + 1 : letter + 1), colon ? strtod(colon + 1, nullptr) : 0};
}

// Builds a row of Pascal's triangle in place. Going down from the end, each weight still finds its
// left neighbour as it was in the row before. Size 5 gives 1 4 6 4 1, which adds up to 16 = 2^4,
// so the division by the total can be a shift.
template <class Sum>
std::vector<Sum> binomial(int size) {
    std::vector<Sum> weights(size_t(size), 0);
    weights[0] = 1;
    for (size_t row = 1; row < weights.size(); row++)
        for (size_t i = row; i > 0; i--) weights[i] += weights[i - 1];
    return weights;
}

template <class Sum, class Sample>
VECTORISED void add_weighted(Sum* __restrict sums, const Sample* samples, Sum weight, int count) {
    for (int x = 0; x < count; x++) sums[x] += Sum(samples[x] * weight);
}

template <class Sum>
VECTORISED void apply(uint8_t* __restrict to, const uint8_t* from, const Sum* sums, int bits, int amount, int count) {
    for (int x = 0; x < count; x++) to[x] = clipped(from[x] + (((from[x] - int(sums[x] >> bits)) * amount) >> 16));
}

template <class Sum>
void filter_band(const mask& m, plane_view to, plane_view from, int first, int end) {
    const std::vector<Sum> across = binomial<Sum>(m.width), down = binomial<Sum>(m.height);
    // Limiting the amount to 127 keeps the product in `apply` within an int: 255 * 127 * 65536 is
    // just below 2^31.
    const int margin = m.width / 2, bits = 2 * m.reach(), amount = int(std::clamp(m.amount, -127.0, 127.0) * 65536);
    std::vector<Sum> columns, sums;
    for (int y = first; y < end; y++) {
        columns.assign(size_t(to.w + 2 * margin), 0);
        Sum* const inside = &columns[size_t(margin)];
        for (int k = 0; k < m.height; k++)
            add_weighted(inside, from.nearest_row(y + k - m.height / 2), down[size_t(k)], to.w);
        // The outermost column sums are repeated into the margins, so the pass across can read
        // past both ends of the row without a test for each sample.
        std::fill_n(columns.data(), margin, inside[0]);
        std::fill_n(inside + to.w, margin, inside[to.w - 1]);
        // Starts at half of the divisor, so that the shift in `apply` rounds to the nearest value.
        sums.assign(size_t(to.w), Sum(Sum(1) << (bits - 1)));
        // Starting at columns[k] shifts the row by k, so that x collects its neighbours from
        // `margin` columns to the left up to `margin` to the right.
        for (size_t k = 0; k < across.size(); k++) add_weighted(sums.data(), &columns[k], across[k], to.w);
        apply(to.row(y), from.row(y), sums.data(), bits, amount, to.w);
    }
}

int unsharp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<unsharp_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        const mask& m = p.masks[plane > 0];
        if (m.amount == 0) return copy_plane(to, from);
        // When working in place, finished rows would be read again as neighbours of later ones,
        // and by other bands, so the filter reads from the buffer instead.
        if (to.data == from.data) {
            p.source.take(from, 0);
            from = p.source.view();
        }
        // Takes the narrowest sum that can't overflow, so that more columns fit into a vector. A
        // 5x5 mask has reach 4 and needs 2 * 4 + 8 = 16 bits; 13x13 has reach 12 and needs 32.
        const auto filter = m.reach() <= 4    ? filter_band<uint16_t>
                            : m.reach() <= 12 ? filter_band<uint32_t>
                                              : filter_band<uint64_t>;
        for_each_band(to.h, 1, [&](int first, int end) { filter(m, to, from, first, end); });
    });
}

int unsharp_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const auto& [luma, chroma] = vf.priv.get<unsharp_priv>().masks;
    const auto effect = [](const mask& m) { return m.amount == 0 ? "don't touch" : m.amount < 0 ? "blur" : "sharpen"; };
    mp_msg(MSGT_VFILTER, MSGL_INFO, "unsharp: %dx%d:%0.2f (%s luma) \n", luma.width, luma.height, luma.amount,
           effect(luma));
    mp_msg(MSGT_VFILTER, MSGL_INFO, "unsharp: %dx%d:%0.2f (%s chroma)\n", chroma.width, chroma.height, chroma.amount,
           effect(chroma));
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int unsharp_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<unsharp_priv>();
    if (args) {
        p.masks[0] = parse(strchr(args, 'l'));
        p.masks[1] = parse(strchr(args, 'c'));
        // A mask whose letter was found is at least 3 wide, so a width of 0 means that its letter
        // is missing.
        if (!p.masks[0].width && !p.masks[1].width) return vf_refuse(vf, "it needs a mask such as l5x5:1.0");
    }
    for (mask& m : p.masks) {
        // strtod also reads "nan" and "inf". NaN would pass the clamp in `filter_band` unchanged
        // and has no int value.
        if (!std::isfinite(m.amount)) return vf_refuse(vf, "the amount is no number");
        // Each step takes 2 from the longer side, or from the height when both are equal, so the
        // sides stay odd and the reach falls by one. 63x63 ends as 29x29.
        if (m.reach() <= widest_reach) continue;
        while (m.reach() > widest_reach) (m.width > m.height ? m.width : m.height) -= 2;
        mp_msg(MSGT_VFILTER, MSGL_WARN, "unsharp: the mask is too large, taking %dx%d.\n", m.width, m.height);
    }
    vf.config = unsharp_config;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = unsharp_put_image;
    return vf_work_in_420(vf);
}

}  // namespace

extern const vf_info_t vf_info_unsharp = {"unsharp mask & gaussian blur", "unsharp", "", "", unsharp_open, nullptr};
