#pragma once

#include <QImage>

struct AVFrame;
struct SwsContext;

// Makes images of decoded pictures in any of FFmpeg's formats, with their own range and colours. One at a time, on
// any thread; quick while size and format stay.
class FrameImages {
  public:
    FrameImages() = default;
    ~FrameImages();
    FrameImages(const FrameImages&) = delete;
    FrameImages& operator=(const FrameImages&) = delete;

    // The image is written again by the next call unless somebody still holds a copy. Null when the size is absurd or
    // memory runs out.
    const QImage& make(const AVFrame& frame, QSize size);

  private:
    SwsContext* scaler_ = nullptr;
    QImage image_;
};

// A single one.
QImage imageOf(const AVFrame& frame, QSize size);
