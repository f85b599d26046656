// The device output: draws nothing itself, but hands each picture to the playback screen at the moment it is due.
#include <algorithm>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/video/output/drivers.h"
#include "engine/video/vf.h"

// Set by config; -1 means that nothing has been configured yet. Atomic, so that other threads can
// read them without a lock.
std::atomic<float> shown_width = -1, shown_height = -1, view_width = -1, view_height = -1, shown_aspect = -1;

namespace {

// Holds one picture at most: draw_image fills it and flip_page takes it out. Drawing twice without
// a flip replaces the first picture.
std::shared_ptr<shown_picture> next_picture;  // drawn, not yet due

// Takes no suboptions: with an argument it fails, and the search for a driver goes on.
int preinit(const char* arg) {
    if (!arg) return 0;
    mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "[VO_NULL] Unknown subdevice: %s.\n", arg);
    return 1;
}

// Only for the log: the largest size of this aspect that fits the view. A 16:9 picture in a view
// 1080 wide and 1920 high is limited by the width and comes to 1080 x 608.
void tell_size_on_screen(double aspect) {
    const double width = std::min<double>(view_size(1), view_size(0) * aspect);
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "vo_dwidth2 = %d,vo_dheight2 = %d\n", FFALIGN(int(width + 0.5), 8),
           FFALIGN(int(width / aspect + 0.5), 2));
}

int config(uint32_t width, uint32_t height, uint32_t d_width, uint32_t d_height, uint32_t, const char*, uint32_t) {
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "\n vo_null config called !!!!!\n");
    // The check for zero matters, as the height is divided by here and the aspect is divided by in
    // the function.
    if (mp_msg_test(MSGT_VIDEOOUT, MSGL_V) && width && height) tell_size_on_screen(double(width) / height);
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "width = %u, height = %u, d_width = %u, d_height = %u   \n", width, height, d_width,
           d_height);
    shown_width = float(width);
    shown_height = float(height);
    view_width = float(d_width);
    view_height = float(d_height);
    // The display size goes before the stored one, since pixels needn't be square: 720x576 meant
    // for 1024x576 gives about 1.78, not 1.25. It stays -1 when neither size is usable.
    float aspect = -1;
    if (d_width > 0 && d_height > 0)
        aspect = float(d_width) / float(d_height);
    else if (width > 0 && height > 0)
        aspect = float(width) / float(height);
    shown_aspect = aspect;
    // A picture drawn under the old settings must not appear with the new size and aspect.
    next_picture.reset();
    vo_osd_requested = false;
    return 0;
}

// Pictures that don't name their colour space, as mp_image_t has it by default, end up in the
// default case, whatever their size.
shown_picture::matrix_kind matrix(const mp_image_t& mpi) {
    switch (mpi.color_space) {
        case AVCOL_SPC_BT709:
        case AVCOL_SPC_SMPTE240M:  // hardly differs
            return shown_picture::bt709;
        case AVCOL_SPC_BT2020_NCL:
        case AVCOL_SPC_BT2020_CL:
            return shown_picture::bt2020;
        default:
            return shown_picture::bt601;
    }
}

shown_picture::curve_kind curve(const mp_image_t& mpi) {
    if (mpi.color_curve == AVCOL_TRC_SMPTE2084) return shown_picture::pq;
    return mpi.color_curve == AVCOL_TRC_ARIB_STD_B67 ? shown_picture::hlg : shown_picture::ordinary;
}

// Gives one plane a copy of its own; the others stay shared.
bool copy_plane(shown_picture& picture, int plane) {
    // Row length and height are those of this plane, so the copy holds no stride padding and its
    // stride is simply the row length.
    const int bytes = picture.row_bytes(plane), rows = picture.plane_height(plane);
    // Widened before multiplying, so that the product can't overflow an int.
    auto* const copy = static_cast<uint8_t*>(av_malloc(size_t(bytes) * size_t(rows) + 64));
    if (!copy) return false;
    vf_copy_rows(copy, picture.planes[plane], bytes, rows, bytes, picture.strides[plane]);
    picture.planes[plane] = copy;
    picture.strides[plane] = bytes;
    // The new owner carries the previous one inside its deleter. After three calls the picture
    // holds the last copy, which holds the second, which holds the first and whatever kept the
    // original planes; all go together when the last reference is dropped.
    picture.memory = std::shared_ptr<const void>(
        copy, [rest = std::move(picture.memory)](const void* memory) { av_free(const_cast<void*>(memory)); });
    return true;
}

