/*
 * Places one card over a window: along the bottom, beside an anchor with an arrow, or in the
 * middle. layoutChildren() settles the card's size and m_target, and appear() shows it partly or
 * fully arrived there; each layout repeats appear() with the last part, so a resize halfway keeps
 * the progress. The arrow isn't part of the card: the layer paints it from m_pointing and m_tip,
 * which placeBeside() works out. Escape, touches outside and Return only call `refused` or
 * `confirmed`, and closing is left to those.
 */
#include "platform/ui/card_layer.h"

#include <QKeyEvent>
#include <QPainter>

namespace {

constexpr int arrowLength = 8;
constexpr int edgeGap = 8;  // from the window's edges

}  // namespace

CardLayer::CardLayer(QWidget* window, Level level, View* card) : OverlayLayer(window, level), m_card(card) {
    // The layer owns the card from here on. Changing the parent also hides a widget, hence the
    // show() below.
    card->setParent(this);
    card->setAbsorbsTouches(true);
    card->show();
}

void CardLayer::setAnchor(QWidget* from, const QRect& rect, Arrow arrow) {
    m_place = Place::Beside;
    m_from = from;
    // In the coordinates of `from`, and mapped anew at each layout. An empty rectangle stands for
    // the whole widget.
    m_rect = rect.isEmpty() ? from->rect() : rect;
    m_arrow = arrow;
    setNeedsLayout();
}

void CardLayer::layoutChildren() {
    const QSize room = size() - 2 * QSize(edgeGap, edgeGap);
    QSize wanted = m_card->sizeHint().boundedTo(room);
    if (isAtBottom()) {
        // The hint's width is ignored here: a window 400 wide gives 384, one 1000 wide gives 480.
        // The height is then asked for again, since it may depend on the width.
        wanted.setWidth(std::min(room.width(), 480));
        if (m_card->hasHeightForWidth()) {
            wanted.setHeight(std::min(room.height(), m_card->heightForWidth(wanted.width())));
        }
        m_target = {QPoint((width() - wanted.width()) / 2, height() - wanted.height() - edgeGap), wanted};
        m_pointing = Arrow::Any;
    } else if (m_place == Place::Beside && m_from) {
        placeBeside(wanted);
    } else {
        m_target = {QPoint((width() - wanted.width()) / 2, (height() - wanted.height()) / 2), wanted};
    }
    m_card->resize(wanted);
    appear(m_part);
    update();
}

