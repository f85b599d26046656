// Inverse telecine without a fixed pattern, one picture behind its input. ivtc=MODE, that of the drop limiter.
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/field_changes.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

// The largest of any block. "Woven" is the new even field with the old odd one.
struct peaks {
    // Every peak is raised on its own, so two of them may come from different blocks. Even and odd
    // changes of 500/100 in one block and 50/300 in another give change 600, even_over_odd 400 and
    // odd_over_even 250. A difference that is never positive stays 0.
    int change = 0, woven_comb = 0, new_comb = 0, old_comb = 0;
    int even_over_odd = 0, odd_over_even = 0;
    int woven_over_new = 0, new_over_woven = 0, woven_over_old = 0, old_over_woven = 0;
};

// The values index action_names, so both lists must keep the same order.
enum action { drop, show_next, show_held, merge };
constexpr const char* action_names[] = {"DROP", "NEXT", "OK", "MERGE"};

struct ivtc_priv {
    peaks previous;
    bool first = true, drops_next = false;
    drop_limiter limiter;
    picture_history pictures{2};
    std::vector<field_changes> blocks;
};

peaks measure(ivtc_priv& p) {
    const auto inner = [&](int age) {
        const plane_view luma = plane_of(p.pictures[age], 0);
        return luma.w < 16 ? plane_view{} : luma.part(8, 0, luma.w - 16, luma.h);
    };
    measure_field_changes(p.blocks, inner(1), inner(0));
    peaks m;
    const auto raise = [](int& peak, int value) { peak = std::max(peak, value); };
    for (const auto& [even, odd, noise, temp, old_noise] : p.blocks) {
        raise(m.change, even + odd), raise(m.woven_comb, temp), raise(m.new_comb, noise), raise(m.old_comb, old_noise);
        raise(m.even_over_odd, even - odd), raise(m.odd_over_even, odd - even);
        raise(m.woven_over_new, temp - noise), raise(m.new_over_woven, noise - temp);
        raise(m.woven_over_old, temp - old_noise), raise(m.old_over_woven, old_noise - temp);
    }
    mp_msg(MSGT_VFILTER, MSGL_V, "       pd=%d re=%d ro=%d rp=%d rt=%d rs=%d rd=%d pp=%d pt=%d ps=%d\r", m.change,
           m.even_over_odd, m.odd_over_even, m.old_over_woven, m.woven_over_old, m.new_over_woven, m.woven_over_new,
           m.old_comb, m.woven_comb, m.new_comb);
    return m;
}

action choose(const peaks& now, const peaks& before) {
    // The even field has changed over three times as much as the odd one, and weaving would comb
    // more: the new picture is whole.
    if (3 * now.odd_over_even < now.even_over_odd && now.new_over_woven < now.woven_over_new) return show_next;
    const int gain = now.old_over_woven, loss = now.woven_over_old;  // of merging
    const bool held_is_mixed = 3 * before.even_over_odd < before.odd_over_even ||
                               (2 * before.woven_over_new < before.new_over_woven && before.new_over_woven > 1200);
    // A held picture that arrived whole is shown unless merging gains enough: a gain of 1000 is
    // too little at any loss, while 3000 against a loss of 500 goes on to the tests below and ends
    // in a merge.
    if (!held_is_mixed && (gain <= 2 * loss || gain <= 1200)) return show_held;
    if ((3 * gain <= 2 * loss || loss > 3599) && loss > 899 && now.woven_over_new > 899) return drop;
    return before.odd_over_even <= 3 * before.even_over_odd && gain <= 2 * loss ? drop : merge;
}

int ivtc_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<ivtc_priv>();
    if (!p.pictures.push(mpi, pts)) return 0;
    p.limiter.inputs++;
    if (p.pictures.size() < 2) {
        // With nothing held there is nothing to compare, so the state of the earlier sequence goes
        // too. Only the very first picture returns 1 here, although none is shown.
        p.previous = {}, p.drops_next = false;
        return std::exchange(p.first, false);
    }
    // This has to run even if the picture is going to be dropped, because the next choice needs
    // these peaks as its "before".
    const peaks now = measure(p), before = std::exchange(p.previous, now);
    const action chosen = p.drops_next ? drop : choose(now, before);
    // Both actions have already used the new picture, so the step in which it would be the held
    // one shows nothing.
    p.drops_next = chosen == show_next || chosen == merge;
    const bool too_many = chosen == show_held && p.limiter.drops_next();
    mp_msg(MSGT_VFILTER, MSGL_V, "%s%s\n", too_many ? "!" : "", action_names[chosen]);
    if (chosen == drop) p.limiter.since_drop = 0;
    if (chosen == drop || too_many) return 0;
    p.limiter.outputs++;
    // The top field comes first: show_held takes both from picture 1, show_next both from picture
    // 0, and merge the top from 0 and the bottom from 1.
    return vf_put_woven(vf, p.pictures[chosen == show_held], p.pictures[chosen != show_next], mpi);
}

int ivtc_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<ivtc_priv>();
    vf.query_format = vf_accepts_420<>;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = ivtc_put_image;
    vf.forget_pictures = vf_forget_history<ivtc_priv>;
    return vf_read_arguments(vf, args, {&p.limiter.mode}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_ivtc = {"inverse telecine, take 2", "ivtc", "", "", ivtc_open, nullptr};
