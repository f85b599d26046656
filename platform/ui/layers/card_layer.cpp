/*
 * Places one card inside a layer that covers the window and draws the arrow that ties it to its
 * anchor. layoutChildren() works out where the card ends up and stores it in target_, with
 * pointing_ and tip_ for the arrow; appear() puts the card at the current stage of its way there.
 * Escape, outside taps and Return run the refused and confirmed callbacks, so closing is up to
 * whoever set them.
 */
#include "platform/ui/layers/card_layer.h"

#include <QKeyEvent>
#include <QPainter>

namespace {

constexpr int arrowLength = 8;
constexpr int edgeGap = 8;  // from the window's edges

}  // namespace

CardLayer::CardLayer(QWidget* window, Level level, View* card) : OverlayLayer(window, level), card_(card) {
    card->setParent(this);
    card->setAbsorbsTouches(true);
    // Qt hides a widget when its parent changes, so show() has to follow setParent().
    card->show();
}

void CardLayer::setAnchor(QWidget* from, const QRect& rect, Arrow arrow) {
    place_ = Place::Beside;
    from_ = from;
    rect_ = rect.isEmpty() ? from->rect() : rect;
    arrow_ = arrow;
    setNeedsLayout();
}

void CardLayer::layoutChildren() {
    const QSize room = size() - 2 * QSize(edgeGap, edgeGap);
    QSize wanted = card_->sizeHint().boundedTo(room);
    if (isAtBottom()) {
        // The hinted width is ignored here: a window 600 wide leaves 584, so the card becomes 480
        // wide at x = 60. Its height can depend on that width and is asked for again.
        wanted.setWidth(std::min(room.width(), 480));
        if (card_->hasHeightForWidth()) {
            wanted.setHeight(std::min(room.height(), card_->heightForWidth(wanted.width())));
        }
        target_ = {QPoint((width() - wanted.width()) / 2, height() - wanted.height() - edgeGap), wanted};
        pointing_ = Arrow::Any;
    } else if (place_ == Place::Beside && from_) {
        placeBeside(wanted);
    } else {
        target_ = {QPoint((width() - wanted.width()) / 2, (height() - wanted.height()) / 2), wanted};
    }
    card_->resize(wanted);
    // A layout during the animation keeps the stage reached and changes only the target.
    appear(part_);
    update();
}

// Arrow names the way the arrow points, so Up puts the card below the anchor. The wanted direction
// is tried first, then the others in a fixed order; if none has room, the card is centred over the
// anchor.
void CardLayer::placeBeside(const QSize& size) {
    const QRect anchor(mapFromGlobal(from_->mapToGlobal(rect_.topLeft())), rect_.size());
    const QRect room = rect().adjusted(edgeGap, edgeGap, -edgeGap, -edgeGap);
    auto fits = [&](Arrow arrow) {
        switch (arrow) {
            case Arrow::Up:
                // QRect::bottom() is the last row inside. With an anchor on rows 100 to 139 and a
                // card 300 high, the card's last row is 139 + 8 + 300 = 447, and its top is set to
                // 148 below.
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
    pointing_ = Arrow::Any;
    for (Arrow arrow : {arrow_, Arrow::Up, Arrow::Down, Arrow::Left, Arrow::Right}) {
        if (pointing_ == Arrow::Any && fits(arrow)) pointing_ = arrow;
    }
    QPoint corner = anchor.center() - QPoint(size.width() / 2, size.height() / 2);
    switch (pointing_) {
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
    // Shifts the card into the window along the side that fits() did not test. The inner max()
    // keeps the upper bound from falling below the lower one, which std::clamp() does not allow.
    corner.setX(std::clamp(corner.x(), room.left(), std::max(room.left(), room.right() + 1 - size.width())));
    corner.setY(std::clamp(corner.y(), room.top(), std::max(room.top(), room.bottom() + 1 - size.height())));
    target_ = {corner, size};

    // The arrow's base reaches arrowLength to both sides of the tip, so this keeps it off the
    // rounded corners.
    const int inset = measure::radius + arrowLength;
    const double x = std::clamp(anchor.center().x(), corner.x() + inset, corner.x() + size.width() - inset);
    const double y = std::clamp(anchor.center().y(), corner.y() + inset, corner.y() + size.height() - inset);
    switch (pointing_) {
        case Arrow::Up:
            tip_ = QPointF(x, corner.y() - arrowLength);
            break;
        case Arrow::Down:
            tip_ = QPointF(x, corner.y() + size.height() + arrowLength);
            break;
        case Arrow::Left:
            tip_ = QPointF(corner.x() - arrowLength, y);
            break;
        case Arrow::Right:
            tip_ = QPointF(corner.x() + size.width() + arrowLength, y);
            break;
        case Arrow::Any:
            break;
    }
}

// A bottom card slides up from below the window: with height 800 and target 500, half way is 650.
// A middle card fades in while rising 12 points; one beside its anchor only fades.
void CardLayer::appear(double part) {
    part_ = part;
    if (isAtBottom()) {
        card_->move(target_.x(), int(std::lround(height() + (target_.y() - height()) * part)));
    } else {
        card_->move(target_.topLeft() + QPoint(0, place_ == Place::Middle ? int(12 * (1 - part)) : 0));
        card_->setOpacity(part);
    }
    // The arrow is painted by this layer, not by the card, and OverlayLayer repaints only if it
    // dims.
    if (pointing_ != Arrow::Any) update();
}

void CardLayer::escape() {
    if (refused) refused();
}

void CardLayer::touchedOutside() {
    if (closesOutside_ && refused) refused();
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
    if (pointing_ == Arrow::Any) return;
    const bool vertical = pointing_ == Arrow::Up || pointing_ == Arrow::Down;
    const bool backwards = pointing_ == Arrow::Up || pointing_ == Arrow::Left;
    // One point longer than the gap, so the base lies under the edge of the card, which is a child
    // and painted later.
    const double length = backwards ? arrowLength + 1 : -arrowLength - 1;
    QPolygonF arrow{tip_};
    if (vertical) {
        arrow << tip_ + QPointF(-arrowLength, length) << tip_ + QPointF(arrowLength, length);
    } else {
        arrow << tip_ + QPointF(length, -arrowLength) << tip_ + QPointF(length, arrowLength);
    }
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(part_);
    painter.setPen(QPen(ThemeColor(ColorRole::Line).in(this), 1.5));
    painter.setBrush(ThemeColor(ColorRole::Pane).in(this));
    painter.drawPolygon(arrow);
}