void CardLayer::placeBeside(const QSize& size) {
    const QRect anchor(mapFromGlobal(m_from->mapToGlobal(m_rect.topLeft())), m_rect.size());
    const QRect room = rect().adjusted(edgeGap, edgeGap, -edgeGap, -edgeGap);
    // An arrow is named for where its tip points, so Up means a card below the anchor. QRect's
    // bottom() is the last row inside: under an anchor with rows 100 to 139, a card 200 high
    // starts at 148 and ends on row 347, which is the 139 + 8 + 200 compared here.
    auto fits = [&](Arrow arrow) {
        switch (arrow) {
            case Arrow::Up:
                return anchor.bottom() + arrowLength + size.height() <= room.bottom();
            case Arrow::Down:
                return anchor.top() - arrowLength - size.height() >= room.top();
            case Arrow::Left:
                return anchor.right() + arrowLength + size.width() <= room.right();
            case Arrow::Right:
                return anchor.left() - arrowLength - size.width() >= room.left();
            case Arrow::Any:
                break;
        }
        return false;
    };
    m_pointing = Arrow::Any;
    // The first that fits wins, the wanted one before the others. Any never fits, so asking for it
    // just starts the search at Up. If nothing fits, the card lies over the anchor.
    for (Arrow arrow : {m_arrow, Arrow::Up, Arrow::Down, Arrow::Left, Arrow::Right}) {
        if (m_pointing == Arrow::Any && fits(arrow)) m_pointing = arrow;
    }
    QPoint corner = anchor.center() - QPoint(size.width() / 2, size.height() / 2);
    switch (m_pointing) {
        case Arrow::Up:
            corner.setY(anchor.bottom() + 1 + arrowLength);
            break;
        case Arrow::Down:
            corner.setY(anchor.top() - arrowLength - size.height());
            break;
        case Arrow::Left:
            corner.setX(anchor.right() + 1 + arrowLength);
            break;
        case Arrow::Right:
            corner.setX(anchor.left() - arrowLength - size.width());
            break;
        case Arrow::Any:
            break;  // over it, without an arrow
    }
    // In a window 400 wide a card of 300 may start from 8 to 92. For a card larger than the room
    // the upper bound would fall below the lower one, which std::clamp doesn't allow; std::max
    // prevents that.
    corner.setX(std::clamp(corner.x(), room.left(), std::max(room.left(), room.right() + 1 - size.width())));
    corner.setY(std::clamp(corner.y(), room.top(), std::max(room.top(), room.bottom() + 1 - size.height())));
    m_target = {corner, size};

    // The tip aims at the anchor's center, even when the card was pushed aside, but keeps this far
    // from the card's ends so that the arrow's base stays off the round corners.
    const int inset = measure::radius + arrowLength;
    const double x = std::clamp(anchor.center().x(), corner.x() + inset, corner.x() + size.width() - inset);
    const double y = std::clamp(anchor.center().y(), corner.y() + inset, corner.y() + size.height() - inset);
    switch (m_pointing) {
        case Arrow::Up:
            m_tip = QPointF(x, corner.y() - arrowLength);
            break;
        case Arrow::Down:
            m_tip = QPointF(x, corner.y() + size.height() + arrowLength);
            break;
        case Arrow::Left:
            m_tip = QPointF(corner.x() - arrowLength, y);
            break;
        case Arrow::Right:
            m_tip = QPointF(corner.x() + size.width() + arrowLength, y);
            break;
        case Arrow::Any:
            break;
    }
}

void CardLayer::appear(double part) {
    m_part = part;
    if (isAtBottom()) {
        // Slides up from below the window: with a height of 800 and a target of 500, half the way
        // is 650. The opacity isn't touched.
        m_card->move(m_target.x(), int(std::lround(height() + (m_target.y() - height()) * part)));
    } else {
        // In the middle the card rises by 12 while it fades in. Beside an anchor it only fades, so
        // it stays joined to its arrow.
        m_card->move(m_target.topLeft() + QPoint(0, m_place == Place::Middle ? int(12 * (1 - part)) : 0));
        m_card->setOpacity(part);
    }
    // The arrow fades with m_part too, but the layer draws it, so moving the card isn't enough to
    // refresh it.
    if (m_pointing != Arrow::Any) update();
}

void CardLayer::escape() {
    if (refused) refused();
}

void CardLayer::touchedOutside() {
    if (m_closesOutside && refused) refused();
}

void CardLayer::keyPressEvent(QKeyEvent* event) {
    if (confirmed && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)) {
        event->accept();
        confirmed();
        return;
    }
    OverlayLayer::keyPressEvent(event);
}

void CardLayer::paintEvent(QPaintEvent* event) {
    OverlayLayer::paintEvent(event);
    if (m_pointing == Arrow::Any) return;
    const bool vertical = m_pointing == Arrow::Up || m_pointing == Arrow::Down;
    const bool backwards = m_pointing == Arrow::Up || m_pointing == Arrow::Left;
    // The base reaches 1 past the card's edge. The card is a child and painted after the layer, so
    // it covers the outline along the base.
    const double length = backwards ? arrowLength + 1 : -arrowLength - 1;
    QPolygonF arrow{m_tip};
    if (vertical) {
        arrow << m_tip + QPointF(-arrowLength, length) << m_tip + QPointF(arrowLength, length);
    } else {
        arrow << m_tip + QPointF(length, -arrowLength) << m_tip + QPointF(length, arrowLength);
    }
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(m_part);
    painter.setPen(QPen(ThemeColor(ColorRole::Line).in(this), 1.5));
    painter.setBrush(ThemeColor(ColorRole::Pane).in(this));
    painter.drawPolygon(arrow);
}
