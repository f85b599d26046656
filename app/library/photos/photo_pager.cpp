/*
 * Shows a row of photos, of which the scroll offset selects the middle one. Scrolling, moveTo()
 * and a new layout all lead to setCenterIndex(), which resets the zoom and so reaches
 * loadImages(); this tells the cache what is needed, and the cache's signal brings showImages()
 * and a repaint. Pinches and double taps go through setZoom(), which puts the zoom view over the
 * pages and stops paging while it is above 1. Changes of the locks come in through
 * leaveOutLocked().
 */
#include "app/library/photos/photo_pager.h"

#include <QPainter>
#include <QWheelEvent>
#include <cmath>

#include "app/library/photos/photo_zoom_view.h"
#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/touch/gestures.h"

namespace {

constexpr int gap = 24;  // between pages
constexpr double tapZoom = 2.5;
constexpr double leastZoom = 1.1;  // to stay: a picture that seems to fit has to turn like a page
constexpr int secondTapWithin = 250, spinnerAfter = 300, lastStepWithin = 300;  // milliseconds

// Takes two fingers as soon as they are down; else the first of them to move would turn the page. One that already
// drags the picture, or has stopped it, is joined by the second.
class EagerPinch : public PinchRecognizer {
  public:
    using PinchRecognizer::PinchRecognizer;

  protected:
    void began(const TouchEvent& event) override {
        PinchRecognizer::began(event);
        if (event.all.size() == 2) begin(event);
    }
    bool outranks(const GestureRecognizer& owner) const override {
        // Lets the pinch take over from a recognizer of the pager itself or of a view inside it,
        // such as the zoom view.
        return owner.view() == view() || view()->isAncestorOf(owner.view());
    }
};

}  // namespace

PhotoPager::PhotoPager(PhotoList& source, const FolderPass& pass, QWidget* parent)
    : ScrollView(parent),
      source_(source),
      unlocked_(
          [this] {
              leaveOutLocked();
              loadImages();
          },
          pass),
      zoomView_(new PhotoZoomView(this)),
      busy_(new ActivityIndicator(ActivityIndicator::Size::Large, this)) {
    setAxes(Qt::Horizontal);
    setPaging(true);
    setFocusPolicy(Qt::NoFocus);
    setAttribute(Qt::WA_OpaquePaintEvent);
    zoomView_->hide();
    busy_->hide();
    connect(zoomView_, &ScrollView::dragBegan, this, &ScrollView::dragBegan);
    connect(&cache_, &PhotoCache::loaded, this, &PhotoPager::showImages);
    // The number of photos may have changed, and with it the width of the content and the nearest
    // valid index.
    connect(&source_, &PhotoList::loadFinished, this, [this] { moveTo(centerIndex_); });

    auto* pinch = new EagerPinch(this);
    connect(pinch, &PinchRecognizer::pinchBegan, this, [this](QPointF centre) {
        animation::stop(this, "zoom");
        delayed_.cancel("fit");
        zoomAtPinch_ = zoom();
        // Remembers which spot of the picture lies between the fingers; each later step puts it
        // back under their centre.
        pinchedPlace_ = zoomView_->placeAt(centre);
    });
    connect(pinch, &PinchRecognizer::pinched, this,
            [this](double scale, QPointF centre) { setZoom(zoomAtPinch_ * scale, pinchedPlace_, centre); });
    // Touchpads and wheels pinch in many small steps.
    connect(pinch, &PinchRecognizer::pinchEnded, this, [this] {
        // Each of those steps may end as a pinch of its own, so the return to 1 waits, and the
        // next pinch cancels it. A zoom of 1.05 goes back after 300 milliseconds, one of 1.1
        // stays.
        if (zoom() > 1 && zoom() < leastZoom) delayed_.after(lastStepWithin, "fit", [this] { zoomTo(1, {}); });
    });
}

// Pages

QString PhotoPager::addressAt(int index) const {
    const PhotoItem* photo = source_.photoAt(index);
    if (!photo) return {};
    const QString address = photo->urlFor(PhotoItem::Version::large);
    return unlocked_.has(PhotoCache::pathOf(address)) ? address : QString();
}

std::optional<PictureFile> PhotoPager::centerFile() const {
    const QString address = addressAt(centerIndex_);
    return address.isEmpty() ? std::nullopt : cache_.file(address);
}

