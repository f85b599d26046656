/*
 * Decides for each new picture which of the latest fields to put out, so that film frames spread
 * over two or three fields come out whole and at the wanted rate. `decide` runs the steps:
 * `classify` looks for the place where a film frame ends, `follow_pattern` may overrule a finding
 * of no break, and `choose_fields` weighs the result against the credit in `balance_`. `count`
 * must come last, because the steps before it need the field counts as the previous picture left
 * them.
 */
#include "engine/video/filters/telecine/film_cadence.h"

#include <bit>
#include <cinttypes>
#include <numeric>

#include "engine/base/mp_msg.h"

namespace {

// From -2, when `a` is far smaller, to 2.
int cmp(int64_t a, int64_t b) {
    // The added 512 keeps small values from differing much. 1000 against 200 has an excess of 800
    // and a scale of 1712, which is above a quarter but not half: the result is 1.
    const int64_t excess = a - b, scale = a + b + 512;
    return (excess > scale / 2) + (excess > scale / 4) - (excess < -(scale / 2)) - (excess < -(scale / 4));
}

}  // namespace

// Sets up whole-number units for the credit: a picture brings in 4 half fields, and an output
// costs `output_cost_`. Five inputs for four outputs give 1 and 5, so five pictures bring 20 and
// four outputs use up 20.
film_cadence::film_cadence(int inputs, int outputs) {
    const int64_t common = std::gcd(4 * int64_t(inputs), int64_t(outputs));
    half_field_ = outputs / common;
    output_cost_ = 4 * int64_t(inputs) / common;
}

// The first rule that fits decides.
film_break film_cadence::classify(const frame_stats& s, const frame_stats& previous) const {
    // The limits are shares of the number of blocks, so they fit any picture size. 5016 blocks
    // give 19, 9, 4 and 2.
    const int64_t n8 = s.blocks >> 8, n9 = s.blocks >> 9, n10 = s.blocks >> 10, n11 = s.blocks >> 11;
    const int64_t noise = s.sad.noise, temp = s.sad.temp, mixed_low = s.interlaced_low, mixed_high = s.interlaced_high;
    const field_measures &tiny = s.tiny, &low = s.low, &high = s.high;
    const int order = cmp(temp, noise);
    // One count must be over three times the other, and the blocks that couldn't be told apart
    // count against it. The floor `n8` keeps a few stray blocks from deciding when the other count
    // is 0.
    const auto tiny_outweighs = [&](int64_t a, int64_t b) { return a > 3 * std::max(b, n8) + mixed_low; };
    const auto low_outweighs = [&](int64_t a, int64_t b) { return a > 3 * std::max(b, n10) + mixed_high; };
    // One low measure is enough. The `sad` values are 16 times a mean, so 160 stands for 10 a
    // block.
    const auto is_clean = [&](int64_t field_measures::*comb) {
        return mixed_low + tiny.*comb < n8 || mixed_high + low.*comb < n10 || mixed_high + high.*comb < n11 ||
               s.sad.*comb < 160;
    };
    // A change in the even field alone may also come from motion, so the rules for
    // `before_previous_field` also ask that the combs don't contradict each other.
    const bool combs_agree = order == 0 || (low.noise <= n10 && low.temp <= n10);

    if (temp > 1000 && noise > 1000) return interlaced;
    if (2 * n8 <= mixed_high && temp > 256 && noise > 256) return interlaced;
    // Strong combing that the changes of the fields don't explain. If the even field goes well
    // with the old odd one, the break lies between the new fields; the next rule is its mirror
    // image.
    if (s.blocks / 4 < high.noise && noise > 10000 && 2 * s.sad.even < noise && 2 * previous.sad.odd < noise)
        return is_clean(&field_measures::temp) ? between_fields : interlaced;
    if (s.blocks / 4 < high.temp && temp > 10000 && 2 * previous.sad.odd < temp && 2 * previous.sad.even < temp)
        return is_clean(&field_measures::noise) ? before_picture : interlaced;
    // A far stronger comb with the old odd field means that the even field belongs to the new
    // picture, so the break is before it. The opposite means that it still belongs to the old film
    // frame.
    if (order == 2) return before_picture;
    if (order == -2) return between_fields;
    if (tiny_outweighs(tiny.odd, tiny.even)) return between_fields;
    if (tiny_outweighs(tiny.even, tiny.odd) && combs_agree) return before_previous_field;
    if (std::max(noise, temp) <= 63 && std::max(low.noise, low.temp) <= n9 && std::max(high.noise, high.temp) <= n10)
        return no_break;
    // From here on weaker evidence is accepted, first by the count of blocks slightly above the
    // threshold, then by those at twice that.
    if (tiny_outweighs(tiny.temp, tiny.noise)) return before_picture;
    if (tiny_outweighs(tiny.noise, tiny.temp)) return between_fields;
    if (low_outweighs(low.odd, low.even)) return between_fields;
    if (low_outweighs(low.even, low.odd) && s.sad.even > 2 * s.sad.odd && combs_agree) return before_previous_field;
    if (low_outweighs(low.temp, low.noise)) return before_picture;
    if (low_outweighs(low.noise, low.temp)) return between_fields;
    if (order == 1 && noise < 64) return before_picture;
    if (order == -1 && temp < 64) return between_fields;
    if ((n8 < tiny.odd && (tiny.noise > n9 || tiny.temp > n9)) || n8 < mixed_low) return classify_by_detail(s);
    if (fields_ == 1 || tiny.even <= n8 || previous.tiny.noise <= n9) return no_break;
    return s.bigger.even < 2 * std::max(s.bigger.odd, n8) + mixed_low && low.even < 2 * n8 + mixed_low
               ? no_break
               : before_previous_field;
}

