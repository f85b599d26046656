// Writes all pictures to one YUV4MPEG2 stream. yuv4mpeg:file=FILE:interlaced|interlaced_bf
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/vf.h"

namespace {

std::string file_name;
char interlace_mark = 'p';
output_file file;
std::string header;  // still to be written: only the first picture tells the range of its colours

// The picture being put together: Y, U and V in one block without gaps, so that flip_page can
// write it in one piece. Chroma sides are rounded up: 5x5 takes 25 + 9 + 9 = 43 bytes.
struct frame_buffer {
    int w = 0, h = 0;
    float fps = 0;
    std::vector<uint8_t> bytes;

    int chroma_width() const { return (w + 1) / 2; }
    int chroma_size() const { return chroma_width() * ((h + 1) / 2); }
    plane_view plane(int index) {
        if (index == 0) return {bytes.data(), w, w, h};
        // U follows the luma directly, and V begins one chroma_size later.
        return {bytes.data() + w * h + (index - 1) * chroma_size(), chroma_width(), chroma_width(), (h + 1) / 2};
    }
} frame;

int preinit(const char* arg) {
    int top_first = 0, bottom_first = 0;
    file_name = "stream.yuv";
    const m_option_t options[] = {{"interlaced", &top_first, &m_type_switch},
                                  {"interlaced_bf", &bottom_first, &m_type_switch},
                                  {"file", &file_name, &m_type_string},
                                  {}};
    if (!m_option_set(options, arg ? arg : "")) {
        mp_msg(MSGT_VIDEOOUT, MSGL_FATAL, "Unknown subdevice: %s\n", arg);
        return -1;
    }
    // The bottom field wins if both switches are given.
    interlace_mark = bottom_first ? 'b' : top_first ? 't' : 'p';
    mp_msg(MSGT_VIDEOOUT, MSGL_STATUS, "%s\n",
           bottom_first ? "Using interlaced output mode, bottom-field first."
           : top_first  ? "Using interlaced output mode, top-field first."
                        : "Using (default) progressive frame mode.");
    return 0;
}

int config(uint32_t width, uint32_t height, uint32_t d_width, uint32_t d_height, uint32_t, const char*, uint32_t) {
    const int w = int(width), h = int(height);
    // With nothing changed the stream just goes on; a second header would break it up.
    if (frame.w == w && frame.h == h && frame.fps == vo_fps) return 0;
    if (frame.w)
        mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "Video formats differ (w:%i=>%i, h:%i=>%i, fps:%f=>%f), restarting output.\n",
               frame.w, w, frame.h, h, double(frame.fps), double(vo_fps));
    // Each field has half of the rows, and its 4:2:0 chroma half of those again, so the height has
    // to divide by 4.
    if (interlace_mark != 'p' && h % 4) {
        mp_msg(MSGT_VIDEOOUT, MSGL_FATAL, "Interlaced mode requires image height to be divisible by 4.\n");
        return -1;
    }
    // A file that is already open is kept, so after a change of format the new header goes to the
    // same file.
    if (!file && !file.open(file_name)) {
        mp_msg(MSGT_VIDEOOUT, MSGL_FATAL, "Can't get memory or file handle to write \"%s\"!\n", file_name.c_str());
        return -1;
    }
    frame = {w, h, vo_fps};
    frame.bytes.resize(size_t(w * h + 2 * frame.chroma_size()));
    // The shape of one pixel: display aspect divided by stored aspect. 720x576 shown at 1024x576
    // gives 64:45.
    const AVRational aspect = av_div_q({int(d_width), int(d_height)}, {w, h});
    // The limit leaves just enough room for rates over 1001: 29.97 allows numbers up to 30001, so
    // 30000/1001 can be found. The cap keeps the limit within an int.
    const AVRational rate = av_d2q(vo_fps, int(std::min(vo_fps * 1001 + 2, 1e9f)));
    char text[128];
    snprintf(text, sizeof text, "YUV4MPEG2 W%d H%d F%d:%d I%c A%d:%d", w, h, rate.num, rate.den, interlace_mark,
             aspect.num, aspect.den);
    // Has no line end yet; write_header adds it, after the colour range if there is one to tell.
    header = text;
    return 0;
}

// Copies one slice into the frame at x, y, first cut down to what fits there. Chroma goes to half
// the position, with sizes rounded up: a slice from row 16 lands in chroma row 8. The positions
// should be even, or the halves don't match the luma.
int draw_slice(uint8_t** planes, int* strides, int w, int h, int x, int y) {
    w = std::min(w, frame.w - x), h = std::min(h, frame.h - y);
    copy_plane(frame.plane(0).part(x, y, w, h), {planes[0], strides[0], w, h});
    for (const int i : {1, 2})
        copy_plane(frame.plane(i).part(x / 2, y / 2, (w + 1) / 2, (h + 1) / 2),
                   {planes[i], strides[i], (w + 1) / 2, (h + 1) / 2});
    return 0;
}

// Blends the text into the luma of the frame, leaving the chroma alone. It has to come after the
// slices, which would paint over it, and before flip_page.
void draw_osd() {
    vo_draw_text(frame.w, frame.h, [](int x, int y, int w, int h, const uint8_t* src, const uint8_t* srca, int stride) {
        vo_draw_alpha_yv12(w, h, src, srca, stride, frame.plane(0).row(y) + x, frame.w);
    });
}

// Called for every picture but writes once for each config, as clearing the header turns later
// calls into nothing. It has to run before the first flip_page, since the header must precede all
// frames.
void write_header(const mp_image_t& first) {
    if (header.empty()) return;
    file.write(header + (first.color_range == AVCOL_RANGE_JPEG ? " XCOLORRANGE=FULL\n" : "\n"));
    header.clear();
}

// Writes the frame marker and the whole buffer. The buffer is left as it is, so calling this again
// repeats the picture.
void flip_page() {
    if (!file.write("FRAME\n") || !file.write(frame.bytes.data(), frame.bytes.size()))
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "Error writing image to output!\n");
}

int control(uint32_t request, void* data) {
    constexpr int abilities = VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW | VFCAP_OSD | VFCAP_ACCEPT_STRIDE;
    if (request == VOCTRL_QUERY_FORMAT) return *static_cast<uint32_t*>(data) == IMGFMT_YV12 ? abilities : 0;
    // The picture is only looked at for its colour range. The answer remains VO_NOTIMPL, because
    // the pixels are taken through draw_slice.
    if (request == VOCTRL_DRAW_IMAGE) write_header(*static_cast<const mp_image_t*>(data));
    if (request != VOCTRL_DUPLICATE_FRAME) return VO_NOTIMPL;
    flip_page();
    return VO_TRUE;
}

void uninit() {
    file.close();
    // Forgets the size too: otherwise a config with the same format would return early and leave
    // the file closed.
    frame = {};
}

constexpr vo_info_t info = {"yuv4mpeg output for mjpegtools", "yuv4mpeg", "", ""};

}  // namespace

const vo_functions_t video_out_yuv4mpeg = {.info = &info,
                                           .preinit = preinit,
                                           .config = config,
                                           .control = control,
                                           .draw_frame = [](uint8_t**) { return 0; },
                                           .draw_slice = draw_slice,
                                           .draw_osd = draw_osd,
                                           .flip_page = flip_page,
                                           .check_events = [] {},
                                           .uninit = uninit};
