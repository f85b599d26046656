// The end of every chain: hands pictures and requests to the video output driver.
#include "engine/base/mp_msg.h"
#include "engine/subtitles/eosd.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

namespace {

// Translates the calls of the filter chain into requests to one output driver. A driver is first
// asked about formats, then configured, and only then receives pictures, slices and overlays;
// until a configuration has succeeded, the shared count output_configurations holds these back.
// Drawing and showing are separate steps: a put picture stays pending until a flip request. The
// time of the last picture is kept for subtitles and for callers that ask for it.
struct vo_priv {
    double pts = 0;  // of the last picture
    int64_t pictures = 0;
    bool awaits_flip = false;
    const vo_functions_t* vo = nullptr;
};

const vo_functions_t& driver(vf_instance_t& vf) {
    return *vf.priv.get<vo_priv>().vo;
}

int vo_query_format(vf_instance_t& vf, uint32_t fmt) {
    int answer = driver(vf).control(VOCTRL_QUERY_FORMAT, &fmt);
    // High-range formats are tried only if the film has such a range and the driver has refused
    // the ordinary request.
    if (answer <= 0 && vf.film.high_range) answer = driver(vf).control(VOCTRL_QUERY_HIGH_RANGE_FORMAT, &fmt);
    if (answer < 0) answer = 0;
    // Planar 4:2:0 pictures are drawn through draw_slice(), which takes strides, so filters before
    // this one need not pack their rows.
    if (answer && (fmt == IMGFMT_YV12 || fmt == IMGFMT_I420 || fmt == IMGFMT_IYUV)) answer |= VFCAP_ACCEPT_STRIDE;
    return answer;
}

void vo_start_slice(vf_instance_t& vf, mp_image_t& mpi) {
    if (output_configurations) driver(vf).control(VOCTRL_START_SLICE, &mpi);
}

void vo_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) {
    if (output_configurations) driver(vf).draw_slice(src, stride, w, h, x, y);
}

int vo_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t outfmt) {
    if (width <= 0 || height <= 0 || d_width <= 0 || d_height <= 0) {
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "VO: invalid dimensions!\n");
        return 0;
    }
    const vo_functions_t& vo = driver(vf);
    if (const vo_info_t* info = vo.info) {
        mp_msg(MSGT_CPLAYER, MSGL_INFO, "VO: [%s] %dx%d => %dx%d %s %s%s%s%s\n", info->short_name, width, height,
               d_width, d_height, vo_format_name(outfmt), flags & VOFLAG_FULLSCREEN ? " [fs]" : "",
               flags & VOFLAG_MODESWITCHING ? " [vm]" : "", flags & VOFLAG_SWSCALE ? " [zoom]" : "",
               flags & VOFLAG_FLIPPING ? " [flip]" : "");
        mp_msg(MSGT_CPLAYER, MSGL_V, "VO: Description: %s\n", info->name);
        mp_msg(MSGT_CPLAYER, MSGL_V, "VO: Author: %s\n", info->author);
        if (info->comment && *info->comment) mp_msg(MSGT_CPLAYER, MSGL_V, "VO: Comment: %s\n", info->comment);
    }
    // Kept for the format now in use, as vo_put_image() and draw_eosd() decide by it later.
    vf.caps = unsigned(vo_query_format(vf, outfmt));
    vf.draw_slice = vf.caps & VOCAP_NOSLICES ? nullptr : vo_draw_slice;
    // Any result but 0 is a failure. The count below rises only after success, since other
    // functions take it as leave to call the driver.
    if (config_video_out(vo, uint32_t(width), uint32_t(height), uint32_t(d_width), uint32_t(d_height), flags, "Tovarin",
                         outfmt))
        return 0;
    output_configurations++;
    vf.priv.get<vo_priv>().awaits_flip = false;
    return 1;
}

void vo_get_image(vf_instance_t& vf, mp_image_t& mpi) {
    // Lets the driver supply the memory of the picture. Hardware formats ask for it even when
    // direct rendering is switched off.
    if (output_configurations && (vo_directrendering || IMGFMT_IS_HWACCEL(mpi.imgfmt)))
        driver(vf).control(VOCTRL_GET_IMAGE, &mpi);
}

