/*
 * Helpers shared by the drivers that write pictures to files: they prepare the output folder,
 * report failures in a driver's name, number the files and pack planes into strings. The error
 * reports read their reason from errno, so they have to run right after the call that failed.
 */
#include "engine/video/output/file_outputs.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstring>

#include "engine/base/mp_msg.h"

namespace {

void tell_error(const char* driver, int error) {
    mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "%s: %s: %s\n", driver, "This error has occurred", strerror(error));
}

}  // namespace

// Tries mkdir first and looks at what is there only on EEXIST, so an existing folder is accepted.
// mkdir makes one level, so the parent has to exist.
bool prepare_output_folder(const char* driver, const std::string& path, bool verbose) {
    const auto tell = [&](int level, const char* what) {
        mp_msg(MSGT_VIDEOOUT, level, "%s: %s - %s\n", driver, path.c_str(), what);
    };
    if (mkdir(path.c_str(), 0755) == 0) {
        if (verbose) tell(MSGL_INFO, "Output directory successfully created.");
        return true;
    }
    int error = errno;
    struct stat status {};
    if (error != EEXIST) {
        tell_error(driver, error);
        tell(MSGL_ERR, "Unable to create output directory.");
    } else if (stat(path.c_str(), &status) != 0) {
        tell_error(driver, error = errno);
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "%s: %s %s\n", driver, "Unable to access", path.c_str());
    } else if (!S_ISDIR(status.st_mode)) {
        error = ENOTDIR;
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "%s: %s %s\n", driver, path.c_str(), "already exists, but is not a directory.");
    } else if (!(status.st_mode & S_IWUSR)) {
        error = EACCES;
        tell(MSGL_ERR, "Output directory already exists, but is not writable.");
    } else {
        if (verbose) tell(MSGL_INFO, "Output directory already exists and is writable.");
        return true;
    }
    // The messages above may have changed errno, so the saved reason is put back before
    // fail_output is called.
    errno = error;
    return fail_output(path);
}

void tell_file_not_made(const char* driver) {
    // Saved first, because printing the message below may change errno.
    const int error = errno;
    mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "\n%s: %s\n", driver, "Unable to create output file.");
    tell_error(driver, error);
}

// Pads with zeros so that names sort in order: 42 gives "00000042". Longer numbers are not cut.
std::string eight_digits(int number) {
    char text[16];
    snprintf(text, sizeof text, "%08d", number);
    return text;
}

// Takes only the w bytes in use of each row, so the padding that the stride adds stays out of the
// file.
void append_rows(std::string& bytes, plane_view plane) {
    for (int y = 0; y < plane.h; y++) bytes.append(reinterpret_cast<const char*>(plane.row(y)), size_t(plane.w));
}

// Halves are rounded down: a picture 7 wide gives 3 samples a row.
plane_view whole_chroma(const mp_image_t& mpi, int plane) {
    return plane_of(mpi, plane).part(0, 0, mpi.w / 2, mpi.h / 2);
}
