// Writes each picture to a Targa file of its own, in the current folder.
#include "engine/base/mp_msg.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/vf.h"

namespace {

// Raised before use, so the first file is 00000001.tga.
int files = 0;

// There are no suboptions, so an argument makes the driver unavailable.
int preinit(const char* arg) {
    if (arg) mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "[VO_TGA] Unknown subdevice: %s.\n", arg);
    return arg ? -1 : 0;
}

int config(uint32_t width, uint32_t height, uint32_t, uint32_t, uint32_t, const char*, uint32_t) {
    // The header has two bytes for each side, so 65535 is the most it can hold.
    return std::max(width, height) <= 0xFFFF ? 0 : -1;
}

// Puts an 18-byte header before the pixels: twelve bytes that are zero but for the image type,
// then width, height, depth and a descriptor. The sides go low byte first: 640, or 0x0280, is
// stored as 0x80 0x02. The top_first bit tells readers that the first row is the top one, so rows
// are written in the order they come.
void write_picture(const mp_image_t& mpi) {
    constexpr char true_colour = 2, top_first = 0x20;
    std::string bytes(12, 0);
    bytes[2] = true_colour;
    bytes += {char(mpi.w), char(mpi.w >> 8), char(mpi.h), char(mpi.h >> 8), char(mpi.bpp), top_first};
    append_rows(bytes, plane_of(mpi, 0));
    const std::string name = eight_digits(++files) + ".tga";
    output_file file;
    // Writing is tried only if the file could be opened; either failure gives the one message.
    if (!file.open(name) || !file.write(bytes))
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "Error writing file [%s]\n", name.c_str());
}

int control(uint32_t request, void* data) {
    if (request == VOCTRL_QUERY_FORMAT) {
        const uint32_t format = *static_cast<uint32_t*>(data);
        // Targa keeps blue first, so these formats can be written without reordering bytes.
        const bool taken = format == IMGFMT_BGR15 || format == IMGFMT_BGR24 || format == IMGFMT_BGR32;
        return taken ? VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    write_picture(*static_cast<mp_image_t*>(data));
    return VO_TRUE;
}

constexpr vo_info_t info = {"Targa output", "tga", "", ""};

}  // namespace

const vo_functions_t video_out_tga = picture_writer(&info, preinit, config, control);
