// 8-bit pictures with a palette to true colour.

#include <array>
#include <cstring>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/video/vf.h"

namespace {

// A format from the argument, or else the one that the first palette_config settles on, stays in
// fmt for the life of the filter.
struct palette_priv {
    uint32_t fmt = 0;  // 0: whatever the next filter takes
    bool told_of_grey = false;
};

// Keeps the order of colours of the input and tries 32 bits before 24. A format that the hardware
// takes ends the search; otherwise the first supported one is kept. If 32 bits is merely supported
// and 24 is taken by the hardware, 24 wins. Returns 0 for input that is not 8-bit or when neither
// is taken.
uint32_t choose_output(vf_instance_t& vf, uint32_t fmt) {
    static constexpr uint32_t bgr[] = {IMGFMT_BGR32, IMGFMT_BGR24}, rgb[] = {IMGFMT_RGB32, IMGFMT_RGB24};
    if (fmt != IMGFMT_BGR8 && fmt != IMGFMT_RGB8) return 0;
    uint32_t best = 0;
    for (uint32_t candidate : fmt == IMGFMT_BGR8 ? bgr : rgb) {
        const int answer = vf.next->query_format(*vf.next, candidate);
        mp_msg(MSGT_VFILTER, MSGL_DBG2, "[%s] query(%s) -> %d\n", vf.info->name, vo_format_name(candidate), answer & 3);
        if (answer & VFCAP_CSP_SUPPORTED_BY_HW) return candidate;
        if (answer & VFCAP_CSP_SUPPORTED && !best) best = candidate;
    }
    return best;
}

// The flags returned are those of the true-colour format that would go out, not of the 8-bit one
// that was asked about.
int palette_query_format(vf_instance_t& vf, uint32_t fmt) {
    const uint32_t best = choose_output(vf, fmt);
    return best ? vf.next->query_format(*vf.next, best) : 0;
}

int palette_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags,
                   uint32_t outfmt) {
    auto& p = vf.priv.get<palette_priv>();
    if (outfmt != IMGFMT_BGR8 && outfmt != IMGFMT_RGB8) return 0;
    if (!p.fmt) p.fmt = choose_output(vf, outfmt);
    // When the next filter admits to neither candidate, 32 bits in the same order of colours is
    // offered anyway, and its config decides.
    if (!p.fmt) p.fmt = outfmt == IMGFMT_RGB8 ? IMGFMT_RGB32 : IMGFMT_BGR32;
    return vf_next_config(vf, width, height, d_width, d_height, flags, p.fmt);
}

// Palette entries are two bytes each, so index 3 reads bytes 6 and 7. memcpy makes no demand on
// the alignment of the palette or the rows. With swap, 0x1234 is written as 0x3412.
void to_16_bits(const uint8_t* from, uint8_t* to, int pixels, const uint8_t* palette, bool swap) {
    for (int i = 0; i < pixels; i++) {
        uint16_t value;
        memcpy(&value, palette + 2 * from[i], 2);
        if (swap) value = __builtin_bswap16(value);
        memcpy(to + 2 * i, &value, 2);
    }
}

int palette_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<palette_priv>();
    // Built once and shared by all filters of this kind. Entry 0x80 is 0x80808080, the same level
    // in each byte, so the order of red, green and blue does not matter.
    static const auto grey = [] {
        std::array<uint32_t, 256> table{};
        for (uint32_t i = 0; i < 256; i++) table[i] = i * 0x01010101;
        return table;
    }();
    const uint8_t* palette = mpi.planes[1];
    if (!palette) {
        palette = reinterpret_cast<const uint8_t*>(grey.data());
        // exchange sets the flag while testing it, so the message comes once per filter and not
        // with each picture.
        if (!std::exchange(p.told_of_grey, true))
            mp_msg(MSGT_VFILTER, MSGL_V, "[%s] no palette given, assuming builtin grayscale one\n", vf.info->name);
    }

    mp_image_t* const dmpi =
        vf_get_image(vf.next, p.fmt, MP_IMGTYPE_TEMP, MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_OVERWRITE, mpi.w, mpi.h);
    if (!dmpi) return 0;
    vf_clone_mpi_attributes(*dmpi, mpi);
    for (int y = 0; y < mpi.h; y++) {
        // Each picture has its own stride, which need not equal its width. Widening before the
        // product keeps it from overflowing an int.
        const uint8_t* const from = mpi.planes[0] + int64_t(y) * mpi.stride[0];
        uint8_t* const to = dmpi->planes[0] + int64_t(y) * dmpi->stride[0];
        // palette_open and palette_config let only 15, 16, 24 and 32 bits into fmt, so there is no
        // other case.
        switch (IMGFMT_RGB_DEPTH(p.fmt)) {
            case 15:
            case 16:
                to_16_bits(from, to, mpi.w, palette, IMGFMT_IS_BGR(p.fmt));
                break;
            case 24:
                sws_convertPalette8ToPacked24(from, to, mpi.w, palette);
                break;
            case 32:
                sws_convertPalette8ToPacked32(from, to, mpi.w, palette);
                break;
        }
    }
    return vf_next_put_image(vf, *dmpi, pts);
}

int palette_open(vf_instance_t& vf, const char* args) {
    vf.config = palette_config;
    vf.put_image = palette_put_image;
    vf.query_format = palette_query_format;
    auto& p = vf.priv.make<palette_priv>();
    // Without an argument fmt stays 0, and palette_config chooses later. An unknown name, in
    // contrast, makes opening fail.
    if (!args) return 1;
    static constexpr struct {
        const char* name;
        uint32_t fmt;
    } outputs[] = {{"rgb15", IMGFMT_RGB15}, {"rgb16", IMGFMT_RGB16}, {"rgb24", IMGFMT_RGB24}, {"rgb32", IMGFMT_RGB32},
                   {"bgr15", IMGFMT_BGR15}, {"bgr16", IMGFMT_BGR16}, {"bgr24", IMGFMT_BGR24}, {"bgr32", IMGFMT_BGR32}};
    for (const auto& output : outputs)
        if (equals_ignoring_case(output.name, args)) p.fmt = output.fmt;
    if (!p.fmt) mp_msg(MSGT_VFILTER, MSGL_WARN, "[VF_FORMAT] Unknown format name: '%s'.\n", args);
    return p.fmt != 0;
}

}  // namespace

extern const vf_info_t vf_info_palette = {
    "8bpp indexed (using palette) -> BGR 15/16/24/32 conversion", "palette", "", "", palette_open, nullptr};
