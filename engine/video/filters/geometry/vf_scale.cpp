// Scaling and format conversion by libswscale. The chain puts it wherever a filter refuses its neighbour's format.
#include "engine/video/filters/geometry/vf_scale.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <thread>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/video/eight_bits.h"
#include "engine/video/filters/geometry/scale_formats.h"
#include "engine/video/vf.h"

// Fits pictures to the size and format that the next filter takes. The configuration settles
// format and size and picks a handler: pass on, drop bits, or scale. Contexts are made later, when
// a picture tells its colours, and again when these change. Scaling runs on a whole picture in
// `scale_put_image`, or on slices between `scale_start_slice` and it, with `vf.dmpi` holding the
// unfinished target. In both cases the target is fetched before the contexts, whose flags depend
// on the room in its rows.
int sws_flags = 2;
// Any of these and the shifts below that isn't 0 adds a filter for the source, and makes pictures
// go through the scaler even when size and format stay.
float sws_lum_gblur = 0, sws_chr_gblur = 0, sws_lum_sharpen = 0, sws_chr_sharpen = 0;
int sws_chr_hshift = 0, sws_chr_vshift = 0;

namespace {

constexpr double default_param = 123456;  // libswscale's own marker

// What the pictures of one stream say of their colours; a context is made for one such set.
struct colours {
    // Unspecified until a picture says otherwise; slices that come before that are scaled on this
    // assumption.
    int range = AVCOL_RANGE_UNSPECIFIED, space = AVCOL_SPC_UNSPECIFIED;
    bool operator==(const colours&) const = default;
};

// Owns the contexts, the frames and the palette. The options fill the first fields, the
// configuration the later ones.
struct scale_priv {
    // Requested: -1 the input size, 0 the display size, -2 and -3 from the other side with the display's or the
    // picture's aspect; -8 and below: the same, rounded to 16.
    int w = -1, h = -1;
    int chr_drop = 0;
    double param = default_param, param2 = default_param;
    // With `noup` at 1 the picture keeps its size if either side would grow, at 2 if both would.
    int interlaced = 0, noup = 0, accurate_rnd = 0;

    int brightness = 0, contrast = 0, saturation = 0;  // -100 to 100

    // Found at each configuration.
    int in_w = 0, in_h = 0, out_w = 0, out_h = 0;
    // 0 until the first configuration, which `turns_yuv_into_rgb` relies on.
    uint32_t in_fmt = 0, out_fmt = 0;
    // Kept from the making of the contexts, to label the pictures that go out.
    bool out_full_range = false;
    bool has_tight_rows = false;  // no room behind the last pixel
    colours source;
    // Interlaced pictures need a context for each field, because a context remembers how far the
    // slices of its picture have come.
    SwsContext *context = nullptr, *second_field = nullptr;
    // Shells that borrow the planes of a picture for one call, used again for the next.
    AVFrame *in = av_frame_alloc(), *out = av_frame_alloc();
    // Pictures that go out point here, so it must live as long as the filter.
    uint32_t palette[256] = {};
    bool has_palette = false;

