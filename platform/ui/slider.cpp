/*
 * Turns touches and keys into a value within a range, with a variant that moves more finely the
 * further the finger is from the bar. Each new value passes through setValue(), which clamps it;
 * moveTo() adds the moved() signal for changes by the user, which direct calls of setValue() don't
 * send. A press by finger or key is framed by pressed() and released(), with m_held true in
 * between. The variant changes a drag through rateAt() alone.
 */
#include "platform/ui/slider.h"

#include <QKeyEvent>
#include <QPainter>

namespace {

constexpr double knob = 20;

struct ScrubStep {
    double distance, rate;
};
// Ascending, as rateAt() takes the first entry with a larger distance: 120 finds 150, so the value
// moves at a quarter of the finger's pace. From 200 on it is finest.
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
    m_minimum = minimum;
    m_maximum = std::max(minimum, maximum);
    // Fits the old value into the new range. The update() below is still needed: a 5 stays 5 when
    // 0 to 10 becomes 0 to 20, but its knob moves from the half to the quarter.
    setValue(m_value);
    update();
}

void Slider::setValue(double value) {
    value = std::isfinite(value) ? std::clamp(value, m_minimum, m_maximum) : m_minimum;
    if (m_value == value) return;
    m_value = value;
    update();
}

void Slider::setStep(double step) {
    m_step = step;
}

void Slider::setTrackColor(const ThemeColor& color) {
    m_trackColor = color;
    update();
}

double Slider::rateAt(double) const {
    return 1;
}

// The way of the knob's middle, half a knob short of both ends: 10 to 210 at a width of 220. It is
// at least 1 long because callers divide by its width.
QRectF Slider::track() const {
    return {knob / 2, height() / 2.0, std::max(1.0, width() - knob), 0};
}

void Slider::moveTo(double value) {
    const double before = m_value;
    setValue(value);
    if (m_value != before) emit moved(m_value);
}

void Slider::touchesBegan(const TouchEvent& event) {
    if (m_held) return;
    m_held = true;
    m_last = event.touches.first().in(this);
    // A slot of pressed() may delete the slider, so this is checked before any member is used
    // again.
    const QPointer<Slider> alive = this;
    emit pressed();
    if (!alive) return;
    const double range = m_maximum - m_minimum;
    const double knobAt = track().left() + (range > 0 ? (m_value - m_minimum) / range : 0) * track().width();
    // On the knob it starts from where it is; elsewhere the knob comes to the finger.
    if (std::abs(m_last.x() - knobAt) > knob) {
        moveTo(m_minimum + (m_last.x() - track().left()) / track().width() * range);
    }
    // Runs on unclamped during the drag: a finger that overshoots the end has to come back as far
    // before the knob leaves it.
    m_dragged = m_value;
    update();
}

void Slider::touchesMoved(const TouchEvent& event) {
    if (!m_held) return;
    const QPointF now = event.touches.first().in(this);
    const double rate = rateAt(std::abs(now.y() - height() / 2.0));
    m_dragged += (now.x() - m_last.x()) / track().width() * (m_maximum - m_minimum) * rate;
    m_last = now;
    moveTo(m_dragged);
}

void Slider::touchesEnded(const TouchEvent& event) {
    if (!std::exchange(m_held, false)) return;
    update();
    emit released(rect().contains(event.touches.first().in(this).toPoint()));
}

void Slider::touchesCancelled(const TouchEvent&) {
    if (!std::exchange(m_held, false)) return;
    update();
    emit released(false);
}

void Slider::keyPressEvent(QKeyEvent* event) {
    const double step = m_step > 0 ? m_step : (m_maximum - m_minimum) / 20;
    double target = m_value;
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
            target = m_minimum;
            break;
        case Qt::Key_End:
            target = m_maximum;
            break;
        default:
            event->ignore();
            return;
    }
    choose(target);
}

// A key press goes through the same signals as a touch. It is refused while a finger holds the
// slider, and m_held keeps slots from starting a second one inside it.
void Slider::choose(double value) {
    if (m_held || !isEnabled()) return;
    const QPointer<Slider> alive = this;
    m_held = true;
    emit pressed();
    if (alive) moveTo(value);
    if (!alive) return;
    m_held = false;
    emit released(true);
}

void Slider::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    if (!isEnabled()) painter.setOpacity(0.4);
    const double thickness = 4, radius = thickness / 2;
    const double range = m_maximum - m_minimum;
    const double part = range > 0 ? (m_value - m_minimum) / range : 0;
    const double x = track().left() + part * track().width();
    QRectF bar(0, height() / 2.0 - radius, width(), thickness);
    QColor rest = ThemeColor(ColorRole::Text).in(this);
    rest.setAlphaF(0.25F);
    painter.setBrush(rest);
    painter.drawRoundedRect(bar, radius, radius);
    painter.setBrush(m_trackColor.in(this));
    bar.setRight(x);
    painter.drawRoundedRect(bar, radius, radius);
    const double size = m_held ? knob + 4 : knob;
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
    if (m_rate == rate) return;
    m_rate = rate;
    emit rateChanged(rate);
}

void ScrubSlider::touchesBegan(const TouchEvent& event) {
    setRate(1);
    Slider::touchesBegan(event);
}

void ScrubSlider::touchesMoved(const TouchEvent& event) {
    // The same distance as in the base class, so rateChanged() comes before the move it applies
    // to.
    if (isHeld()) setRate(rateAt(std::abs(event.touches.first().in(this).y() - height() / 2.0)));
    Slider::touchesMoved(event);
}
