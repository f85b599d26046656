/*
 * Turns a picture file into two maps of depth, one at full size and one at half size. read_shape
 * first fills the large map with 0 and 1 only, the small one is gathered from that, and then
 * measure_depth replaces the ones in each map by distances counted in that map's own pixels. The
 * steps can't change places, because the gathering needs plain ones. A failure while reading ends
 * everything with a message, and the large map may then be filled in part.
 */
#include "engine/video/filters/overlays/logo_mask.h"

#include <fstream>
#include <limits>

#include "engine/base/mp_msg.h"
#include "engine/video/longest_side.h"

namespace {

// 204 + 204 / 4 = 255.
constexpr int deepest = 204;  // a quarter more still fits into a byte

bool fail(const char* message) {
    mp_msg(MSGT_VFILTER, MSGL_ERR, "%s\n", message);
    return false;
}

// Skips blanks and comment lines before the number. A missing, unreadable or too large number
// gives 0, which read_shape refuses.
int read_number(std::istream& file) {
    while ((file >> std::ws).peek() == '#') file.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
    int number = 0;
    return file >> number ? number : 0;
}

bool read_shape(const char* path, plane_buffer& mask) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return fail("[vf]remove-logo: Unable to open file. File not found or insufficient permissions.");
    if (file.get() != 'P') return fail("[vf]remove-logo: File is not a valid PGM or PPM file.");
    const int kind = file.get(), bytes = kind == '6' ? 3 : 1;
    if (kind != '5' && kind != '6')
        return fail(
            "[vf]remove-logo: Invalid PNM file. Only raw PGM (Portable Gray Map) and raw PPM (Portable Pixel Map) "
            "subtypes are allowed.");
    // The declarations are evaluated from left to right, which is the order of the numbers in the
    // file.
    const int w = read_number(file), h = read_number(file), highest = read_number(file);
    if (std::min({w, h, highest}) <= 0 || std::max(w, h) > longest_side)
        return fail("[vf]remove-logo: Invalid PGM/PPM header.");
    if (highest > 255)
        return fail("[vf]remove_logo: Only 1 byte per pixel (pgm) or 1 byte per color value (ppm) are supported.");
    // Exactly one byte parts the header from the pixels. Skipping all white space would swallow
    // pixels with values such as 10 or 32.
    file.ignore();
    mask.resize(w, h);
    std::string row(size_t(w * bytes), 0);
    for (int y = 0; y < h; y++) {
        if (!file.read(row.data(), w * bytes)) return fail("[vf]remove-logo: The file ends too early.");
        uint8_t* const to = mask.view().row(y);
        // The bytes of one pixel meet in one place: in a PPM, bytes 3 to 5 all go to pixel 1,
        // which becomes 1 if one of them isn't 0.
        for (int i = 0; i < w * bytes; i++) to[i / bytes] |= row[size_t(i)] != 0;
    }
    return true;
}

// Each pixel gets its number of steps to the outside, and a quarter more. Those at the picture's edge keep their 1.
void measure_depth(plane_view mask) {
    // The first sweep counts steps from the left and from above, the second lowers them where the
    // right or lower side is nearer. Across a tall logo five pixels wide, 1 1 1 1 1 becomes 1 2 3
    // 4 5 and then 1 2 3 2 1.
    for (int y = 1; y < mask.h - 1; y++)
        for (uint8_t *at = mask.row(y) + 1, *end = mask.row(y) + mask.w - 1; at < end; at++)
            if (*at) *at = uint8_t(std::min({at[-1] + 1, at[-mask.stride] + 1, deepest}));
    for (int y = mask.h - 2; y > 0; y--)
        for (uint8_t* at = mask.row(y) + mask.w - 1; --at > mask.row(y);)
            *at = uint8_t(std::min({int(*at), at[1] + 1, at[mask.stride] + 1}));
    // Must wait until both sweeps are done, as they compare plain steps. A depth of 8 becomes 10;
    // below 4 nothing is added.
    for (int y = 1; y < mask.h - 1; y++)
        for (int x = 1; x < mask.w - 1; x++) mask.row(y)[x] += mask.row(y)[x] / 4;
}

}  // namespace

bool read_logo_mask(const char* path, plane_buffer& mask, plane_buffer& halved) {
    if (!read_shape(path, mask)) return false;
    const plane_view whole = mask.view();
    // Rounded up, so that the last column of an odd width has a place: with 5 columns, x = 4 goes
    // to column 2 of 3.
    halved.resize((whole.w + 1) / 2, (whole.h + 1) / 2);
    const plane_view half = halved.view();
    for (int y = 0; y < whole.h; y++)
        for (int x = 0; x < whole.w; x++) half.row(y / 2)[x / 2] |= whole.row(y)[x];
    measure_depth(whole);
    measure_depth(half);
    return true;
}
