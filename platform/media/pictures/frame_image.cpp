#include "platform/media/pictures/frame_image.h"

extern "C" {
#include <libavutil/frame.h>
#include <libswscale/swscale.h>
}

QImage imageOf(const AVFrame& frame, QSize size) {
    // The scaler writes whole blocks of pixels, also at the end of a row.
    QImage padded((size.width() + 31) / 16 * 16, size.height(), QImage::Format_RGB32);
    if (size.isEmpty() || padded.isNull()) return {};
    SwsContext* scaler = sws_getContext(frame.width, frame.height, AVPixelFormat(frame.format), size.width(),
                                        size.height(), AV_PIX_FMT_RGB32, SWS_BILINEAR, nullptr, nullptr, nullptr);
    if (!scaler) return {};
    constexpr int unchanged = 1 << 16;
    const int* matrix = sws_getCoefficients(frame.colorspace);
    sws_setColorspaceDetails(scaler, matrix, frame.color_range == AVCOL_RANGE_JPEG, matrix, 1, 0, unchanged, unchanged);
    uint8_t* const planes[4] = {padded.bits()};
    const int strides[4] = {int(padded.bytesPerLine())};
    const int rows = sws_scale(scaler, frame.data, frame.linesize, 0, frame.height, planes, strides);
    sws_freeContext(scaler);
    return rows > 0 ? padded.copy(QRect(QPoint(), size)) : QImage();
}
