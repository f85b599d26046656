// Blurs or sharpens, but only where that changes little (a positive threshold) or much (a negative one).
// smartblur=RADIUS:STRENGTH:THRESHOLD, and the same again for the colours if they are to differ
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/gaussian_blur.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// One group of arguments. The sign of `threshold` chooses between the two ways of `choose`, and
// its size is the limit.
struct plane_settings {
    float radius = 0, strength = 0;
    int threshold = 0;
};

// The second entry serves both chroma planes, which have the same size.
struct smartblur_priv {
    plane_settings settings[2];  // luma, chroma
    gaussian_blur blurs[2];
};

// Decides for each sample between the original and the blurred value, by how far they lie apart.
// Between one and two limits it takes a value in between. With an original of 100 and a threshold
// of 10, blurred values of 105, 115 and 125 give 105, 110 and 100; with -10 they give 100, 105 and
// 125. A threshold of 0 gives the blurred value throughout.
VECTORISED void choose(uint8_t* __restrict to, const uint8_t* source, const uint8_t* blurred, int count,
                       int threshold) {
    const int limit = std::abs(threshold);
    for (int x = 0; x < count; x++) {
        const int original = source[x], filtered = blurred[x], change = std::abs(original - filtered);
        // A step of one limit from the blurred value towards the original. It is used only when
        // the two are further apart than that, so the result lies between them and needs no
        // clipping.
        const int towards_original = original > filtered ? limit : -limit;
        const int sparing_edges = change > 2 * limit ? original
                                  : change > limit   ? original - towards_original
                                                     : filtered;
        const int sparing_flats = change > 2 * limit ? filtered
                                  : change > limit   ? filtered + towards_original
                                                     : original;
        to[x] = uint8_t(threshold > 0 ? sparing_edges : sparing_flats);
    }
}

// The blurs are made for fixed dimensions, so both are prepared again whenever the size is set.
int smartblur_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<smartblur_priv>();
    for (int i = 0; i < 2; i++) {
        const plane_view size = plane_size(fmt, i, w, h);
        if (!p.blurs[i].prepare(size.w, size.h, p.settings[i].radius, p.settings[i].strength, SWS_BICUBIC))
            return vf_refuse(vf, "the scaler can't blur so");
    }
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int smartblur_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<smartblur_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        const plane_view blurred = p.blurs[plane > 0].of(from);
        // Samples differ by at most 255, so a larger threshold would act the same; the clamp keeps
        // the absolute value and its double within range.
        const int threshold = std::clamp(p.settings[plane > 0].threshold, -255, 255);
        for (int y = 0; y < to.h; y++) choose(to.row(y), from.row(y), blurred.row(y), to.w, threshold);
    });
}

int smartblur_open(vf_instance_t& vf, const char* args) {
    auto& [luma, chroma] = vf.priv.make<smartblur_priv>().settings;
    const int count = vf_read_arguments(
        vf, args, {&luma.radius, &luma.strength, &luma.threshold, &chroma.radius, &chroma.strength, &chroma.threshold});
    if (count != 3 && count != 6) return vf_refuse(vf, "it needs radius, strength and threshold, once or twice");
    // Copied before the check below, so a single group is valid for both.
    if (count == 3) chroma = luma;
    // Strength and threshold may be negative; the radius may not.
    if (luma.radius < 0 || chroma.radius < 0) return vf_refuse(vf, "a radius can't be negative");
    vf.query_format = vf_accepts_three_planes<>;
    vf.config = smartblur_config;
    vf.put_image = smartblur_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_smartblur = {"smart blur", "smartblur", "", "", smartblur_open, nullptr};
