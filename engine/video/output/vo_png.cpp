// Writes each picture to a PNG file of its own. png:z=LEVEL:alpha:outdir=FOLDER:prefix=TEXT
#include "engine/base/mp_msg.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/png_picture.h"
#include "engine/video/vf.h"

namespace {

// Filled by preinit and read by all later steps. With alpha set, both the accepted format and the
// encoding change.
struct png_options {
    int z = 0, alpha = 0;
    std::string outdir = ".", prefix;
} options;
// Raised before use, so the first file is number 1. Neither preinit nor config resets it, and
// later files don't reuse the names of earlier ones in the same process.
int pictures = 0;

int preinit(const char* arg) {
    // Back to the defaults first, or suboptions of an earlier start would remain in force. A z
    // outside 0 to 9 is refused by the table.
    options = {};
    const m_option_t table[] = {{"z", &options.z, &m_type_int, M_OPT_RANGE, 0, 9},
                                {"alpha", &options.alpha, &m_type_switch},
                                {"outdir", &options.outdir, &m_type_string},
                                {"prefix", &options.prefix, &m_type_string},
                                {}};
    return m_option_set(table, arg ? arg : "") ? 0 : -1;
}

int config(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, const char*, uint32_t) {
    // 0 is also the default, so this appears unless a level was asked for.
    if (options.z == 0)
        mp_msg(MSGT_VIDEOOUT, MSGL_INFO,
               "[VO_PNG] Warning: compression level set to 0, compression disabled!\n"
               "[VO_PNG] Info: Use -vo png:z=<n> to set compression level from 0 to 9.\n"
               "[VO_PNG] Info: (0 = no compression, 1 = fastest, lowest - 9 best, slowest compression)\n");
    // Done here and not in preinit, so that merely choosing the driver leaves no folder behind.
    if (!prepare_output_folder("png", options.outdir, true)) return -1;
    mp_msg(MSGT_VIDEOOUT, MSGL_DBG2, "PNG Compression level %i\n", options.z);
    return 0;
}

// Encodes the whole picture in memory before a file is opened; an empty result means failure, and
// then no number is used up and no file is made.
void write_picture(const mp_image_t& mpi) {
    const std::string bytes =
        encode_png(plane_of(mpi, 0), options.alpha ? AV_PIX_FMT_RGBA : AV_PIX_FMT_RGB24, options.z);
    if (bytes.empty()) return mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "[VO_PNG] Error in create_png.\n");
    // With outdir=shots and prefix=a the first name is shots/a00000001.png.
    const std::string name = options.outdir + "/" + options.prefix + eight_digits(++pictures) + ".png";
    output_file file;
    if (!file.open(name))
        mp_msg(MSGT_VIDEOOUT, MSGL_WARN, "\n[VO_PNG] Error opening '%s' for writing!\n", name.c_str());
    file.write(bytes);
}

int control(uint32_t request, void* data) {
    if (request == VOCTRL_QUERY_FORMAT) {
        // Has to agree with the pixel format given to encode_png: four bytes a pixel with alpha,
        // three without.
        const bool taken = *static_cast<uint32_t*>(data) == (options.alpha ? IMGFMT_RGB32 : IMGFMT_RGB24);
        return taken ? VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW | VFCAP_ACCEPT_STRIDE : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    write_picture(*static_cast<mp_image_t*>(data));
    return VO_TRUE;
}

constexpr vo_info_t info = {"PNG file", "png", "", ""};

}  // namespace

// No uninit is given: each file belongs to a single write_picture call, and nothing stays open
// between pictures.
const vo_functions_t video_out_png = picture_writer(&info, preinit, config, control);
