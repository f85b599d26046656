// Takes the steps out of smooth gradients: pulls each sample that differs little from the mean around it towards that
// mean, and dithers. gradfun=STRENGTH:RADIUS
#include <cstdlib>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

struct gradfun_priv {
    uint16_t threshold = 0;  // 32768 / strength
    int radius = 16;
    std::vector<uint16_t> cells;  // sums of 2 x 2 samples
};

// Odd radii go up, 5 to 6, because `box_means` puts half the radius on either side. The limit of
// 32 also keeps its sums and means within their types.
int even_radius(int radius) {
    return (std::clamp(radius, 4, 32) + 1) & ~1;
}

VECTORISED void sum_cells(uint16_t* __restrict cells, const uint8_t* upper, const uint8_t* lower, int count) {
    for (int x = 0; x < count; x++)
        cells[x] = uint16_t(upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1]);
}

// Means are in 1/128 of a level, as is the dither.
VECTORISED void filter_line_c(uint8_t* to, const uint8_t* from, const int16_t* __restrict means,
                              const int16_t* __restrict dither, uint16_t threshold, int count) {
    for (int x = 0; x < count; x++) {
        const int sample = from[x] << 7, difference = means[x] - sample;
        // The pull fades with the square of the nearness. At strength 1.2 the threshold is 27306:
        // a difference of one level, 128, leaves a nearness of 74 and a pull of 42, a third of a
        // level. From a difference of 305 on, about 2.4 levels, the nearness is 0 and the sample
        // gets nothing but dither.
        const int nearness = std::max(0, 127 - int(unsigned(std::abs(difference)) * threshold >> 16));
        const int pull = difference * nearness * nearness >> 14;
        to[x] = uint8_t((sample + dither[x] + pull) >> 7);  // it stays between the sample and the mean
    }
}

// The mean of the box around each sample of two rows, which moves down the plane.
class box_means {
  public:
    box_means(const uint16_t* cells, int w, int radius)
        : cells_(cells), radius_(radius), columns_(size_t(w / 2)), boxes_(size_t(w / 2 + 1)), means_(size_t(w + 2)) {}

    // Of the `radius` rows of cells that end with this one.
    const int16_t* ending_at(int last) {
        if (last == last_) return &means_[1];
        // The first call adds up a whole box, later ones move it down by a single row. So from one
        // call to the next `last` may only stay or grow by one, as it does in `deband`, where two
        // rows of samples share a row of cells.
        if (last_ < 0)
            for (int row = last - radius_ + 1; row <= last; row++) add(row, 1);
        else
            add(last, 1), add(last - radius_, -1);
        last_ = last;
        spread();
        return &means_[1];
    }

  private:
    VECTORISED void add(int row, int sign) {
        const uint16_t* const cells = cells_ + size_t(row) * columns_.size();
        for (size_t x = 0; x < columns_.size(); x++) columns_[x] = uint16_t(columns_[x] + sign * cells[x]);
    }
    VECTORISED void spread() {
        const size_t radius = size_t(radius_), count = columns_.size();
        // Turns a sum of radius x radius cells, of four samples each, into a mean in 1/128 of a
        // level: 2097152 is 65536 * 128 / 4. White at radius 32 sums up to 1044480; times 2048
        // that still fits into 32 unsigned bits, and the shift leaves 32640, which is 255 * 128.
        const unsigned factor = 2097152 / unsigned(radius * radius);
        unsigned sum = 0;
        for (size_t x = 0; x < radius; x++) sum += columns_[x];
        auto box = boxes_.begin() + radius_ / 2;
        *box = int16_t(sum * factor >> 16);
        for (size_t x = radius; x < count; x++) {
            sum += unsigned(columns_[x] - columns_[x - radius]);
            *box++ = int16_t(sum * factor >> 16);
        }
        std::fill(box, boxes_.end(), int16_t(sum * factor >> 16));
        std::fill_n(boxes_.begin(), radius / 2, boxes_[radius / 2]);
        // Box x spans samples 2x - radius to 2x + radius - 1, so its middle lies between samples
        // 2x - 1 and 2x. Storing it twice and handing out the means from element 1 on gives it to
        // just these two.
        for (size_t x = 0; x < boxes_.size(); x++) means_[2 * x] = means_[2 * x + 1] = boxes_[x];
    }

    const uint16_t* cells_;
    int radius_, last_ = -1;
    std::vector<uint16_t> columns_;
    std::vector<int16_t> boxes_, means_;
};

void deband(gradfun_priv& p, plane_view to, plane_view from, int radius) {
    const int cell_columns = from.w / 2, cell_rows = (from.h + 1) / 2;
    p.cells.resize(std::max(p.cells.size(), size_t(cell_columns * cell_rows)));
    for_each_band(cell_rows, 1, [&](int first, int end) {
        for (int y = first; y < end; y++)
            sum_cells(&p.cells[size_t(y * cell_columns)], from.row(2 * y), from.nearest_row(2 * y + 1), cell_columns);
    });
    std::vector<int16_t> dither(size_t(8 * to.w));
    for (int y = 0; y < 8; y++)
        for (int x = 0; x < to.w; x++) dither[size_t(y * to.w + x)] = int16_t(2 * ordered_dither[y][x & 7]);
    for_each_band(to.h, 2, [&](int first, int end) {
        box_means boxes(p.cells.data(), to.w, radius);
        for (int y = first; y < end; y++) {
            const int16_t* const means = boxes.ending_at(std::clamp((y + radius) / 2, radius, cell_rows - 1));
            filter_line_c(to.row(y), from.row(y), means, &dither[size_t((y & 7) * to.w)], p.threshold, to.w);
        }
    });
}

int gradfun_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<gradfun_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        const bool interleaved = plane > 0 && mpi.sample_bytes(plane) > 1;  // a box would mix U with V
        // For the colours, the radius is the mean of what the subsampling leaves of it in either
        // direction: 16 becomes 8 if both are halved, and 12 if only the width is.
        const int radius =
            plane ? even_radius(((p.radius >> mpi.chroma_x_shift) + (p.radius >> mpi.chroma_y_shift)) / 2) : p.radius;
        // `deband` relies on this size: it leaves at least `radius` columns of cells for the first
        // box, and `radius + 1` rows, without which the bounds of its clamp would cross.
        if (interleaved || std::min(to.w, to.h) <= 2 * radius) return copy_plane(to, from);
        deband(p, to, from, radius);
    });
}

int gradfun_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<gradfun_priv>();
    float strength = 1.2f;
    if (vf_read_arguments(vf, args, {&strength, &p.radius}) < 0) return 0;
    // The lower bound keeps the quotient within 16 bits: 0.51 gives 64250, while 0.5 would give
    // 65536. The default of 1.2 gives 27306.
    p.threshold = uint16_t(32768 / std::clamp(strength, 0.51f, 255.0f));
    p.radius = even_radius(p.radius);
    vf.query_format = vf_accepts_planes<IMGFMT_NV12, IMGFMT_NV21>;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = gradfun_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_gradfun = {"gradient deband", "gradfun", "", "", gradfun_open, nullptr};
