#pragma once

#include <QWidget>

#include "app/playback/picture/picture_converter.h"
#include "app/playback/picture/video_surface.h"

// Scales and converts on the processor. Quicker than OpenGL where that is done by software.
class PaintedVideoSurface final : public QWidget, public VideoSurface {
  public:
    explicit PaintedVideoSurface(QWidget* parent);

    QWidget* widget() override { return this; }
    void showPicture(std::shared_ptr<const shown_picture> picture, const QRectF& placement) override;

  protected:
    void paintEvent(QPaintEvent* event) override;

  private:
    void convert();

    std::shared_ptr<const shown_picture> picture_;
    QRectF placement_;
    PictureConverter converter_;
    QImage image_;  // what shows of the picture
    QRectF imageRect_;
    bool changed_ = false;
};
