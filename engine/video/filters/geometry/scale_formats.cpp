/*
 * Chooses the format that the scaler should produce by asking the next filter about candidates in
 * a fixed order. The input's own format comes first, then the preferred conversions for it, then
 * the general list. A candidate that the hardware takes ends the search at once; one that is
 * merely supported is remembered and gives way only to a closer one, as judged by libavutil. The
 * order of the tables therefore decides which of several hardware formats wins.
 */
#include "engine/video/filters/geometry/scale_formats.h"

#include "engine/base/mp_msg.h"

namespace {

// Outputs that lose least, before all others.
constexpr uint32_t preferred_conversions[][2] = {
    {IMGFMT_YUY2, IMGFMT_UYVY},    {IMGFMT_YUY2, IMGFMT_422P},    {IMGFMT_UYVY, IMGFMT_YUY2},
    {IMGFMT_UYVY, IMGFMT_422P},    {IMGFMT_422P, IMGFMT_YUY2},    {IMGFMT_422P, IMGFMT_UYVY},
    {IMGFMT_GBR24P, IMGFMT_BGR24}, {IMGFMT_GBR24P, IMGFMT_RGB24}, {IMGFMT_GBR24P, IMGFMT_BGR32},
    {IMGFMT_GBR24P, IMGFMT_RGB32},
};

// One name of a layout yields ten entries: five depths, each in two byte orders, deepest first.
#define BOTH_ENDIANS(fmt) fmt, imgfmt_big_endian(fmt)
#define DEEP_VARIANTS(layout)                                                                                \
    BOTH_ENDIANS(IMGFMT_##layout##16), BOTH_ENDIANS(IMGFMT_##layout##14), BOTH_ENDIANS(IMGFMT_##layout##12), \
        BOTH_ENDIANS(IMGFMT_##layout##10), BOTH_ENDIANS(IMGFMT_##layout##9)
// The order counts among formats that the hardware takes: the first of them is chosen without
// comparing its quality with the later ones.
constexpr uint32_t general_outputs[] = {
    IMGFMT_444P,         DEEP_VARIANTS(444P),
    IMGFMT_422P,         DEEP_VARIANTS(422P),
    IMGFMT_YV12,         IMGFMT_I420,
    DEEP_VARIANTS(420P), IMGFMT_420A,
    IMGFMT_422A,         IMGFMT_444A,
    IMGFMT_IYUV,         IMGFMT_YVU9,
    IMGFMT_IF09,         IMGFMT_411P,
    IMGFMT_NV12,         IMGFMT_NV21,
    IMGFMT_YUY2,         IMGFMT_UYVY,
    IMGFMT_440P,         IMGFMT_BGR32,
    IMGFMT_RGB32,        IMGFMT_BGR24,
    IMGFMT_RGB24,        IMGFMT_GBR24P,
    IMGFMT_GBR12P,       IMGFMT_GBR12P | 0x80,
    IMGFMT_GBR14P,       IMGFMT_GBR14P | 0x80,
    IMGFMT_RGB48LE,      IMGFMT_RGB48BE,
    IMGFMT_BGR16,        IMGFMT_RGB16,
    IMGFMT_BGR15,        IMGFMT_RGB15,
    IMGFMT_BGR12,        IMGFMT_RGB12,
    IMGFMT_Y800,         IMGFMT_Y8,
    IMGFMT_Y8A,          IMGFMT_Y16LE,
    IMGFMT_Y16BE,        IMGFMT_BGR8,
    IMGFMT_RGB8,         IMGFMT_BGR4,
    IMGFMT_RGB4,         IMGFMT_BGR4_CHAR,
    IMGFMT_RGB4_CHAR,    IMGFMT_BGR1,
    IMGFMT_RGB1,
};
#undef DEEP_VARIANTS
#undef BOTH_ENDIANS

// Does the second format keep more of such a picture, or the same in fewer bytes?
bool is_closer(uint32_t fmt, uint32_t one, uint32_t other) {
    // libavutil weighs the loss of both against the source. Alpha is passed as 0, so losing
    // transparency does not count.
    const auto first = AVPixelFormat(imgfmt2pixfmt(one)), second = AVPixelFormat(imgfmt2pixfmt(other));
    return av_find_best_pix_fmt_of_2(first, second, source_pixfmt(fmt), 0, nullptr) != first;
}

}  // namespace

bool is_palette_format(uint32_t fmt) {
    return fmt == IMGFMT_BGR8 || fmt == IMGFMT_RGB8;
}

// As input, BGR8 and RGB8 hold indices into a palette, so they need PAL8 instead of the format
// that imgfmt2pixfmt gives for them.
AVPixelFormat source_pixfmt(uint32_t fmt) {
    return is_palette_format(fmt) ? AV_PIX_FMT_PAL8 : AVPixelFormat(imgfmt2pixfmt(fmt));
}

uint32_t best_output(vf_instance_t& vf, uint32_t fmt) {
    uint32_t best = 0;
    // Records the candidate in best as a side effect, but returns true only when the search can
    // stop. A supported format that returns false may still be the final answer.
    const auto wins = [&](uint32_t candidate) {
        const int answer = vf_next_query_format(vf, candidate);
        mp_msg(MSGT_VFILTER, MSGL_DBG2, "scale: query(%s) -> %d\n", vo_format_name(candidate), answer & 3);
        const bool at_once = answer & VFCAP_CSP_SUPPORTED_BY_HW;
        if (at_once || (answer & VFCAP_CSP_SUPPORTED && (!best || is_closer(fmt, best, candidate)))) best = candidate;
        return at_once;
    };
    const bool writable = !imgfmt_is_ffmpeg(fmt);  // such pictures can't be allocated
    // For YUY2 that is merely supported, the search goes on; if the hardware takes UYVY, the next
    // step returns that instead.
    if (writable && wins(fmt)) return best;
    for (const auto& [from, to] : preferred_conversions)
        if (from == fmt && wins(to)) return best;
    for (uint32_t candidate : general_outputs)
        if (wins(candidate)) return best;
    return best;
}
