/*
 * Small controls that keep a little state and paint themselves from it. Switch and segments take
 * touches and keys: a change by the user goes through toggle() or tap(), which change the state
 * first and then emit, while setOn() and setSelected() change it silently. Both slide by animating
 * place_, which only painting reads; on_ and selected_ hold the new value at once. The spinner and
 * the image view keep finished pixmaps, so that a repaint is mostly a copy.
 */
#include "platform/ui/controls/controls.h"

#include <QAccessible>
#include <QKeyEvent>
#include <QPainter>
#include <QPixmapCache>

#include "platform/ui/animation.h"
#include "platform/ui/held_key.h"

namespace {

constexpr int switchWidth = 48, switchHeight = 28;
constexpr int segmentHeight = 36;
constexpr int spinnerInterval = 40, spinnerSteps = 22;

// Each step is drawn only once: Qt wakes several threads for every curve.
QPixmap spinnerPicture(int side, double scale, const QColor& color, int step) {
    // Everything that changes the pixels has to be in the key, or a spinner of another colour or
    // screen scale would get the wrong picture.
    const QString key = QStringLiteral("spinner %1 %2 %3 %4").arg(side).arg(scale).arg(color.rgba()).arg(step);
    QPixmap picture;
    // Without room the picture stays null, and drawing that does nothing.
    if (side <= 0 || QPixmapCache::find(key, &picture)) return picture;
    picture = QPixmap(QSize(side, side) * scale);
    // From here on the painter counts in points, though the pixmap holds side * scale pixels.
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const double thickness = std::max(2.0, side / 10.0);
    // Moved in by half the pen, so the stroke isn't cut off at the edges. A side of 20 gives a pen
    // of 2, a side of 40 one of 4.
    const QRectF circle(thickness / 2, thickness / 2, side - thickness, side - thickness);
    QColor rest = color;
    rest.setAlphaF(color.alphaF() * 0.2F);
    painter.setPen(QPen(rest, thickness));
    painter.drawEllipse(circle);
    painter.setPen(QPen(color, thickness, Qt::SolidLine, Qt::RoundCap));
    // Qt counts in sixteenths of a degree, anticlockwise from three o'clock. Step 0 starts at the
    // top, and subtracting turns it clockwise: step 11 of 22 starts at 90 - 180 = -90 degrees, the
    // bottom.
    painter.drawArc(circle, 90 * 16 - 360 * 16 * step / spinnerSteps, 100 * 16);
    // The painter has to let go of the pixmap before the cache and the caller share it.
    painter.end();
    QPixmapCache::insert(key, picture);
    return picture;
}

void paintFocus(QPainter& painter, const QWidget* widget, const QRectF& shape, double radius) {
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(widget), 2));
    // The ring lies outside `shape` and reaches 3 beyond it with its pen, so callers must leave
    // that much room within the widget.
    painter.drawRoundedRect(shape.adjusted(-2, -2, 2, 2), radius + 2, radius + 2);
}

QColor mix(const QColor& a, const QColor& b, double part) {
    // Part 0 gives `a` and part 1 gives `b`; from 100 to 200 a part of 0.35 gives 135.
    auto between = [part](int from, int to) { return int(std::lround(from + (to - from) * part)); };
    return {between(a.red(), b.red()), between(a.green(), b.green()), between(a.blue(), b.blue()),
            between(a.alpha(), b.alpha())};
}

}  // namespace

SwitchControl::SwitchControl(QWidget* parent) : View(parent) {
    setFocusPolicy(Qt::TabFocus);
}

QSize SwitchControl::sizeHint() const {
    // The 8 extra leave 4 on each side of the track, enough for the focus ring.
    return {switchWidth + 8, measure::touch};
}

void SwitchControl::slideTo(bool on) {
    on_ = on;
    QAccessible::State changed;
    // This marks which state has changed, not its new value; on_ is set before, so that whoever
    // asks now gets the new one.
    changed.checked = true;
    QAccessibleStateChangeEvent event(this, changed);
    QAccessible::updateAccessibility(&event);
    // Starts where the knob is now, so turning back halfway doesn't make it jump.
    const double from = place_, to = on ? 1 : 0;
    animation::run(this, "knob", animation::fade, [=, this](double part) {
        place_ = from + (to - from) * part;
        update();
    });
}

void SwitchControl::setOn(bool on) {
    if (on_ != on) slideTo(on);
}

