// Inverse telecine that follows each picture's position in the cycle of five. detc=am=0 only counts, from fr=POSITION;
// am=1 measures, with the thresholds t0= to t4=; dr= is the mode of the drop limiter.
#include <cinttypes>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/field_changes.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

// A first_field picture is held back, and a second_field one is woven with the picture before it.
enum verdict { drop, progressive, first_field, second_field };
constexpr int lost = -1;

struct detc_priv {
    int position = lost, analysis = 1;
    int thresholds[5] = {440, 720, 2500, 2500, 800};
    field_changes previous = {};
    drop_limiter limiter;
    picture_history pictures{2};
    std::vector<field_changes> blocks;
};

// Positions 0 to 2 and `lost` show the picture whole. Anything below `lost` can only come from the
// fr= option, and drops every picture in the counting mode.
verdict by_position(int position) {
    return position < lost ? drop : position == 3 ? first_field : position == 4 ? second_field : progressive;
}

verdict analyze_fixed_pattern(detc_priv& p) {
    mp_msg(MSGT_VFILTER, MSGL_V, "frame %d\n", p.position);
    return by_position(p.position);
}

// Each member is the largest over all blocks of all planes, so the four values may come from
// different blocks.
field_changes largest_changes(detc_priv& p) {
    field_changes most = {};
    for (int i = 0; i < p.pictures[0].planes_with_samples(); i++) {
        measure_field_changes(p.blocks, plane_of(p.pictures[1], i), plane_of(p.pictures[0], i));
        for (const field_changes& block : p.blocks) {
            most.even = std::max(most.even, block.even), most.odd = std::max(most.odd, block.odd);
            most.noise = std::max(most.noise, block.noise), most.temp = std::max(most.temp, block.temp);
        }
    }
    return most;
}

// Whole-number division, with a strict comparison: at a fraction of 4, 500 and 310 are alike (190
// < 202), but 500 and 300 are not (200 < 200), and neither are two zeros.
bool alike(int a, int b, int fraction) {
    return std::abs(a - b) < (a + b) / fraction;
}

verdict analyze_aggressive(detc_priv& p) {
    const field_changes now = largest_changes(p), before = std::exchange(p.previous, now);
    // Widened because the products below can exceed 32 bits.
    const int64_t even = now.even, odd = now.odd, noise = now.noise, temp = now.temp;
    const auto [t0, t1, t2, t3, t4] = p.thresholds;
    mp_msg(MSGT_VFILTER, MSGL_V, "frame %d: e=%d o=%d n=%d t=%d\n", p.position, now.even, now.odd, now.noise, now.temp);
    const auto conclude = [&](const char* reason, int position, verdict result) {
        mp_msg(MSGT_VFILTER, MSGL_V, "%s\n", reason);
        p.position = position;
        return result;
    };
    const char* const out_of_sequence = "merging fields out of sequence!";

    // A second field is due here, so its changes are checked against those of the first before the
    // two are woven. When no case returns, the general tests below decide.
    if (p.position == 4) {
        if (even > t2 && odd > t2 && temp > t3 && temp > 5 * before.temp && noise < 2 * temp)
            return conclude("scene change breaking telecine!", lost, drop);
        if (temp - noise >= t4) {
            // Only the position matters here and the verdict is ignored: the tests below may find
            // the cycle again at once, or else show the picture whole.
            conclude("mismatched telecine fields!", lost, drop);
        } else if (alike(now.even, before.odd, 4)) {
            return second_field;
        } else if (even < t0 && odd < t0 && alike(now.even, now.odd, 8) && alike(now.noise, now.temp, 8) &&
                   alike(now.noise, before.noise, 8)) {
            // The repeated picture must not replace the measures of the first field. Position 3
            // makes the next picture 4 again, and that one is compared with these.
            p.previous = before;
            return conclude("interlaced frame appears in duplicate!!!", 3, first_field);
        }
    }
    // Taken as position 3 wherever the count stood, which is how a lost cycle is found again. For
    // example even 100, odd 900, noise 800 and temp 400 give 80000 < 720000.
    if (2 * even * temp < odd * noise) return conclude("caught telecine sync!", 3, first_field);
    // Also holds when lost, as that is -1. Both results leave the position alone, so the count
    // goes on.
    if (p.position < 3 && noise > t3) {
        if (noise > 2 * temp) return conclude(out_of_sequence, p.position, second_field);
        if (noise > 2 * before.noise && even > t2 && odd > t2)
            return conclude("dropping horrible interlaced frame!", p.position, drop);
    }
    if (p.position == 3 && even > t1 && even > odd && temp > noise)
        return conclude("lost telecine tracking!", lost, progressive);
    // Without a position, noise more than a quarter above temp is enough to weave.
    if (p.position == lost && 4 * noise > 5 * temp) return conclude(out_of_sequence, lost, second_field);
    return by_position(p.position);
}

// Indexed by the am= option, which detc_open limits to 0 and 1.
constexpr verdict (*anal_funcs[])(detc_priv&) = {analyze_fixed_pattern, analyze_aggressive};

int detc_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<detc_priv>();
    if (!p.pictures.push(mpi, pts)) return 0;
    drop_limiter& limiter = p.limiter;
    limiter.inputs++;
    // Advances before the analysis, so fr=2 gives the first analysed picture position 3. A lost
    // position stays lost until the analysis sets it.
    if (p.position >= 0) p.position = (p.position % 5 + 1) % 5;
    const verdict result = anal_funcs[p.analysis](p);
    // A picture held back already lowers the rate, so the limiter starts counting again from here.
    if (result == drop || result == first_field) {
        limiter.since_drop = 0;
        return 0;
    }
    if (limiter.drops_next()) {
        mp_msg(MSGT_VFILTER, MSGL_V, "drop! [%" PRId64 "/%" PRId64 "=%g]\n", limiter.outputs, limiter.inputs,
               double(limiter.outputs) / double(limiter.inputs));
        return 0;
    }
    limiter.outputs++;
    // Any verdict but second_field passes the same picture twice, which shows it whole.
    return vf_put_woven(vf, p.pictures[0], p.pictures[result == second_field], mpi);
}

int detc_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<detc_priv>();
    vf.query_format = vf_accepts_420<>;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = detc_put_image;
    vf.forget_pictures = vf_forget_history<detc_priv>;
    const std::pair<const char*, int*> keys[] = {
        {"dr=", &p.limiter.mode},  {"fr=", &p.position},      {"am=", &p.analysis},      {"t0=", &p.thresholds[0]},
        {"t1=", &p.thresholds[1]}, {"t2=", &p.thresholds[2]}, {"t3=", &p.thresholds[3]}, {"t4=", &p.thresholds[4]}};
    for (const std::string_view item : option_items(args, ':'))
        for (const auto& [key, value] : keys)
            if (item.starts_with(key)) *value = leading_integer(item.substr(3));
    return p.analysis == 0 || p.analysis == 1 ? 1 : vf_refuse(vf, "The analysis mode is 0 or 1.");
}

}  // namespace

extern const vf_info_t vf_info_detc = {"de-telecine filter", "detc", "", "", detc_open, nullptr};
