/*
 * Turns decoded frames into pictures that can be shown: upright, in planar YUV of 8 or 10 bits,
 * with their shape and colours described. What holds for the whole stream, its pixel shape and its
 * turn, is read once by the constructor. For each frame finish() takes the shortest way: the
 * filter graph runs only for a turn or an unsuitable format, and combs are mended only in
 * interlaced films and when there is time. Mending compares a frame with the one before, which is
 * kept between calls, so the frames have to come in their order. The planes aren't copied for the
 * picture, which holds on to the frame's memory instead.
 */
#include "platform/media/picture_finisher.h"

#include <algorithm>
#include <cmath>
#include <utility>

extern "C" {
#include <libavutil/display.h>
#include <libavutil/pixdesc.h>
}

#include "platform/decoding/ffmpeg_versions.h"

namespace {

constexpr AVPixelFormat limitedFormats[] = {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV422P, AV_PIX_FMT_YUV444P};
constexpr AVPixelFormat deepFormats[] = {AV_PIX_FMT_YUV420P10, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_YUV444P10};
// Laid out like the plain formats, but the format itself says full range, so finish() doesn't ask
// the frame for it.
constexpr AVPixelFormat fullFormats[] = {AV_PIX_FMT_YUVJ420P, AV_PIX_FMT_YUVJ422P, AV_PIX_FMT_YUVJ444P};

// By quarters of a turn clockwise, then plain or mirrored.
constexpr const char* turnFilters[4][2] = {{"", "vflip,"},
                                           {"transpose=clock,", "transpose=cclock_flip,"},
                                           {"hflip,vflip,", "hflip,"},
                                           {"transpose=cclock,", "transpose=clock_flip,"}};

// Films that don't tell theirs go by their size, as in the engine: high definition has its own.
MoviePicture::Matrix matrixOf(const AVFrame& frame) {
    const AVColorSpace space = frame.colorspace;
    // Without a word from the film, 1280 by 720 gets bt709, while 720 by 576 falls through to
    // bt601.
    if (space == AVCOL_SPC_UNSPECIFIED && (frame.width >= 1280 || frame.height > 576)) return MoviePicture::bt709;
    if (space == AVCOL_SPC_BT709 || space == AVCOL_SPC_SMPTE240M) return MoviePicture::bt709;
    if (space == AVCOL_SPC_BT2020_NCL || space == AVCOL_SPC_BT2020_CL) return MoviePicture::bt2020;
    return MoviePicture::bt601;
}

MoviePicture::Curve curveOf(const AVFrame& frame) {
    // Only these two curves can lead to 10 bits in finish().
    if (frame.color_trc == AVCOL_TRC_SMPTE2084) return MoviePicture::pq;
    return frame.color_trc == AVCOL_TRC_ARIB_STD_B67 ? MoviePicture::hlg : MoviePicture::ordinary;
}

// Many films carry nothing but padding, so only a command counts.
bool hasCaptions(const AVFrame& frame) {
    const AVFrameSideData* captions = av_frame_get_side_data(&frame, AV_FRAME_DATA_A53_CC);
    // The data comes in groups of three bytes, and an incomplete group at the end is left out.
    for (size_t i = 0; captions && i + 3 <= captions->size; i += 3) {
        // The bit of value 4 must be set and that of 2 clear; the lowest may be either. So 0xFC
        // passes and 0xFE doesn't.
        const bool isValidPair = (captions->data[i] & 6) == 4;
        // The mask leaves out the parity bit and two others: 0x94 becomes 0x14 and counts, while
        // the padding 0x80 becomes 0.
        if (isValidPair && (captions->data[i + 1] & 0x76) == 0x14) return true;
    }
    return false;
}

bool runsUpwards(const AVFrame& frame) {
    return frame.linesize[0] < 0;
}

// Takes over only format and size, not colours or field order, so finish() reads those before a
// frame is replaced. Null when memory fails.
libav::Frame emptyLike(const AVFrame& frame) {
    libav::Frame empty(av_frame_alloc());
    if (!empty) return {};
    empty->format = frame.format;
    empty->width = frame.width;
    empty->height = frame.height;
    return av_frame_get_buffer(empty.get(), 0) < 0 ? nullptr : std::move(empty);
}

// The new buffer has its lines running downwards, whatever the direction of the source.
libav::Frame copyOf(const AVFrame& frame) {
    libav::Frame copy = emptyLike(frame);
    return copy && av_frame_copy(copy.get(), &frame) < 0 ? nullptr : std::move(copy);
}

PicturePlane planeOf(const AVFrame& frame, int plane) {
    int shiftX = 0, shiftY = 0;
    // The first plane has full size. The others are rounded up: with halved colours a width of
    // 1919 gives 960, so the last column isn't lost.
    if (plane) av_pix_fmt_get_chroma_sub_sample(AVPixelFormat(frame.format), &shiftX, &shiftY);
    return {frame.data[plane], frame.linesize[plane], AV_CEIL_RSHIFT(frame.width, shiftX),
            AV_CEIL_RSHIFT(frame.height, shiftY)};
}

}  // namespace