int vo_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    if (!output_configurations) return 0;
    const vo_functions_t& vo = driver(vf);
    auto& p = vf.priv.get<vo_priv>();
    // The picture before this one was drawn but not yet shown, and would be lost under the new
    // one. It gets its overlays first and then the flip, which also clears awaits_flip.
    if (p.awaits_flip && vo.flip_page)  // a filter gives several pictures at once
        for (const int request : {VFCTRL_DRAW_OSD, VFCTRL_DRAW_EOSD, VFCTRL_FLIP_PAGE})
            vf.control(vf, request, nullptr);
    p.awaits_flip = true;
    p.pictures++;
    // The time is also written into the picture, where the driver can read it, before drawing
    // starts.
    p.pts = mpi.pts = pts;
    // The ways of drawing are tried in order. A driver that takes whole pictures is done here;
    // otherwise direct pictures and those drawn by slices need no copy, as their pixels have
    // already been delivered.
    if (vo.control(VOCTRL_DRAW_IMAGE, &mpi) == VO_TRUE) return 1;
    if (mpi.flags & (MP_IMGFLAG_DIRECT | MP_IMGFLAG_DRAW_CALLBACK)) return 1;
    // draw_frame() gets no strides, so it is left for formats without that capability.
    if (vf.caps & VFCAP_ACCEPT_STRIDE)
        vo.draw_slice(mpi.planes, mpi.stride, mpi.w, mpi.h, mpi.x, mpi.y);
    else
        vo.draw_frame(mpi.planes);
    return 1;
}

int draw_eosd(vf_instance_t& vf) {
    if (!(vf.caps & VFCAP_EOSD)) return CONTROL_FALSE;  // nobody would see them
    eosd_settings_t settings;
    settings.unscaled = vf.caps & VFCAP_EOSD_UNSCALED ? 1 : 0;
    // The renderer has to know the driver's resolution before it renders. If the driver gives
    // none, the renderer's settings stay as they were.
    if (driver(vf).control(VOCTRL_GET_EOSD_RES, &settings) == VO_TRUE) eosd_configure(settings);
    eosd_image_list_t images;
    eosd_render_frame(vf.priv.get<vo_priv>().pts, &images);
    return driver(vf).control(VOCTRL_DRAW_EOSD, &images) == VO_TRUE;
}

int vo_control(vf_instance_t& vf, int request, void* data) {
    const vo_functions_t& vo = driver(vf);
    switch (request) {
        case VFCTRL_SET_EQUALIZER:
            return output_configurations && vo.control(VOCTRL_SET_EQUALIZER, data) == VO_TRUE;
        case VFCTRL_GET_EQUALIZER:
            return output_configurations && vo.control(VOCTRL_GET_EQUALIZER, data) == VO_TRUE;
        case VFCTRL_DRAW_OSD:
            if (output_configurations) vo.draw_osd();
            return output_configurations > 0;
        case VFCTRL_FLIP_PAGE:
            // Cleared even when no output is configured, so the next picture does not ask for a
            // second flip.
            vf.priv.get<vo_priv>().awaits_flip = false;
            if (output_configurations) vo.flip_page();
            return output_configurations > 0;
        case VFCTRL_INIT_EOSD:
            return CONTROL_TRUE;
        case VFCTRL_DRAW_EOSD:
            return output_configurations && draw_eosd(vf);
        case VFCTRL_GET_PTS:
            *static_cast<double*>(data) = vf.priv.get<vo_priv>().pts;
            return CONTROL_TRUE;
        case VFCTRL_SET_DEINTERLACE:
            return vo.control(VOCTRL_SET_DEINTERLACE, data) == VO_TRUE;
        case VFCTRL_GET_DEINTERLACE:
            return vo.control(VOCTRL_GET_DEINTERLACE, data) == VO_TRUE;
        default:
            return CONTROL_UNKNOWN;
    }
}

int vo_open(vf_instance_t&, const char*) {
    return 0;  // only vf_open_output() can give it a driver
}

}  // namespace

const vf_info_t vf_info_vo = {"video output", "vo", "", "for internal use", vo_open, nullptr};

// Follows the chain to its last member, the only one whose private data may be read as vo_priv.
// The chain must therefore end in an instance from vf_open_output().
int64_t vf_pictures_output(vf_instance_t& head) {
    return head.next ? vf_pictures_output(*head.next) : head.priv.get<vo_priv>().pictures;
}

// Fills in the instance by hand because vo_open() always refuses. The caller owns the result, and
// the driver must outlive it, as only its address is kept.
vf_instance_t* vf_open_output(const vo_functions_t& vo, const vf_film_t& film) {
    auto vf = std::make_unique<vf_instance_t>();
    vf->info = &vf_info_vo;
    vf->film = film;
    vf->config = vo_config;
    vf->control = vo_control;
    vf->query_format = vo_query_format;
    vf->get_image = vo_get_image;
    vf->put_image = vo_put_image;
    vf->start_slice = vo_start_slice;
    vf->draw_slice = vo_draw_slice;
    vf->priv.make<vo_priv>().vo = &vo;
    return vf.release();
}
