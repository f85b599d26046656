#include "app/library/photos/photo_zoom_view.h"

#include <QPainter>

namespace {

constexpr double mostZoom = 8;

}  // namespace

QRectF fittedInto(const QImage& image, const QRectF& room, double pixelRatio) {
    const QSize all = (room.size() * pixelRatio).toSize();
    QSize size = image.size().scaled(all, Qt::KeepAspectRatio);
    if (size.width() - image.width() <= 2 && size.width() >= image.width()) size = image.size();
    const QPoint corner = (room.topLeft() * pixelRatio).toPoint() +
                          QPoint((all.width() - size.width()) / 2, (all.height() - size.height()) / 2);
    return {QPointF(corner) / pixelRatio, QSizeF(size) / pixelRatio};
}

PhotoZoomView::PhotoZoomView(QWidget* parent) : ScrollView(parent) {
    setAxes(Qt::Horizontal | Qt::Vertical);
    setFocusPolicy(Qt::NoFocus);
    setAttribute(Qt::WA_OpaquePaintEvent);
}

void PhotoZoomView::setImage(const QImage& image) {
    image_ = image;
    update();
}

double PhotoZoomView::fillingZoom() const {
    const QSizeF fitted = QSizeF(image_.size()).scaled(size(), Qt::KeepAspectRatio);
    return fitted.isEmpty() ? 1 : std::max(width() / fitted.width(), height() / fitted.height());
}

QRectF PhotoZoomView::pictureRect() const {
    const QSizeF picture = QSizeF(image_.size()).scaled(size(), Qt::KeepAspectRatio) * zoom_;
    const QSizeF margin = (picture.expandedTo(size()) - picture) / 2;
    return {QPointF(margin.width(), margin.height()) - offset(), picture};
}

QPointF PhotoZoomView::placeAt(QPointF point) const {
    const QRectF picture = pictureRect();
    if (picture.isEmpty()) return {};
    const QPointF way = point - picture.topLeft();
    return {way.x() / picture.width(), way.y() / picture.height()};
}

void PhotoZoomView::setZoom(double zoom, QPointF place, QPointF point) {
    zoom_ = std::clamp(zoom, 1.0, std::max(mostZoom, fillingZoom()));
    const QRectF picture = pictureRect();
    setContentSize(picture.size());
    const QPointF inPicture(place.x() * picture.width(), place.y() * picture.height());
    setOffset(picture.topLeft() + offset() + inPicture - point);
    update();
}

void PhotoZoomView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // Only what is seen: a long picture goes further than a painter can count.
    const QRectF picture = pictureRect(), seen = picture & QRectF(rect());
    const double detail = image_.width() / std::max(1.0, picture.width());
    painter.drawImage(seen, image_, QRectF((seen.topLeft() - picture.topLeft()) * detail, seen.size() * detail));
}
