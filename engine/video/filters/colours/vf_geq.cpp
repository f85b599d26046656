// Works out each sample by an equation. geq='LUMA:CB:CR', where a missing one is the one before.
#include <cmath>
#include <numbers>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
extern "C" {
#include <libavutil/eval.h>
}

namespace {

// The order is that of the values in geq_put_image: a name added here needs its value at the same
// place there. The null ends the list for av_expr_parse.
constexpr const char* constant_names[] = {"PI", "E", "X", "Y", "W", "H", "N", "SW", "SH", nullptr};
constexpr const char* function_names[] = {"lum", "cb", "cr", "p", nullptr};
// Places of X and Y in constant_names, the two values that change from sample to sample.
constexpr size_t x_constant = 2, y_constant = 3;

// The equations are freed with av_expr_free by their pointers, also when geq_open gives up
// halfway. The count of pictures becomes N, which is 0 for the first.
struct geq_priv {
    std::shared_ptr<AVExpr> equations[3];
    int64_t pictures = 0;
};

// Between the four nearest samples of the picture.
template <int Plane>
double sample(void* picture, double x, double y) {
    const auto& mpi = *static_cast<const mp_image_t*>(picture);
    // A plane that the picture lacks reads as 128, chroma without colour.
    if (Plane >= mpi.planes_with_samples()) return 128;
    const plane_view plane = plane_of(mpi, Plane);
    // In a plane 640 wide, an x of 700 becomes 639. fmax returns the other argument for a NaN, so
    // that becomes 0, and the conversions to int below stay defined.
    x = std::fmin(std::fmax(x, 0), plane.w - 1), y = std::fmin(std::fmax(y, 0), plane.h - 1);
    const int left = int(x), top = int(y);
    const auto in_row = [&](int row) {
        // The fraction is the weight of the right neighbour: at x = 2.25, samples of 100 and 120
        // give 105.
        return std::lerp(double(plane.nearest(left, row)), double(plane.nearest(left + 1, row)), x - left);
    };
    return std::lerp(in_row(top), in_row(top + 1), y - top);
}

// On one thread: equations keep variables of their own.
int geq_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<geq_priv>();
    const auto number = double(p.pictures++);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view, int plane) {
        const double w = to.w, h = to.h;
        // SW and SH are the size of this plane relative to the picture: a chroma plane 320 wide in
        // a picture 640 wide has SW = 0.5.
        double constants[] = {std::numbers::pi, std::numbers::e, 0, 0, w, h, number, w / mpi.w, h / mpi.h};
        for (int y = 0; y < to.h; y++) {
            for (int x = 0; x < to.w; x++) {
                constants[x_constant] = x, constants[y_constant] = y;
                const double value = av_expr_eval(p.equations[plane].get(), constants, &mpi);
                // The limits keep the conversion to uint32_t defined. After it the low eight bits
                // remain: a negative value is stored as 0, but 300 as 44.
                to.row(y)[x] = uint8_t(uint32_t(std::fmin(std::fmax(value, 0), UINT32_MAX)));
            }
        }
    });
}

int geq_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<geq_priv>();
    std::string texts[3];
    if (vf_read_arguments(vf, args, {&texts[0], &texts[1], &texts[2]}) < 0) return 0;
    double (*functions[])(void*, double, double) = {sample<0>, sample<1>, sample<2>, nullptr, nullptr};
    for (int plane = 0; plane < 3; plane++) {
        // Runs in order of planes, so a text can be inherited twice: with luma alone given, cb
        // copies it and cr copies cb.
        if (plane && texts[plane].empty()) texts[plane] = texts[plane - 1];
        // The function p reads the plane that the equation is for, so its slot must be set before
        // each parse. The last null ends the list.
        functions[3] = functions[plane];
        AVExpr* equation = nullptr;
        if (av_expr_parse(&equation, texts[plane].c_str(), constant_names, nullptr, nullptr, function_names, functions,
                          0, nullptr) < 0) {
            mp_msg(MSGT_VFILTER, MSGL_ERR, "geq: error loading equation `%s'\n", texts[plane].c_str());
            return 0;
        }
        p.equations[plane].reset(equation, av_expr_free);
    }
    vf.query_format = vf_accepts_planes<>;
    vf.put_image = geq_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_geq = {"generic equation filter", "geq", "", "", geq_open, nullptr};
