/*
 * Measures every field as it is queued, in blocks of 8 columns by 4 field rows, against its
 * neighbours and itself. Once four fields wait, those measures become breaks, which say where a
 * frame must end, and affinities, which say which neighbour a field belongs with. From both comes
 * the length of the next frame, whose fields then leave the queue. Breaks and affinities are kept
 * in the fields, so each is worked out once and survives the removal of earlier fields.
 */
#include "engine/video/filters/telecine/pullup.h"

#include <cstdio>
#include <cstdlib>

#include "engine/video/bands.h"
#include "engine/video/plane_view.h"
#include "platform/decoding/vectorised.h"

namespace {

// A metric adds to each column what four rows of two fields give there.
using metric = void (*)(uint16_t* columns, plane_view a, plane_view b);

VECTORISED void diff_y(uint16_t* __restrict columns, plane_view a, plane_view b) {
    for (int y = 0; y < 4; y++) {
        const uint8_t *one = a.row(y), *other = b.row(y);
        for (int x = 0; x < a.w; x++) columns[x] = uint16_t(columns[x] + std::abs(one[x] - other[x]));
    }
}

// Compares each row with the mean of the rows around it in the woven picture, which is large where
// two moments are mixed. It reads one row above the block in the bottom field and one below in the
// top field, so the margins must be at least one row. A column reaches at most 4080, well within
// 16 bits.
VECTORISED void licomb_y(uint16_t* __restrict columns, plane_view top, plane_view bottom) {
    for (int y = 0; y < 4; y++) {
        const uint8_t *above = bottom.row(y - 1), *upper = top.row(y), *lower = bottom.row(y), *below = top.row(y + 1);
        for (int x = 0; x < top.w; x++)
            columns[x] = uint16_t(columns[x] + std::abs(int16_t(2 * upper[x] - above[x] - lower[x])) +
                                  std::abs(int16_t(2 * lower[x] - upper[x] - below[x])));
    }
}

VECTORISED void var_y(uint16_t* __restrict columns, plane_view a, plane_view) {
    for (int y = 0; y < 3; y++) {
        const uint8_t *upper = a.row(y), *lower = a.row(y + 1);
        for (int x = 0; x < a.w; x++) columns[x] = uint16_t(columns[x] + 4 * std::abs(upper[x] - lower[x]));
    }
}

// The whole blocks of a field that lie inside the margins.
plane_view measured_part(const pullup_context& c, const pullup_field& field) {
    const plane_view plane = plane_of(field.buffer->picture, c.metric_plane);
    // A block is 8 picture rows high, as it takes 4 rows of one field. With the default margins,
    // 720x480 gives 88 by 58 blocks. When none fits, the empty view leads to empty vectors, which
    // compute_metric skips.
    const int across = plane.w / 8 - c.left - c.right, down = (plane.h - 2 * (c.top + c.bottom)) / 8;
    if (across < 1 || down < 1) return {};
    return plane.field(field.parity).part(8 * c.left, c.top, 8 * across, 4 * down);
}

void compute_metric(std::vector<int>& blocks, metric measure, plane_view a, plane_view b) {
    if (blocks.empty()) return;
    for_each_band(a.h, 4, [&](int first, int end) {
        std::vector<uint16_t> columns(size_t(a.w), 0);
        // Bands must begin at a multiple of 4 rows, as the first block is found from the row; each
        // band then writes only its own blocks.
        int* block = blocks.data() + first / 4 * (a.w / 8);
        for (int y = first; y < end; y += 4) {
            std::ranges::fill(columns, 0);
            measure(columns.data(), a.part(0, y, a.w, 4), b.part(0, y, a.w, 4));
            for (const uint16_t* column = columns.data(); column < columns.data() + a.w; column += 8) {
                int sum = 0;
                for (int x = 0; x < 8; x++) sum += column[x];
                *block++ = sum;
            }
        }
    });
}

// 1 when the blocks' largest excess outweighs their largest shortfall by `ratio`, -1 the other way round, else 0.
template <class Excess>
int leaning(size_t blocks, int least, int ratio, Excess excess) {
    // Both start at 0, so no blocks means no leaning. With a ratio of 4, 200 against 40 leans, but
    // 200 against 50 is undecided.
    int above = 0, below = 0;
    for (size_t i = 0; i < blocks; i++) above = std::max(above, excess(i)), below = std::max(below, -excess(i));
    return above + below < least ? 0 : above > ratio * below ? 1 : below > ratio * above ? -1 : 0;
}

using field_place = std::deque<pullup_field>::iterator;

void compute_breaks(field_place f) {
    if (std::exchange(f->has_breaks, true)) return;
    // A field from the same picture as the one two before it is an exact repeat, which needs no
    // measuring. If the second pair matches and the first does not, field 1 starts a frame; in the
    // opposite case field 2 ends one. When both or neither repeat, the block differences decide.
    const bool first_repeats = f[0].buffer == f[2].buffer, second_repeats = f[1].buffer == f[3].buffer;
    const std::vector<int>&third = f[2].difference, &fourth = f[3].difference;
    const int side = first_repeats != second_repeats
                         ? second_repeats - first_repeats
                         : leaning(third.size(), 128, 4, [&](size_t i) { return third[i] - fourth[i]; });
    if (side > 0) f[1].begins_frame = true;
    if (side < 0) f[2].ends_frame = true;
}

void compute_affinity(field_place f, field_place end) {
    if (std::exchange(f->has_affinity, true)) return;
    // The outer two fields are the same picture's repeated field, so they lean towards the middle
    // one, which may go with either. All three are marked as done, so that later calls keep this
    // result.
    if (end - f > 2 && f[0].buffer == f[2].buffer) {
        f[0].affinity = 1, f[1].affinity = 0, f[2].affinity = -1;
        f[1].has_affinity = f[2].has_affinity = true;
        return;
    }
    // Fine detail looks like combing even in a proper frame, so twice the smaller variance of the
    // two woven fields is taken off first.
    const auto comb_beyond_detail = [](const pullup_field& field, size_t i) {
        return std::max(field.comb[i] - 2 * std::min(field.variance[i], field.variance_before[i]), 0);
    };
    const pullup_field &own = f[0], &next = f[1];
    f->affinity = leaning(own.comb.size(), 64, 6,
                          [&](size_t i) { return comb_beyond_detail(own, i) - comb_beyond_detail(next, i); });
}

// The result is 1 to 3. Needs four fields, with the affinities of the first three known.
int frame_length(field_place f, int strict_breaks) {
    if (f[0].affinity < 0) return 1;
    int first_break = 0;
    // Counts down so that the earliest break wins. A break at 2 lies between fields 1 and 2.
    for (int i = 3; i > 0; i--)
        if (f[i - 1].ends_frame || f[i].begins_frame) first_break = i;
    // Strictness 0 lets two fields that lean towards each other overrule a break between them, and
    // a positive one never does. A negative one ignores this break, and the affinities below
    // decide.
    if (first_break == 1 && strict_breaks >= 0)
        return strict_breaks == 0 && f[0].affinity > 0 && f[1].affinity < 0 ? 2 : 1;
    // When the last field before the break leans across it, that field is left for the next frame:
    // a break at 3 then gives a length of 2.
    if (first_break > 1) return f[first_break - 1].affinity > 0 ? first_break - 1 : first_break;
    if (f[1].affinity) return f[1].affinity > 0 ? 1 : 2;
    if (f[2].affinity < 0) return f[0].affinity > 0 ? 3 : 1;
    return 2;
}

void print_analysis(field_place f, int length) {
    // The plus stands on the side that the field leans to.
    printf("\naffinity: ");
    for (int i = 0; i < 4; i++) printf("%c%d%c", "+.."[1 + f[i].affinity], i, "..+"[1 + f[i].affinity]);
    printf("\nbreaks:   ");
    for (int i = 0; i < 4; i++) printf("%c%d%c", f[i].begins_frame ? '|' : '.', i, f[i].ends_frame ? '|' : '.');
    printf("\nduration: %d    \n", length);
}

}  // namespace

