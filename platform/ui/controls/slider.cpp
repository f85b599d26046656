#include "platform/ui/controls/slider.h"

#include <QAccessible>
#include <QKeyEvent>
#include <QPainter>
#include <algorithm>

namespace {

constexpr double knob = 20;

struct ScrubStep {
    double distance, rate;
};
constexpr ScrubStep scrubSteps[] = {{50, 1}, {100, 0.5}, {150, 0.25}, {200, 0.1}};
constexpr double finest = 0.05;

}  // namespace

Slider::Slider(QWidget* parent) : View(parent) {
    setFocusPolicy(Qt::TabFocus);
}

QSize Slider::sizeHint() const {
    return {160, measure::touch};
}

void Slider::setRange(double minimum, double maximum) {
    minimum_ = minimum;
    maximum_ = std::max(minimum, maximum);
    setValue(value_);
    update();
}

void Slider::setValue(double value) {
    value = std::isfinite(value) ? std::clamp(value, minimum_, maximum_) : minimum_;
    if (value_ == value) return;
    value_ = value;
    update();
}

void Slider::setStep(double step) {
    step_ = step;
}

void Slider::setTrackColor(const ThemeColor& color) {
    trackColor_ = color;
    update();
}

double Slider::rateAt(double) const {
    return 1;
}

QRectF Slider::track() const {
    return {knob / 2, height() / 2.0, std::max(1.0, width() - knob), 0};
}

void Slider::moveTo(double value) {
    const double before = value_;
    setValue(value);
    if (value_ == before) return;
    QAccessibleValueChangeEvent event(this, value_);
    QAccessible::updateAccessibility(&event);
    emit moved(value_);
}

void Slider::touchesBegan(const TouchEvent& event) {
    if (held_) return;
    held_ = true;
    const Touch finger = event.touches.first();
    finger_ = finger.id;
    last_ = finger.in(this);
    const QPointer<Slider> alive = this;
    emit pressed();
    if (!alive) return;
    const double range = maximum_ - minimum_;
    const double knobAt = track().left() + (range > 0 ? (value_ - minimum_) / range : 0) * track().width();
    // On the knob it starts from where it is; elsewhere the knob comes to the finger. That is wider than a knob, but a
    // mouse means what it points at.
    if (std::abs(last_.x() - knobAt) > (finger.isMouse() ? knob / 2 : knob)) {
        moveTo(minimum_ + (last_.x() - track().left()) / track().width() * range);
    }
    dragged_ = value_;
    update();
}

std::optional<Touch> Slider::holder(const TouchEvent& event) const {
    const auto finger = std::ranges::find(event.touches, finger_, &Touch::id);
    return held_ && finger != event.touches.end() ? std::optional(*finger) : std::nullopt;
}

void Slider::touchesMoved(const TouchEvent& event) {
    const std::optional<Touch> finger = holder(event);
    if (!finger) return;
    const QPointF now = finger->in(this);
    const double rate = rateAt(std::abs(now.y() - height() / 2.0));
    dragged_ += (now.x() - last_.x()) / track().width() * (maximum_ - minimum_) * rate;
    last_ = now;
    moveTo(dragged_);
}

void Slider::touchesEnded(const TouchEvent& event) {
    const std::optional<Touch> finger = holder(event);
    if (!finger) return;
    held_ = false;
    update();
    emit released(rect().contains(finger->in(this).toPoint()));
}

void Slider::touchesCancelled(const TouchEvent& event) {
    if (!holder(event)) return;
    held_ = false;
    update();
    emit released(false);
}

void Slider::keyPressEvent(QKeyEvent* event) {
    const double step = step_ > 0 ? step_ : (maximum_ - minimum_) / 20;
    double target = value_;
    switch (event->key()) {
        case Qt::Key_Left:
        case Qt::Key_Down:
            target -= step;
            break;
        case Qt::Key_Right:
        case Qt::Key_Up:
            target += step;
            break;
        case Qt::Key_Home:
            target = minimum_;
            break;
        case Qt::Key_End:
            target = maximum_;
            break;
        default:
            event->ignore();
            return;
    }
    choose(target);
}

void Slider::choose(double value) {
    if (held_ || !isEnabled()) return;
    const QPointer<Slider> alive = this;
    held_ = true;
    emit pressed();
    if (alive) moveTo(value);
    if (!alive) return;
    held_ = false;
    emit released(true);
}

void Slider::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    if (!isEnabled()) painter.setOpacity(0.4);
    const double thickness = 4, radius = thickness / 2;
    const double range = maximum_ - minimum_;
    const double part = range > 0 ? (value_ - minimum_) / range : 0;
    const double x = track().left() + part * track().width();
    QRectF bar(0, height() / 2.0 - radius, width(), thickness);
    QColor rest = ThemeColor(ColorRole::Text).in(this);
    rest.setAlphaF(0.25F);
    painter.setBrush(rest);
    painter.drawRoundedRect(bar, radius, radius);
    painter.setBrush(trackColor_.in(this));
    bar.setRight(x);
    painter.drawRoundedRect(bar, radius, radius);
    const double size = held_ ? knob + 4 : knob;
    painter.setBrush(Qt::white);
    painter.setPen(QPen(QColor(0, 0, 0, 40), 1));  // seen on white, too
    painter.drawEllipse(QPointF(x, height() / 2.0), size / 2, size / 2);
    if (showsFocus()) {
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(this), 2));
        painter.drawEllipse(QPointF(x, height() / 2.0), size / 2 + 2, size / 2 + 2);
    }
}

ScrubSlider::ScrubSlider(QWidget* parent) : Slider(parent) {}

double ScrubSlider::rateAt(double distance) const {
    for (const ScrubStep& step : scrubSteps) {
        if (distance < step.distance) return step.rate;
    }
    return finest;
}

void ScrubSlider::setRate(double rate) {
    if (rate_ == rate) return;
    rate_ = rate;
    emit rateChanged(rate);
}

void ScrubSlider::touchesBegan(const TouchEvent& event) {
    if (!isHeld()) setRate(1);
    Slider::touchesBegan(event);
}

void ScrubSlider::touchesMoved(const TouchEvent& event) {
    if (const auto finger = holder(event)) setRate(rateAt(std::abs(finger->in(this).y() - height() / 2.0)));
    Slider::touchesMoved(event);
}
