// Deblocking, deringing and more by libpostproc. pp=FILTERS in that library's words ("hb/vb/dr:a"), or a number with a
// bit for each.
#if __has_include(<libpostproc/postprocess.h>)  // FFmpeg has given it up in release 8
#include <cstdlib>

#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/shifted_copies.h"
#include "engine/video/vf.h"
extern "C" {
#include <libpostproc/postprocess.h>
}

namespace {

// The library works in whole blocks, and reads and writes around the picture.
constexpr int margin = 16;

using owned_by_pp = std::unique_ptr<void, void (*)(void*)>;

// The `modes` are built once in pp_open and indexed by the quality level, so they need an entry
// for each level from 0 to PP_QUALITY_MAX. The context depends on the picture size and is made
// anew in pp_config.
struct pp_priv {
    copies_level quality{.level = PP_QUALITY_MAX, .lowest = 0, .highest = PP_QUALITY_MAX};
    std::vector<owned_by_pp> modes;  // by quality
    owned_by_pp context{nullptr, pp_free_context};
    plane_buffer sources[3], results[3];
};

struct mode_bit {
    unsigned long bit;
    const char* filter;
};
constexpr mode_bit mode_bits[] = {
    {0x1, "vb:64:40"}, {0x2, "hb:64:40"},    {0x4, "dr"},      {0x8, "al"},      {0x200, "v1"},     {0x400, "va:64:40"},
    {0x2000, "h1"},    {0x4000, "ha:64:40"}, {0x10000, "li"},  {0x20000, "lb"},  {0x40000, "ci"},   {0x80000, "md"},
    {0x100000, "tn"},  {0x200000, "fq"},     {0x400000, "fd"}, {0x800000, "l5"}, {0x1000000, "be"}, {0x2000000, "vi"}};

// The library's record of a mode is private, so a number is put into its words. The lowest four bits are for luma, the
// next four the same for chroma, the others for both.
std::string mode_text(const char* args) {
    // Without arguments the library's default set of filters is used.
    if (!args) return "de";
    char* end = nullptr;
    // Base 0 takes decimal, octal and hexadecimal numbers. With 0x21, `luma` has bit 0x1 and
    // `chroma` becomes 0x2, so the two get different filters.
    const unsigned long luma = strtoul(args, &end, 0), chroma = (luma & ~0xFFul) | (luma >> 4 & 15);
    // Text left over after the number means that the argument is already in the library's words.
    if (*end) return args;
    std::string text;
    // The suffix names the planes: ":c" is both, ":y" luma alone and ":c:n" chroma alone. 0x21
    // becomes "vb:64:40:y/hb:64:40:c:n/".
    for (const auto& [bit, filter] : mode_bits)
        if ((luma | chroma) & bit)
            text += std::string(filter) + (chroma & bit ? ":c" : ":y") + (luma & bit ? "/" : ":n/");
    return text;
}

int pp_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const int layout = fmt == IMGFMT_444P   ? PP_FORMAT_444
                       : fmt == IMGFMT_422P ? PP_FORMAT_422
                       : fmt == IMGFMT_411P ? PP_FORMAT_411
                                            : PP_FORMAT_420;
    auto& p = vf.priv.get<pp_priv>();
    // Replacing the context frees the one for the former size. The modes don't depend on the size
    // and stay.
    p.context.reset(pp_get_context(width, height, layout | PP_CPU_CAPS_AUTO));
    return p.context && vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
}

// Works from a copy into a second buffer, both with a margin, so the library's whole blocks can
// overrun the picture without touching its neighbours in memory. `out` and `mpi` may therefore
// share their samples.
void postprocess(pp_priv& p, const mp_image_t& out, const mp_image_t& mpi) {
    const uint8_t* from[3];
    uint8_t* to[3];
    int strides[3];
    for (int i = 0; i < 3; i++) {
        const plane_view plane = plane_of(mpi, i);
        p.sources[i].take(plane, margin);
        p.results[i].resize(plane.w, plane.h, margin);
        from[i] = p.sources[i].view().data;
        to[i] = p.results[i].view().data;
        // The results use these strides too, which holds because both buffers have the same width
        // and margin.
        strides[i] = int(p.sources[i].view().stride);
    }
    // The height is counted in chroma rows and scaled back to luma, so that it ends on a whole
    // chroma row.
    const int whole_rows = mpi.rows(1, mpi.h) << mpi.chroma_y_shift;
    // The width is rounded up to whole blocks, 716 to 720 for example; the extra columns fall into
    // the margin. PP_PICT_TYPE_QP2 tells the library that the quantisers are on the MPEG-2 scale.
    pp_postprocess(from, strides, to, strides, (mpi.w + 7) & ~7, whole_rows, mpi.qscale, mpi.qstride,
                   p.modes[size_t(p.quality.level)].get(), p.context.get(),
                   mpi.pict_type | (mpi.qscale_type ? PP_PICT_TYPE_QP2 : 0));
    for (int i = 0; i < 3; i++) copy_plane(plane_of(out, i), p.results[i].view());
}

int pp_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<pp_priv>();
    mp_image_t* const out = vf_output_lent_or_new(vf, mpi);
    if (!out) return 0;
    // At level 0 a direct picture already lies where it is wanted. If it isn't direct, the library
    // still runs, with the mode for quality 0, and that also brings the picture into `out`.
    if (p.quality.level > 0 || !(mpi.flags & MP_IMGFLAG_DIRECT)) postprocess(p, *out, mpi);
    return vf_next_put_image(vf, *out, pts);
}

int pp_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<pp_priv>();
    const std::string text = mode_text(args);
    // The same text is parsed for each quality, in rising order, so that the position in `modes`
    // equals the quality. A text that the library rejects stops the filter from opening.
    for (int quality = 0; quality <= PP_QUALITY_MAX; quality++)
        if (!p.modes.emplace_back(pp_get_mode_by_name_and_quality(text.c_str(), quality), pp_free_mode))
            return vf_refuse(vf, "'" + text + "' isn't a list of filters that it knows.");
    vf.caps = VFCAP_ACCEPT_STRIDE | VFCAP_POSTPROC;
    vf.query_format = vf_accepts_420<IMGFMT_444P, IMGFMT_422P, IMGFMT_411P>;
    vf.config = pp_config;
    vf.put_image = pp_put_image;
    vf.get_image = [](vf_instance_t& vf, mp_image_t& mpi) {
        // Lending is right at level 0 alone, when nothing has to be changed. Should the level rise
        // before the picture arrives, postprocess still copes, as it copies the samples first.
        if (vf.priv.get<pp_priv>().quality.level == 0) vf_lend_next_picture(vf, mpi);
    };
    vf.control = [](vf_instance_t& vf, int request, void* data) {
        return vf.priv.get<pp_priv>().quality.control(vf, request, data);
    };
    constexpr uint32_t formats[] = {IMGFMT_YV12, IMGFMT_I420, IMGFMT_IYUV, IMGFMT_444P, IMGFMT_422P, IMGFMT_411P, 0};
    return vf_match_csp(&vf.next, formats, IMGFMT_YV12) != 0;
}

}  // namespace

extern const vf_info_t vf_info_pp = {"postprocessing", "pp", "", "", pp_open, nullptr};
#endif
