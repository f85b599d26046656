// Changes the quantisers that post-processors behind it go by. qp=EXPRESSION, of "qp" and "known" (0 or 1).
#include <cmath>
#include <numbers>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"
extern "C" {
#include <libavutil/eval.h>
}

namespace {

// One below the smallest int8_t, so that it can't be mistaken for a quantiser and falls on index 0
// of `changed`.
constexpr int unknown = -129;

// The expression is worked out once for each possible quantiser when the size is set; for a
// picture the answers are just looked up.
struct qp_priv {
    std::string expression;
    int8_t changed[257] = {};  // from `unknown` to 127
    std::vector<int8_t> table;
};

int qp_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<qp_priv>();
    const char* const names[] = {"PI", "E", "known", "qp", nullptr};
    for (int old = unknown; old <= 127; old++) {
        // The order must be that of `names`. For `unknown`, "known" is 0 and "qp" is -129.
        const double values[] = {std::numbers::pi, std::numbers::e, double(old != unknown), double(old)};
        double result = 0;
        if (av_expr_parse_and_eval(&result, p.expression.c_str(), names, values, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, 0, nullptr) < 0) {
            mp_msg(MSGT_VFILTER, MSGL_ERR, "qp: Error evaluating \"%s\" \n", p.expression.c_str());
            return 0;
        }
        // Rounded to the nearest whole number. Index 0 is for `unknown`, 1 for -128 and 256 for
        // 127.
        p.changed[old - unknown] = int8_t(std::lrint(float(result)));
    }
    return vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
}

int qp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<qp_priv>();
    mp_image_t* const out = vf_output_export(vf, mpi);
    if (!out) return 0;
    // One quantiser for each 16 x 16 block, with partial blocks counted: 720 x 576 gives 45 x 36.
    const int columns = (mpi.w + 15) / 16, rows = (mpi.h + 15) / 16;
    p.table.clear();
    // The new table has no gaps between its rows, whatever the incoming stride. Without incoming
    // quantisers, each block gets the answer for `unknown`.
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < columns; x++)
            p.table.push_back(p.changed[mpi.qscale ? mpi.qscale[y * mpi.qstride + x] - unknown : 0]);
    // The table still belongs to this filter and is rewritten for the next picture, so the pointer
    // holds no longer than that.
    out->qscale = p.table.data();
    out->qstride = columns;
    return vf_next_put_image(vf, *out, pts);
}

int qp_open(vf_instance_t& vf, const char* args) {
    // Cut to 199 characters. Errors in the expression show up in qp_config, not here.
    vf.priv.make<qp_priv>().expression = std::string_view(args ? args : "").substr(0, 199);
    vf.config = qp_config;
    vf.put_image = qp_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_qp = {"QP changer", "qp", "", "", qp_open, nullptr};