// What is seen stays where it is.
void PhotoPager::leaveOutLocked() {
    constexpr int restsSoon = 500;
    // Removing pages shifts the others, so it waits until the view rests and isn't zoomed.
    if (isDragging() || isMoving() || zoom() > 1)
        return delayed_.after(restsSoon, "leave out", [this] { leaveOutLocked(); });
    const int count = source_.photoCount();
    int center = centerIndex_;
    // Going backwards keeps the indexes still to be visited valid. With the middle at 5 and locked
    // photos at 2 and 6, both go and the middle becomes 4. If the middle one itself goes, its
    // successor takes its index.
    for (int index = source_.lastPhoto(); index >= 0; index--) {
        const PhotoItem* photo = source_.photoAt(index);
        if (!photo || !unlocked_.lacks(PhotoCache::pathOf(photo->url))) continue;
        source_.remove(index);
        if (index < center) center--;
    }
    if (source_.photoCount() < count) moveTo(center);
}

void PhotoPager::moveTo(int index) {
    // Without photos the inner bound is -1, and the outer one makes it 0.
    index = std::max(0, std::min(index, source_.photoCount() - 1));
    // While this is empty, offsetChanged() only repaints. Otherwise the old offset, read against
    // the new content, could select another photo.
    pageSize_ = {};  // the offset says nothing until it is set
    setCenterIndex(index);
    setContentSize({double(source_.photoCount()) * width(), double(height())});
    setOffset({double(index) * width(), 0});
    pageSize_ = size();
}

void PhotoPager::layoutChildren() {
    if (size() == pageSize_) return;
    zoomView_->setGeometry(rect());
    busy_->setGeometry(QRect(rect().center() - QPoint(20, 20), QSize(40, 40)));
    moveTo(centerIndex_);
}

// Only now has it the size that pictures are needed in.
void PhotoPager::showEvent(QShowEvent* event) {
    ScrollView::showEvent(event);
    loadImages();
}

void PhotoPager::offsetChanged() {
    update();
    if (size() != pageSize_ || pageSize_.isEmpty()) return;
    // The middle changes at half a page: at a width of 800, offset 1199 still gives 1 and 1200
    // gives 2.
    const int index = std::max(0, std::min(qRound(offset().x() / width()), source_.photoCount() - 1));
    if (index != centerIndex_) setCenterIndex(index);
}

void PhotoPager::setCenterIndex(int index) {
    // Only a step to the photo just before counts as backwards. Jumps count as forwards, also the
    // one from the last photo to the first.
    if (index != centerIndex_) direction_ = index == centerIndex_ - 1 ? -1 : 1;
    centerIndex_ = index;
    animation::stop(this, "zoom");
    setZoom(1);
    emit moved();
}

void PhotoPager::loadImages() {
    QStringList addresses;
    const int count = source_.photoCount();
    // The order is that of urgency: this photo, the next in the direction of travel, the one
    // behind, then the second next. Of 10 photos at index 9, going forwards, these are 9, 0, 8 and
    // 1. Before the first photo the index is negative, which gives an empty address that is left
    // out.
    for (const int step : {0, 1, -1, 2}) {
        // Slide shows go on with the first photo after the last.
        const QString address = addressAt((centerIndex_ + step * direction_) % std::max(count, 1));
        if (!address.isEmpty()) addresses.append(address);
    }
    if (isVisible()) cache_.want(addresses, size() * devicePixelRatioF(), zoom() > 1);
    showImages();
}

void PhotoPager::showImages() {
    const std::optional<QImage> image = centerImage();
    zoomView_->setImage(image.value_or(QImage()));
    // A null image counts as an answer too: the spinner ends and paintEvent() draws the
    // placeholder.
    if (image) {
        delayed_.cancel("busy");
        // Calls that come while the delay is running must not start it anew, or the spinner might
        // never show.
        busy_->stop();
    } else if (!delayed_.isPending("busy")) {
        delayed_.after(spinnerAfter, "busy", [this] { busy_->start(); });
    }
    update();
}

