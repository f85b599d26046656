#include "app/playback/picture/player_view.h"

#include "app/playback/picture/picture_converter.h"
#include "app/playback/picture/video_surface.h"
#include "engine/base/player_bridge.h"

PlayerView::PlayerView(QWidget* parent) : View(parent), surface_(VideoSurface::create(this)) {
    setBackground(Qt::black);
}

PlayerView::~PlayerView() = default;

void PlayerView::startPictures() {
    updating_ = true;
    if (missed_) showPicture(std::exchange(missed_, nullptr));
}

void PlayerView::showPicture(std::shared_ptr<const shown_picture> picture) {
    (updating_ ? picture_ : missed_) = std::move(picture);
    if (updating_) draw();
}

void PlayerView::clearPicture() {
    picture_ = missed_ = nullptr;
    draw();
}

void PlayerView::setAspect(PictureAspect aspect) {
    aspect_ = aspect;
    draw();
}

void PlayerView::setFullScreen(bool fills) {
    fills_ = fills;
    draw();
}

QRectF PlayerView::pictureRect() const {
    if (!picture_) return {};
    const QSize pixels(picture_->width, picture_->height);
    return picturePlacement(size(), pictureShape(aspect_, picture_->aspect, pixels), fills_);
}

void PlayerView::draw() {
    surface_->showPicture(picture_, pictureRect());
}

void PlayerView::layoutChildren() {
    surface_->widget()->setGeometry(rect());
    draw();
}

QImage PlayerView::currentPicture() const {
    if (!picture_ || picture_->width <= 1 || picture_->height <= 1) return {};
    return PictureConverter().convert(*picture_, QRect(0, 0, picture_->width, picture_->height),
                                      QSize(picture_->width, picture_->height));
}