    ~scale_priv() {
        // Freeing a null context does nothing, so it doesn't matter how far the setup came.
        sws_freeContext(context);
        sws_freeContext(second_field);
        av_frame_free(&in);
        av_frame_free(&out);
    }
};

bool is_yuv(AVPixelFormat format) {
    // Grey counts as YUV here, as it has neither flag.
    return !(av_pix_fmt_desc_get(format)->flags & (AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL));
}

int algorithm() {
    constexpr int algorithms[] = {SWS_FAST_BILINEAR, SWS_BILINEAR, SWS_BICUBIC, SWS_X,       SWS_POINT, SWS_AREA,
                                  SWS_BICUBLIN,      SWS_GAUSS,    SWS_SINC,    SWS_LANCZOS, SWS_SPLINE};
    // `sws_flags` is a position in the list, so its default of 2 means bicubic; numbers outside
    // the list give bilinear.
    return sws_flags >= 0 && sws_flags < int(std::size(algorithms)) ? algorithms[sws_flags] : SWS_BILINEAR;
}

bool filters_sources() {
    return sws_lum_gblur || sws_chr_gblur || sws_lum_sharpen || sws_chr_sharpen || sws_chr_hshift || sws_chr_vshift;
}

struct scaler_sides {
    int w, h;
    AVPixelFormat format;
    // 0 is the limited range, the usual one for video.
    int full_range = 0;
};

// Sets all options by name before the context is initialised, since size, format and threads are
// fixed from then on. The caller owns the result; null means that libswscale refused the setup.
SwsContext* make_context(const scaler_sides& from, const scaler_sides& to, int flags, double param, double param2,
                         int threads) {
    SwsContext* context = sws_alloc_context();
    if (!context) return nullptr;
    if (mp_msg_test(MSGT_VFILTER, MSGL_DBG2)) flags |= SWS_PRINT_INFO;  // a line from each thread
    const std::pair<const char*, int64_t> values[] = {{"srcw", from.w},
                                                      {"srch", from.h},
                                                      {"src_format", from.format},
                                                      {"dstw", to.w},
                                                      {"dsth", to.h},
                                                      {"dst_format", to.format},
                                                      {"src_range", from.full_range},
                                                      {"dst_range", to.full_range},
                                                      {"sws_flags", flags | algorithm()},
                                                      {"threads", threads}};
    for (const auto& [name, value] : values) av_opt_set_int(context, name, value, 0);
    av_opt_set_double(context, "param0", param, 0);
    av_opt_set_double(context, "param1", param2, 0);
    // Chroma of 4:2:0 lies between two rows, as in MPEG-2.
    if (from.format == AV_PIX_FMT_YUV420P) av_opt_set_int(context, "src_v_chr_pos", 128, 0);
    // In 1/256 of a luma row, so 128 is half a row.
    if (to.format == AV_PIX_FMT_YUV420P) av_opt_set_int(context, "dst_v_chr_pos", 128, 0);

    SwsFilter* filter = nullptr;
    if (filters_sources())
        filter = sws_getDefaultFilter(sws_lum_gblur, sws_chr_gblur, sws_lum_sharpen, sws_chr_sharpen,
                                      float(sws_chr_hshift), float(sws_chr_vshift), verbose > 1);
    const int result = sws_init_context(context, filter, nullptr);
    // The filter is needed just for the initialisation, and is freed whether that worked or not.
    sws_freeFilter(filter);
    if (result >= 0) return context;
    sws_freeContext(context);
    return nullptr;
}

// Only on this way does the scaler mind the matrix and the equalizer.
bool turns_yuv_into_rgb(const scale_priv& p) {
    // The format is asked first because the equalizer can be used before any configuration.
    return p.in_fmt && is_yuv(source_pixfmt(p.in_fmt)) && !is_yuv(AVPixelFormat(imgfmt2pixfmt(p.out_fmt)));
}

void set_colour_details(const scale_priv& p) {
    // Percent to 16.16 fixed point, rounded: 100 gives 65536 and 50 gives 32768.
    const auto fixed_point = [](int percent) { return (percent * 65536 + 50) / 100; };
    // Both fields must get the same values, or they would differ in colour from row to row.
    for (SwsContext* context : {p.context, p.second_field}) {
        int *inverse, *table, from_range, to_range, old;
        // Reads the present values first, since the ranges and the table for the output are handed
        // back unchanged below.
        if (!context || !turns_yuv_into_rgb(p) ||
            sws_getColorspaceDetails(context, &inverse, &from_range, &table, &to_range, &old, &old, &old) < 0)
            continue;
        // Contrast and saturation are factors, so their neutral 0 becomes 100 percent, or 65536;
        // brightness is an offset and stays 0.
        sws_setColorspaceDetails(context, sws_getCoefficients(p.source.space), from_range, table, to_range,
                                 fixed_point(p.brightness), fixed_point(p.contrast + 100),
                                 fixed_point(p.saturation + 100));
    }
}

// Makes sure that the contexts are there, and for pictures of these colours. They start threads: not worth doing before
// the first picture comes and tells its colours.
bool need_contexts(scale_priv& p, const colours& source) {
    // The usual case: contexts last until the colours change or `scale_config` drops the first
    // one.
    if (p.context && source == p.source) return true;
    // Leaves null behind, so that a failure further down can't leave a pointer to a freed context.
    sws_freeContext(std::exchange(p.context, nullptr));
    sws_freeContext(std::exchange(p.second_field, nullptr));
    p.source = source;

    // For interlaced pictures a context sees one field, which has half the rows.
    scaler_sides from{p.in_w, p.in_h >> p.interlaced, source_pixfmt(p.in_fmt)};
    scaler_sides to{p.out_w, p.out_h >> p.interlaced, AVPixelFormat(imgfmt2pixfmt(p.out_fmt))};
    // Grey pictures that don't say are full range. From YUV to YUV the range stays, and RGB gets the full one: anything
    // else would lose levels.
    from.full_range = source.range == AVCOL_RANGE_JPEG ||
                      (source.range == AVCOL_RANGE_UNSPECIFIED && av_pix_fmt_desc_get(from.format)->nb_components < 3);
    // YUV made from RGB gets the full range too. For RGB output this stays 0.
    to.full_range = is_yuv(to.format) && (from.full_range || !is_yuv(from.format));
    p.out_full_range = to.full_range;

    // The quick way to RGB writes whole vectors, and leaves out the last one where it doesn't fit.
    const bool accurate = p.accurate_rnd || (p.has_tight_rows && turns_yuv_into_rgb(p));
    const int flags = p.chr_drop << SWS_SRC_V_CHR_DROP_SHIFT | (accurate ? SWS_ACCURATE_RND : 0);
    // The number of processors may be reported as 0 when it is unknown, which still has to give
    // one thread.
    const int threads = std::clamp(int(std::thread::hardware_concurrency()), 1, 8);
    p.context = make_context(from, to, flags, p.param, p.param2, threads);
    if (p.interlaced) p.second_field = make_context(from, to, flags, p.param, p.param2, threads);
    // Half a pair is no use: without its second field an interlaced picture can't be finished.
    if (!p.context || (p.interlaced && !p.second_field)) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "Couldn't init SwScaler for this setup\n");
        // With the first context gone, the next call tries again and also frees a second one that
        // is left over.
        sws_freeContext(std::exchange(p.context, nullptr));
        return false;
    }
    // New contexts start with default colours, so the matrix and the equalizer are applied again.
    set_colour_details(p);
    return true;
}

