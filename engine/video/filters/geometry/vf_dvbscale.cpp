// Works out the height for a television card, whose pixels aren't square. dvbscale=WIDTH, that of 576 rows on the set.
#include <climits>

#include "engine/video/filter_arguments.h"
#include "engine/video/vf.h"

namespace {

struct dvbscale_priv {
    int factor = 768;
};

int dvbscale_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const int64_t rows = d_width > 0 ? int64_t(d_height) * vf.priv.get<dvbscale_priv>().factor / d_width : 0;
    if (rows < 1 || rows > INT_MAX) return vf_refuse(vf, "Nothing can be shown at that size.");
    return vf_next_config(vf, width, height, width, int(rows), flags, fmt);
}

int dvbscale_open(vf_instance_t& vf, const char* args) {
    vf.config = dvbscale_config;
    vf.caps = 0;
    return vf_read_arguments(vf, args, {&vf.priv.make<dvbscale_priv>().factor}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_dvbscale = {"calc Y scaling for DVB card", "dvbscale", "", "", dvbscale_open, nullptr};