void SwitchControl::toggle() {
    if (!isEnabled()) return;
    slideTo(!on_);
    emit toggled(on_);
}

// Nothing follows the finger on its way; touchesEnded() judges the whole stroke from its start and
// end.
void SwitchControl::touchesBegan(const TouchEvent&) {}

void SwitchControl::touchesMoved(const TouchEvent&) {}

void SwitchControl::touchesEnded(const TouchEvent& event) {
    const Touch& finger = event.touches.first();
    const double way = finger.position.x() - finger.start.x();
    // A tap, or a stroke towards the other end.
    if (finger.tapCount > 0 || (std::abs(way) > 10 && (way > 0) != on_)) toggle();
}

void SwitchControl::touchesCancelled(const TouchEvent&) {}

void SwitchControl::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        if (!isHeld(event)) toggle();
    } else {
        event->ignore();
    }
}

void SwitchControl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    if (!isEnabled()) painter.setOpacity(0.4);
    const QRectF track((width() - switchWidth) / 2.0, (height() - switchHeight) / 2.0, switchWidth, switchHeight);
    // The knob and the empty track differ enough from the row in every theme.
    const QColor off = mix(ThemeColor(ColorRole::Line).in(this), ThemeColor(ColorRole::Secondary).in(this), 0.35);
    painter.setBrush(mix(off, ThemeColor(ColorRole::Accent).in(this), place_));
    painter.drawRoundedRect(track, switchHeight / 2.0, switchHeight / 2.0);
    const double side = switchHeight - 6;
    painter.setBrush(Qt::white);
    // The knob is 22 wide and travels 48 - 28 = 20: its left edge goes from 3 to 23, which leaves
    // 3 free at either end.
    painter.drawEllipse(QRectF(track.x() + 3 + (switchWidth - switchHeight) * place_, track.y() + 3, side, side));
    if (showsFocus()) paintFocus(painter, this, track, switchHeight / 2.0);
}

SegmentedControl::SegmentedControl(const QStringList& titles, QWidget* parent) : View(parent), titles_(titles) {
    setFocusPolicy(Qt::TabFocus);
    setFont(themeFont(13, QFont::Medium));
}

QSize SegmentedControl::sizeHint() const {
    return {std::max<int>(1, count()) * 80, segmentHeight};
}

void SegmentedControl::setTitles(const QStringList& titles) {
    if (titles_ == titles) return;
    titles_ = titles;
    update();
}

void SegmentedControl::setTitle(int index, const QString& title) {
    if (titles_.value(index) == title || index >= count()) return;
    titles_[index] = title;
    update();
}

void SegmentedControl::setAccessibleTitle(int index, const QString& name, const QString& hint) {
    accessibleTitles_[index] = {name, hint};
}

QString SegmentedControl::accessibleTitle(int index) const {
    const QString name = accessibleTitles_.value(index).first;
    return name.isEmpty() ? titles_.value(index) : name;
}

QString SegmentedControl::accessibleHint(int index) const {
    return accessibleTitles_.value(index).second;
}

void SegmentedControl::setSelected(int index) {
    if (selected_ == index) return;
    // Coming from no selection, the mark appears in its place instead of sliding in. This also
    // passes over the -1 towards which place_ ran when the selection was cleared.
    const double from = selected_ < 0 ? index : place_;
    selected_ = index;
    setAccessibleDescription(titles_.value(index));
    animation::run(this, "selection", animation::fade, [=, this](double part) {
        place_ = from + (index - from) * part;
        update();
    });
}

void SegmentedControl::tap(int index) {
    // Callers rely on this check: indexAt() gives -1 for a miss, and the arrow keys step past
    // either end without looking. So the selection stops at the ends and doesn't wrap round.
    if (!isEnabled() || index < 0 || index >= count()) return;
    setSelected(index);
    emit tapped(index);
}

QRect SegmentedControl::segmentRect(int index) const {
    if (count() == 0) return {};
    // Each left edge is computed from the whole width, so rounding leaves no gaps: 100 for three
    // segments gives the edges 0, 33, 66 and 100, and widths of 33, 33 and 34.
    const int left = width() * index / count();
    return {left, 0, width() * (index + 1) / count() - left, height()};
}

