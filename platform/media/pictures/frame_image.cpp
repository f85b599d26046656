#include "platform/media/pictures/frame_image.h"

#include <cstdlib>

extern "C" {
#include <libavutil/frame.h>
#include <libswscale/swscale.h>
}

namespace {

// The scaler writes whole vectors, also at the end of a row.
QImage imageWithRoom(QSize size) {
    constexpr qsizetype room = 64;
    const qsizetype row = (qsizetype(size.width()) * 4 + 2 * room - 1) / room * room;
    if (size.isEmpty() || row > INT_MAX) return {};
    auto* const pixels = static_cast<uchar*>(std::malloc(size_t(row) * size_t(size.height())));
    return pixels ? QImage(pixels, size.width(), size.height(), row, QImage::Format_RGB32, std::free, pixels)
                  : QImage();
}

}  // namespace

FrameImages::~FrameImages() {
    sws_freeContext(scaler_);
}

const QImage& FrameImages::make(const AVFrame& frame, QSize size) {
    static const QImage none;
    scaler_ = sws_getCachedContext(scaler_, frame.width, frame.height, AVPixelFormat(frame.format), size.width(),
                                   size.height(), AV_PIX_FMT_RGB32, SWS_FAST_BILINEAR, nullptr, nullptr, nullptr);
    if (!scaler_) return none;
    constexpr int unchanged = 1 << 16;
    sws_setColorspaceDetails(scaler_, sws_getCoefficients(frame.colorspace), frame.color_range == AVCOL_RANGE_JPEG,
                             sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, unchanged, unchanged);

    if (image_.size() != size || !image_.isDetached()) image_ = imageWithRoom(size);
    if (image_.isNull()) return none;
    uint8_t* const target[4] = {image_.bits()};
    const int stride[4] = {int(image_.bytesPerLine())};
    return sws_scale(scaler_, frame.data, frame.linesize, 0, frame.height, target, stride) > 0 ? image_ : none;
}

QImage imageOf(const AVFrame& frame, QSize size) {
    return FrameImages().make(frame, size);
}