film_break film_cadence::classify_by_detail(const frame_stats& s) const {
    const int64_t n8 = s.blocks >> 8, n9 = s.blocks >> 9, n10 = s.blocks >> 10;
    const int64_t mixed_low = s.interlaced_low, mixed_high = s.interlaced_high;
    const field_measures& bigger = s.bigger;
    // The odd field has hardly changed and few blocks are interlaced, so a change in the even
    // field decides between a break before the previous field and none.
    if (s.low.odd <= n10 && mixed_high <= n10) {
        const bool even_leads =
            2 * std::max(bigger.odd, n10) + mixed_high <= bigger.even || mixed_high + n9 <= s.low.even;
        return fields_ != 1 && n10 < s.low.even && even_leads ? before_previous_field : no_break;
    }
    // The contests go from the weak lead with the larger handicap to the strong lead, and the
    // first clear winner between the two combs decides.
    const std::pair<field_measures, int64_t> contests[] = {
        {bigger, mixed_low}, {bigger, mixed_high}, {s.twox, mixed_high}};
    for (const auto& [counts, handicap] : contests) {
        if (counts.temp > 2 * std::max(n8, counts.noise) + handicap) return before_picture;
        if (counts.noise > 2 * std::max(n8, counts.temp) + handicap) return between_fields;
    }
    if (bigger.even > 2 * std::max(bigger.odd, n8) + mixed_low && bigger.temp < n8 && bigger.noise < n8)
        return before_previous_field;
    if (std::min(s.tiny.odd, 2 * n8) < mixed_low) return interlaced;
    return s.sad.noise < s.sad.temp ? unclear_whole : unclear_woven;
}

// Where the picture shows no break, the rhythm of two and three fields may ask for one.
film_break film_cadence::follow_pattern(film_break code, const frame_stats& s, const frame_stats& previous) const {
    const int64_t noise = s.sad.noise, temp = s.sad.temp;
    // 0 at exactly five inputs for four outputs, positive when more pictures are wanted, and
    // negative when fewer are.
    int64_t above_film_rate = 5 * half_field_ - output_cost_;
    if (fields_ == 1 && above_film_rate >= 0 && previous_fields_ == 3 &&
        !(s.tiny.noise < s.tiny.temp && noise + 4 <= temp))
        return between_fields;
    // With a film frame already shown and more than one field of credit saved up, a lower output
    // rate is treated like the film rate.
    if (unshown_ < fields_ && above_film_rate < 0 && balance_ > 2 * half_field_) above_film_rate = 0;
    if (fields_ <= 1 || (fields_ == 2 && above_film_rate < 0 && previous_fields_ == 2)) return code;
    if (above_film_rate == 0 && (previous_fields_ == 2 || previous_fields_ == 3)) {
        const bool whole_combs =
            s.tiny.temp < s.tiny.noise && s.low.noise && s.low.temp <= s.low.noise && temp + 4 <= noise;
        const bool woven_combs =
            s.tiny.noise < s.tiny.temp && s.low.temp && s.low.noise <= s.low.temp && noise + 4 <= temp;
        // Two and three fields are complete, so the next film frame begins with this picture.
        // After two and two, a break between the fields gives the running frame its third. Combs
        // that clearly speak against it prevent either.
        if (fields_ + previous_fields_ == 5 && !whole_combs) return before_picture;
        if (fields_ + previous_fields_ == 4 && !woven_combs) return between_fields;
    }
    if (fields_ != 2 && noise < previous.sad.noise && temp < previous.sad.noise) return before_previous_field;
    return temp < noise ? between_fields : before_picture;
}

