// Hides a logo by filling a rectangle from its border. delogo=X:Y:W:H:BAND, or file=PATH with lines
// "SECONDS X:Y:W:H:BAND" that each hold from their time on. A negative band shows where the rectangle is.
#include <cmath>
#include <cstring>
#include <fstream>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// As given by the user, the rectangle excludes the band; after widened() it includes it. delogo()
// expects the second form.
struct logo_area {
    int x = 0, y = 0, w = 0, h = 0, band = 0;
    bool show = false;

    // With the band around it.
    logo_area widened() const {
        // The limits keep the products in delogo() within an int: a width grows to at most 3 *
        // 262144, and times 765, the sum of three samples, that is about 602 million.
        const auto sane = [](int value) { return std::clamp(value, -(1 << 18), 1 << 18); };
        const int width = band < 0 ? 4 : sane(band);
        // With x = 100, w = 50 and a band of 10 this gives x = 90 and w = 70. Apply it once only,
        // since a second call would add the band again.
        const logo_area all = {sane(x) - width,     sane(y) - width, sane(w) + 2 * width,
                               sane(h) + 2 * width, width,           band < 0};
        mp_msg(MSGT_VFILTER, MSGL_V, "delogo: %d x %d, %d x %d, band = %d\n", all.x, all.y, all.w, all.h, all.band);
        return all;
    }
    logo_area halved() const { return {x / 2, y / 2, w / 2, h / 2, band / 2, show}; }
};

// The area is kept as read, without its band; follow_time() widens it on use.
struct timed_area {
    double from_ms;
    logo_area area;
};

// `current` is the entry of `timed` in force, or -1 before the first. `area` is the widened one
// that the next picture gets.
struct delogo_priv {
    logo_area area;
    std::string file;
    std::vector<timed_area> timed;
    int current = -1;
};

bool read_timed_areas(delogo_priv& p) try {
    constexpr size_t most_areas = 44739242;
    const char* const path = p.file.c_str();
    std::ifstream file(p.file);
    if (!file) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "delogo: unable to load %s: %s\n", path, strerror(errno));
        return false;
    }
    std::string line;
    for (int number = 1; std::getline(file, line); number++) {
        if (line.empty() || line[0] == '#' || line[0] == '\r') continue;
        double seconds = 0;
        logo_area a;
        // At most nine digits are read per number, which always fit an int. A missing band leaves
        // 0.
        const int count = sscanf(line.c_str(), "%lf %9d:%9d:%9d:%9d:%9d", &seconds, &a.x, &a.y, &a.w, &a.h, &a.band);
        // Besides a full rectangle, "SECONDS 0" is accepted: two values, the second 0. It stands
        // for an empty area, so nothing is covered from that time on.
        if (count < 5 && (count != 2 || a.x)) {
            mp_msg(MSGT_VFILTER, MSGL_WARN, "delogo: %s:%d: syntax error\n", path, number);
            continue;
        }
        if (seconds <= 0) mp_msg(MSGT_VFILTER, MSGL_WARN, "delogo: %s:%d: wrong time\n", path, number);
        if (p.timed.size() == most_areas) {
            mp_msg(MSGT_VFILTER, MSGL_WARN, "delogo: too many rectangles\n");
            return false;
        }
        // Rounded to whole milliseconds, as follow_time() compares them: 1.5 seconds become 1500.
        p.timed.push_back({std::trunc(seconds * 1000 + 0.5), a});
    }
    if (p.timed.empty()) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "delogo: %s: no rectangles found\n", path);
        return false;
    }
    mp_msg(MSGT_VFILTER, MSGL_V, "delogo: %d from %s\n", int(p.timed.size()), path);
    return true;
} catch (const std::bad_alloc&) {
    mp_msg(MSGT_VFILTER, MSGL_WARN, "delogo: out of memory\n");
    return false;
}

// Walks from the entry in force to the one for this time, forwards in normal play and backwards
// after a seek. This relies on the entries standing in ascending order of time, as in the file.
void follow_time(delogo_priv& p, double pts) {
    const double now = std::trunc(pts * 1000);
    int index = p.current;
    while (size_t(index + 1) < p.timed.size() && p.timed[size_t(index + 1)].from_ms <= now) index++;
    while (index >= 0 && p.timed[size_t(index)].from_ms > now) index--;
    // The area is worked out, and its message printed, only when the entry changes.
    if (std::exchange(p.current, index) != index)
        p.area = (index < 0 ? logo_area{} : p.timed[size_t(index)].area).widened();
}

