// Takes the mean of each sample's neighbours, along the rows and then along the columns, one or more times.
// boxblur=RADIUS:POWER, and the same again for the colours if they are to differ
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

struct box {
    int radius = 0, power = 0;
};

struct boxblur_priv {
    box boxes[2];                // luma, chroma
    plane_buffer between[2][2];  // for each of them, two that take turns
};

VECTORISED void store_means(uint8_t* __restrict to, const int* sums, int radius, int count) {
    // Divides by multiplying with a rounded fraction of 65536: radius 2 gives a length of 5 and an
    // inverse of 13107, so a sum of 1275 becomes 255. With a long box, an inverse rounded up can
    // take the mean past 255 before it is clipped.
    const int length = 2 * radius + 1, inverse = (65536 + length / 2) / length;
    for (int x = 0; x < count; x++) to[x] = clipped((sums[x] * inverse + 32768) >> 16);
}

VECTORISED void slide(int* __restrict sums, const uint8_t* entering, const uint8_t* leaving, int count) {
    for (int x = 0; x < count; x++) sums[x] += entering[x] - leaving[x];
}

// `to` may be `from`.
void blur_row(uint8_t* to, const uint8_t* from, int count, int radius, int* sums) {
    // Starts with the box around the place just left of the row. What lies outside is mirrored
    // with the end sample repeated, so for radius 2 and samples a, b, c the sum is 2a + 2b + c.
    // Each step then adds the sample that enters and takes off the one that leaves.
    int sum = from[radius], x = 0;
    for (int i = 0; i < radius; i++) sum += 2 * from[i];
    for (; x <= radius; x++) sums[x] = sum += from[radius + x] - from[radius - x];
    for (; x < count - radius; x++) sums[x] = sum += from[x + radius] - from[x - radius - 1];
    for (; x < count; x++) sums[x] = sum += from[2 * count - radius - x - 1] - from[x - radius - 1];
    // The means are written only after the last sum is known, which is what lets a row be blurred
    // in place.
    store_means(to, sums, radius, count);
}

// `to` must not be `from`: a row is read again when it leaves the box, `radius + 1` rows after its
// own mean was stored.
void blur_columns(plane_view to, plane_view from, int radius, int first, int end) {
    const auto row = [&](int y) { return from.row(mirrored(y, from.h)); };
    std::vector<int> sums(size_t(to.w));
    // Each band sums up the box of the row above its first one by itself, so it needs no sums from
    // the band before. The loop below slides the box down before it stores anything.
    for (int y = first - radius - 1; y < first + radius; y++)
        std::transform(sums.begin(), sums.end(), row(y), sums.begin(), std::plus());
    for (int y = first; y < end; y++) {
        slide(sums.data(), row(y + radius), row(y - radius - 1), to.w);
        store_means(to.row(y), sums.data(), radius, to.w);
    }
}

void blur(plane_view to, plane_view from, box wanted, plane_buffer (&between)[2]) {
    if (wanted.radius == 0) return copy_plane(to, from);
    // A box may be no longer than the row or column, or `blur_row` would read outside it: a width
    // of 7 allows a radius of 3 at most.
    const int across = std::min(wanted.radius, (to.w - 1) / 2), down = std::min(wanted.radius, (to.h - 1) / 2);
    const int passes = std::max(wanted.power, 1);
    for (plane_buffer& buffer : between) buffer.resize(to.w, to.h);
    plane_view done = between[0].view(), spare = between[1].view();
    for_each_band(to.h, 1, [&](int first, int end) {
        std::vector<int> sums(size_t(to.w));
        for (int y = first; y < end; y++)
            for (int pass = 0; pass < passes; pass++)
                blur_row(done.row(y), (pass ? done : from).row(y), to.w, across, sums.data());
    });
    for (int left = passes; left > 0; left--) {
        // The last pass writes to the target, the earlier ones to the spare buffer, which then
        // becomes the source. A pass must be complete in all bands before the next begins, since
        // boxes reach across the edges of bands.
        for_each_band(to.h, 1,
                      [&](int first, int end) { blur_columns(left == 1 ? to : spare, done, down, first, end); });
        std::swap(done, spare);
    }
}

int boxblur_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<boxblur_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        blur(to, from, p.boxes[plane > 0], p.between[plane > 0]);
    });
}

int boxblur_open(vf_instance_t& vf, const char* args) {
    auto& [luma, chroma] = vf.priv.make<boxblur_priv>().boxes;
    const int count = vf_read_arguments(vf, args, {&luma.radius, &luma.power, &chroma.radius, &chroma.power});
    if (count != 2 && count != 4) return vf_refuse(vf, "it needs radius and power, once or twice");
    if (count == 2) chroma = luma;
    if (luma.radius < 0 || chroma.radius < 0) return vf_refuse(vf, "a radius can't be negative");
    vf.query_format = vf_accepts_three_planes<>;
    vf.put_image = boxblur_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_boxblur = {"box blur", "boxblur", "", "", boxblur_open, nullptr};