int scale_query_format(vf_instance_t& vf, uint32_t fmt) {
    // Formats that are no plain pixels in memory can't be scaled here.
    if (IMGFMT_IS_HWACCEL(fmt) || fmt == IMGFMT_MPEGPES || imgfmt2pixfmt(fmt) == AV_PIX_FMT_NONE) return 0;
    if (!sws_isSupportedInput(source_pixfmt(fmt))) return 0;
    const uint32_t best = best_output(vf, fmt);
    if (!best) return 0;
    int answer = vf_next_query_format(vf, best);
    if (!(answer & (VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW))) return 0;
    // Hardware support was reported for the format after conversion, so it says nothing about the
    // one that was asked.
    if (best != fmt) answer &= ~VFCAP_CSP_SUPPORTED_BY_HW;
    // Without scaling further on, this filter offers its own.
    if (!(answer & VFCAP_POSTPROC)) answer |= VFCAP_SWSCALE;
    return answer;
}

// To the nearest multiple, upwards from the middle: 360 gives 368 and 359 gives 352. Below 8 it
// gives 0, which `resolve_size` then refuses.
int rounded_to_16(int value) {
    return (value + 8) / 16 * 16;
}

// The wanted size from the requested one; false when the request makes no sense.
bool resolve_size(int& w, int& h, int width, int height, int d_width, int d_height) {
    const bool round_w = w <= -8, round_h = h <= -8;
    // Brings -8 to -11 back to 0 to -3, the same requests without rounding.
    if (round_w) w += 8;
    if (round_h) h += 8;
    // A side below -1 is worked out from the other one, so both can't be.
    if (w < -3 || h < -3 || (w < -1 && h < -1)) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "SwScale: EUSERBROKEN Check your parameters, they make no sense!\n");
        return false;
    }
    // Plain sizes are settled first, because the ratios below need the other side to be known.
    if (w == -1) w = width;
    if (w == 0) w = d_width;
    if (h == -1) h = height;
    if (h == 0) h = d_height;
    if (w == -3) w = int(int64_t(h) * width / height);
    if (w == -2) w = int(int64_t(h) * d_width / d_height);
    // For 1920x1080 and a width of 640 this gives 360; a request of -11 then rounds it to 368.
    if (h == -3) h = int(int64_t(w) * height / width);
    if (h == -2) h = int(int64_t(w) * d_height / d_width);
    if (round_w) w = rounded_to_16(w);
    if (round_h) h = rounded_to_16(h);
    // Tiny ratios and rounding can end at 0, which no scaler accepts.
    return w > 0 && h > 0;
}

