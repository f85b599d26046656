// On request, writes the next picture or each of them to "shot0001.png" and so on, in the shape in which it is shown.
#include <cerrno>
#include <cstdio>
#include <thread>

#include "engine/base/av_owned.h"
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/geometry/vf_scale.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/longest_side.h"
#include "engine/video/picture_history.h"
#include "engine/video/png_picture.h"
#include "engine/video/vf.h"

namespace {

// Passes pictures through and, when asked, keeps a copy of one, which a thread of its own scales
// to display size, codes as PNG and writes to the first free numbered file. A request only sets
// what is wanted; the shot is taken when the next picture arrives. The picture, scaler, size and
// number are shared with the writer without a lock, so whoever changes them must first wait for it
// to end. There is thus at most one writer at a time.
constexpr int last_number = 100000;

struct screenshot_priv {
    enum { none, one, all } wanted = none;
    int d_width = 0, d_height = 0;
    // The writer's while it runs, so that neither coding nor the disk holds up the film.
    int number = 0;
    picture_history picture{1};
    av_owned<SwsContext> scaler;
    // Declared last, so it is destroyed first: its destructor joins the thread while the members
    // the thread uses still exist.
    std::jthread writer;

    void wait_for_writer() {
        if (writer.joinable()) writer.join();
    }
};

std::string as_png(const screenshot_priv& p) {
    // An empty result stands for failure, and write_shot() then removes the file it has opened.
    if (!p.scaler || std::max(p.d_width, p.d_height) > longest_side) return {};
    const mp_image_t& mpi = p.picture[0];
    const int* const matrix = sws_getCoefficients(mpi.color_space);
    // Both sides use the same matrix. The source range follows the picture, the RGB side is always
    // full range, and 1 << 16 is a factor of 1 for contrast and saturation.
    sws_setColorspaceDetails(p.scaler.get(), matrix, mpi.color_range == AVCOL_RANGE_JPEG, matrix, 1, 0, 1 << 16,
                             1 << 16);
    plane_buffer buffer;
    buffer.resize(3 * p.d_width, p.d_height, 64);  // the scaler writes beyond the ends of rows
    const plane_view rgb = buffer.view();
    uint8_t* const planes[4] = {rgb.data};
    const int strides[4] = {int(rgb.stride)};
    sws_scale(p.scaler.get(), mpi.planes, mpi.stride, 0, mpi.h, planes, strides);
    return encode_png(rgb, AV_PIX_FMT_RGB24, 0);
}

void write_shot(screenshot_priv& p) {
    char name[32];
    FILE* file = nullptr;
    // The "x" makes fopen() fail on an existing file instead of replacing it. If shot0001.png and
    // shot0002.png exist, the third try makes shot0003.png. Errors other than EEXIST end the
    // search, and the number is kept for the next shot.
    do {
        if (p.number == last_number) return;
        snprintf(name, sizeof name, "shot%04d.png", ++p.number);
        file = fopen(name, "wbxe");
    } while (!file && errno == EEXIST);
    if (!file) return mp_msg(MSGT_VFILTER, MSGL_ERR, "\nPNG Error opening %s for writing!\n", name);
    const std::string bytes = as_png(p);
    // For an empty string fwrite() returns 0, so a failed coding is treated like a failed write.
    const bool written = fwrite(bytes.data(), bytes.size(), 1, file) == 1;
    // fclose() stands first so that the file is closed in any case, and because buffered bytes may
    // fail to reach the disk only then.
    if (fclose(file) == 0 && written) return mp_msg(MSGT_VFILTER, MSGL_INFO, "*** screenshot '%s' ***\n", name);
    remove(name);
    mp_msg(MSGT_VFILTER, MSGL_ERR, "\nPNG Error writing %s!\n", name);
}

void take_shot(screenshot_priv& p, mp_image_t mpi) {
    // Must come before the picture and the scaler are replaced, since a running writer still reads
    // both. A shot in quick succession therefore waits here.
    p.wait_for_writer();
    mpi.memory.reset();  // has it copied: a later filter may have lent these planes, and draw on them
    if (!p.picture.push(mpi, mpi.pts)) return;
    p.scaler.reset(sws_getContextFromCmdLine(mpi.w, mpi.h, mpi.imgfmt, p.d_width, p.d_height, IMGFMT_RGB24));
    p.writer = std::jthread([&p] { write_shot(p); });
}

int screenshot_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<screenshot_priv>();
    // The writer reads the display size while it scales.
    p.wait_for_writer();
    p.d_width = d_width, p.d_height = d_height;
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int screenshot_control(vf_instance_t& vf, int request, void* data) {
    if (request != VFCTRL_SCREENSHOT) return vf_next_control(vf, request, data);
    auto& p = vf.priv.get<screenshot_priv>();
    // A value other than 0 switches continuous shots on or off. A request for a single shot
    // changes nothing while those are running.
    if (data && *static_cast<int*>(data))
        p.wanted = p.wanted == p.all ? p.none : p.all;
    else if (p.wanted == p.none)
        p.wanted = p.one;
    return CONTROL_TRUE;
}

int screenshot_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<screenshot_priv>();
    // Done before the picture is passed on, as later filters may draw on it.
    if (p.wanted != p.none) take_shot(p, mpi);
    if (p.wanted == p.one) p.wanted = p.none;
    mp_image_t* const out = mpi.flags & MP_IMGFLAG_DIRECT ? vf_output_in_place(vf, mpi) : vf_output_export(vf, mpi);
    return out ? vf_next_put_image(vf, *out, pts) : 0;
}

int screenshot_open(vf_instance_t& vf, const char*) {
    if (!avcodec_find_encoder(AV_CODEC_ID_PNG)) {
        mp_msg(MSGT_VFILTER, MSGL_FATAL, "Could not open libavcodec PNG encoder\n");
        return 0;
    }
    vf.priv.make<screenshot_priv>();
    vf.query_format = vf_accepts_planes<IMGFMT_YUY2, IMGFMT_UYVY, IMGFMT_RGB24, IMGFMT_RGB32, IMGFMT_BGR12,
                                        IMGFMT_BGR15, IMGFMT_BGR16, IMGFMT_BGR24, IMGFMT_BGR32>;
    vf.config = screenshot_config;
    vf.control = screenshot_control;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = screenshot_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_screenshot = {"screenshot to file", "screenshot", "", "", screenshot_open, nullptr};
