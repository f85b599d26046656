// Inverse telecine by matching fields, also for mixed material. pullup=LEFT:RIGHT:TOP:BOTTOM:STRICT_BREAKS:PLANE, where
// the first four are margins that aren't measured.
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/filters/telecine/pullup.h"
#include "engine/video/vf.h"

namespace {

// Splits pictures into fields, queues them in the pullup context and weaves the frames it finds
// there. Each input is wrapped in a shared buffer with its quantisers, submitted as two or three
// fields, and then at most one frame is put out. The options live in the context and are read at
// opening, before the configuration checks the margins against the picture size. A change of size
// or a seek empties the queue, so fields from both sides of it never meet.
struct pullup_priv {
    pullup_context context;
    picture_history newest{1};
    bool fakes_frame = true;  // the first picture counts as shown, so that the delay isn't taken for a loss
};

// Rounds up: 720 pixels are 45 macroblocks, 721 are 46.
int macroblocks(int pixels) {
    return (pixels + 15) / 16;
}

// Without a quantiser table the entries stay 0. The copy goes row by row because the stride may be
// larger than the row.
pullup_buffer_ref buffer_of(const mp_image_t& kept, const mp_image_t& mpi) {
    const auto buffer = std::make_shared<pullup_buffer>();
    buffer->picture = kept;
    const int across = macroblocks(mpi.w), down = macroblocks(mpi.h);
    buffer->quantisers.resize(size_t(across * down));
    for (int y = 0; mpi.qscale && y < down; y++)
        std::copy_n(mpi.qscale + y * mpi.qstride, across, buffer->quantisers.begin() + y * across);
    return buffer;
}

// The fields can come from different pictures, so each macroblock gets the larger of their
// quantisers. The input is taken by value, which leaves the caller's table alone, and coarser has
// to live until the picture has been put.
int put_frame(vf_instance_t& vf, const pullup_frame& frame, mp_image_t input) {
    const pullup_buffer &top = *frame.fields[0], &bottom = *frame.fields[1];
    std::vector<int8_t> coarser(top.quantisers.size());
    if (input.qscale) {
        for (size_t i = 0; i < coarser.size(); i++)
            coarser[i] = int8_t(std::max(top.quantisers[i], bottom.quantisers[i]));
        input.qscale = coarser.data(), input.qstride = macroblocks(input.w);
    }
    return vf_put_woven(vf, top.picture, bottom.picture, input);
}

int pullup_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<pullup_priv>();
    pullup_context& c = p.context;
    if (p.newest.size() && (p.newest[0].w != mpi.w || p.newest[0].h != mpi.h)) c.queue.clear();
    // A full queue loses one frame to make room. The current picture isn't submitted in that case,
    // and nothing is shown.
    if (pullup_is_full(c) || !p.newest.push(mpi, pts)) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "Could not get buffer from pullup!\n");
        pullup_get_frame(c);
        return 0;
    }
    const pullup_buffer_ref buffer = buffer_of(p.newest[0], mpi);
    const int fields = mpi.fields & MP_IMGFIELD_REPEAT_FIRST ? 3 : 2;
    // Parities alternate from the field that comes first: 0, 1, 0 for a top-first picture that
    // repeats, 1, 0 for a plain bottom-first one.
    for (int i = 0; i < fields; i++) pullup_submit_field(c, buffer, (bottom_field_first(mpi) + i) & 1);

    for (int i = 0; i < fields; i++) {
        const auto frame = pullup_get_frame(c);
        if (!frame) return i == 0 && std::exchange(p.fakes_frame, false);
        // A frame of a single field is discarded and the next one tried.
        if (frame->length > 1) return put_frame(vf, *frame, mpi);
    }
    return 0;
}

int pullup_config(vf_instance_t& vf, int w, int h, int d_w, int d_h, unsigned flags, uint32_t fmt) {
    const pullup_context& c = vf.priv.get<pullup_priv>().context;
    if (h % 4) return 0;
    const int shift = c.metric_plane > 0;
    // Left and right count in steps of 8 samples, top and bottom in steps of 2 rows, both in the
    // measured plane. A luma width of 720 has 90 steps, so the side margins may take up 89 at
    // most.
    if (((w + shift) >> shift) / 8 <= c.left + c.right || (h >> shift) - 2 * (c.top + c.bottom) < 8)
        return vf_refuse(vf, "The margins leave nothing to measure.");
    return vf_next_config(vf, w, h, d_w, d_h, flags, fmt);
}

int pullup_open(vf_instance_t& vf, const char* args) {
    pullup_context& c = vf.priv.make<pullup_priv>().context;
    vf.query_format = vf_accepts_420<>;
    vf.config = pullup_config;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = pullup_put_image;
    vf.forget_pictures = [](vf_instance_t& self) { self.priv.get<pullup_priv>().context.queue.clear(); };
    if (vf_read_arguments(vf, args, {&c.left, &c.right, &c.top, &c.bottom, &c.strict_breaks, &c.metric_plane}) < 0)
        return 0;
    // The cap keeps the sums of margins in the configuration from overflowing.
    constexpr int widest = 1 << 16;
    for (int* margin : {&c.left, &c.right}) *margin = std::clamp(*margin, 0, widest);
    for (int* margin : {&c.top, &c.bottom}) *margin = std::clamp(*margin, 1, widest);  // the comb looks a row further
    c.verbose = mp_msg_test(MSGT_VFILTER, MSGL_V);
    return c.metric_plane >= 0 && c.metric_plane <= 2 ? 1 : vf_refuse(vf, "The plane to measure is 0, 1 or 2.");
}

}  // namespace

extern const vf_info_t vf_info_pullup = {
    "pullup (from field sequence to frames)", "pullup", "", "", pullup_open, nullptr};
