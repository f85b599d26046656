/*
 * Turns touches and keys into `pressed`, `released` and `tapped`, and paints the control from its
 * style, state and theme. m_down lasts from the first touch to its end or cancellation, while
 * m_pressed says whether the finger is still close enough; a touch that ends with both set is a
 * tap. Setters that change what sizeHint() measures also call updateGeometry(), the others only
 * repaint.
 */
#include "platform/ui/button.h"

#include <QCursor>
#include <QKeyEvent>
#include <QPainter>

#include "platform/ui/label.h"

namespace {

constexpr int padding = 12;
constexpr int gap = 8;
constexpr int reach = 24;  // a finger may slide this far off before it counts as outside

}  // namespace

Button::Button(const QString& title, ButtonStyle style, QWidget* parent)
    : View(parent), m_title(title), m_style(style) {
    setAccessibleName(title);
    setFocusPolicy(Qt::TabFocus);
    setAttribute(Qt::WA_Hover);
    // Chosen once, from the style given here; setStyle() leaves the font alone.
    QFont font = themeFont(style == ButtonStyle::Bar ? 16 : 15, QFont::Medium);
    if (style == ButtonStyle::Filled || style == ButtonStyle::Danger) font.setWeight(QFont::DemiBold);
    View::setFont(font);
}

Button::Button(const Icon& icon, const QString& accessibleName, ButtonStyle style, QWidget* parent)
    : Button(QString(), style, parent) {
    m_icon = icon;
    setAccessibleName(accessibleName);
    setToolTip(accessibleName);
}

void Button::setTitle(const QString& title) {
    if (m_title == title) return;
    // The accessible name follows the title only while the two are equal, so a name set by hand
    // stays. This has to be compared before m_title changes.
    if (m_icon.isNull() && accessibleName() == m_title) setAccessibleName(title);
    m_title = title;
    updateGeometry();
    update();
}

void Button::setIcon(const Icon& icon) {
    if (m_icon == icon) return;
    m_icon = icon;
    updateGeometry();
    update();
}

void Button::setStyle(ButtonStyle style) {
    m_style = style;
    updateGeometry();
    update();
}

void Button::setIconSize(int size) {
    m_iconSize = size;
    updateGeometry();
    update();
}

void Button::setFont(const QFont& font) {
    View::setFont(font);
    updateGeometry();
}

void Button::setColor(const ThemeColor& color) {
    m_color = color;
    update();
}

void Button::setStacked(bool stacked) {
    m_stacked = stacked;
    if (stacked) View::setFont(themeFont(TextStyle::Caption));
    updateGeometry();
    update();
}

void Button::setActive(bool active) {
    if (m_active == active) return;
    m_active = active;
    update();
}

// A title 50 wide with an icon of 24 makes 50 + 24 + 8, plus 12 on both sides: 106. In the Bar
// style the gap is left out, which makes 98. Stacked, only the title counts for the width, and
// never less than 60.
QSize Button::sizeHint() const {
    const int text = m_title.isEmpty() ? 0 : Label::textWidth(m_title, font());
    if (m_stacked) return {std::max(text + gap, 60), 56};
    int width = text + (m_icon.isNull() ? 0 : m_iconSize);
    if (!m_icon.isNull() && text) width += m_style == ButtonStyle::Bar ? 0 : gap;
    return {std::max(width + 2 * padding, measure::touch), measure::touch};
}

// Keys come here too. It emits `tapped` alone, without `pressed` or `released`, and doesn't touch
// the pressed state.
void Button::click() {
    if (isEnabled()) emit tapped();
}

void Button::setPressed(bool pressed) {
    if (m_pressed == pressed) return;
    m_pressed = pressed;
    update();
}

void Button::touchesBegan(const TouchEvent& event) {
    // Further fingers change nothing while the first is down, so m_lastTouch keeps the place of
    // the first.
    if (m_down) return;
    m_down = true;
    m_lastTouch = event.touches.first().in(this);
    setPressed(true);
    emit pressed();
}

void Button::touchesMoved(const TouchEvent& event) {
    // A button 100 wide holds its press from -24 to 123. Sliding back into that range presses it
    // again, as only the end of the touch decides.
    const QRect reached = rect().adjusted(-reach, -reach, reach, reach);
    setPressed(m_down && reached.contains(event.touches.first().in(this).toPoint()));
}

void Button::touchesEnded(const TouchEvent&) {
    if (!m_down) return;
    m_down = false;
    // Read before setPressed(false) clears it. Both flags are reset before the signals, so whoever
    // listens finds the button at rest.
    const bool inside = m_pressed;
    setPressed(false);
    // A listener to `released` may delete the button; then `tapped` must not be emitted.
    const QPointer<Button> alive = this;
    emit released(inside);
    if (inside && alive) emit tapped();
}

void Button::touchesCancelled(const TouchEvent&) {
    // Without a touch under way, for instance after the button was disabled, there is nothing to
    // report.
    if (!std::exchange(m_down, false)) return;
    setPressed(false);
    emit released(false);
}

void Button::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        click();
    } else {
        // Lets the key go on to the parent.
        event->ignore();
    }
}

