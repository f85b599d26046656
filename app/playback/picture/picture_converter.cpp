#include "app/playback/picture/picture_converter.h"

extern "C" {
#include <libavutil/frame.h>
}

#include "engine/base/player_bridge.h"
#include "platform/media/pictures/screen_colours.h"

namespace {

AVPixelFormat pixelFormat(const shown_picture& picture) {
    const bool deep = picture.bits > 8;
    if (picture.chroma_x_shift && picture.chroma_y_shift) return deep ? AV_PIX_FMT_YUV420P10 : AV_PIX_FMT_YUV420P;
    if (picture.chroma_x_shift) return deep ? AV_PIX_FMT_YUV422P10 : AV_PIX_FMT_YUV422P;
    if (picture.chroma_y_shift) return deep ? AV_PIX_FMT_YUV440P10 : AV_PIX_FMT_YUV440P;
    return deep ? AV_PIX_FMT_YUV444P10 : AV_PIX_FMT_YUV444P;
}

// Without its pixels.
AVFrame describe(const shown_picture& picture) {
    constexpr AVColorSpace matrices[] = {AVCOL_SPC_SMPTE170M, AVCOL_SPC_BT709, AVCOL_SPC_BT2020_NCL};
    constexpr AVColorTransferCharacteristic curves[] = {AVCOL_TRC_UNSPECIFIED, AVCOL_TRC_SMPTE2084,
                                                        AVCOL_TRC_ARIB_STD_B67};
    AVFrame frame{};
    frame.format = pixelFormat(picture);
    frame.color_range = picture.full_range ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    frame.colorspace = matrices[picture.matrix];
    frame.color_trc = curves[picture.curve];
    return frame;
}

}  // namespace

const QImage& PictureConverter::convert(const shown_picture& picture, const QRect& part, QSize size) {
    AVFrame frame = describe(picture);
    frame.width = part.width();
    frame.height = part.height();
    for (int plane = 0; plane < 3; ++plane) {
        const int x = part.x() >> (plane ? picture.chroma_x_shift : 0);
        const int y = part.y() >> (plane ? picture.chroma_y_shift : 0);
        frame.data[plane] = const_cast<uint8_t*>(picture.planes[plane]) + ptrdiff_t(y) * picture.strides[plane] +
                            x * (picture.bits > 8 ? 2 : 1);
        frame.linesize[plane] = picture.strides[plane];
    }
    return images_.make(frame, size);
}

const ScreenColours* screenColoursFor(const shown_picture& picture) {
    return ScreenColours::of(describe(picture));
}
