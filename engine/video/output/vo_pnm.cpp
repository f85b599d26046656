// Writes each picture to a file of its own: colours as PPM, luma as PGM, or luma above U and V as PGMYUV.
// pnm:ppm|pgm|pgmyuv:raw|ascii:outdir=FOLDER:subdirs=PREFIX:maxfiles=COUNT
#include "engine/base/mp_msg.h"
#include "engine/video/output/drivers.h"
#include "engine/video/output/file_outputs.h"
#include "engine/video/vf.h"

namespace {

// After preinit, pgmyuv is set only if ppm and pgm are not, and ascii only if raw is not. ppm and
// pgm may both be set, so the code asks for ppm first.
struct pnm_options {
    int ppm = 0, pgm = 0, pgmyuv = 0, raw = 0, ascii = 0, maxfiles = 1000;
    std::string outdir = ".", subdirs;
} options;
// The number of a file runs on through all subdirectories; only files_in_subdirectory starts
// again.
int files = 0, subdirectories = 0, files_in_subdirectory = 0;

int preinit(const char* arg) {
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "pnm: Parsing suboptions.\n");
    auto& o = options = {};
    const m_option_t table[] = {{"ppm", &o.ppm, &m_type_switch},
                                {"pgm", &o.pgm, &m_type_switch},
                                {"pgmyuv", &o.pgmyuv, &m_type_switch},
                                {"raw", &o.raw, &m_type_switch},
                                {"ascii", &o.ascii, &m_type_switch},
                                {"outdir", &o.outdir, &m_type_string},
                                {"subdirs", &o.subdirs, &m_type_string},
                                {"maxfiles", &o.maxfiles, &m_type_int, M_OPT_MIN, 1},
                                {}};
    if (!m_option_set(table, arg ? arg : "")) return -1;
    // Settles contradictions, and the order counts: ppm is the default and beats the others, then
    // pgm beats pgmyuv. "pgm:pgmyuv" thus writes plain PGM. The second line relies on ppm being
    // final.
    o.ppm = o.ppm || (!o.pgm && !o.pgmyuv);
    o.pgmyuv = !o.ppm && !o.pgm;
    o.ascii = o.ascii && !o.raw;
    mp_msg(MSGT_VIDEOOUT, MSGL_INFO, "pnm: %s mode enabled.\npnm: Will write %s files.\n", o.ascii ? "ASCII" : "Raw",
           o.ppm      ? "PPM"
           : o.pgmyuv ? "PGMYUV"
                      : "PGM");
    mp_msg(MSGT_VIDEOOUT, MSGL_V, "pnm: Suboptions parsed OK.\n");
    return 0;
}

int config(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, const char*, uint32_t) {
    // The folder is prepared only while output_configurations is 0. The current folder is checked
    // too, but without a message on success.
    return output_configurations || prepare_output_folder("pnm", options.outdir, options.outdir != ".") ? 0 : -1;
}

// One run of samples: as they are, or as lines of 15 numbers.
void append_run(std::string& bytes, const std::string& samples) {
    if (!options.ascii) {
        bytes += samples;
        return;
    }
    for (size_t i = 0; i < samples.size(); i++) {
        // The last sample never ends its line here, because the newline after the loop does: 30
        // samples give two lines, not two and an empty one.
        const bool ends_line = i % 15 == 14 && i + 1 < samples.size();
        char number[8];
        // Without the cast, samples above 127 could print as negative numbers where char is
        // signed.
        snprintf(number, sizeof number, "%03d%c", uint8_t(samples[i]), ends_line ? '\n' : ' ');
        bytes += number;
    }
    bytes += '\n';
}

// Builds the complete file in memory: the header, then the samples in runs. Each run ends its own
// line in ASCII mode.
std::string contents(const mp_image_t& mpi) {
    const int width = options.pgmyuv ? mpi.w & ~1 : mpi.w;  // so that U and V together fill a row
    char header[48];
    // The digit follows the Netpbm formats: P2 and P3 are PGM and PPM in ASCII, P5 and P6 the same
    // in raw bytes. PGMYUV passes for a grey picture half as high again: 480 rows become 720, and
    // 5 become 7, which is 5 of luma and 2 of chroma.
    snprintf(header, sizeof header, "P%d\n%d %d\n255\n", (options.ppm ? 3 : 2) + (options.ascii ? 0 : 3), width,
             options.pgmyuv ? mpi.h * 3 / 2 : mpi.h);
    std::string bytes = header;
    const auto add = [&](plane_view rows) {
        std::string samples;
        append_rows(samples, rows);
        append_run(bytes, samples);
    };
    // The whole picture is one run, so ASCII lines of 15 numbers, or 5 pixels, run on across the
    // rows. Luma below goes row by row.
    if (options.ppm) add(plane_of(mpi, 0));
    for (int y = 0; y < mpi.h && !options.ppm; y++) add(plane_of(mpi, 0).part(0, y, width, 1));
    // Each row of the lower part is a row of U with the same row of V to its right, both half as
    // wide as the luma.
    for (int y = 0; y < mpi.h / 2 && options.pgmyuv; y++)
        for (const int plane : {1, 2}) add(plane_of(mpi, plane).part(0, y, width / 2, 1));
    return bytes;
}

void write_picture(const mp_image_t& mpi) {
    std::string folder = options.outdir + "/";
    if (!options.subdirs.empty()) {
        // Starts a new subdirectory once the current one is full. With maxfiles=2, pictures 1 and
        // 2 go to subdirectory 1 and picture 3 to subdirectory 2, where its file is still called
        // 00000003.
        if (files_in_subdirectory >= options.maxfiles) files_in_subdirectory = 0;
        const bool is_new = files_in_subdirectory++ == 0;
        subdirectories += is_new;
        folder += options.subdirs + eight_digits(subdirectories);
        // Called for every picture, as an existing folder is fine; not verbose, or each picture
        // would log a line.
        if (!prepare_output_folder("pnm", folder, false)) return;
    }
    output_file file;
    if (!file.open(folder + "/" + eight_digits(++files) + (options.ppm ? ".ppm" : options.pgmyuv ? ".pgmyuv" : ".pgm")))
        return tell_file_not_made("pnm");
    if (!file.write(contents(mpi))) mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "pnm: Error writing file.\n");
}

int control(uint32_t request, void* data) {
    if (request == VOCTRL_QUERY_FORMAT) {
        // PPM needs packed colours, while both grey modes read the luma plane of YV12, and PGMYUV
        // its chroma too.
        const bool taken = *static_cast<uint32_t*>(data) == (options.ppm ? IMGFMT_RGB24 : IMGFMT_YV12);
        return taken ? VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    write_picture(*static_cast<mp_image_t*>(data));
    return VO_TRUE;
}

constexpr vo_info_t info = {"PPM/PGM/PGMYUV file", "pnm", "", ""};

}  // namespace

const vo_functions_t video_out_pnm = picture_writer(&info, preinit, config, control);