int SegmentedControl::indexAt(QPointF position) const {
    for (int index = 0; index < count(); ++index) {
        // Low as it is, a finger may miss it a little.
        if (segmentRect(index).adjusted(0, -8, 0, 8).contains(position.toPoint())) return index;
    }
    return -1;
}

void SegmentedControl::touchesBegan(const TouchEvent& event) {
    pressed_ = indexAt(event.touches.first().in(this));
    update();
}

void SegmentedControl::touchesMoved(const TouchEvent& event) {
    // The finger may slide to another segment before lifting; off them all this becomes -1 and
    // lifting selects nothing.
    pressed_ = indexAt(event.touches.first().in(this));
    update();
}

void SegmentedControl::touchesEnded(const TouchEvent&) {
    // Cleared before tap(), so that a slot on tapped() finds no segment pressed.
    const int index = std::exchange(pressed_, -1);
    update();
    tap(index);
}

void SegmentedControl::touchesCancelled(const TouchEvent&) {
    pressed_ = -1;
    update();
}

void SegmentedControl::keyPressEvent(QKeyEvent* event) {
    switch (event->key()) {
        case Qt::Key_Left:
            tap(selected_ - 1);
            break;
        case Qt::Key_Right:
            tap(selected_ + 1);
            break;
        case Qt::Key_Space:
        case Qt::Key_Return:
            // The selection stays as it is, but tapped() is emitted once more.
            tap(selected_);
            break;
        default:
            event->ignore();
    }
}

void SegmentedControl::paintEvent(QPaintEvent*) {
    if (count() == 0) return;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    if (!isEnabled()) painter.setOpacity(0.5);
    const QColor raised = ThemeColor(ColorRole::Raised).in(this), text = ThemeColor(ColorRole::Text).in(this);
    const QRectF shape = rect();
    painter.setBrush(raised);
    painter.drawRoundedRect(shape, measure::radius, measure::radius);
    const double segment = double(width()) / count();
    if (selected_ >= 0) {
        painter.setBrush(mix(raised, text, 0.12));
        // Uses the fraction in place_, not segmentRect(), because the mark may be between two
        // segments.
        const QRectF chosen(segment * place_, 0, segment, height());
        painter.drawRoundedRect(chosen.adjusted(3, 3, -3, -3), measure::radius - 3, measure::radius - 3);
    }
    painter.setFont(font());
    const QFontMetrics metrics(font());
    for (int index = 0; index < count(); ++index) {
        const bool strong = index == selected_ || index == pressed_;
        painter.setPen(strong ? text : ThemeColor(ColorRole::Secondary).in(this));
        const QRect place = segmentRect(index);
        painter.drawText(place, Qt::AlignCenter, metrics.elidedText(titles_[index], Qt::ElideRight, place.width() - 8));
    }
    if (showsFocus()) paintFocus(painter, this, shape.adjusted(3, 3, -3, -3), measure::radius - 3);
}

ProgressBar::ProgressBar(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

QSize ProgressBar::sizeHint() const {
    return {120, 3};
}

void ProgressBar::setValue(double value) {
    // NaN would pass through clamp() and never equal the old value, so each call would repaint; a
    // 0 / 0 from an unknown total counts as 0 instead.
    value = std::isfinite(value) ? std::clamp(value, 0.0, 1.0) : 0;
    if (value_ == value) return;
    value_ = value;
    // Cut off, not rounded: 0.996 reads as 99 %, and 100 % appears only at the very end.
    setAccessibleDescription(QStringLiteral("%1 %").arg(int(value * 100)));
    update();
}

void ProgressBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    const double thickness = std::min(height(), 4);
    QRectF bar(0, (height() - thickness) / 2, width(), thickness);
    painter.setBrush(ThemeColor(ColorRole::Line).in(this));
    painter.drawRoundedRect(bar, thickness / 2, thickness / 2);
    if (value_ <= 0) return;
    // Never narrower than it is thick, or the round ends would collapse: at 120 by 3 a value of
    // 0.01 would be 1.2 wide and is drawn 3 wide.
    bar.setWidth(std::max(thickness, bar.width() * value_));
    painter.setBrush(ThemeColor(ColorRole::Accent).in(this));
    painter.drawRoundedRect(bar, thickness / 2, thickness / 2);
}

ActivityIndicator::ActivityIndicator(Size size, QWidget* parent) : View(parent), size_(size) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    // Hidden explicitly, so that showing the parent doesn't show it too; only start() does.
    hide();
}

