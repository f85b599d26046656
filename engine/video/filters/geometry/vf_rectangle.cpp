// Draws the outline of a rectangle, which commands can move, to find out where to crop. rectangle=W:H:X:Y
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// Inverts four thin lines in the first plane of the picture, which shows them on bright and dark
// ground alike. The configuration turns the requested box into a real one inside the picture;
// commands then change that one value by value, and the drawing clips whatever has been moved
// outside. The current box is logged with each picture in the form of the option, ready to be
// copied.
struct box {
    int w = -1, h = -1, x = -1, y = -1;  // negative: the whole picture, in the middle
};

// `asked` keeps the arguments as given; `now` is what gets drawn and moved.
struct rectangle_priv {
    box asked, now;
};

int rectangle_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<rectangle_priv>();
    // Starts from the arguments again, so a new configuration undoes earlier moves.
    box& r = p.now = p.asked;
    if (r.w < 0 || r.w > w) r.w = w;
    if (r.h < 0 || r.h > h) r.h = h;
    // After the size, which it needs: 640 of 720 columns start at 40.
    if (r.x < 0) r.x = (w - r.w) / 2;
    if (r.y < 0) r.y = (h - r.h) / 2;
    if (r.x <= w - r.w && r.y <= h - r.h) return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
    mp_msg(MSGT_VFILTER, MSGL_WARN, "rectangle: bad position/width/height - rectangle area is out of the original!\n");
    return 0;
}

int rectangle_control(vf_instance_t& vf, int request, void* data) {
    if (request != VFCTRL_CHANGE_RECTANGLE) return vf_next_control(vf, request, data);
    constexpr int box::*items[] = {&box::w, &box::h, &box::x, &box::y};
    constexpr int64_t far_outside = 1 << 24;
    // The command brings two ints: which value, in the order of `items`, and how much to add.
    const int item = static_cast<int*>(data)[0], delta = static_cast<int*>(data)[1];
    if (item < 0 || item > 3) {
        mp_msg(MSGT_VFILTER, MSGL_FATAL, "Unknown param %d \n", item);
        return CONTROL_FALSE;
    }
    int& value = vf.priv.get<rectangle_priv>().now.*items[item];
    // The sum is made in 64 bits and held within 2^24 on both sides, so that position plus size
    // can't overflow an int when drawing.
    value = int(std::clamp(int64_t(value) + delta, -far_outside, far_outside));
    return CONTROL_TRUE;
}

void invert(mp_image_t& mpi, int x, int y, int w, int h) {
    // A line that starts outside is left out, not moved to the border.
    if (x < 0 || y < 0 || x >= mpi.w || y >= mpi.h) return;
    const int bytes = mpi.row_bytes(0, 8) / 8;
    const plane_view part = plane_of(mpi, 0).part(x * bytes, y, w * bytes, h);
    for (int row = 0; row < part.h; row++)
        for (int i = 0; i < part.w; i++) part.row(row)[i] ^= 255;
}

int rectangle_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const box& r = vf.priv.get<rectangle_priv>().now;
    mp_image_t* const out = vf_output_in_place(vf, mpi);
    if (!out) return 0;
    mp_msg(MSGT_VFILTER, MSGL_INFO, "rectangle: -vf rectangle=%d:%d:%d:%d \n", r.w, r.h, r.x, r.y);
    // Clamped starts are for the length of the lines. At x -10 and width 100, left is 0, right 89,
    // and 89 pixels are drawn.
    const int left = std::clamp(r.x, 0, mpi.w), top = std::clamp(r.y, 0, mpi.h), right = r.x + r.w - 1,
              bottom = r.y + r.h - 1;
    const int across = std::clamp(right - left, 0, mpi.w - left), down = std::clamp(bottom - top, 0, mpi.h - top);
    invert(*out, left, r.y, across, 1);
    if (down != 1) invert(*out, left, bottom, across, 1);
    invert(*out, r.x, top, 1, down);
    if (across != 1) invert(*out, right, top, 1, down);
    return vf_next_put_image(vf, *out, pts);
}

int rectangle_open(vf_instance_t& vf, const char* args) {
    box& r = vf.priv.make<rectangle_priv>().asked;
    vf.config = rectangle_config;
    vf.control = rectangle_control;
    vf.put_image = rectangle_put_image;
    // Values that are not given stay -1, up to the whole picture in the middle.
    return vf_read_arguments(vf, args, {&r.w, &r.h, &r.x, &r.y}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_rectangle = {"draw rectangle", "rectangle", "", "", rectangle_open, nullptr};
