// Inverse telecine for video that was deinterlaced: drops the picture in five that nearly repeats the one before it.
// It finds that one as it goes, or from the log of an earlier pass. divtc=help lists the options.
#include <charconv>
#include <cmath>
#include <cstdio>
#include <fstream>

#include "engine/base/mp_msg.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/telecine/block_difference.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/filters/telecine/telecine_phases.h"
#include "engine/video/vf.h"

namespace {

// Keeps a history of two pictures and picks a phase, the place in five where a picture is dropped.
// The first pass leaves the phase alone and logs a checksum and a difference for each picture. The
// second reads that log on opening, gets phases for its groups of five, and uses the checksums to
// stay in step. Otherwise running sums of recent differences give the phase, and a second pass
// that loses its place in the log falls back on them. All modes count with the same frame number,
// which is also the line number in the log.
constexpr char name[] = "divtc";

struct divtc_priv {
    // Phase 5 drops the same pictures as phase 0 but isn't equal to it, so finding phase 0 still
    // counts as a change and is announced.
    int deghost = 0, pass = 0, phase = 5, window = 30;
    double threshold = 0.5;
    std::string file = "framediff.log";
    int64_t frame = 0, pictures_seen = 0;
    picture_history pictures{2};

    std::vector<int64_t> ring;  // without a log: the last differences
    // Sum i covers the entries of the ring whose index leaves i when divided by five.
    phase_sums sums = {};
    std::ofstream log;                // the first pass
    std::vector<uint32_t> checksums;  // the second
    std::vector<int> phases;
    int misses = 0;
};

// XORs all rows into one, then folds that row into 32 bits: column 0 goes to the top byte, column
// 3 to the lowest, column 4 to the top again. Equal planes give equal sums, but different ones can
// too.
uint32_t checksum_plane(plane_view plane) {
    uint32_t sum = 0;
    std::vector<uint8_t> columns(size_t(plane.w), 0);
    for (int y = 0; y < plane.h; y++)
        std::transform(columns.begin(), columns.end(), plane.row(y), columns.begin(), std::bit_xor<uint8_t>());
    for (size_t x = 0; x < columns.size(); x++) sum ^= uint32_t(columns[x]) << (24 - 8 * (x % 4));
    return sum;
}

int64_t diff_plane(plane_view a, plane_view b) {
    int64_t sum = 0, blocks = 0, largest = 0;
    // Only whole blocks count. Up to seven rows and columns at the bottom and right are left out,
    // and a plane smaller than a block gives 0.
    for (int y = 0; y + 7 < a.h; y += 8)
        for (int x = 0; x + 7 < a.w; x += 8, blocks++) {
            const int64_t block = block_difference<8>(a.row(y) + x, a.stride, b.row(y) + x, b.stride);
            sum += block, largest = std::max(largest, block);
        }
    // The mean of the real total and the total if each block differed as much as the worst. Of 100
    // blocks with one that differs by 800, this makes (800 + 80000) / 2 = 40400, so a small moving
    // object isn't lost in a still picture.
    return (sum + blocks * largest) / 2;
}

// Treats a changed sample as an even blend of the previous picture and the wanted one, and solves
// for the latter: 100 before and 120 now give 140. Differences below the threshold are left as
// they are, so that noise isn't doubled.
void deghost_plane(plane_view to, plane_view from, plane_view previous, int threshold) {
    for (int y = 0; y < to.h; y++) {
        const uint8_t *now = from.row(y), *before = previous.row(y);
        uint8_t* const out = to.row(y);
        for (int x = 0; x < to.w; x++)
            out[x] = std::abs(now[x] - before[x]) >= threshold ? clipped(2 * now[x] - before[x]) : now[x];
    }
}

uint32_t checksum(const mp_image_t& mpi) {
    uint32_t sum = 0;
    for (int i = 0; i < mpi.planes_with_samples(); i++) sum += checksum_plane(plane_of(mpi, i));
    return sum;
}

int64_t difference(const picture_history& pictures) {
    int64_t sum = 0;
    for (int i = 0; i < pictures[0].planes_with_samples(); i++)
        sum += diff_plane(plane_of(pictures[0], i), plane_of(pictures[1], i));
    return sum;
}

void write_log_line(divtc_priv& p) {
    // A failed write leaves the stream in its failed state, so later calls end here and the error
    // is printed once.
    if (!p.log) return;
    char line[40];
    snprintf(line, sizeof line, "%08x %lld\n", checksum(p.pictures[0]), static_cast<long long>(difference(p.pictures)));
    if (!(p.log << line << std::flush))
        mp_msg(MSGT_VFILTER, MSGL_ERR, "%s: Can't write to %s.\n", name, p.file.c_str());
}

// Moves to the nearest line of the log that is this picture's.
bool find_in_log(divtc_priv& p) {
    const uint32_t sum = checksum(p.pictures[0]);
    // Searches outwards from the expected line, ahead before behind, up to 99 lines away. The
    // nearest must win because pictures that look the same share a checksum.
    for (int away = 0; away < 100; away++)
        for (const int offset : {away, -away}) {
            const int64_t line = p.frame + offset;
            if (line < 0 || line >= std::ssize(p.checksums) || p.checksums[size_t(line)] != sum) continue;
            if (offset) mp_msg(MSGT_VFILTER, MSGL_INFO, "\n%s: Mismatch with pass-1: %+d frame(s).\n", name, offset);
            // Moves the shared counter and not just the lookup, so the drops that follow are
            // counted from the corrected place too.
            p.frame = line;
            return true;
        }
    return false;
}

// Giving up sets the pass to 0, so from the next picture on the phase comes from the window. The
// current picture keeps the phase in use.
int phase_from_log(divtc_priv& p) {
    const auto give_up = [&](const char* reason) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "\n%s: %s Switching to one pass mode.\n", name, reason);
        p.pass = 0;
        return p.phase;
    };
    // With 12 phases, frames 60 to 64 still use the last one and frame 65 gives up.
    if (std::ssize(p.phases) < p.frame / 5) return give_up("Log file ends prematurely!");
    // Only misses in a row count. A single match starts the count again, and the 31st miss ends
    // the second pass.
    p.misses = find_in_log(p) ? 0 : p.misses + 1;
    if (p.misses > 30) return give_up("Sync with pass-1 lost!");
    return p.phases[std::min(size_t(p.frame / 5), p.phases.size() - 1)];
}

