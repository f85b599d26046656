// Adds grain. noise=STRENGTH[u][t][a][h][p], and behind a colon the same for the colours: uniform instead of Gaussian,
// changing with time, averaged over three pictures, high quality, mixed with a pattern.
#include <array>
#include <cmath>
#include <optional>
#include <random>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// Each row takes its noise from the table, at an offset of its own.
constexpr int table_size = 4096, offsets = 1024, longest_run = table_size - offsets;
constexpr int patt[4] = {-1, 0, 1, 0};

struct grain_settings {
    int strength;
    bool uniform, temporal, averaged, high_quality, pattern;
};

VECTORISED void add_noise(uint8_t* to, const uint8_t* from, const int8_t* __restrict noise, int count) {
    for (int x = 0; x < count; x++) to[x] = uint8_t(std::clamp<int16_t>(int16_t(from[x] + noise[x]), 0, 255));
}

// The sample itself, read as a signed byte, scales the grain: the factor rises from 0 at black to
// 127, jumps to -128 at mid-grey and shrinks to -1 at white, so the middle tones get the most.
// With noises that add up to 30, a sample of 100 gains 23, while one of 200 counts as -56 and
// loses 14.
VECTORISED void add_averaged(uint8_t* to, const uint8_t* from, const int8_t* __restrict first,
                             const int8_t* __restrict second, const int8_t* __restrict third, int count) {
    for (int x = 0; x < count; x++)
        to[x] = uint8_t(from[x] + (((first[x] + second[x] + third[x]) * int8_t(from[x])) >> 7));
}

class grain {
  public:
    explicit grain(const grain_settings& settings) : settings_(settings) {
        size_t step = 0;
        for (int8_t& value : table_) {
            const int pattern = settings.pattern ? patt[step % 4] : 0;
            value = int8_t(std::clamp(settings.uniform ? uniform(pattern) : gaussian(pattern), -128.0, 127.0));
            // About once in six values the pattern stays where it is, so it doesn't repeat with a
            // strict period of four.
            if (below(6)) step++;
        }
    }

    void add_to(plane_view to, plane_view from) {
        // Rows get their offsets when a plane first needs them, and before the bands start, as the
        // draws come from a single sequence. Grain that doesn't change with time keeps them from
        // then on.
        while (rows_.size() < size_t(to.h))
            rows_.push_back({offset(), {below(offsets), below(offsets), below(offsets)}});
        for_each_band(to.h, 1, [&](int first, int end) {
            for (int y = first; y < end; y++) add_to_row(to.row(y), from.row(y), to.w, rows_[size_t(y)]);
        });
        // Each row draws a new offset for the next call, and the one just replaced overwrites the
        // oldest of its three in the history. This has to wait until the bands are done reading
        // them.
        for (size_t y = 0; settings_.temporal && y < size_t(to.h); y++)
            rows_[y].history[turn_] = std::exchange(rows_[y].offset, offset());
        turn_ = (turn_ + 1) % 3;
    }

  private:
    struct row_offsets {
        int offset;
        std::array<int, 3> history;
    };

    // The generator yields 1 to 2147483646, so the result lies strictly between 0 and 1, and
    // `below(n)` stays under n for a positive n.
    double chance() { return double(random_()) / 2147483648.0; }
    int below(int limit) { return int(limit * chance()); }
    int offset() { return below(offsets) & (settings_.high_quality ? ~0 : ~7); }

    double uniform(int pattern) {
        const int strength = settings_.strength, share = settings_.averaged ? 3 : 1;
        const int value = (below(strength) - strength / 2) / (settings_.pattern ? 2 * share : share);
        return value + pattern * strength * 0.25 / share;
    }
    double gaussian(int pattern) {
        double x, square;
        // Draws points until one falls inside the unit circle but not on its centre, where the
        // logarithm and the division below would fail.
        do {
            x = 2 * chance() - 1;
            square = x * x + std::pow(2 * chance() - 1, 2);
        } while (square >= 1 || square == 0);
        double value = x * std::sqrt(-2 * std::log(square) / square) * settings_.strength / std::sqrt(3);
        if (settings_.pattern) value = value / 2 + pattern * settings_.strength * 0.35;
        // Clamping before the division keeps the sum of three averaged values within 126 either
        // way once they are cut to whole numbers.
        return std::clamp(value, -128.0, 127.0) / (settings_.averaged ? 3 : 1);
    }

    void add_to_row(uint8_t* to, const uint8_t* from, int width, const row_offsets& row) const {
        // An offset is at most 1023, so a run of 3072 samples ends within the 4096 of the table.
        // Wider rows start again at the same offset, and their grain repeats.
        for (int x = 0; x < width; x += longest_run) {
            const int count = std::min(width - x, longest_run);
            const auto at = [&](int offset) { return &table_[size_t(offset)]; };
            if (settings_.averaged)
                add_averaged(to + x, from + x, at(row.history[0]), at(row.history[1]), at(row.history[2]), count);
            else
                add_noise(to + x, from + x, at(row.offset), count);
        }
    }

    grain_settings settings_;
    std::minstd_rand random_{123457};  // the same on every machine
    std::array<int8_t, table_size> table_;
    std::vector<row_offsets> rows_;
    size_t turn_ = 0;
};

struct noise_priv {
    std::optional<grain> grains[2];  // luma, chroma
};

// False when the text is neither empty nor begins with a strength.
bool parse(std::optional<grain>& result, const std::string& text) {
    char* letters = nullptr;
    const int strength = int(std::clamp(strtol(text.c_str(), &letters, 10), -10000L, 10000L));
    const auto has = [&](char letter) { return text.find(letter) != text.npos; };
    // A strength of 0 or an empty text leaves the optional empty, and the plane is then copied.
    // Averaging implies `temporal`, since the history it reads is renewed only then.
    if (strength)
        result.emplace(grain_settings{strength, has('u'), has('t') || has('a'), has('a'), has('h'), has('p')});
    return text.empty() || letters != text.c_str();
}

int noise_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        // Both colour planes go through one `grain`: if it is temporal it moves on between them
        // and they differ, otherwise they get the same noise.
        std::optional<grain>& wanted = vf.priv.get<noise_priv>().grains[plane > 0];
        wanted ? wanted->add_to(to, from) : copy_plane(to, from);
    });
}

int noise_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<noise_priv>();
    std::string luma, chroma;
    if (vf_read_arguments(vf, args, {&luma, &chroma}) < 0) return 0;
    if (!parse(p.grains[0], luma) || !parse(p.grains[1], chroma))
        return vf_refuse(vf, "it needs a strength, such as 10 or 10ut");
    vf.get_image = vf_lend_next_picture;
    vf.put_image = noise_put_image;
    return vf_work_in_420(vf);
}

}  // namespace

extern const vf_info_t vf_info_noise = {"noise generator", "noise", "", "", noise_open, nullptr};
