#pragma once

#include <QImage>
#include <vector>

struct AVFrame;
struct SwsContext;

// Makes images of decoded pictures in any of FFmpeg's formats, in the colours that an ordinary screen has. One at a
// time, on any thread; quick while size and format stay.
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
    std::vector<uint16_t> samples_;  // before they are fit for the screen
};

// A single one.
QImage imageOf(const AVFrame& frame, QSize size);