void build_palette(scale_priv& p) {
    // Red is in the lowest byte, then green, then blue.
    const auto entry = [](int r, int g, int b) { return uint32_t(r | g << 8 | b << 16); };
    // Assumed for all formats with a table below; the default case takes it back.
    p.has_palette = true;
    switch (p.out_fmt) {
        case IMGFMT_RGB8:
            // Two bits of red from the top, then three of green and three of blue. The steps of 84
            // and 36 both end at 252, so index 255 is an even light grey.
            for (int i = 0; i < 256; i++) p.palette[i] = entry(84 * (i >> 6), 36 * (i >> 3 & 7), 36 * (i & 7));
            return;
        case IMGFMT_BGR8:
            // The same colours with red in the lowest bits.
            for (int i = 0; i < 256; i++) p.palette[i] = entry(84 * (i & 3), 36 * (i >> 2 & 7), 36 * (i >> 5 & 7));
            return;
        case IMGFMT_RGB4:
        case IMGFMT_RGB4_CHAR:
            // One bit of red, two of green and one of blue: index 6 is pure green at 252.
            for (int i = 0; i < 16; i++) p.palette[i] = entry(252 * (i >> 3), 84 * (i >> 1 & 3), 252 * (i & 1));
            return;
        case IMGFMT_BGR4:
        case IMGFMT_BGR4_CHAR:
            for (int i = 0; i < 16; i++) p.palette[i] = entry(252 * (i & 1), 84 * (i >> 1 & 3), 252 * (i >> 3));
            return;
        default:
            p.has_palette = false;
    }
}

mp_image_t* output_picture(vf_instance_t& vf) {
    auto& p = vf.priv.get<scale_priv>();
    // Not any stride will do: where rows lie inside a larger picture, whole vectors would reach into its border.
    mp_image_t* const dmpi = vf_get_image(vf.next, p.out_fmt, MP_IMGTYPE_TEMP,
                                          MP_IMGFLAG_PREFER_ALIGNED_STRIDE | MP_IMGFLAG_OVERWRITE, p.out_w, p.out_h);
    // Whole vectors need room for a width rounded up to 16. At 1000 pixels of 4 bytes that is 4032
    // bytes, so a stride of 4000 counts as tight. `need_contexts` reads this, so it has to be
    // called afterwards.
    if (dmpi) p.has_tight_rows = std::abs(dmpi->stride[0]) < dmpi->row_bytes(0, FFALIGN(p.out_w, 16));
    return dmpi;
}

// For films with more than 8 bits that need nothing else.
int put_with_fewer_bits(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const dmpi = output_picture(vf);
    if (!dmpi) return 0;
    drop_bits(mpi, *dmpi);
    vf_clone_mpi_attributes(*dmpi, mpi);
    return vf_next_put_image(vf, *dmpi, pts);
}

void scale_start_slice(vf_instance_t& vf, mp_image_t& mpi) {
    // Other pictures arrive whole and get their target in `scale_put_image`.
    if (!(mpi.flags & MP_IMGFLAG_DRAW_CALLBACK)) return;
    auto& p = vf.priv.get<scale_priv>();
    // Stays here while slices are drawn, until `scale_put_image` takes it.
    vf.dmpi = output_picture(vf);
    // The colours of this picture are not looked at yet, so the last known ones serve. If there is
    // no context, null makes the picture be scaled whole later.
    if (!need_contexts(p, p.source)) vf.dmpi = nullptr;
}

// Rows y to y + h, field by field when asked.
void scale_rows(scale_priv& p, uint8_t* const* src, const int* src_stride, int y, int h, mp_image_t& to) {
    if (!p.interlaced) {
        sws_scale(p.context, src, src_stride, y, h, to.planes, to.stride);
        return;
    }
    const uint8_t* from[4];
    uint8_t* into[4];
    int from_stride[4], to_stride[4];
    for (int field = 0; field < 2; field++) {
        for (int i = 0; i < 4; i++) {
            // Plane 1 of a palette format is a table, not rows, and must not move with the field.
            const bool is_plane = !(i == 1 && is_palette_format(p.in_fmt));
            // The second field starts one row further down.
            from[i] = src[i] && is_plane ? src[i] + field * src_stride[i] : src[i];
            into[i] = to.planes[i] ? to.planes[i] + field * to.stride[i] : nullptr;
            // Twice the stride skips the rows of the other field.
            from_stride[i] = 2 * src_stride[i];
            to_stride[i] = 2 * to.stride[i];
        }
        // Rows are counted within the field: a slice of 16 rows at 16 is rows 8 to 15 of each.
        sws_scale(field ? p.second_field : p.context, from, from_stride, y / 2, h / 2, into, to_stride);
    }
}

