/*
 * Removes noise by pulling each sample towards its left neighbour, then the one above, then the
 * same place in the previous result. Small differences are pulled strongly and large ones hardly,
 * so edges survive. The pulls come from tables made once per strength. Each plane has a denoiser
 * of its own, whose history passes from picture to picture, so pictures must arrive in order and a
 * break calls for forget().
 */
#include "engine/video/filters/smoothing/recursive_denoiser.h"

#include "engine/video/bands.h"
#include "engine/video/filters/plane_filters.h"
#include "platform/decoding/vectorised.h"

namespace {

// How many bits behind the point there are: in running values, in the differences that are looked up, and in what is
// kept for the next picture.
struct whole_levels {
    static constexpr int value_bits = 0, difference_bits = 0, history_bits = 0;
    static constexpr double full_similarity = 1;
};
struct fractions {
    static constexpr int value_bits = 16, difference_bits = 4, history_bits = 8;
    static constexpr double full_similarity = 0.99999;
};

// Halves are rounded down.
template <int Bits>
[[gnu::always_inline]] inline int without_bits(int value) {
    // With four bits, 8 gives 0 and 9 gives 1.
    return (value + ((1 << Bits) - 1) / 2) >> Bits;
}

// Holds for every difference how far a value moves. The table stays zero for a strength of 0 or
// less, or one that isn't finite, and pulled() then returns its value unchanged.
template <class Precision>
class pull_table {
  public:
    explicit pull_table(double strength) {
        if (!std::isfinite(strength) || strength <= 0) return;
        // Chosen so that a difference equal to the strength is pulled by a quarter. Strength 4
        // gives about 88: in whole levels, a difference of 4 moves by 1 and one of 8 no longer
        // moves.
        const double gamma = std::log(0.25) / std::log(Precision::full_similarity - std::min(strength, 254.0) / 255);
        if (!std::isfinite(gamma) || gamma < 0) return;
        constexpr int widest = 255 << Precision::difference_bits, unit = 1 << dropped_bits;
        for (int difference = -widest; difference <= widest; difference++) {
            const double similarity = 1 - std::abs(difference) / double(widest);
            // The index has fewer bits behind the point than running values have; `unit` brings
            // the result back to their scale.
            pulls_[middle + difference] = int(std::lround(std::pow(similarity, gamma) * unit * difference));
        }
    }

    [[gnu::always_inline]] int pulled(int value, int towards) const {
        return value + pulls_[middle + without_bits<dropped_bits>(towards - value)];
    }

  private:
    static constexpr int dropped_bits = Precision::value_bits - Precision::difference_bits;
    // Rounding may carry running values a few levels beyond black and white.
    static constexpr int middle = 288 << Precision::difference_bits;
    int pulls_[2 * middle] = {};
};

template <class Precision>
class plane_denoiser {
  public:
    plane_denoiser(double spatial, double temporal) : spatial_(spatial), temporal_(temporal) {}

    // A size of 0 matches no real picture, so the next filter() starts the history afresh.
    void forget() { w_ = h_ = 0; }

    void filter(plane_view to, plane_view from) {
        if (from.w != w_ || from.h != h_) begin_with(from);
        for (int top = 0; top < h_; top += rows_at_once) {
            smooth_across(across_.data(), from, top);
            // The first row has none above it; set against itself, it gets no vertical pull.
            if (top == 0) std::copy_n(across_.begin(), w_, above_.begin());
            // The last group may be short: smooth_across() still fills four rows, but only those
            // inside the plane are finished.
            for (int y = top; y < std::min(top + rows_at_once, h_); y++)
                finish_row(to.row(y), &across_[size_t((y - top) * w_)], above_.data(), &history_[size_t(y * w_)], w_);
        }
    }

  private:
    // Each pixel waits for its left neighbour; the processor fills that time with other rows.
    static constexpr int rows_at_once = 4;

