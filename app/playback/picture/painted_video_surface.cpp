#include "app/playback/picture/painted_video_surface.h"

#include <QPaintEvent>
#include <QPainter>
#include <cmath>

#include "engine/base/player_bridge.h"

PaintedVideoSurface::PaintedVideoSurface(QWidget* parent) : QWidget(parent) {
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void PaintedVideoSurface::showPicture(std::shared_ptr<const shown_picture> picture, const QRectF& placement) {
    const bool onlyThePicture = placement == placement_ && picture && picture_;
    picture_ = std::move(picture);
    placement_ = placement;
    changed_ = true;
    if (onlyThePicture)
        update(placement.toAlignedRect());
    else
        update();
}

void PaintedVideoSurface::convert() {
    changed_ = false;
    image_ = QImage();
    const QRectF shown = placement_.intersected(QRectF(rect()));
    if (!picture_ || shown.isEmpty()) return;

    // Only what shows is converted; colours come in blocks of two by two, so the part starts at even numbers.
    const double across = picture_->width / placement_.width(), down = picture_->height / placement_.height();
    const int left = int((shown.left() - placement_.left()) * across) & ~1;
    const int top = int((shown.top() - placement_.top()) * down) & ~1;
    const int right = std::min(picture_->width, int(std::ceil((shown.right() - placement_.left()) * across)));
    const int bottom = std::min(picture_->height, int(std::ceil((shown.bottom() - placement_.top()) * down)));
    const QRect part(left, top, right - left, bottom - top);
    if (part.isEmpty()) return;

    imageRect_ = QRectF(placement_.left() + left / across, placement_.top() + top / down, part.width() / across,
                        part.height() / down);
    const QSize pixels = (imageRect_.size() * devicePixelRatioF()).toSize();
    if (!pixels.isEmpty()) image_ = converter_.convert(*picture_, part, pixels);
}

void PaintedVideoSurface::paintEvent(QPaintEvent* event) {
    if (changed_) convert();
    QPainter painter(this);
    if (image_.isNull()) return painter.fillRect(event->rect(), Qt::black);
    for (const QRect& bar : event->region().subtracted(imageRect_.toRect())) painter.fillRect(bar, Qt::black);
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    painter.drawImage(imageRect_.toRect(), image_);
}
