// Inverse telecine at a chosen rate, which deinterlaces the fields that it can't match. Its options stand between
// slashes: filmdint=io=5:4/crop=W:H:X:Y/dint_thres=4.
#include <atomic>
#include <chrono>

#include "engine/base/mp_msg.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/filters/telecine/film_cadence.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

using stopwatch = std::chrono::steady_clock;
// Crops each picture, keeps it with the one before, and measures how their fields differ. The
// cadence turns these measures into a mask of fields to show, or 0 for no output. Bits 1 and 2 of
// the mask are the later and earlier field of the new picture, 4 and 8 those of the previous one.
// A whole picture with low enough measures is handed on as it is; otherwise one is built from the
// chosen fields, and rows of a missing field are rebuilt where they stand out from their
// neighbours.
constexpr int never_rebuild = 256;

struct area {
    int w = 0, h = 0, x = 0, y = 0;
};

// The crop as asked is kept apart from the crop in use, because each configuration fits it anew to
// the size of the picture. The counters and times at the end only feed the closing report.
struct filmdint_priv {
    stats_settings measuring;
    int inputs = 5, outputs = 4, dint_thres = 4, luma_only = 0, verbose = 0;
    area asked, crop;
    bool chroma_swapped = false;  // the crop begins at an odd row of chroma
    picture_history pictures{2};
    film_cadence cadence;
    frame_stats stats, previous_stats;
    char flag = ';';
    unsigned long exported = 0, merged = 0, copied = 0;
    std::chrono::duration<double> diff_time{}, merge_time{};
};

// A repeated first field hides the field order: such a picture gets '|' whichever field leads.
char field_flag(const mp_image_t& mpi) {
    if (!(mpi.fields & MP_IMGFIELD_ORDERED)) return ';';
    return mpi.fields & MP_IMGFIELD_REPEAT_FIRST ? '|' : bottom_field_first(mpi) ? '.' : ':';
}

void report_stats(const filmdint_priv& p) {
    const frame_stats& s = p.stats;
    const auto text = [](const field_measures& m) {
        return std::to_string(m.even) + "/" + std::to_string(m.odd) + "/" + std::to_string(m.noise) + "/" +
               std::to_string(m.temp);
    };
    mp_msg(MSGT_VFILTER, MSGL_INFO,
           "%lu%c M:%s - %d, t:%s, l:%s, h:%s, bg:%s, 2x:%s, sad:%s, lil:%d, hil:%d, ios:%.1f\n",
           static_cast<unsigned long>(p.cadence.pictures()), p.flag, text(s.max).c_str(), int(s.blocks),
           text(s.tiny).c_str(), text(s.low).c_str(), text(s.high).c_str(), text(s.bigger).c_str(),
           text(s.twox).c_str(), text(s.sad).c_str(), int(s.interlaced_low), int(s.interlaced_high), p.cadence.lead());
}

void measure(filmdint_priv& p, const mp_image_t& mpi) {
    const char previous_flag = std::exchange(p.flag, field_flag(mpi));
    // Puts fixed measures in place first, chosen by the flag. They stay if the picture repeats a
    // field, or if the one before did and the lowest bit of fast is set, which saves the
    // measuring.
    p.previous_stats = std::exchange(p.stats, p.flag == '|' ? ppzs : pprs);
    if (p.flag == '|' || (previous_flag == '|' && p.measuring.fast & 1)) return;
    plane_buffer black;
    // The first picture has none to be compared with, so a plane of its own cropped size takes
    // that part.
    if (p.pictures.size() < 2) black.resize(p.crop.w, p.crop.h);
    p.stats = diff_fields(p.measuring, p.pictures.size() < 2 ? black.view() : plane_of(p.pictures[1], 0),
                          plane_of(p.pictures[0], 0), bottom_field_first(mpi));
    if (p.verbose) report_stats(p);
}

// Takes the candidate that is nearer to the mean of the rows around it, or that mean if both stand out. How often so.
VECTORISED int rebuild_row(uint8_t* __restrict to, const uint8_t* above, const uint8_t* below, const uint8_t* own,
                           const uint8_t* other, int w, int threshold) {
    int replaced = 0;
    for (int x = 0; x < w; x++) {
        const int upper = above[x], lower = below[x], first = own[x], second = other[x], mean = (upper + lower + 1) / 2;
        const int candidate = std::abs(second - mean) < std::abs(first - mean) ? second : first;
        // The limit is the distance from the mean to the brighter neighbour, plus the threshold.
        // Neighbours 100 and 110 have the mean 105, and a threshold of 4 gives a limit of 9: a
        // candidate of 112 is 7 away and stays, one of 120 is 15 away and becomes 105.
        const bool stands_out = std::abs(candidate - mean) >= std::max(upper, lower) - mean + threshold;
        to[x] = uint8_t(stands_out ? mean : candidate);
        replaced += stands_out;
    }
    return replaced;
}

