// Stands where subtitles would be drawn into pictures, and draws none: the screen shows them as text. Pictures go
// through untouched, with black rows above and below them when the options ask for such.
#include <cstddef>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/options.h"
#include "engine/video/vf.h"

namespace {

struct ass_priv {
    int automatic = 0;
    bool has_margins = false;
};

int ass_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<ass_priv>();
    const int margins = ass_top_margin + ass_bottom_margin;
    if (margins && !p.has_margins) {
        vf_instance_t* const expand =
            vf_open_filter(vf.next, "expand", {{"h", std::to_string(-margins)}, {"y", std::to_string(ass_top_margin)}});
        if (!expand) return 0;
        vf.next = expand;
        p.has_margins = true;
    }
    return vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
}

int ass_control(vf_instance_t& vf, int request, void* data) {
    if (request == VFCTRL_INIT_EOSD || request == VFCTRL_DRAW_EOSD) return CONTROL_TRUE;
    return vf_next_control(vf, request, data);
}

int ass_open(vf_instance_t& vf, const char*) {
    if (vf.priv.get<ass_priv>().automatic) {
        if (vf.next->query_format(*vf.next, IMGFMT_YV12) & VFCAP_EOSD) return 0;  // the output draws them
        mp_msg(MSGT_ASS, MSGL_INFO, "[ass] auto-open\n");
    }
    vf.config = ass_config;
    vf.control = ass_control;
    vf.caps |= VFCAP_EOSD;
    return 1;
}

const m_option_t ass_fields[] = {{"auto", nullptr, &m_type_flag, 0, 0, 1, nullptr, offsetof(ass_priv, automatic)},
                                 {nullptr, nullptr, nullptr}};
const m_struct_t ass_options = {"ass", m_struct_defaults<ass_priv>, ass_fields};

}  // namespace

extern const vf_info_t vf_info_ass = {"Render ASS/SSA subtitles", "ass", "", "", ass_open, &ass_options};