void pullup_submit_field(pullup_context& c, const pullup_buffer_ref& buffer, int parity) {
    if (!c.queue.empty() && c.queue.back().parity == parity) return;
    pullup_field& field = c.queue.emplace_back();
    field.parity = parity, field.buffer = buffer;
    const plane_view own = measured_part(c, field);
    field.variance.resize(size_t(own.w / 8 * (own.h / 4)));
    // All measures start as zeros of one size, so any that is not computed below, such as the
    // difference from a field of the same picture, reads as no difference.
    field.difference = field.comb = field.variance_before = field.variance;
    compute_metric(field.variance, var_y, own, own);
    if (c.queue.size() < 2) return;
    const pullup_field& before = c.queue.end()[-2];
    const plane_view other = measured_part(c, before);
    field.variance_before = before.variance;
    compute_metric(field.comb, licomb_y, parity ? other : own, parity ? own : other);
    if (c.queue.size() > 2 && c.queue.end()[-3].buffer != buffer)
        compute_metric(field.difference, diff_y, own, measured_part(c, c.queue.end()[-3]));
}

std::optional<pullup_frame> pullup_get_frame(pullup_context& c) {
    if (c.queue.size() < 4) return {};
    const field_place first = c.queue.begin(), end = c.queue.end();
    for (field_place f = first; end - f > 1; ++f) {
        if (end - f > 3) compute_breaks(f);
        compute_affinity(f, end);
    }
    pullup_frame frame;
    frame.length = frame_length(first, c.strict_breaks);
    if (c.verbose) print_analysis(first, frame.length);
    // In a frame of three fields the outer two have the same parity, and the one that the middle
    // field leans to is shown: -1 picks field 0, 1 picks field 2. Without a leaning, a middle
    // field from the first one's picture stays with that.
    const int affinity = first[1].affinity ? first[1].affinity : first[0].buffer == first[1].buffer ? -1 : 1;
    frame.fields[first->parity] = first[frame.length == 3 ? 1 + affinity : 0].buffer;
    if (frame.length > 1) frame.fields[!first->parity] = first[1].buffer;
    c.queue.erase(first, first + frame.length);
    return frame;
}

bool pullup_is_full(const pullup_context& c) {
    constexpr int most_pictures = 10;
    int pictures = 0;
    const pullup_buffer* last = nullptr;
    // Counts changes of picture along the queue, so neighbouring fields of one picture count once.
    for (const pullup_field& field : c.queue) pictures += std::exchange(last, field.buffer.get()) != field.buffer.get();
    return pictures >= most_pictures;
}