// Describes the picture for the screen without copying pixels where it can: it borrows the planes
// and shares the reference that keeps them alive. Nothing is shown before flip_page.
void draw_image(const mp_image_t& mpi) {
    auto picture = std::make_shared<shown_picture>();
    for (int i = 0; i < 3; i++) {
        picture->planes[i] = mpi.planes[i];
        picture->strides[i] = mpi.stride[i];
    }
    // Two bytes a sample can only mean ten bits, as the formats accepted by control are of 8 or 10
    // bits.
    picture->bits = mpi.sample_bytes(0) > 1 ? 10 : 8;
    picture->width = mpi.w;
    picture->height = mpi.h;
    picture->chroma_x_shift = mpi.chroma_x_shift;
    picture->chroma_y_shift = mpi.chroma_y_shift;
    picture->aspect = shown_aspect;
    picture->full_range = mpi.color_range == AVCOL_RANGE_JPEG;
    picture->matrix = matrix(mpi);
    picture->curve = curve(mpi);
    picture->pts = mpi.pts;
    picture->memory = mpi.memory;
    // Planes that nobody keeps for us will be gone when the screen looks, and screens read from top to bottom.
    const bool as_it_is = mpi.memory && mpi.stride[0] > 0;
    // Copies all three planes or none. If memory runs out, it returns before next_picture is
    // touched.
    for (int i = 0; i < 3 && !as_it_is; i++)
        if (!copy_plane(*picture, i)) return;
    next_picture = std::move(picture);
}

int control(uint32_t request, void* data) {
    switch (request) {
        // VOCAP_NOSLICES goes with draw_slice and draw_frame doing nothing: pictures arrive whole,
        // through VOCTRL_DRAW_IMAGE.
        case VOCTRL_QUERY_FORMAT: {
            // What the screen can draw as it is: bytes in three planes, with all or half of the colours.
            constexpr uint32_t drawn[] = {IMGFMT_YV12, IMGFMT_I420, IMGFMT_IYUV, IMGFMT_422P, IMGFMT_440P, IMGFMT_444P};
            const bool known = std::count(std::begin(drawn), std::end(drawn), *static_cast<const uint32_t*>(data));
            return known ? VFCAP_CSP_SUPPORTED | VFCAP_OSD | VFCAP_ACCEPT_STRIDE | VOCAP_NOSLICES : 0;
        }
        // The ten-bit formats have a request of their own; the ordinary query above denies them.
        case VOCTRL_QUERY_HIGH_RANGE_FORMAT: {
            const uint32_t fmt = *static_cast<const uint32_t*>(data);
            const bool known = fmt == IMGFMT_420P10 || fmt == IMGFMT_422P10 || fmt == IMGFMT_444P10;
            return known ? VFCAP_CSP_SUPPORTED | VFCAP_OSD | VFCAP_ACCEPT_STRIDE | VOCAP_NOSLICES : 0;
        }
        case VOCTRL_DRAW_IMAGE:
            draw_image(*static_cast<const mp_image_t*>(data));
            return VO_TRUE;
        default:
            return VO_NOTIMPL;
    }
}

// The slot is emptied in the same step, so a second flip without a new picture does nothing.
void flip_page() {
    if (next_picture) show_picture(std::exchange(next_picture, nullptr));
}

int draw_frame(uint8_t**) {
    return 0;
}
int draw_slice(uint8_t**, int*, int, int, int, int) {
    return 0;
}
void draw_osd() {
    vo_osd_requested = true;  // it is drawn when the picture is shown
}
void check_events() {}

void uninit() {
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "\n uninit is called!! \n");
    // Drops the reference to the planes, so that a picture never shown doesn't keep its memory.
    next_picture.reset();
}

constexpr vo_info_t info = {"Null video output", "null", "", ""};

}  // namespace

// Filled by position, so the order has to follow the fields of vo_functions_t.
const vo_functions_t video_out_null = {&info,      preinit,  config,    control,      draw_frame,
                                       draw_slice, draw_osd, flip_page, check_events, uninit};