PictureFinisher::PictureFinisher(const AVStream& stream) : pixelShape_(stream.sample_aspect_ratio) {
    const auto* matrix = reinterpret_cast<const int32_t*>(streamSideData(stream, AV_PKT_DATA_DISPLAYMATRIX));
    const double counterclockwise = matrix ? av_display_rotation_get(matrix) : NAN;
    // No matrix, or one without a rotation, leaves the film unturned.
    if (std::isnan(counterclockwise)) return;
    // The angle is counted counterclockwise, the table clockwise: -90 gives 1, 180 gives 2 and 90
    // gives 3. Adding 4 keeps the remainder from being negative.
    const long quarters = (std::lround(-counterclockwise / 90) + 4) % 4;
    // A negative determinant means mirrored. The products are made in double, as they could
    // overflow 32 bits.
    const bool mirrored = double(matrix[0]) * matrix[4] < double(matrix[1]) * matrix[3];
    turns_ = turnFilters[quarters][mirrored];
    swapsSides_ = quarters % 2;
}

libav::Frame PictureFinisher::mended(libav::Frame frame, bool topFirst) {
    // A frame of another size or format can't be compared line by line.
    if (previous_ &&
        (previous_->width != frame->width || previous_->height != frame->height || previous_->format != frame->format))
        previous_.reset();
    // The clone is a further reference to the same data. It is kept even if this frame shows no
    // combs, because the next one may need it, and it is the frame as decoded, not the mended one.
    const libav::Frame before = std::exchange(previous_, libav::Frame(av_frame_clone(frame.get())));
    libav::Frame result = combs_.sees(planeOf(*frame, 0)) ? emptyLike(*frame) : nullptr;
    // No combs, or no memory for the result: the frame goes on as it is.
    if (!result) return frame;
    for (int i = 0; i < 3; i++) {
        const PicturePlane from = planeOf(*frame, i), earlier = before ? planeOf(*before, i) : PicturePlane();
        mendCombs(planeOf(*result, i), from, before ? &earlier : nullptr, topFirst, 0, from.height);
    }
    return result;
}

std::optional<MoviePicture> PictureFinisher::finish(libav::Frame frame, bool isLate) {
    const auto format = AVPixelFormat(frame->format);
    const AVPixFmtDescriptor* layout = av_pix_fmt_desc_get(format);
    if (!layout || frame->width <= 0 || frame->height <= 0) return {};

    MoviePicture picture{.hasCaptions = hasCaptions(*frame)};
    // The stream's pixel shape goes before the frame's, and without either the pixels are square.
    // A frame of 720 by 576 with pixels of 16:15 has an aspect of 1.33, or 0.75 after a quarter
    // turn.
    const AVRational shape = pixelShape_.num > 0 ? pixelShape_ : frame->sample_aspect_ratio;
    const double aspect = (shape.num > 0 && shape.den > 0 ? av_q2d(shape) : 1) * frame->width / frame->height;
    picture.aspect = float(swapsSides_ ? 1 / aspect : aspect);
    const bool isFullFormat = std::ranges::count(fullFormats, format);
    // RGB and palette films keep the picture's defaults, since these descriptions are about YUV.
    if (!(layout->flags & (AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL))) {
        picture.fullRange = isFullFormat || frame->color_range == AVCOL_RANGE_JPEG;
        picture.matrix = matrixOf(*frame);
        picture.curve = curveOf(*frame);
    }
    // Other films lose nothing that could be seen with 8 bits.
    const bool isDeep = picture.curve != MoviePicture::ordinary && layout->comp[0].depth > 8;

    // Asked now, because the graph or a copy may put another frame in this one's place.
    const bool hasFields = isInterlaced(*frame), topFirst = showsTopFieldFirst(*frame);
    const bool isReady = isFullFormat || std::ranges::count(isDeep ? deepFormats : limitedFormats, format);
    if (!turns_.empty() || !isReady) {
        const std::string range = picture.fullRange ? "full" : "limited";
        const char* formats = isDeep         ? "yuv420p10|yuv422p10|yuv444p10"
                              : isFullFormat ? "yuvj420p|yuvj422p|yuvj444p"
                                             : "yuv420p|yuv422p|yuv444p";
        // The same range on both sides keeps the scaler from stretching the values. The turn comes
        // before the choice of format, and is empty for an upright film.
        const std::string filters =
            "scale=in_range=" + range + ":out_range=" + range + ',' + turns_ + "format=" + formats;
        // The graph is kept from frame to frame and built again only when a frame no longer fits
        // it.
        if (!graph_.fits(*frame) && !graph_.build(*frame, filters)) return {};
        graph_.put(frame.get());
        frame = graph_.take();
    }
    if (frame && runsUpwards(*frame)) frame = copyOf(*frame);
    // A turned film is left alone: after a quarter turn the lines of its fields would be columns.
    if (frame && hasFields && !isDeep && turns_.empty() && combs_.hasTime(isLate))
        frame = mended(std::move(frame), topFirst);
    // Covers a graph that gave nothing as well as a copy that failed.
    if (!frame) return {};

    std::copy_n(frame->data, 3, picture.planes);
    std::copy_n(frame->linesize, 3, picture.strides);
    picture.bits = isDeep ? 10 : 8;
    picture.width = frame->width;
    picture.height = frame->height;
    av_pix_fmt_get_chroma_sub_sample(AVPixelFormat(frame->format), &picture.chromaShiftX, &picture.chromaShiftY);
    // Has to come last, since the lines above still read the frame. From here on the picture owns
    // it, and the plane pointers stay valid as long as this memory is held.
    picture.memory = std::shared_ptr<AVFrame>(std::move(frame));
    return picture;
}
