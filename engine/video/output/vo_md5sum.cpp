// Writes a line with the MD5 digest of each picture. md5sum:outfile=FILE
#include "engine/base/mp_msg.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/vf.h"
extern "C" {
#include <libavutil/md5.h>
}

namespace {

std::string outfile;
// Opened by the first config and kept over later ones, so that all digests of a run end up in one
// file.
output_file file;
// Counts from 0 and is not reset by preinit or config, so the numbers go on after a change of
// format.
int lines = 0;

int preinit(const char* arg) {
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "md5sum: Parsing suboptions.\n");
    outfile = "md5sums";
    const m_option_t options[] = {{"outfile", &outfile, &m_type_string}, {}};
    if (!m_option_set(options, arg ? arg : "")) return -1;
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "md5sum: outfile --> %s\nmd5sum: Suboptions parsed OK.\n", outfile.c_str());
    return 0;
}

int config(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, const char*, uint32_t) {
    if (file || file.open(outfile)) return 0;
    tell_file_not_made("md5sum");
    return -1;
}

// The digest covers the visible samples only, plane after plane and without stride padding, so the
// same picture gives the same digest however its rows lie in memory. Chroma is taken at half the
// size, rounded down.
void write_digest(const mp_image_t& mpi) {
    std::string bytes;
    append_rows(bytes, plane_of(mpi, 0));
    for (int plane = 1; plane < mpi.planes_with_samples(); plane++) append_rows(bytes, whole_chroma(mpi, plane));
    uint8_t digest[16];
    av_md5_sum(digest, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
    std::string line;
    // High half first: the byte 0xA7 becomes "a7", so a digest takes 32 characters.
    for (const uint8_t byte : digest)
        for (const int digit : {byte >> 4, byte & 15}) line += "0123456789abcdef"[digit];
    // The first line ends in " frame00000000".
    line.append(" frame").append(eight_digits(lines++)).append("\n");
    if (!file.write(line)) mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "md5sum: Error writing file.\n");
}

int control(uint32_t request, void* data) {
    if (request == VOCTRL_QUERY_FORMAT) {
        const uint32_t format = *static_cast<uint32_t*>(data);
        // Of the planar formats only YV12 is taken, because write_digest halves the chroma in both
        // directions.
        return format == IMGFMT_YV12 || format == IMGFMT_RGB24 ? VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    write_digest(*static_cast<mp_image_t*>(data));
    return VO_TRUE;
}

constexpr vo_info_t info = {"md5sum of each frame", "md5sum", "", ""};

}  // namespace

// Closing the file makes the next config open it anew.
const vo_functions_t video_out_md5sum = picture_writer(&info, preinit, config, control, [] { file.close(); });
