// Takes any format but one. noformat=FMT
#include <cstddef>

#include "engine/video/vf.h"

namespace {

struct noformat_priv {
    uint32_t fmt = IMGFMT_YV12;
};

// Pictures pass through unchanged, so for other formats the answer is simply the next filter's for
// the same format.
int noformat_query_format(vf_instance_t& vf, uint32_t fmt) {
    return fmt == vf.priv.get<noformat_priv>().fmt ? 0 : vf_next_query_format(vf, fmt);
}

// Refusing the format in the query is all the work done here; slices go straight to the next
// filter. The option fmt is filled in before this and is read at each query.
int noformat_open(vf_instance_t& vf, const char*) {
    vf.query_format = noformat_query_format;
    vf.draw_slice = vf_next_draw_slice;
    vf.caps = 0;
    return 1;
}

const m_option_t noformat_fields[] = {{"fmt", nullptr, &m_type_imgfmt, 0, 0, 0, nullptr, offsetof(noformat_priv, fmt)},
                                      {nullptr, nullptr, nullptr}};
const m_struct_t noformat_options = {"noformat", m_struct_defaults<noformat_priv>, noformat_fields};

}  // namespace

extern const vf_info_t vf_info_noformat = {
    "disallow one output format", "noformat", "", "", noformat_open, &noformat_options};
