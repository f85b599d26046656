#include "app/playback/picture/picture_converter.h"

extern "C" {
#include <libavutil/frame.h>
}

#include "engine/base/player_bridge.h"

namespace {

AVPixelFormat pixelFormat(const shown_picture& picture) {
    if (picture.chroma_x_shift) return picture.chroma_y_shift ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_YUV422P;
    return picture.chroma_y_shift ? AV_PIX_FMT_YUV440P : AV_PIX_FMT_YUV444P;
}

}  // namespace

const QImage& PictureConverter::convert(const shown_picture& picture, const QRect& part, QSize size) {
    constexpr AVColorSpace matrices[] = {AVCOL_SPC_SMPTE170M, AVCOL_SPC_BT709, AVCOL_SPC_BT2020_NCL};
    AVFrame frame{};
    frame.format = pixelFormat(picture);
    frame.color_range = picture.full_range ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    frame.colorspace = matrices[picture.matrix];
    frame.width = part.width();
    frame.height = part.height();
    for (int plane = 0; plane < 3; ++plane) {
        const int x = part.x() >> (plane ? picture.chroma_x_shift : 0);
        const int y = part.y() >> (plane ? picture.chroma_y_shift : 0);
        frame.data[plane] = const_cast<uint8_t*>(picture.planes[plane]) + ptrdiff_t(y) * picture.strides[plane] + x;
        frame.linesize[plane] = picture.strides[plane];
    }
    return images_.make(frame, size);
}