void scale_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) {
    if (!vf.dmpi) {
        mp_msg(MSGT_VFILTER, MSGL_FATAL, "vf_scale: draw_slice() called with dmpi=NULL (no get_image?)\n");
        return;
    }
    // A slice comes with three planes at most, while the scaler reads four entries.
    uint8_t* planes[4] = {src[0], src[1], src[2], nullptr};
    const int strides[4] = {stride[0], stride[1], stride[2], 0};
    scale_rows(vf.priv.get<scale_priv>(), planes, strides, y, h, *vf.dmpi);
}

// Lends the planes to a frame, so that the scaler may use all its threads.
void lend(AVFrame* frame, uint8_t* const* planes, const int* strides, int w, int h, int format) {
    std::copy(planes, planes + 4, frame->data);
    std::copy(strides, strides + 4, frame->linesize);
    frame->width = w;
    frame->height = h;
    frame->format = format;
    // The frame functions expect counted buffers. This one has a release that does nothing, so
    // letting go of the frame leaves the planes to their owner.
    frame->buf[0] = av_buffer_create(
        planes[0], 1, [](void*, uint8_t*) {}, nullptr, 0);
}

bool scale_picture(scale_priv& p, const mp_image_t& from, mp_image_t& to) {
    uint8_t* planes[4];
    std::copy(std::begin(from.planes), std::end(from.planes), planes);
    // Has to last until the scaling below is done, as `planes` may point to it.
    uint32_t grey[256];
    // An indexed picture without a palette is read as grey: index 200 becomes 0xC8C8C8.
    if (is_palette_format(p.in_fmt) && !planes[1]) {
        for (uint32_t i = 0; i < 256; i++) grey[i] = i * 0x010101;
        planes[1] = reinterpret_cast<uint8_t*>(grey);
    }
    // Fields go through `sws_scale` with doubled strides, each with its own context, and not
    // through frames.
    if (p.interlaced) {
        scale_rows(p, planes, from.stride, 0, p.in_h, to);
        return true;
    }
    lend(p.in, planes, from.stride, p.in_w, p.in_h, source_pixfmt(p.in_fmt));
    lend(p.out, to.planes, to.stride, p.out_w, p.out_h, imgfmt2pixfmt(p.out_fmt));
    // Without a buffer on both frames there was no memory, and the scaler is not called.
    const int result = p.in->buf[0] && p.out->buf[0] ? sws_scale_frame(p.context, p.out, p.in) : AVERROR(ENOMEM);
    // Done after failures too, since the next picture lends new planes to the same frames.
    av_frame_unref(p.in);
    av_frame_unref(p.out);
    return result >= 0;
}

int scale_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<scale_priv>();
    // Takes the target that the slices have filled and clears the field, so the next picture can't
    // get it by mistake.
    mp_image_t* dmpi = mpi.flags & MP_IMGFLAG_DRAW_CALLBACK ? std::exchange(vf.dmpi, nullptr) : nullptr;
    if (!dmpi) {
        dmpi = output_picture(vf);
        // The order matters: the target shows whether its rows are tight, the contexts are made by
        // that, and then the scaling uses both.
        if (!dmpi || !need_contexts(p, {mpi.color_range, mpi.color_space}) || !scale_picture(p, mpi, *dmpi)) return 0;
    }
    // Attributes of a picture with another size would not fit the target.
    if (mpi.w == p.out_w && mpi.h == p.out_h) vf_clone_mpi_attributes(*dmpi, mpi);
    const AVPixelFormat from = source_pixfmt(p.in_fmt);
    // After the copying of attributes, which would otherwise bring back the range of the source.
    dmpi->color_range = p.out_full_range ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    // RGB has no matrix of its own to pass on, so the result is labelled with the one of standard
    // definition.
    dmpi->color_space = is_yuv(from) ? mpi.color_space : AVCOL_SPC_SMPTE170M;
    if (p.has_palette) dmpi->planes[1] = reinterpret_cast<uint8_t*>(p.palette);
    return vf_next_put_image(vf, *dmpi, pts);
}

