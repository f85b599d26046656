// From the frame that a picture subtitle was made for to the one that is shown.
#include <algorithm>

#include "engine/base/ffmpeg.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/pictures/spudec.h"

namespace {

constexpr int scale_always = 16;  // a bit of `drawn_subtitle_scaling`
constexpr int64_t longest_side = 32768, most_pixels = 32 << 20;
constexpr int widest_with_long_pixels = 720;  // as DVDs have them

// What a scaler needs. It only refers to the planes, so it mustn't outlive the call. `scalex` is
// 512 for twice the width.
struct scaling {
    const spu_packet_t& subtitle;
    const osd_planes& from;
    osd_planes& to;
    int dxs, dys;
    int64_t scalex, scaley;  // 256ths

    int opacity(int x, int y) const { return spu_negated(from.transparency[from.at(x, y)]); }
    int brightness(int x, int y) const { return from.brightness[from.at(x, y)]; }
    // Brightness is capped by the opacity, as in the planes of the decoders. An opacity of 256
    // would wrap to 0 here, so callers have to stay at 255 or below.
    void put(int x, int y, int64_t brightness, int64_t opacity) const {
        const int cover = uint8_t(opacity);
        to.brightness[to.at(x, y)] = uint8_t(std::min<int64_t>(brightness, cover));
        to.transparency[to.at(x, y)] = spu_negated(cover);
    }
    template <class Make>
    void for_each_pixel(Make make) const {
        for (int y = 0; y < to.h; y++)
            for (int x = 0; x < to.w; x++) make(x, y);
    }
};

// Rounding down keeps the source within its planes, because scale() rounds the target size down by
// the same factors.
void nearest(const scaling& job) {
    job.for_each_pixel([&](int x, int y) {
        const size_t from = job.from.at(int(x * 256 / job.scalex), int(y * 256 / job.scaley));
        job.to.brightness[job.to.at(x, y)] = job.from.brightness[from];
        job.to.transparency[job.to.at(x, y)] = job.from.transparency[from];
    });
}

// Averages the source pixels from the one under this target pixel up to the one under the next,
// both included. From a frame of 1440 columns to 720, target column 3 takes 6 to 8. Neighbours
// share their edges, which softens the picture. Brightness is weighted by opacity, so that
// transparent pixels don't darken the rim.
void whole_pixel_area(const scaling& job) {
    const auto column = [&](int64_t x) {
        return std::min(int(x * job.subtitle.frame_width / job.dxs), job.from.w - 1);
    };
    const auto row = [&](int64_t y) { return std::min(int(y * job.subtitle.frame_height / job.dys), job.from.h - 1); };
    job.for_each_pixel([&](int x, int y) {
        int64_t opacity = 0, light = 0, count = 0;
        for (int v = row(y); v <= row(y + 1); v++) {
            for (int u = column(x); u <= column(x + 1); u++, count++) {
                opacity += job.opacity(u, v);
                light += job.opacity(u, v) * job.brightness(u, v);
            }
        }
        if (opacity) job.put(x, y, light / opacity, opacity / count);
    });
}

// Like the above, but a source pixel counts only by the part that is covered. At 1.5 source pixels
// to a target pixel, target 1 spans 1.5 to 3: half of pixel 1 and the whole of pixel 2. What lies
// beyond the source counts as transparent.
void exact_area(const scaling& job) {
    const double width = 256.0 / double(job.scalex), height = 256.0 / double(job.scaley);
    const auto share = [](int pixel, double first, double size) {
        return std::min(pixel + 1.0, first + size) - std::max(double(pixel), first);
    };
    job.for_each_pixel([&](int x, int y) {
        const double left = x * width, top = y * height;
        double opacity = 0, light = 0;
        for (int v = int(top); v < top + height && v < job.from.h; v++) {
            for (int u = int(left); u < left + width && u < job.from.w; u++) {
                const double weight = share(u, left, width) * share(v, top, height) * job.opacity(u, v);
                opacity += weight;
                light += weight * job.brightness(u, v);
            }
        }
        if (opacity > 0) job.put(x, y, int(light / opacity), int(opacity / (width * height)));
    });
}

struct neighbours {
    int places[2];
    int64_t weights[2];  // 65536ths
};

// Maps the first place to the first and the last to about the last. From 3 to 5 places the step is
// 32768, so place 1 is half of source 0 and half of source 1, while place 4 is source 2 alone.
// `scaled` must be above 1 because of the division; scale() sees to that.
std::vector<neighbours> neighbours_along(int source, int scaled) {
    const int64_t step = (int64_t(source - 1) << 16) / (scaled - 1) & ~int64_t(1);
    std::vector<neighbours> table;
    for (int64_t i = 0; i < scaled; i++) {
        const int place = int(i * step >> 16), fraction = int(i * step & 0xFFFF);
        table.push_back({{place, std::min(place + 1, source - 1)}, {0x10000 - fraction, fraction}});
    }
    return table;
}

void bilinear(const scaling& job) {
    const auto columns = neighbours_along(job.from.w, job.to.w), rows = neighbours_along(job.from.h, job.to.h);
    job.for_each_pixel([&](int x, int y) {
        const neighbours &across = columns[size_t(x)], &down = rows[size_t(y)];
        int64_t opacity = 0, light = 0;
        for (int i = 0; i < 4; i++) {
            const int u = across.places[i % 2], v = down.places[i / 2];
            const int64_t weight = (across.weights[i % 2] * down.weights[i / 2] >> 16) * job.opacity(u, v);
            opacity += weight;
            light += weight * job.brightness(u, v);
        }
        // The weights add up to 65536 at most, so `opacity >> 16` stays within 255. `light` has
        // the opacity as a further factor, hence 8 more bits: brightness 200 at opacity 255 gives
        // 199.
        job.put(x, y, light >> 24, opacity >> 16);
    });
}

void gaussian(const scaling& job) {
    const std::unique_ptr<SwsVector, decltype(&sws_freeVec)> bell(sws_getGaussianVec(spu_gaussvar, 3), sws_freeVec);
    // Without a positive variance the filter stays empty. It only borrows `bell`, which has to
    // live until the scaler is made.
    SwsVector* const taps = spu_gaussvar > 0 ? bell.get() : nullptr;
    SwsFilter filter = {taps, taps, taps, taps};
    const std::unique_ptr<SwsContext, decltype(&sws_freeContext)> scaler(
        sws_getContext(job.from.w, job.from.h, AV_PIX_FMT_GRAY8, job.to.w, job.to.h, AV_PIX_FMT_GRAY8, SWS_GAUSS,
                       &filter, nullptr, nullptr),
        sws_freeContext);
    if (!scaler) return bilinear(job);
    // Takes the source by value, as it is lengthened. The target keeps its extra bytes, which the
    // strides leave out of account.
    const auto scale = [&](std::vector<uint8_t> from, std::vector<uint8_t>& to) {
        constexpr size_t overreach = 64;  // of the scaler's vector code
        from.resize(from.size() + overreach);
        to.resize(to.size() + overreach);
        const uint8_t* const sources[4] = {from.data()};
        uint8_t* const targets[4] = {to.data()};
        const int source_strides[4] = {job.from.stride}, target_strides[4] = {job.to.stride};
        sws_scale(scaler.get(), sources, source_strides, 0, job.from.h, targets, target_strides);
    };
    // Transparency 255 is almost invisible and 0 wholly so, yet halfway between them lies 127,
    // which is half opaque. With 0 turned into 255 the scale is even, and the last pass turns 255
    // back into nothing.
    std::vector<uint8_t> steady = job.from.transparency;  // without the jump from 255 to 0
    std::ranges::replace(steady, 0, 255);
    scale(job.from.brightness, job.to.brightness);
    scale(std::move(steady), job.to.transparency);
    job.for_each_pixel([&](int x, int y) {
        const int transparency = job.to.transparency[job.to.at(x, y)];
        // At least 1, because a 0 from the scaler means full opacity here, and 256 wouldn't fit
        // into a byte.
        job.put(x, y, job.to.brightness[job.to.at(x, y)], transparency == 255 ? 0 : 256 - std::max(transparency, 1));
    });
}

// The lowest four bits of `drawn_subtitle_scaling` are the index, so the order must stay.
void (*const scalers[])(const scaling& job) = {nearest, whole_pixel_area, exact_area, bilinear, gaussian};

// That of the frame before the film's black bars were cut off, if the subtitle fits into what is left.
int whole_height(const spu_packet_t& subtitle, int dxs, int dys) {
    const int64_t height = int64_t(subtitle.frame_height) * dxs / subtitle.frame_width;
    const bool fits = subtitle.image.h * height / subtitle.frame_height <= dys;
    return subtitle.frame_width > widest_with_long_pixels && height > dys && fits ? int(height) : dys;
}

void scale(const spu_packet_t& subtitle, osd_planes& to, int dxs, int dys) {
    const osd_planes& from = subtitle.image;
    const int height = whole_height(subtitle, dxs, dys);
    const int64_t scalex = 256LL * dxs / subtitle.frame_width, scaley = 256LL * height / subtitle.frame_height;
    const int64_t w = from.w * scalex / 256, h = from.h * scaley / 256;
    const int64_t x = from.x * scalex / 256;
    // What stood in the bars moves into the picture.
    const int64_t y = height > dys ? from.y * (dys - h) / (subtitle.frame_height - from.h) : from.y * scaley / 256;
    to = {};
    if (w <= 1 || h <= 1 || std::max({x, y, w, h}) > longest_side || w * h > most_pixels) return;
    to.x = int(x);
    to.y = int(y);
    to.allocate(int(w), int(h));
    if (const size_t mode = drawn_subtitle_scaling & 15; mode < std::size(scalers))
        scalers[mode]({subtitle, from, to, dxs, height, scalex, scaley});
}

}  // namespace

