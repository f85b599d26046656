/*
 * Draws a tappable button and turns touches, keys and click() into signals. A touch holds down_
 * until it ends and pressed_ while the finger stays near enough; lifting the finger emits
 * released() and then, if still pressed, tapped(). Keys skip that path and go through click(),
 * which emits tapped() alone. Setters that can change the wanted size call updateGeometry(), and
 * paintEvent() works out colours and layout anew from the fields.
 */
#include "platform/ui/controls/button.h"

#include <QCursor>
#include <QKeyEvent>
#include <QPainter>

#include "platform/ui/controls/label.h"
#include "platform/ui/controls/name_tip.h"
#include "platform/ui/held_key.h"

namespace {

constexpr int padding = 12;
constexpr int gap = 8;
constexpr int reach = 24;  // a finger may slide this far off before it counts as outside

constexpr int wrapped = Qt::AlignCenter | Qt::TextWordWrap;

// The height of a title that is too wide for one line of `room`, and fits when it wraps; else 0.
double wrappedHeight(const QString& title, const QFontMetricsF& metrics, const QSizeF& room) {
    if (metrics.horizontalAdvance(title) <= room.width()) return 0;
    // Wrapping can't break a single long word, so the result may still be wider than the room; the
    // check below then gives 0 and the caller shortens the title instead.
    const QSizeF needed = metrics.boundingRect(QRectF({}, room), wrapped, title).size();
    return needed.width() <= room.width() && needed.height() <= room.height() ? needed.height() : 0;
}

}  // namespace

Button::Button(const QString& title, ButtonStyle style, QWidget* parent) : View(parent), title_(title), style_(style) {
    setAccessibleName(title);
    setFocusPolicy(Qt::TabFocus);
    setAttribute(Qt::WA_Hover);
    QFont font = themeFont(style == ButtonStyle::Bar ? 16 : 15, QFont::Medium);
    if (style == ButtonStyle::Filled || style == ButtonStyle::Danger) font.setWeight(QFont::DemiBold);
    View::setFont(font);
}

// The delegated constructor has just made the accessible name empty, so it has to be set again
// here.
Button::Button(const Icon& icon, const QString& accessibleName, ButtonStyle style, QWidget* parent)
    : Button(QString(), style, parent) {
    icon_ = icon;
    setAccessibleName(accessibleName);
    tellNameToMouse(this);
}

void Button::setTitle(const QString& title) {
    if (title_ == title) return;
    // Has to come before title_ changes: a name equal to the old title follows the new one, while
    // a name given separately stays, as does that of an icon.
    if (icon_.isNull() && accessibleName() == title_) setAccessibleName(title);
    title_ = title;
    updateGeometry();
    update();
}

void Button::setIcon(const Icon& icon) {
    if (icon_ == icon) return;
    icon_ = icon;
    updateGeometry();
    update();
}

void Button::setStyle(ButtonStyle style) {
    style_ = style;
    updateGeometry();
    update();
}

void Button::setIconSize(int size) {
    iconSize_ = size;
    updateGeometry();
    update();
}

void Button::setFont(const QFont& font) {
    View::setFont(font);
    updateGeometry();
}

void Button::setColor(const ThemeColor& color) {
    color_ = color;
    update();
}

void Button::setStacked(bool stacked) {
    stacked_ = stacked;
    if (stacked) View::setFont(themeFont(TextStyle::Caption));
    updateGeometry();
    update();
}

void Button::setActive(bool active) {
    if (active_ == active) return;
    active_ = active;
    update();
}

// A Raised button with a title 50 wide and an icon of 24 wants 50 + 24 + 8 + 2 * 12 = 106. In a
// Bar the gap falls away, here as in paintEvent(), which makes 98.
QSize Button::sizeHint() const {
    const int text = title_.isEmpty() ? 0 : Label::textWidth(title_, font());
    if (stacked_) return {std::max(text + gap, 60), 56};
    int width = text + (icon_.isNull() ? 0 : iconSize_);
    if (!icon_.isNull() && text) width += style_ == ButtonStyle::Bar ? 0 : gap;
    return {std::max(width + 2 * padding, measure::touch), measure::touch};
}

void Button::click() {
    if (isEnabled()) emit tapped();
}

void Button::setPressed(bool pressed) {
    if (pressed_ == pressed) return;
    pressed_ = pressed;
    update();
}

void Button::touchesBegan(const TouchEvent& event) {
    // A second beginning during the same touch must not emit pressed() again.
    if (down_) return;
    down_ = true;
    setPressed(true);
    emit pressed();
}

void Button::touchesMoved(const TouchEvent& event) {
    const QRect reached = rect().adjusted(-reach, -reach, reach, reach);
    // Sliding back within reach presses the button again: x = -20 still counts, x = -30 doesn't.
    // Without down_ a touch that was dropped by disabling the button could light it up again.
    setPressed(down_ && reached.contains(event.touches.first().in(this).toPoint()));
}

void Button::touchesEnded(const TouchEvent&) {
    if (!down_) return;
    down_ = false;
    // Kept first, because setPressed(false) wipes out whether the finger was still near.
    const bool inside = pressed_;
    setPressed(false);
    // A slot on released() may delete the button; after that neither this nor its signals may be
    // touched.
    const QPointer<Button> alive = this;
    emit released(inside);
    if (inside && alive) emit tapped();
}

void Button::touchesCancelled(const TouchEvent&) {
    if (!std::exchange(down_, false)) return;
    setPressed(false);
    emit released(false);
}