int scale_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t outfmt) {
    auto& p = vf.priv.get<scale_priv>();
    const uint32_t best = best_output(vf, outfmt);
    if (!best) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "SwScale: no supported outfmt found :(\n");
        return 0;
    }

    int w = p.w, h = p.h;
    const unsigned caps = unsigned(vf_next_query_format(vf, best));
    // Looks for a better size when the chain asks for software scaling, neither side was fixed by
    // the user and nothing later does it.
    if (!(caps & VFCAP_POSTPROC) && flags & VOFLAG_SWSCALE && w < 0 && h < 0) {
        const bool enlarges = d_width >= width && d_height >= height;
        const unsigned by_output = (enlarges ? 0x10 : 0x20) | VFCAP_SWSCALE;
        // If the output can't scale in the direction needed, the picture is brought to display
        // size here.
        if (!(caps & by_output)) w = d_width, h = d_height;
    }
    // Compares the request as it stands, so sides that are still negative don't count as larger.
    if (p.noup && (w > width) + (h > height) >= p.noup) w = width, h = height;
    if (!resolve_size(w, h, width, height, d_width, d_height)) return 0;
    const bool resizes = w != width || h != height;
    // Sizes that don't change are left alone, even odd ones.
    switch (resizes ? best : 0) {
        case IMGFMT_YV12:
        case IMGFMT_I420:
        case IMGFMT_IYUV:
        case IMGFMT_NV12:
        case IMGFMT_NV21:
            // Chroma of 4:2:0 covers two rows and two columns, so 853x479 becomes 854x480; the
            // packed formats below just need an even width.
            h = (h + 1) & ~1;
            [[fallthrough]];
        case IMGFMT_YUY2:
        case IMGFMT_UYVY:
            w = (w + 1) & ~1;
    }
    mp_msg(MSGT_VFILTER, MSGL_DBG2, "SwScale: scaling %dx%d %s to %dx%d %s  \n", width, height,
           std::string(vo_format_name(outfmt)).c_str(), w, h, vo_format_name(best));

    p.in_w = width, p.in_h = height, p.in_fmt = outfmt;
    p.out_w = w, p.out_h = h, p.out_fmt = best;
    // This is enough to have both contexts made anew, since `need_contexts` also frees the second
    // when the first is missing.
    sws_freeContext(std::exchange(p.context, nullptr));
    // Needs `out_fmt`, which was set just above.
    build_palette(p);
    vf.put_image = scale_put_image;
    // Without a change of size or a filter, the scaler can be left out if the format stays or
    // merely loses bits.
    if (!resizes && !filters_sources()) {
        if (best == outfmt) vf.put_image = vf_next_put_image;
        if (only_drops_bits(outfmt, best)) vf.put_image = put_with_fewer_bits;
    }
    // Slices are taken just when the scaler runs; the short ways need whole pictures.
    vf.draw_slice = vf.put_image == scale_put_image ? scale_draw_slice : nullptr;

    // Keep the display's aspect, and make neither side smaller than the picture.
    if (!opt_screen_size_x && !opt_screen_size_y && !(screen_size_xy >= 0.001)) {
        // Compares the shapes without dividing. A picture of 640x480 for a display of 1024x576 is
        // the narrower one, so it keeps its height and gets a display of 853x480.
        if (int64_t(h) * d_width > int64_t(w) * d_height) {
            d_width = int(int64_t(h) * d_width / d_height);
            d_height = h;
        } else {
            d_height = int(int64_t(w) * d_height / d_width);
            d_width = w;
        }
    }
    return vf_next_config(vf, w, h, d_width, d_height, flags, best);
}

// Returns null for other items, such as hue, which then go on to the next filter.
int* equalizer_value(scale_priv& p, const char* item) {
    if (equals_ignoring_case(item, "brightness")) return &p.brightness;
    if (equals_ignoring_case(item, "contrast")) return &p.contrast;
    return equals_ignoring_case(item, "saturation") ? &p.saturation : nullptr;
}