int film_cadence::choose_fields(const frame_stats& previous) {
    const int64_t step = half_field_;
    const bool same_rate = output_cost_ == 4 * step, shown = unshown_ < fields_;
    // Bit 0 of a mask is the newest field, bit 1 the one before it, and so on. `all` takes the
    // running film frame with both new fields, but no more than four: one earlier field gives 7,
    // two give 15.
    const int reach = 4 << std::min<int64_t>(fields_, 4), all = (reach - 1) & 15;
    dropped_ = 0;
    if (code_ >= no_break) {
        // A film frame that was shown already needs two steps of credit to be shown again, while
        // one not yet seen may go out with a debt of up to two.
        if (!same_rate && balance_ < (shown ? 2 : -2) * step) return 0;
        if (shown) dropped_ = -2;
        return all;
    }
    if (code_ == before_previous_field) return same_rate || balance_ >= -2 * step ? all : 0;
    if (code_ == interlaced) {
        if (same_rate) return 2;
        if (balance_ < 1) return 0;
        if (shown) return 2;
        if (balance_ > 2 * step) return fields_ < 2 ? 4 : 12;
        dropped_ = fields_;
        return 2;
    }
    const bool whole = code_ == before_picture;
    if (whole && balance_ <= -3 * step) {
        if (!shown) dropped_ = fields_;
        return 0;
    }
    if (whole && fields_ == 1) {
        if (balance_ < 4 * step) return 3;
        if (previous.sad.noise > 127) return 4;
        if (unshown_ <= previous_fields_) dropped_ = -1;
        return 12;
    }
    if (same_rate) return whole ? 3 : 6;
    if (!shown) {
        // The film frame is over and hasn't been shown, so its fields go out without those after
        // the break. The value of `code_` is used as the number of fields after the break, so the
        // enumerators can't be renumbered freely.
        if (balance_ >= (whole ? step : -step)) return (reach - (1 << code_)) & 15;
        dropped_ = fields_ + 2 - code_;
    }
    return whole ? 3 : balance_ < 4 * step ? 0 : 6;
}

void film_cadence::count(bool repeats_field) {
    const int64_t earlier_fields = previous_fields_;
    if (code_ >= no_break) {
        fields_ += 2;
    } else if (code_ == before_previous_field && fields_ == 1) {
        // The single field and both new ones make one film frame of three, so this no longer
        // counts as a break.
        fields_ = 3, code_ = 0;
    } else if (code_ == interlaced) {
        breaks_++;
        // Interlaced pictures have no rhythm, so the counts start afresh.
        fields_ = previous_fields_ = 1;
    } else {
        breaks_++;
        // The last field of the previous picture moves from the old film frame to the new one, so
        // it is taken off the old count.
        const int taken_over = code_ == before_previous_field;
        previous_fields_ = fields_ + (code_ == between_fields) - taken_over;
        fields_ = code_ + repeats_field - taken_over;
    }
    irregular_ = std::min(earlier_fields, previous_fields_) != 2 || std::max(earlier_fields, previous_fields_) != 3;
    // Together with the one that `decide` adds beforehand, a picture that repeats a field brings
    // in 6 half fields, the worth of three fields; others bring 4.
    balance_ += (4 + repeats_field) * half_field_;
    if (!mask_) {
        unshown_ += 2;
        return;
    }
    balance_ -= output_cost_;
    // Counts the fields newer than the newest one put out: none with bit 0, one when bit 1 is the
    // lowest, and two when both come from earlier pictures.
    unshown_ = !(mask_ & 3) + !(mask_ & 1);
    outputs_++;
}

int film_cadence::decide(const frame_stats& s, const frame_stats& previous, bool repeats_field) {
    // Half of the repeated field is credited before the choice, so that it can already tip it;
    // `count` adds the other half.
    if (repeats_field) balance_ += half_field_;
    film_break code = before_picture;
    // The first picture has nothing to be compared with, so it begins a film frame and its
    // statistics aren't looked at.
    if (inputs_++) {
        if (cmp(s.sad.temp, s.sad.even) > 0)
            mp_msg(MSGT_VFILTER, MSGL_WARN, "@@@@@@@@ Bottom-first field??? @@@@@@@@\n");
        code = classify(s, previous);
        // The rhythm is consulted just where the picture shows no break of its own, so a break
        // that was seen stands.
        if (code >= no_break) code = follow_pattern(code, s, previous);
    }
    code_ = code;
    mask_ = choose_fields(previous);
    count(repeats_field);
    return mask_;
}

void film_cadence::report() const {
    const bool broke = code_ > 0 && code_ < no_break;
    // One character for each value, blank for 0 and letters from 10 on: mask 15 prints as f. The
    // negative marks in `dropped_` fall just below '0' in ASCII, so -1 prints as / and -2 as a
    // full stop.
    const auto digit = [](int64_t value) { return !value ? ' ' : char(value < 10 ? '0' + value : 'a' + value - 10); };
    // An irregular rhythm is reported at exactly five inputs for four outputs, and the row of @
    // marks a mask with a single field.
    mp_msg(MSGT_VFILTER, MSGL_INFO, "%" PRId64 " %" PRId64 ": %x %c %c %" PRId64 "%s%s%c%s\n", inputs_, outputs_,
           unsigned(code_), broke ? char('0' + previous_fields_) : ' ', digit(mask_), breaks_,
           5 * half_field_ == output_cost_ && broke && irregular_ ? " ######## bad telecine ########" : "",
           dropped_ ? " ======== dropped " : "", digit(dropped_),
           std::has_single_bit(unsigned(mask_)) ? " @@@@@@@@@@@@@@@@@" : "");
}
