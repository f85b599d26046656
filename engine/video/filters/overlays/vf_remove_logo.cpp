// Hides a logo of any shape: each of its pixels becomes the mean of those around that aren't part of it.
// remove-logo=MASK, a PGM or PPM picture of the film's size.
#include <cmath>

#include "engine/base/mp_msg.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/overlays/logo_mask.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// What lies outside the logo in a row, added up from its start: any stretch of it is one subtraction.
struct running_sum {
    int sum = 0, count = 0;
};

// `mask` holds for each pixel the radius to average over, or 0 outside the logo. `sums` has one
// entry more per row than there are samples, and the rows from `top` up to but not including
// `bottom`.
struct logo_plane {
    plane_buffer mask;
    int top = 0, bottom = 0;  // the rows that the logo's pixels look at
    std::vector<running_sum> sums;
};

struct remove_logo_priv {
    logo_plane planes[2];  // luma, chroma
};

// Widens the range of rows by the largest radius in each: row 100 with radius 5 needs rows 95 to
// 105. mean_around() indexes `sums` without further checks because of this.
void find_rows(logo_plane& logo) {
    const plane_view mask = logo.mask.view();
    logo.top = mask.h;
    for (int y = 0; y < mask.h; y++) {
        const int reach = *std::max_element(mask.row(y), mask.row(y) + mask.w);
        if (reach)
            logo.top = std::min(logo.top, std::max(y - reach, 0)),
            logo.bottom = std::max(logo.bottom, std::min(y + reach + 1, mask.h));
    }
    // Without any logo pixel `bottom` is still 0, so both become 0 and no rows are processed.
    logo.top = std::min(logo.top, logo.bottom);
    logo.sums.resize(size_t((logo.bottom - logo.top) * (mask.w + 1)));
}

// At the edges the disc moves inwards, and what is left of its square cuts it.
uint8_t mean_around(const logo_plane& logo, plane_view plane, int x, int y, int radius) {
    // At x = 2 with radius 5 the square spans columns 0 to 7, and the disc is centred on column 5
    // instead of 2.
    const int left = std::max(x - radius, 0), right = std::min(x + radius + 1, plane.w);
    const int top = std::max(y - radius, 0), bottom = std::min(y + radius + 1, plane.h);
    running_sum total;
    for (int row = top; row < bottom; row++) {
        // Half the disc's width in this row, by Pythagoras: radius 5 and three rows off centre
        // give 4, so nine pixels.
        const int down = row - top - radius, across = int(std::sqrt(float(radius * radius - down * down)));
        const running_sum* const sums = &logo.sums[size_t((row - logo.top) * (plane.w + 1))];
        const running_sum &first = sums[std::min(left + radius - across, right)],
                          &end = sums[std::min(left + radius + across + 1, right)];
        total.sum += end.sum - first.sum, total.count += end.count - first.count;
    }
    // Adding half the count rounds to nearest: 10 over 4 samples gives 3. If the disc holds
    // nothing but logo, there is no mean and the sample becomes 255.
    return total.count ? uint8_t((total.sum + total.count / 2) / total.count) : 255;
}

void remove_logo(logo_plane& logo, plane_view plane) {
    const plane_view mask = logo.mask.view();
    // All sums must be finished before any mean is taken, as a disc reaches into rows of other
    // bands. Within each of the two passes the rows don't depend on each other.
    for_each_band(logo.bottom - logo.top, 1, [&](int first, int end) {
        for (int row = first; row < end; row++) {
            running_sum* const sums = &logo.sums[size_t(row * (plane.w + 1))];
            const uint8_t *const samples = plane.row(logo.top + row), *const covered = mask.row(logo.top + row);
            for (int x = 0; x < plane.w; x++)
                sums[x + 1] = {sums[x].sum + (covered[x] ? 0 : samples[x]), sums[x].count + !covered[x]};
        }
    });
    for_each_band(logo.bottom - logo.top, 1, [&](int first, int end) {
        // Overwriting in place does no harm, because the means come from the sums alone.
        for (int y = logo.top + first; y < logo.top + end; y++)
            for (int x = 0; x < plane.w; x++)
                if (const int radius = mask.row(y)[x]) plane.row(y)[x] = mean_around(logo, plane, x, y, radius);
    });
}

int remove_logo_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const plane_view mask = vf.priv.get<remove_logo_priv>().planes[0].mask.view();
    // The mask and the sums are indexed by the film's rows and columns, so the sizes must agree
    // exactly; nothing is scaled.
    if (mask.w == w && mask.h == h) return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
    mp_msg(MSGT_VFILTER, MSGL_ERR,
           "Filter image and video stream are not of the same size. (Filter: %d x %d, Stream: %d x %d)\n", mask.w,
           mask.h, w, h);
    return 0;
}

int remove_logo_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_output_in_place(vf, mpi);
    if (!out) return 0;
    // U and V share one mask and one set of sums, so they must be done one after the other.
    for (int i = 0; i < 3; i++) remove_logo(vf.priv.get<remove_logo_priv>().planes[i > 0], plane_of(*out, i));
    return vf_next_put_image(vf, *out, pts);
}

int remove_logo_open(vf_instance_t& vf, const char* args) try {
    if (!args) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "[vf]remove_logo usage: remove_logo=/path/to/filter_image_file.pgm\n");
        return 0;
    }
    auto& p = vf.priv.make<remove_logo_priv>();
    if (!read_logo_mask(args, p.planes[0].mask, p.planes[1].mask)) return 0;
    // Once is enough, since the rows depend on the mask alone and not on the pictures.
    for (logo_plane& logo : p.planes) find_rows(logo);
    vf.query_format = vf_accepts<IMGFMT_YV12>;
    vf.config = remove_logo_config;
    vf.put_image = remove_logo_put_image;
    return 1;
} catch (const std::bad_alloc&) {
    mp_msg(MSGT_VFILTER, MSGL_ERR, "Unable to allocate memory in vf_remove_logo.c\n");
    return 0;
}

}  // namespace

extern const vf_info_t vf_info_remove_logo = {
    "Removes a tv logo based on a mask image.", "remove-logo", "", "", remove_logo_open, nullptr};