// How far a place lies out in the band, along one axis.
int depth_in_band(int place, int start, int size, int band) {
    // With start 90, size 70 and band 10, place 90 gives 10, 99 gives 1, 100 to 149 give 0, and
    // 159 gives 10 again.
    return place < start + band ? start + band - place : std::max(0, place - (start + size - 1 - band));
}

// Works in place: guesses read only the outermost rows and columns of the rectangle, and the loops
// leave just those unwritten. They also keep the neighbours one step away inside the plane.
void delogo(plane_view plane, const logo_area& a) {
    const int left = std::max(a.x, 0), right = std::min(a.x + a.w, plane.w) - 1;
    const int top = std::max(a.y, 0), bottom = std::min(a.y + a.h, plane.h) - 1;
    const auto around = [](const uint8_t* middle, ptrdiff_t step) { return middle[-step] + middle[0] + middle[step]; };
    for (int y = top + 1; y < bottom; y++) {
        uint8_t* const row = plane.row(y);
        for (int x = left + 1; x < right; x++) {
            const int across = x - a.x, down = y - a.y;
            // Each opposite pair of borders is weighted by nearness, and its two weights add up to
            // one. Every border value is a sum of three samples, so the two pairs together hold
            // six. If all borders are 100, that is 600 / 6 = 100.
            const int guess =
                (around(row + left, plane.stride) * (a.w - across) / a.w +
                 around(row + right, plane.stride) * across / a.w + around(plane.row(top) + x, 1) * (a.h - down) / a.h +
                 around(plane.row(bottom) + x, 1) * down / a.h) /
                6;
            const int depth = std::max(depth_in_band(x, a.x, a.w, a.band), depth_in_band(y, a.y, a.h, a.band));
            // Fades from the picture into the guess: with a band of 10, depth 9 keeps nine tenths
            // of the sample and depth 1 one tenth. A band of 0 has no depth above 0, so the
            // division by it isn't reached.
            row[x] = uint8_t(!depth                          ? guess
                             : a.show && depth == a.band - 1 ? 0
                                                             : (row[x] * depth + guess * (a.band - depth)) / a.band);
        }
    }
}

int delogo_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<delogo_priv>();
    mp_image_t* const out = vf_output_in_place(vf, mpi);
    if (!out) return 0;
    // Has to come before the planes are worked on, since it may replace the area. A picture
    // without a time keeps the last one.
    if (pts != MP_NOPTS_VALUE) follow_time(p, pts);
    for (int i = 0; i < 3; i++) delogo(plane_of(*out, i), i ? p.area.halved() : p.area);
    return vf_next_put_image(vf, *out, pts);
}

int delogo_open(vf_instance_t& vf, const char*) {
    auto& p = vf.priv.get<delogo_priv>();
    if (!p.file.empty() && !read_timed_areas(p)) return 0;
    // The options wrote the bare rectangle straight into `area`, so it gets its band here. With a
    // file, it holds until the first entry's time is reached.
    p.area = p.area.widened();
    vf.get_image = vf_lend_next_picture;
    vf.put_image = delogo_put_image;
    return vf_work_in_420(vf);
}

const m_option_t delogo_fields[] = {{.name = "x", .type = &m_type_int, .offset = offsetof(delogo_priv, area.x)},
                                    {.name = "y", .type = &m_type_int, .offset = offsetof(delogo_priv, area.y)},
                                    {.name = "w", .type = &m_type_int, .offset = offsetof(delogo_priv, area.w)},
                                    {.name = "h", .type = &m_type_int, .offset = offsetof(delogo_priv, area.h)},
                                    {.name = "t", .type = &m_type_int, .offset = offsetof(delogo_priv, area.band)},
                                    {.name = "band", .type = &m_type_int, .offset = offsetof(delogo_priv, area.band)},
                                    {.name = "file", .type = &m_type_string, .offset = offsetof(delogo_priv, file)},
                                    {}};
const m_struct_t delogo_options = {"delogo", m_struct_defaults<delogo_priv>, delogo_fields};

}  // namespace

extern const vf_info_t vf_info_delogo = {"simple logo remover", "delogo", "", "", delogo_open, &delogo_options};
