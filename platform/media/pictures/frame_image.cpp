#include "platform/media/pictures/frame_image.h"

#include <array>
#include <climits>
#include <cstdlib>

#include "platform/media/pictures/screen_colours.h"

extern "C" {
#include <libavutil/cpu.h>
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

// The quick way is too dark and greenish but in the vector code of these processors.
int scalingFlags() {
#if defined(__x86_64__) || defined(__i386__)
    if (av_get_cpu_flags() & AV_CPU_FLAG_MMXEXT) return SWS_FAST_BILINEAR;
#endif
    return SWS_BILINEAR;
}

}  // namespace

FrameImages::~FrameImages() {
    sws_freeContext(scaler_);
}

const QImage& FrameImages::make(const AVFrame& frame, QSize size) {
    static const QImage none;
    // Such films keep all their bits until their colours are those of the screen.
    const ScreenColours* colours = ScreenColours::of(frame);
    scaler_ = sws_getCachedContext(scaler_, frame.width, frame.height, AVPixelFormat(frame.format), size.width(),
                                   size.height(), colours ? AV_PIX_FMT_GBRP10 : AV_PIX_FMT_RGB32, scalingFlags(),
                                   nullptr, nullptr, nullptr);
    if (!scaler_) return none;
    constexpr int unchanged = 1 << 16;
    sws_setColorspaceDetails(scaler_, sws_getCoefficients(frame.colorspace), frame.color_range == AVCOL_RANGE_JPEG,
                             sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, unchanged, unchanged);

    if (image_.size() != size || !image_.isDetached()) image_ = imageWithRoom(size);
    if (image_.isNull()) return none;
    const auto scale = [&](std::array<uint8_t*, 4> target, int stride) {
        const int strides[4] = {stride, stride, stride};
        return sws_scale(scaler_, frame.data, frame.linesize, 0, frame.height, target.data(), strides) > 0;
    };
    const int stride = int(image_.bytesPerLine());
    if (!colours) return scale({image_.bits()}, stride) ? image_ : none;

    const size_t row = size_t(stride) / sizeof(uint32_t), plane = row * size_t(size.height());
    samples_.resize(3 * plane);
    uint16_t *green = samples_.data(), *blue = green + plane, *red = blue + plane;
    const auto bytes = [](uint16_t* samples) { return reinterpret_cast<uint8_t*>(samples); };
    if (!scale({bytes(green), bytes(blue), bytes(red)}, stride / 2)) return none;
    for (int y = 0; y < size.height(); ++y, red += row, green += row, blue += row)
        colours->convert(red, green, blue, reinterpret_cast<uint32_t*>(image_.scanLine(y)), size.width());
    return image_;
}

QImage imageOf(const AVFrame& frame, QSize size) {
    return FrameImages().make(frame, size);
}