int phase_from_window(divtc_priv& p) {
    if (p.pictures.size() > 1) {
        const int64_t change = difference(p.pictures);
        // Swaps the new difference for the one a window ago and corrects the sum by the change.
        // This works because the window is a multiple of five: both differences belong to the same
        // sum.
        p.sums[size_t(p.frame % 5)] += change - std::exchange(p.ring[size_t(p.frame % p.window)], change);
    }
    const phase_match match = match_phase(p.sums, p.deghost > 0);
    // A weak match keeps the old phase, so a still or unclear scene doesn't move the drops.
    return match.strength >= p.threshold ? match.phase : p.phase;
}

int divtc_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<divtc_priv>();
    if (!p.pictures.push(mpi, pts)) return 0;
    if (p.pass == 1) write_log_line(p);
    // Needs the number of this picture, so it must run before the counter goes up below. The first
    // pass offers the current phase and so never changes it.
    const int candidate = p.pass == 1 ? p.phase : p.pass == 2 ? phase_from_log(p) : phase_from_window(p);
    // The phase changes only where that neither drops two pictures of a group nor none.
    const int64_t place = p.pictures_seen++ % 5;
    if (candidate != p.phase && (place > (candidate + 4) % 5) == (place > (p.phase + 4) % 5)) {
        p.phase = candidate;
        mp_msg(MSGT_VFILTER, MSGL_STATUS, "\n%s: Telecine phase %d.\n", name, p.phase);
    }
    // Adding 10 keeps the number from going negative, as the phase is at most 5. With phase 3,
    // frames 3, 8 and 13 get position 0 and are dropped; frames 2, 7 and 12 get position 4 and are
    // the ones to deghost.
    const int64_t position = (p.frame++ - p.phase + 10) % 5;
    if (position == 0) return 0;
    if (position != 4 || p.deghost <= 0) return vf_pass_on(vf, mpi, MP_NOPTS_VALUE);
    mp_image_t* const out = vf_output_like(vf, mpi);
    if (!out) return 0;
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int plane) {
        deghost_plane(to, from, plane_of(p.pictures[1], plane), p.deghost);
    });
    return vf_next_put_image(vf, *out, MP_NOPTS_VALUE);
}

// Line n of the log belongs to group n / 5, place n % 5. Lines that don't parse are skipped and
// take no number.
film_differences read_log(divtc_priv& p, std::istream& log) {
    film_differences groups;
    for (std::string line; std::getline(log, line);) {
        unsigned sum = 0;
        long long change = 0;
        if (sscanf(line.c_str(), "%x %12lld", &sum, &change) != 2) continue;
        // A last group that isn't full keeps the rest from the one before.
        if (p.checksums.size() % 5 == 0) groups.push_back(groups.empty() ? phase_sums{} : groups.back());
        groups.back()[p.checksums.size() % 5] = change;
        p.checksums.push_back(sum);
    }
    return groups;
}