void PhotoPager::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    // The widget is declared opaque, so every pixel has to be painted here.
    painter.fillRect(rect(), Qt::black);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    for (int index = centerIndex_ - 1; index <= centerIndex_ + 1; index++) {
        // The offset counts pages without the gap, which is added only in drawing. At a width of
        // 800 and an offset of 400, page 0 ends at 388 and page 1 starts at 412.
        const QRectF page(QPointF((index - offset().x() / width()) * (width() + gap), 0), size());
        const std::optional<QImage> image = imageAt(index);
        if (!image || !page.intersects(rect())) continue;
        if (image->isNull()) {
            paintPlaceholder(painter, page, cache_.failure(addressAt(index)));
        } else {
            painter.drawImage(fittedInto(*image, page, devicePixelRatioF()), *image);
        }
    }
}

void PhotoPager::paintPlaceholder(QPainter& painter, const QRectF& page, const Failure& failure) {
    constexpr int side = 64;
    const QColor color = Palette().secondary;
    Icon("picture").paint(painter, QRectF(page.center() - QPointF(side / 2, side), QSizeF(side, side)), color);
    painter.setPen(color);
    painter.setFont(themeFont(TextStyle::Row));
    painter.drawText(page.adjusted(measure::margin, page.height() / 2 + measure::margin, -measure::margin, 0),
                     Qt::AlignHCenter | Qt::TextWordWrap,
                     failure.empty() ? localized("This picture can't be shown.") : localized(failure));
}

// Zoom

double PhotoPager::zoom() const {
    return zoomView_->zoom();
}

void PhotoPager::setZoom(double zoom, QPointF place, QPointF point) {
    const bool hasPicture = !centerImage().value_or(QImage()).isNull();
    // Without a picture the zoom stays 1, so the placeholder can't be enlarged and paging goes on
    // working.
    zoomView_->setZoom(hasPicture ? zoom : 1, place, point);
    zoomView_->setVisible(this->zoom() > 1);
    setScrollEnabled(this->zoom() == 1);
    // Passing 1 changes whether a close-up is needed.
    loadImages();
}

void PhotoPager::zoomTo(double zoom, QPointF around) {
    delayed_.cancel("fit");
    animation::run(this, "zoom", animation::slide,
                   [=, this, from = this->zoom(), place = zoomView_->placeAt(around)](double part) {
                       setZoom(std::lerp(from, zoom, part), place, around);
                   });
}

void PhotoPager::touchesEnded(const TouchEvent& event) {
    const Touch& finger = event.touches.first();
    if (event.all.size() > 1 || finger.tapCount == 0) return;
    // A single tap is reported only after 250 milliseconds, so that a second one can still cancel
    // it and zoom instead.
    if (finger.tapCount == 1) return delayed_.after(secondTapWithin, "tap", [this] { emit tapped(); });
    delayed_.cancel("tap");
    zoomTo(zoom() > 1 ? 1 : std::max(tapZoom, zoomView_->fillingZoom()), finger.in(this));
}

// One photo for each notch of a wheel, and for each swipe on a trackpad, however far it goes. Wayland says where a
// swipe begins. X11 doesn't, and tells of both alike, but a trackpad hardly ever moves by whole notches.
void PhotoPager::wheelEvent(QWheelEvent* event) {
    constexpr int notch = 120;
    constexpr quint64 swipesApart = 100;  // milliseconds
    if (zoom() > 1) return;
    const int angle = event->angleDelta().x() + event->angleDelta().y();
    const Qt::ScrollPhase phase = event->phase();
    // The time since the previous wheel event, of whatever kind.
    const quint64 rested = event->timestamp() - std::exchange(wheelTurned_, event->timestamp());
    // Without phases, a rest of more than 100 milliseconds separates two swipes.
    if (phase == Qt::NoScrollPhase ? rested > swipesApart : phase == Qt::ScrollBegin) isSwipe_ = hasStepped_ = false;
    // Scroll phases, or pixel distances with an angle that isn't a whole number of notches, are
    // taken as a trackpad.
    if (phase != Qt::NoScrollPhase || (!event->pixelDelta().isNull() && angle % notch != 0)) isSwipe_ = true;
    if (isSwipe_ && hasStepped_) return;
    wheelAngle_ += angle;
    // Small turns add up: four of 30 make one step. A swipe of -50, -50 and -50 steps forwards
    // once at -150, and what follows is ignored until the next swipe begins.
    if (std::abs(wheelAngle_) < notch) return;
    hasStepped_ = true;
    emit steppedBy(std::exchange(wheelAngle_, 0) < 0 ? 1 : -1);
}
