#pragma once

#include <QImage>

#include "platform/ui/touch/scroll_view.h"

// One picture, larger than the screen, to be moved about.
class PhotoZoomView : public ScrollView {
    Q_OBJECT
  public:
    explicit PhotoZoomView(QWidget* parent);

    void setImage(const QImage& image);  // the same picture may come again with more detail
    double zoom() const { return zoom_; }
    double fillingZoom() const;  // with which it leaves no margin
    // At 1 it fits. This place in the picture comes to lie under that point of the view, as far as there is room.
    void setZoom(double zoom, QPointF place, QPointF point);
    QPointF placeAt(QPointF point) const;  // from 0 to 1 both ways

  protected:
    void offsetChanged() override { update(); }
    void paintEvent(QPaintEvent* event) override;

  private:
    QRectF pictureRect() const;  // in this view

    QImage image_;
    double zoom_ = 1;
};

// Fits the picture into the middle of `room`; whole pixels, so that one decoded for it is copied as it is.
QRectF fittedInto(const QImage& image, const QRectF& room, double pixelRatio);