int scale_control(vf_instance_t& vf, int request, void* data) {
    auto& p = vf.priv.get<scale_priv>();
    auto* const eq = static_cast<vf_equalizer_t*>(data);
    const bool equalizer = request == VFCTRL_SET_EQUALIZER || request == VFCTRL_GET_EQUALIZER;
    // `data` is read as an equalizer just for these two requests; for others it may be something
    // else.
    int* const value = equalizer && turns_yuv_into_rgb(p) ? equalizer_value(p, eq->item) : nullptr;
    if (!value) return vf_next_control(vf, request, data);
    if (request == VFCTRL_GET_EQUALIZER) {
        eq->value = *value;
    } else {
        *value = std::clamp(eq->value, -100, 100);
        // Takes effect at once if contexts exist; otherwise `need_contexts` applies the stored
        // value when it makes them.
        set_colour_details(p);
    }
    return CONTROL_TRUE;
}

int scale_open(vf_instance_t& vf, const char*) {
    vf.config = scale_config;
    vf.control = scale_control;
    vf.query_format = scale_query_format;
    vf.put_image = scale_put_image;
    vf.start_slice = scale_start_slice;
    vf.draw_slice = scale_draw_slice;
    // The options have been filled in before this is called, so the text argument isn't needed.
    const auto& p = vf.priv.get<scale_priv>();
    mp_msg(MSGT_VFILTER, MSGL_V, "SwScale params: %d x %d (-1=no scaling)\n", p.w, p.h);
    return 1;
}

// Declared ahead because the presets point to these options, whose fields point back to the
// presets.
extern const m_struct_t scale_options;
constexpr m_preset_t sizes[] = {{"qntsc", "w=352:h=240"}, {"qpal", "w=352:h=288"},  {"ntsc", "w=720:h=480"},
                                {"pal", "w=720:h=576"},   {"sntsc", "w=640:h=480"}, {"spal", "w=768:h=576"},
                                {nullptr, nullptr}};
const m_presets_t presets = {&scale_options, sizes};
// The smallest size of -11 is -3, the lowest plain request, with 8 taken off for rounding.
const m_option_t scale_fields[] = {
    {"w", nullptr, &m_type_int, M_OPT_MIN, -11, 0, nullptr, offsetof(scale_priv, w)},
    {"h", nullptr, &m_type_int, M_OPT_MIN, -11, 0, nullptr, offsetof(scale_priv, h)},
    {"interlaced", nullptr, &m_type_int, M_OPT_RANGE, 0, 1, nullptr, offsetof(scale_priv, interlaced)},
    {"chr-drop", nullptr, &m_type_int, M_OPT_RANGE, 0, 3, nullptr, offsetof(scale_priv, chr_drop)},
    {"param", nullptr, &m_type_double, M_OPT_RANGE, 0, 100, nullptr, offsetof(scale_priv, param)},
    {"param2", nullptr, &m_type_double, M_OPT_RANGE, 0, 100, nullptr, offsetof(scale_priv, param2)},
    {"presize", nullptr, &m_type_preset, 0, 0, 0, &presets, 0},
    {"noup", nullptr, &m_type_int, M_OPT_RANGE, 0, 2, nullptr, offsetof(scale_priv, noup)},
    {"arnd", nullptr, &m_type_flag, 0, 0, 1, nullptr, offsetof(scale_priv, accurate_rnd)},
    {nullptr, nullptr, nullptr}};
const m_struct_t scale_options = {"scale", m_struct_defaults<scale_priv>, scale_fields};

}  // namespace

// Makes a context for callers outside the filter chain, with the user's algorithm and source
// filters but default parameters, limited range and one thread. The caller has to free it.
SwsContext* sws_getContextFromCmdLine(int src_w, int src_h, uint32_t src_fmt, int dst_w, int dst_h, uint32_t dst_fmt) {
    const AVPixelFormat from = source_pixfmt(src_fmt), to = AVPixelFormat(imgfmt2pixfmt(dst_fmt));
    // A format without a counterpart in libswscale gives null before anything is allocated.
    if (from == AV_PIX_FMT_NONE || to == AV_PIX_FMT_NONE) return nullptr;
    return make_context({src_w, src_h, from}, {dst_w, dst_h, to}, 0, default_param, default_param, 1);
}

const vf_info_t vf_info_scale = {"software scaling", "scale", "", "", scale_open, &scale_options};
