#include "app/playback/picture/picture_converter.h"

extern "C" {
#include <libswscale/swscale.h>
}

#include "engine/base/player_bridge.h"

namespace {

AVPixelFormat pixelFormat(const shown_picture& picture) {
    if (picture.chroma_x_shift) return picture.chroma_y_shift ? AV_PIX_FMT_YUV420P : AV_PIX_FMT_YUV422P;
    return picture.chroma_y_shift ? AV_PIX_FMT_YUV440P : AV_PIX_FMT_YUV444P;
}

int swsMatrix(shown_picture::matrix_kind matrix) {
    switch (matrix) {
        case shown_picture::bt709:
            return SWS_CS_ITU709;
        case shown_picture::bt2020:
            return SWS_CS_BT2020;
        case shown_picture::bt601:
            break;
    }
    return SWS_CS_ITU601;
}

}  // namespace

PictureConverter::PictureConverter() = default;

PictureConverter::~PictureConverter() {
    sws_freeContext(scaler_);
}

const QImage& PictureConverter::convert(const shown_picture& picture, const QRect& part, QSize size) {
    static const QImage none;
    scaler_ = sws_getCachedContext(scaler_, part.width(), part.height(), pixelFormat(picture), size.width(),
                                   size.height(), AV_PIX_FMT_RGB32, SWS_FAST_BILINEAR, nullptr, nullptr, nullptr);
    if (!scaler_) return none;
    sws_setColorspaceDetails(scaler_, sws_getCoefficients(swsMatrix(picture.matrix)), picture.full_range,
                             sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, 1 << 16, 1 << 16);

    if (image_.size() != size) image_ = QImage(size, QImage::Format_RGB32);
    if (image_.isNull()) return none;
    const uint8_t* source[4] = {};
    for (int plane = 0; plane < 3; ++plane) {
        const int x = part.x() >> (plane ? picture.chroma_x_shift : 0);
        const int y = part.y() >> (plane ? picture.chroma_y_shift : 0);
        source[plane] = picture.planes[plane] + ptrdiff_t(y) * picture.strides[plane] + x;
    }
    const int sourceStrides[4] = {picture.strides[0], picture.strides[1], picture.strides[2], 0};
    uint8_t* target[4] = {image_.bits()};  // makes its own copy when somebody holds the last one
    const int targetStrides[4] = {int(image_.bytesPerLine())};
    sws_scale(scaler_, source, sourceStrides, 0, part.height(), target, targetStrides);
    return image_;
}