void Button::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        // A repeating button taps on each of these key events, others only when isHeld() says no.
        // A key event that is skipped here still counts as accepted, so the parent doesn't get it.
        if (repeats_ || !isHeld(event)) click();
    } else {
        event->ignore();
    }
}

void Button::changeEvent(QEvent* event) {
    if (event->type() == QEvent::EnabledChange) {
        // Ends a touch in progress: when the finger lifts, touchesEnded() finds down_ false and
        // emits nothing.
        down_ = pressed_ = false;
        update();
    }
    View::changeEvent(event);
}

void Button::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);

    // Later steps override earlier ones: the style, a fallback if there is no colour yet, the
    // accent for active_, and last the faded text colour of a disabled button.
    QColor fill;
    ThemeColor front = color_;
    switch (style_) {
        case ButtonStyle::Plain:
            break;
        case ButtonStyle::Bar:
            if (color_.isNone()) front = ColorRole::Accent;
            break;
        case ButtonStyle::Raised:
            fill = ThemeColor(ColorRole::Raised).in(this);
            break;
        case ButtonStyle::Filled:
            fill = ThemeColor(ColorRole::Accent).in(this);
            // The text has to stand out from the accent, so a colour from setColor() has no effect
            // on this style, nor on Danger.
            front = readableOn(fill);
            break;
        case ButtonStyle::Danger:
            fill = ThemeColor(ColorRole::Danger).in(this);
            front = Qt::white;
            break;
    }
    if (front.isNone()) front = stacked_ ? ColorRole::Secondary : ColorRole::Text;
    if (active_) front = ColorRole::Accent;
    QColor color = front.in(this);
    if (!isEnabled()) {
        if (fill.isValid()) fill = ThemeColor(ColorRole::Raised).in(this);
        color = ThemeColor(ColorRole::Text).in(this);
        color.setAlphaF(color.alphaF() * 0.35F);
    }

    QRectF shape = rect();
    // The painted shape is 4 lower than the area that takes touches, so a button 44 high looks 40
    // high.
    if (!stacked_ && fill.isValid()) shape.adjust(0, 2, 0, -2);
    // Qt doesn't notice when a button moves away from the mouse.
    const bool hovered = isEnabled() && underMouse() && rect().contains(mapFromGlobal(QCursor::pos()));
    if (stacked_ && active_) fill = ThemeColor(ColorRole::Selection).in(this);
    painter.setPen(Qt::NoPen);
    if (fill.isValid()) {
        painter.setBrush(fill);
        painter.drawRoundedRect(shape, measure::radius, measure::radius);
    }
    if (pressed_ || hovered) {
        QColor veil = ThemeColor(ColorRole::Text).in(this);
        veil.setAlphaF(pressed_ ? 0.14F : 0.06F);
        painter.setBrush(veil);
        painter.drawRoundedRect(shape, measure::radius, measure::radius);
    }
    if (showsFocus()) {
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(ThemeColor(ColorRole::Accent).in(this), 2));
        // Half of a pen 2 wide falls outside its path; moved in by 1, the ring ends exactly at the
        // edge of the shape.
        painter.drawRoundedRect(shape.adjusted(1, 1, -1, -1), measure::radius - 1, measure::radius - 1);
    }

    painter.setFont(font());
    painter.setPen(color);
    const QFontMetricsF metrics(font());
    if (stacked_) {
        const QSizeF room(width() - measure::unit, height() - iconSize_ - 2);
        const double lines = wrappedHeight(title_, metrics, room);
        // Centres icon, a space of 2 and text as one block. At height 56 with an icon of 24 and
        // one line of 14, top is (56 - 24 - 2 - 14) / 2 = 8 and the text starts at 34.
        const double top = (height() - iconSize_ - 2 - std::max(lines, metrics.height())) / 2;
        icon_.paint(painter, {0, top, double(width()), double(iconSize_)}, color);
        if (lines > 0) {
            painter.drawText(QRectF(measure::unit / 2, top + iconSize_ + 2, room.width(), lines), wrapped, title_);
            return;
        }
        const QString text = metrics.elidedText(title_, Qt::ElideRight, width());
        painter.drawText(QRectF(0, top + iconSize_ + 2, width(), metrics.height()), Qt::AlignCenter, text);
        return;
    }
    const bool tight = style_ == ButtonStyle::Bar;
    const double between = icon_.isNull() || title_.isEmpty() || tight ? 0 : gap;
    const double iconWidth = icon_.isNull() ? 0 : iconSize_;
    // Only 8 is kept free around a title, less than sizeHint() asks for, so a squeezed button uses
    // up its padding before it shortens the title.
    const double room = width() - iconWidth - between - (title_.isEmpty() ? 0 : gap);
    if (icon_.isNull() && wrappedHeight(title_, metrics, QSizeF(room, height())) > 0) {
        painter.drawText(QRectF(gap / 2, 0, room, height()), wrapped, title_);
        return;
    }
    // A bar button that is only as wide as a finger shows its icon alone.
    const QString text = !icon_.isNull() && room < 24 ? QString() : metrics.elidedText(title_, Qt::ElideMiddle, room);
    const double textWidth = metrics.horizontalAdvance(text);
    // Measured after shortening, so that icon and visible text are centred together.
    double x = (width() - iconWidth - (text.isEmpty() ? 0 : between + textWidth)) / 2;
    if (iconWidth > 0) {
        icon_.paint(painter, {x, (height() - iconSize_) / 2.0, iconWidth, double(iconSize_)}, color);
        x += iconWidth + between;
    }
    const double baseline = std::round((height() - metrics.height()) / 2 + metrics.ascent());
    painter.drawText(QPointF(x, baseline), text);
}