// Rows of the kept parity are copied and the rows between them copied or rebuilt. Only the sources
// are read, never the output, so the bands don't depend on each other; the count they share is
// atomic. The top and bottom rows lack a neighbour on one side and are copied.
unsigned long dint_copy_plane(plane_view to, plane_view kept, plane_view between, plane_view other, int threshold,
                              int kept_parity) {
    std::atomic<unsigned long> replaced = 0;
    for_each_band(to.h, 2, [&](int first, int end) {
        for (int y = first; y < end; y++)
            if (y % 2 == kept_parity)
                std::copy_n(kept.row(y), to.w, to.row(y));
            else if (threshold > 127 || y == 0 || y == to.h - 1)
                std::copy_n(between.row(y), to.w, to.row(y));
            else
                replaced += unsigned(rebuild_row(to.row(y), kept.row(y - 1), kept.row(y + 1), between.row(y),
                                                 other.row(y), to.w, threshold));
    });
    return replaced;
}

mp_image_t* merged_picture(vf_instance_t& vf, filmdint_priv& p, int mask, bool bottom_first) {
    p.merged++;
    mp_image_t* const out = vf_new_output(vf, p.pictures[0].imgfmt);
    if (!out) return nullptr;
    // The previous picture leads if both its fields are wanted or none of the new one's are. Mask
    // 4 thus becomes field 1 of the previous picture, while mask 6 stays 6 and leads with the new
    // one.
    const bool from_previous = mask > 11 || !(mask & 3);
    const int fields = from_previous ? mask >> 2 : mask;
    const mp_image_t &primary = p.pictures[from_previous], &other = p.pictures[!from_previous];
    // Above 3, fields of both pictures are woven: for mask 6 the later field of the previous
    // picture is kept and the earlier field of the new one goes between.
    const mp_image_t& kept = fields > 3 ? p.pictures[1] : primary;
    // Only a lone field needs rebuilding. For field 2 the kept rows are those of the field that
    // comes first, otherwise those of the second: with the top field first, field 1 keeps the odd
    // rows.
    const int threshold = fields < 3 ? p.dint_thres : never_rebuild, parity = bottom_first ^ (fields != 2);
    for_each_plane(*out, primary, [&](plane_view to, plane_view between, int i) {
        const bool alone = i && p.luma_only;
        const auto replaced =
            dint_copy_plane(to, alone ? between : plane_of(kept, i), between, alone ? between : plane_of(other, i),
                            i && !alone ? threshold / 2 + 1 : threshold, parity ^ (i && p.chroma_swapped));
        if (!i && replaced && p.verbose) mp_msg(MSGT_VFILTER, MSGL_INFO, "Deinterlaced %lu pixels\n", replaced);
    });
    return out;
}

mp_image_t* output_picture(vf_instance_t& vf, filmdint_priv& p, int mask, bool bottom_first) {
    const auto is_smooth = [&](const frame_stats& s) {
        // Passes if few blocks look interlaced, fewer than one in 256 (under 14 of 3600), or if
        // the noise measure is low by itself.
        return s.interlaced_low + s.low.noise < p.stats.blocks >> 8 || s.sad.noise < 160;
    };
    const bool all_new = (mask & 3) == 3, all_previous = (mask & 12) == 12;
    if (!(all_new && is_smooth(p.stats)) && !(all_previous && is_smooth(p.previous_stats)))
        return merged_picture(vf, p, mask, bottom_first);
    p.exported++;
    return vf_output_export(vf, p.pictures[!all_new]);
}

int filmdint_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<filmdint_priv>();
    if (p.crop.x + p.crop.w > mpi.w || p.crop.y + p.crop.h > mpi.h) return 0;
    mp_image_t cropped = mpi;
    // Crops by moving the start of each plane, without copying samples.
    for (int i = 0; i < mpi.planes_with_samples(); i++) cropped.planes[i] = mpi.at(i, p.crop.x, p.crop.y);
    // The cropped picture loses its field flags, so the flag and the field order below have to be
    // read from the picture that came in.
    cropped.w = p.crop.w, cropped.h = p.crop.h, cropped.fields = 0;
    if (!p.pictures.push(cropped, pts)) return 0;
    p.copied += !mpi.memory;

    const auto start = stopwatch::now();
    measure(p, mpi);
    const auto measured = stopwatch::now();
    // Has to follow the measuring, since it decides from the measures of this picture and the
    // last.
    const int mask = p.cadence.decide(p.stats, p.previous_stats, p.flag == '|');
    mp_image_t* const out = mask ? output_picture(vf, p, mask, bottom_field_first(mpi)) : nullptr;
    if (p.verbose) p.cadence.report();
    p.diff_time += measured - start, p.merge_time += stopwatch::now() - measured;
    return out ? vf_next_put_image(vf, *out, MP_NOPTS_VALUE) : 0;
}