int fail(const char* what, const std::string& subject) {
    mp_msg(MSGT_VFILTER, MSGL_FATAL, "%s: %s %s.\n", name, what, subject.c_str());
    return 0;
}

int prepare_second_pass(divtc_priv& p) {
    std::ifstream log(p.file);
    if (!log) return fail("Can't open file", p.file);
    const film_differences groups = read_log(p, log);
    // A negative value asks for a decision by the log: deghosting goes on if the pattern is
    // stronger with it. This has to be settled before the phases are looked for, as they depend on
    // it.
    if (p.deghost < 0) {
        const double plain = pattern_strength(groups, false), ghosted = pattern_strength(groups, true);
        // Limits the value before changing its sign, so even the lowest int can't overflow: -20
        // becomes 20 and -300 becomes 256, which no difference of two bytes reaches.
        p.deghost = ghosted > plain ? -std::max(p.deghost, -256) : 0;
        mp_msg(MSGT_VFILTER, MSGL_INFO, "%s: Deghosting %-3s (relative pattern strength %+.2fdB).\n", name,
               p.deghost ? "ON" : "OFF", 10 * std::log10(ghosted / plain));
    }
    p.phases = find_phases(groups, p.deghost > 0, p.threshold);
    if (p.phases.empty()) mp_msg(MSGT_VFILTER, MSGL_FATAL, "%s: No telecine pattern found!\n", name);
    // phase_from_log takes the last phase when it runs past the end, so there must be at least
    // one.
    return !p.phases.empty();
}

void print_help(const divtc_priv& p) {
    mp_msg(MSGT_VFILTER, MSGL_INFO,
           "\n%s options:\n\n"
           "pass=1|2         - Use 2-pass mode.\n"
           "file=filename    - Set the 2-pass log file name (default %s).\n"
           "threshold=value  - Set the pattern recognition sensitivity (default %g).\n"
           "deghost=value    - Select deghosting threshold (default %d).\n"
           "window=numframes - Set the statistics window for 1-pass mode (default %d).\n"
           "phase=0|1|2|3|4  - Set the initial phase for 1-pass mode (default %d).\n\n"
           "The option names can be abbreviated to the shortest unique prefix.\n\n",
           name, p.file.c_str(), p.threshold, p.deghost, p.window, p.phase % 5);
}

// The first letter alone decides, except that "ph" tells phase from pass. The item must not be
// empty. Help prints the values as they stand, with the options before it already applied, and
// opening then goes on.
bool read_option(divtc_priv& p, std::string_view item) {
    constexpr int longest_window = 1'000'000;
    const size_t equals = item.find('=');
    // Without an equals sign the value is empty; adding 1 to npos would wrap to 0 and take the
    // whole item.
    const std::string_view value = item.substr(equals == item.npos ? item.size() : equals + 1);
    const int number = leading_integer(value);
    switch (item[0]) {
        case 'd':
            p.deghost = number;
            break;
        case 'f':
            p.file = value;
            break;
        case 'h':
            print_help(p);
            break;
        case 'p':
            if (item.starts_with("ph"))
                p.phase = (number % 5 + 5) % 5;
            else
                p.pass = number;
            break;
        case 't':
            // Text that isn't a number leaves the threshold as it was.
            std::from_chars(value.data(), value.data() + value.size(), p.threshold);
            break;
        case 'w':
            // Rounds up to a multiple of five, which the running sums rely on: 32 becomes 35 and 0
            // becomes 5.
            p.window = (std::clamp(number, 1, longest_window) + 4) / 5 * 5;
            break;
        default:
            return false;
    }
    return true;
}

int divtc_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<divtc_priv>();
    vf.query_format =
        vf_accepts_planes<IMGFMT_YUY2, IMGFMT_UYVY, imgfmt_fourcc('I', 'U', 'Y', 'V'), IMGFMT_RGB24, IMGFMT_BGR24>;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = divtc_put_image;
    vf.forget_pictures = vf_forget_history<divtc_priv>;
    for (const std::string_view item : option_items(args, ':'))
        if (!item.empty() && !read_option(p, item)) return fail("Unknown argument", std::string(item));
    // Comes after the options, which set the window, and is done for the second pass too, as that
    // may fall back on the ring.
    p.ring.resize(size_t(p.window));
    if (p.pass == 1) p.log.open(p.file);
    // A stream that was never opened isn't in a failed state, so only a first pass can end here.
    if (!p.log) return fail("Can't create file", p.file);
    return p.pass != 2 || prepare_second_pass(p);
}

}  // namespace

extern const vf_info_t vf_info_divtc = {
    "inverse telecine for deinterlaced video", "divtc", "", "", divtc_open, nullptr};