    void begin_with(plane_view from) {
        w_ = from.w, h_ = from.h;
        above_.resize(size_t(w_));
        across_.resize(size_t(w_ * rows_at_once));
        history_.resize(size_t(w_ * h_));
        for (int y = 0; y < h_; y++)
            for (int x = 0; x < w_; x++)
                history_[size_t(y * w_ + x)] = uint16_t(from.row(y)[x] << Precision::history_bits);
    }

    void smooth_across(int* __restrict to, plane_view from, int top) const {
        const uint8_t* rows[rows_at_once];
        int left[rows_at_once];
        for (int i = 0; i < rows_at_once; i++) {
            rows[i] = from.nearest_row(top + i);
            // Starting from the sample itself means the first column isn't pulled.
            left[i] = rows[i][0] << Precision::value_bits;
        }
        for (ptrdiff_t x = 0, w = from.w; x < w; x++)
            for (int i = 0; i < rows_at_once; i++)
                to[i * w + x] = left[i] = spatial_.pulled(rows[i][x] << Precision::value_bits, left[i]);
    }

    VECTORISED void finish_row(uint8_t* __restrict to, const int* __restrict across, int* __restrict above,
                               uint16_t* __restrict history, int w) const {
        constexpr int lost_bits = Precision::value_bits - Precision::history_bits, white = 255 << Precision::value_bits;
        for (int x = 0; x < w; x++) {
            above[x] = spatial_.pulled(across[x], above[x]);
            // `above` keeps the value from before this pull, so the previous picture affects the
            // rows below only through their own history. Clamping makes the result fit the bytes
            // and the 16-bit history.
            const int value = std::clamp(temporal_.pulled(above[x], history[x] << lost_bits), 0, white);
            // The history takes the filtered value, not the source, so each picture carries on the
            // averaging of those before it.
            history[x] = uint16_t(without_bits<lost_bits>(value));
            to[x] = uint8_t(without_bits<Precision::value_bits>(value));
        }
    }

    pull_table<Precision> spatial_, temporal_;
    int w_ = 0, h_ = 0;
    std::vector<int> across_, above_;
    std::vector<uint16_t> history_;
};

template <class Precision>
void become_denoiser(vf_instance_t& vf, const denoiser_strengths& s) {
    using planes = std::vector<plane_denoiser<Precision>>;
    // All three start with the chroma strengths; the first is then replaced by the one for luma.
    auto& denoisers = vf.priv.make<planes>(3, plane_denoiser<Precision>(s.chroma_spatial, s.chroma_temporal));
    denoisers[0] = {s.luma_spatial, s.luma_temporal};
    vf.query_format = vf_accepts_three_planes<>;
    vf.put_image = [](vf_instance_t& vf, mp_image_t& mpi, double pts) {
        mp_image_t* const out = vf_output_like(vf, mpi);
        if (!out) return 0;
        // No bands: each row depends on all those above it.
        run_side_by_side(3,
                         [&](int i) { vf.priv.get<planes>()[size_t(i)].filter(plane_of(*out, i), plane_of(mpi, i)); });
        return vf_next_put_image(vf, *out, pts);
    };
    vf.forget_pictures = [](vf_instance_t& vf) {
        for (auto& denoiser : vf.priv.get<planes>()) denoiser.forget();
    };
}

}  // namespace

// NaN marks a strength that wasn't given. The order matters, since later defaults build on earlier
// ones: with none given they become 4, 3, 6 and 3 * 6 / 4 = 4.5.
void vf_become_denoiser(vf_instance_t& vf, denoiser_strengths s, denoiser_precision precision) {
    if (std::isnan(s.luma_spatial)) s.luma_spatial = 4;
    if (std::isnan(s.chroma_spatial)) s.chroma_spatial = s.luma_spatial * 0.75;
    if (std::isnan(s.luma_temporal)) s.luma_temporal = s.luma_spatial * 1.5;
    if (std::isnan(s.chroma_temporal)) s.chroma_temporal = s.chroma_spatial * s.luma_temporal / s.luma_spatial;
    if (precision == denoiser_precision::fractions)
        become_denoiser<fractions>(vf, s);
    else
        become_denoiser<whole_levels>(vf, s);
}