int filmdint_config(vf_instance_t& vf, int w, int h, int d_w, int d_h, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<filmdint_priv>();
    mp_image_t layout;
    mp_image_setfmt(&layout, fmt);
    // Moves the start down to a whole chroma sample and widens the size by as much, so the far
    // edge stays: start 5 and size 100 become 4 and 101 when chroma is halved. A size of 0, or one
    // that is too big, means the whole length, and a start that no longer fits becomes 0.
    const auto fit = [](int& size, int& start, int whole, int chroma_shift) {
        const int excess = start & ((1 << chroma_shift) - 1);
        start -= excess;
        size = size && size <= whole - excess ? size + excess : whole;
        if (start > whole - size) start = 0;
    };
    p.crop = p.asked;
    p.chroma_swapped = p.crop.y >> layout.chroma_y_shift & 1;
    fit(p.crop.w, p.crop.x, w, layout.chroma_x_shift);
    fit(p.crop.h, p.crop.y, h, layout.chroma_y_shift);
    // Scales the display size with the crop to keep the shape of the pixels, unless a screen size
    // was set. The product is taken in 64 bits so that it can't overflow.
    if (!opt_screen_size_x && !opt_screen_size_y)
        d_w = int(int64_t(d_w) * p.crop.w / w), d_h = int(int64_t(d_h) * p.crop.h / h);
    return vf_next_config(vf, p.crop.w, p.crop.h, d_w, d_h, flags, fmt);
}

void filmdint_forget_pictures(vf_instance_t& vf) {
    auto& p = vf.priv.get<filmdint_priv>();
    p.pictures.clear();
    p.cadence = {p.inputs, p.outputs};
    // The old measures can stay, as the next picture overwrites them with these. Clearing the flag
    // keeps that picture from being taken for one after a repeated field.
    p.stats = {}, p.flag = ';';
}

void filmdint_uninit(vf_instance_t& vf) {
    const auto& p = vf.priv.get<filmdint_priv>();
    mp_msg(MSGT_VFILTER, MSGL_INFO, "diff_time: %.3f, merge_time: %.3f, export: %lu, merge: %lu, copy: %lu\n",
           p.diff_time.count(), p.merge_time.count(), p.exported, p.merged, p.copied);
}

// Every number an option needs must be there and begin with a digit, so negative values are
// refused; extra numbers are ignored. An option for mmx2 is accepted but has no effect.
bool read_option(filmdint_priv& p, std::string_view item) {
    int unused = 0;
    const std::pair<std::string_view, std::vector<int*>> options[] = {
        {"io=", {&p.inputs, &p.outputs}},
        {"diff_thres=", {&p.measuring.diff_thres}},
        {"comb_thres=", {&p.measuring.comb_thres}},
        {"sad_thres=", {&p.measuring.sad_thres}},
        {"dint_thres=", {&p.dint_thres}},
        {"fast=", {&p.measuring.fast}},
        {"mmx2=", {&unused}},
        {"luma_only=", {&p.luma_only}},
        {"verbose=", {&p.verbose}},
        {"crop=", {&p.asked.w, &p.asked.h, &p.asked.x, &p.asked.y}}};
    for (const auto& [key, targets] : options) {
        if (!item.starts_with(key)) continue;
        const std::string text(item.substr(key.size()));
        const auto numbers = option_items(text.c_str(), ':');
        if (numbers.size() < targets.size()) return false;
        for (size_t i = 0; i < targets.size(); i++) {
            if (numbers[i].find_first_of("0123456789") != 0) return false;
            *targets[i] = leading_integer(numbers[i]);
        }
        return true;
    }
    return false;
}

int filmdint_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<filmdint_priv>();
    for (const std::string_view item : option_items(args, '/'))
        if (!read_option(p, item)) {
            mp_msg(MSGT_VFILTER, MSGL_FATAL, "filmdint: unknown suboption: %s\n", item.data());
            return 0;
        }
    if (!p.inputs || !p.outputs) return vf_refuse(vf, "Neither rate can be 0.");
    if (p.inputs < p.outputs) {
        mp_msg(MSGT_VFILTER, MSGL_FATAL, "filmdint: increasing the frame rate is not supported\n");
        return 0;
    }
    // Larger thresholds are lowered to this limit, not refused.
    for (int* threshold : {&p.measuring.diff_thres, &p.measuring.comb_thres}) *threshold = std::min(*threshold, 0xFFFF);
    // Built only now, when the rates are read and known not to be 0.
    p.cadence = {p.inputs, p.outputs};
    vf.query_format = vf_accepts_420<IMGFMT_411P, IMGFMT_422P, IMGFMT_444P>;
    vf.config = filmdint_config;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = filmdint_put_image;
    vf.forget_pictures = filmdint_forget_pictures;
    vf.uninit = filmdint_uninit;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_filmdint = {
    "Advanced inverse telecine filer", "filmdint", "", "", filmdint_open, nullptr};