QSize ActivityIndicator::sizeHint() const {
    return {int(size_), int(size_)};
}

void ActivityIndicator::start() {
    running_ = true;
    show();
}

void ActivityIndicator::stop() {
    running_ = false;
    hide();
}

void ActivityIndicator::setColor(const ThemeColor& color) {
    color_ = color;
    update();
}

void ActivityIndicator::showEvent(QShowEvent*) {
    // The timer hangs on visibility, not on start() and stop(): when a parent is hidden the ticks
    // end too, while running_ stays true, and they resume when it is shown again.
    timer_.start(spinnerInterval, Qt::PreciseTimer, this);  // over a film each step composes the whole window anew
    clock_.start();
}

void ActivityIndicator::hideEvent(QHideEvent*) {
    timer_.stop();
}

void ActivityIndicator::timerEvent(QTimerEvent*) {
    update();
}

void ActivityIndicator::paintEvent(QPaintEvent*) {
    const int side = std::min({width(), height(), int(size_)});
    // Taken from the time passed, not from counted ticks, so late ticks skip steps instead of
    // slowing the turn. One turn takes 22 * 40 = 880 ms.
    const int step = clock_.isValid() ? int(clock_.elapsed() / spinnerInterval % spinnerSteps) : 0;
    QPainter(this).drawPixmap((width() - side) / 2, (height() - side) / 2,
                              spinnerPicture(side, devicePixelRatioF(), color_.in(this), step));
}

ImageView::ImageView(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

void ImageView::setImage(const QImage& image) {
    image_ = image;
    icon_ = {};
    // paintEvent() compares only sizes, so without this a new image of the same size would show
    // the old pixels.
    scaled_ = {};
    updateGeometry();
    update();
}

void ImageView::setIcon(const Icon& icon, const ThemeColor& color) {
    icon_ = icon;
    color_ = color;
    image_ = {};
    scaled_ = {};
    update();
}

void ImageView::setFit(ImageFit fit) {
    fit_ = fit;
    scaled_ = {};
    update();
}

QSize ImageView::sizeHint() const {
    return image_.isNull() ? QSize(measure::icon, measure::icon) : image_.deviceIndependentSize().toSize();
}

void ImageView::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    if (!icon_.isNull()) icon_.paint(painter, rect(), color_.in(this));
    if (image_.isNull() || width() <= 0 || height() <= 0) return;

    const double ratio = devicePixelRatioF();
    const QSizeF own = image_.deviceIndependentSize();
    QSizeF size = own;
    // An image of 400 by 200 in a view of 100 by 100 becomes 100 by 50 with Fit, 200 by 100 with
    // Fill, 100 by 100 with Stretch, and stays as it is with Centre.
    switch (fit_) {
        case ImageFit::Fit:
            size.scale(this->size(), Qt::KeepAspectRatio);
            break;
        case ImageFit::Fill:
            size.scale(this->size(), Qt::KeepAspectRatioByExpanding);
            break;
        case ImageFit::Stretch:
            size = this->size();
            break;
        case ImageFit::Centre:
            break;
    }
    const QSize pixels = (size * ratio).toSize();
    // Scaled again only when the size in device pixels changes, which also covers a move to a
    // screen with another ratio.
    if (scaled_.size() != pixels) {
        scaled_ = QPixmap::fromImage(image_.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }
    QRectF place(QPointF(), size);
    place.moveCenter(QRectF(rect()).center());
    if (cornerRadius() > 0) {
        painter.setRenderHint(QPainter::Antialiasing);
        // Rounds the part that can be seen: the corners of the view when the image overflows it,
        // those of the image when it is smaller.
        const QRectF shape = place & QRectF(rect());
        QBrush brush(scaled_);
        // A brush lays its texture from the widget's origin at one pixel per point, so it has to
        // be moved to the image and shrunk by the ratio.
        brush.setTransform(QTransform::fromTranslate(place.x(), place.y()).scale(1 / ratio, 1 / ratio));
        painter.setBrush(brush);
        painter.setPen(Qt::NoPen);
        painter.drawRoundedRect(shape, cornerRadius(), cornerRadius());
    } else {
        painter.drawPixmap(place, scaled_, scaled_.rect());
    }
}

Separator::Separator(QWidget* parent) : View(parent) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setBackground(ColorRole::Line);
}

QSize Separator::sizeHint() const {
    return {1, 1};
}