void spudec_draw_scaled(spudec_handle_t& spu, int dxs, int dys, const draw_alpha_t& draw_alpha) {
    if (!spudec_visible(spu) || dxs <= 0 || dys <= 0) return;
    const spu_packet_t& subtitle = *spu.visible;
    const bool same_size = subtitle.frame_width == dxs && subtitle.frame_height == dys;
    if (subtitle.frame_width <= 0 || subtitle.frame_height <= 0 ||
        (same_size && !(drawn_subtitle_scaling & scale_always)))
        return draw_clipped(subtitle.image, dxs, dys, draw_alpha);

    osd_planes& scaled = spu.scaled;
    // Scaled once for each subtitle and size; spudec_heartbeat sets the remembered size to 0 when
    // another subtitle becomes visible.
    if (spu.scaled_frame_width != dxs || spu.scaled_frame_height != dys) scale(subtitle, scaled, dxs, dys);
    spu.scaled_frame_width = dxs;
    spu.scaled_frame_height = dys;
    // 0, 1 and 2 put the top, middle or bottom of the picture at `sub_pos` percent of the height.
    // With 480 rows, 100 percent, alignment 2 and 60 rows of picture, `y` is 420. The 0 comes
    // last, so a picture that is too high begins at the top.
    if (spu_alignment >= 0)
        scaled.y =
            std::max(std::min(dys * subtitle_look.sub_pos / 100 - scaled.h * spu_alignment / 2, dys - scaled.h), 0);
    draw_clipped(scaled, dxs, dys, draw_alpha);
}
