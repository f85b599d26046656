#pragma once

#include "app/library/photos/photo_cache.h"
#include "app/library/photos/photo_list.h"
#include "app/shell/lock_watch.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/touch/scroll_view.h"

class ActivityIndicator;
class PhotoZoomView;

// Photos side by side on black, one to a page. A pinch or a double tap zooms into the one in the middle. Those of
// locked folders go without having been shown.
class PhotoPager : public ScrollView {
    Q_OBJECT
  public:
    // Starts at the first photo. The source must outlive it.
    PhotoPager(PhotoList& source, const FolderPass& pass, QWidget* parent);

    int centerIndex() const { return centerIndex_; }
    void moveTo(int index);                                                      // or the nearest that there is
    std::optional<QImage> centerImage() const { return imageAt(centerIndex_); }  // as PhotoCache::image()
    std::optional<PictureFile> centerFile() const;
    double zoom() const;

  signals:
    void moved();
    void tapped();
    void steppedBy(int step);  // the wheel asks for it

  protected:
    void layoutChildren() override;
    void showEvent(QShowEvent* event) override;
    void offsetChanged() override;
    void paintEvent(QPaintEvent* event) override;
    void touchesEnded(const TouchEvent& event) override;
    void wheelEvent(QWheelEvent* event) override;

  private:
    QString addressAt(int index) const;  // empty until it may be shown
    std::optional<QImage> imageAt(int index) const { return cache_.image(addressAt(index)); }
    void setCenterIndex(int index);
    void setZoom(double zoom, QPointF place = {}, QPointF point = {});  // as PhotoZoomView's
    void zoomTo(double zoom, QPointF around);
    void leaveOutLocked();
    void loadImages();
    void showImages();
    void paintPlaceholder(QPainter& painter, const QRectF& page, const Failure& failure);

    PhotoList& source_;
    mutable UnlockedFiles unlocked_;  // which only asks
    PhotoCache cache_;
    PhotoZoomView* zoomView_;  // covers the pages while zoomed in
    ActivityIndicator* busy_;
    DelayedCalls delayed_;
    QSize pageSize_;
    int centerIndex_ = 0;
    int direction_ = 1;   // of the last move
    int wheelAngle_ = 0;  // since the last step
    quint64 wheelTurned_ = 0;
    bool isSwipe_ = false, hasStepped_ = false;  // what the wheel has told since it last rested
    double zoomAtPinch_ = 1;
    QPointF pinchedPlace_;  // in the picture; it stays between the fingers
};