void Button::changeEvent(QEvent* event) {
    if (event->type() == QEvent::EnabledChange) {
        // A touch under way is dropped here: its end finds m_down false and gives no tap.
        m_down = m_pressed = false;
        update();
    }
    View::changeEvent(event);
}

void Button::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);

    QColor fill;
    // Later choices win: the button's own color, then what the style demands (Filled and Danger
    // replace the own color), then the default if there is still none, then the accent when
    // active, and last the faded text color when disabled.
    ThemeColor front = m_color;
    switch (m_style) {
        case ButtonStyle::Plain:
            break;
        case ButtonStyle::Bar:
            if (m_color.isNone()) front = ColorRole::Accent;
            break;
        case ButtonStyle::Raised:
            fill = ThemeColor(ColorRole::Raised).in(this);
            break;
        case ButtonStyle::Filled:
            fill = ThemeColor(ColorRole::Accent).in(this);
            front = readableOn(fill);
            break;
        case ButtonStyle::Danger:
            fill = ThemeColor(ColorRole::Danger).in(this);
            front = Qt::white;
            break;
    }
    if (front.isNone()) front = m_stacked ? ColorRole::Secondary : ColorRole::Text;
    if (m_active) front = ColorRole::Accent;
    QColor color = front.in(this);
    if (!isEnabled()) {
        if (fill.isValid()) fill = ThemeColor(ColorRole::Raised).in(this);
        color = ThemeColor(ColorRole::Text).in(this);
        color.setAlphaF(color.alphaF() * 0.35F);
    }

    QRectF shape = rect();
    // The fill is 4 less high than the button, 40 of 44, but touches still count on the whole
    // height.
    if (!m_stacked && fill.isValid()) shape.adjust(0, 2, 0, -2);
    // Qt doesn't notice when a button moves away from the mouse.
    const bool hovered = isEnabled() && underMouse() && rect().contains(mapFromGlobal(QCursor::pos()));
    if (m_stacked && m_active) fill = ThemeColor(ColorRole::Selection).in(this);
    painter.setPen(Qt::NoPen);
    if (fill.isValid()) {
        painter.setBrush(fill);
        painter.drawRoundedRect(shape, measure::radius, measure::radius);
    }
    // Laid over the fill in a thin coat of the text color, so one rule serves styles with and
    // without a fill. Pressed wins over hovered.
    if (m_pressed || hovered) {
        QColor veil = ThemeColor(ColorRole::Text).in(this);
        veil.setAlphaF(m_pressed ? 0.14F : 0.06F);
        painter.setBrush(veil);
        painter.drawRoundedRect(shape, measure::radius, measure::radius);
    }
    if (showsFocus()) {
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(this), 2));
        // The pen is 2 wide and centered on its path, so moving the path in by 1 keeps the ring
        // within the shape.
        painter.drawRoundedRect(shape.adjusted(1, 1, -1, -1), measure::radius - 1, measure::radius - 1);
    }

    painter.setFont(font());
    painter.setPen(color);
    const QFontMetricsF metrics(font());
    if (m_stacked) {
        // Icon, a space of 2 and one line of text are centered as a block: 24 + 2 + 16 in a height
        // of 56 starts at 7.
        const double height = m_iconSize + 2 + metrics.height();
        const double top = (this->height() - height) / 2;
        m_icon.paint(painter, {0, top, double(width()), double(m_iconSize)}, color);
        const QString text = metrics.elidedText(m_title, Qt::ElideRight, width());
        painter.drawText(QRectF(0, top + m_iconSize + 2, width(), metrics.height()), Qt::AlignCenter, text);
        return;
    }
    const bool tight = m_style == ButtonStyle::Bar;
    const double between = m_icon.isNull() || m_title.isEmpty() || tight ? 0 : gap;
    const double iconWidth = m_icon.isNull() ? 0 : m_iconSize;
    // For a Bar button 44 wide with an icon of 24 this leaves 44 - 24 - 8 = 12, too little, so the
    // title goes. At 100 wide it leaves 68 and the title is shown, shortened in the middle if need
    // be.
    const double room = width() - iconWidth - between - (m_title.isEmpty() ? 0 : gap);
    // A bar button that is only as wide as a finger shows its icon alone.
    const QString text = !m_icon.isNull() && room < 24 ? QString() : metrics.elidedText(m_title, Qt::ElideMiddle, room);
    const double textWidth = metrics.horizontalAdvance(text);
    // Icon, gap and text are centered as one: with 24 + 8 + 40 in a width of 100 the icon starts
    // at 14 and the text at 46. A dropped title takes its gap with it.
    double x = (width() - iconWidth - (text.isEmpty() ? 0 : between + textWidth)) / 2;
    if (iconWidth > 0) {
        m_icon.paint(painter, {x, (height() - m_iconSize) / 2.0, iconWidth, double(m_iconSize)}, color);
        x += iconWidth + between;
    }
    const double baseline = std::round((height() - metrics.height()) / 2 + metrics.ascent());
    painter.drawText(QPointF(x, baseline), text);
}
