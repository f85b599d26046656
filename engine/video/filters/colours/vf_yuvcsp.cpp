// Limits luma and chroma to the levels that television allows.
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

void limit_plane(plane_view to, plane_view from, int plane) {
    // In luma, 5 becomes 16 and 250 becomes 235; in chroma, 250 becomes 240. The limits are
    // uint8_t like the samples because std::clamp takes one type for its three arguments.
    const uint8_t lowest = 16, highest = plane ? 240 : 235;
    for (int y = 0; y < to.h; y++)
        std::transform(from.row(y), from.row(y) + to.w, to.row(y),
                       [=](uint8_t level) { return std::clamp(level, lowest, highest); });
}

int yuvcsp_query_format(vf_instance_t&, uint32_t fmt) {
    return fmt == IMGFMT_YV12 || fmt == IMGFMT_I420 || fmt == IMGFMT_IYUV;
}

// vf_filter_planes calls limit_plane with the number of the plane, which is how chroma gets its
// higher limit.
int yuvcsp_open(vf_instance_t& vf, const char*) {
    vf.query_format = yuvcsp_query_format;
    vf.put_image = [](vf_instance_t& vf, mp_image_t& mpi, double pts) {
        return vf_filter_planes(vf, mpi, pts, limit_plane);
    };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_yuvcsp = {"yuv colorspace converter", "yuvcsp", "", "", yuvcsp_open, nullptr};
