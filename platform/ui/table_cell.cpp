/*
 * Lays out and paints one row of a table: an icon, text and detail, optional progress, buttons and
 * an accessory. The setters store what the row shows and ask for a layout only where sizes or
 * positions may change, else for a repaint. layoutChildren() gives out the width from the right,
 * accessory first, then buttons, and hands what is left to layoutContent(), which places the
 * labels. The icon, most accessories and the separator are painted, not child views, so
 * paintEvent() has to compute the same edges as the layout. The table adds its part through
 * setPlace(), setPressed() and setSelected().
 */
#include "platform/ui/table_cell.h"

#include <QPainter>
#include <QPainterPath>

#include "platform/foundation/localization.h"

namespace {

constexpr int iconLeft = 20;
constexpr int textLeft = 62;  // rows with an icon line up, whatever its size
constexpr int wide = 360;     // from here on there is room for progress beside the text
constexpr int gap = 12;
constexpr int lineGap = 3;

}  // namespace

TableCell::TableCell(CellStyle style)
    : m_style(style), m_content(new View(this)), m_text(new Label(m_content)), m_detail(new Label(m_content)) {
    m_content->setTouchThrough(true);
    setStyle(style);
}

void TableCell::setStyle(CellStyle style) {
    m_style = style;
    m_detail->setTextStyle(TextStyle::Detail);
    m_detail->setHighlightedColor(ColorRole::Secondary);
    if (style == CellStyle::Value) m_detail->setFont(themeFont(15));
    m_detail->setAlignment(style == CellStyle::Value ? Qt::AlignRight : Qt::AlignLeft);
    m_detail->setVisible(style != CellStyle::Plain);
    setNeedsLayout();
}

void TableCell::setIcon(const Icon& icon) {
    if (m_icon == icon) return;
    // The text's left edge depends on whether there is an icon, not on which, so swapping one for
    // another needs just a repaint.
    if (m_icon.isNull() != icon.isNull()) setNeedsLayout();
    m_icon = icon;
    update();
}

void TableCell::setText(const QString& text) {
    m_text->setText(text);
    setAccessibleName(text);
}

void TableCell::setDetail(const QString& detail) {
    m_detail->setText(detail);
    setAccessibleDescription(detail);
}

void TableCell::setProgress(double progress, const QString& text) {
    // Made at the first progress and from then on hidden rather than deleted, since a cell that is
    // used again may need them soon.
    if (!m_progressBar) {
        m_progressBar = new ProgressBar(m_content);
        m_progressText = new Label(text, TextStyle::Detail, m_content);
        m_progressText->setTabular(true);
    }
    m_progressText->setText(text);
    m_progressBar->setValue(progress);
    m_progressBar->show();
    m_progressText->show();
    setNeedsLayout();
}

void TableCell::clearProgress() {
    // isHidden() looks at the bar's own flag. isVisible() would also be false while the cell
    // itself is hidden, and the bar would then stay on for the next row.
    if (!m_progressBar || m_progressBar->isHidden()) return;
    m_progressBar->hide();
    m_progressText->hide();
    setNeedsLayout();
}

void TableCell::setAccessory(Accessory accessory) {
    // Before the early return, because an icon wins over the accessory in accessoryWidth() and
    // paintEvent() and would otherwise stay from an earlier row.
    m_accessoryIcon = {};
    if (m_accessory == accessory) return;
    m_accessory = accessory;
    if (accessory == Accessory::Switch && !m_switch) {
        m_switch = new SwitchControl(this);
        // Set before the connection is made, so taking over the state can't be reported as
        // switched().
        m_switch->setOn(m_checked);
        connect(m_switch, &SwitchControl::toggled, this, [this](bool on) {
            m_checked = on;
            emit switched(on);
        });
    }
    // A switch that was made once stays with the cell, hidden under other accessories. It is
    // enabled again because an earlier row may have disabled it.
    if (m_switch) {
        m_switch->setVisible(accessory == Accessory::Switch);
        m_switch->setEnabled(true);
    }
    setNeedsLayout();
    update();
}

void TableCell::setAccessoryIcon(const Icon& icon, const QString& accessibleName) {
    // Has to come first, as setAccessory() clears the icon. Call setDetail() before this method:
    // the description is built from the detail's text here, and a later setDetail() would replace
    // it.
    setAccessory(Accessory::None);
    m_accessoryIcon = icon;
    setAccessibleDescription(m_detail->text() + ' ' + accessibleName);
    setNeedsLayout();
    update();
}

void TableCell::setChecked(bool checked) {
    if (m_switch) m_switch->setOn(checked);
    if (m_checked == checked) return;
    m_checked = checked;
    update();
}

Button* TableCell::addButton(const Icon& icon, const QString& accessibleName) {
    auto* button = new Button(icon, accessibleName, ButtonStyle::Plain, this);
    button->setColor(ColorRole::Secondary);
    button->setFocusPolicy(Qt::NoFocus);
    button->show();
    // The layout runs through this list backwards from the right, so buttons stand from left to
    // right in the order they were added.
    m_buttons.append(button);
    setNeedsLayout();
    return button;
}

void TableCell::setHighlights(bool highlights) {
    m_highlights = highlights;
    updateHighlight();
}

void TableCell::setDimmed(bool dimmed) {
    if (m_dimmed == dimmed) return;
    m_dimmed = dimmed;
    m_text->setEnabled(!dimmed);
    m_detail->setEnabled(!dimmed);
    update();
}

void TableCell::setSeparator(bool visible) {
    if (m_separator == visible) return;
    m_separator = visible;
    update();
}

void TableCell::setPressed(bool pressed) {
    if (m_pressed == pressed) return;
    m_pressed = pressed;
    updateHighlight();
}

void TableCell::setSelected(bool selected) {
    if (m_selected == selected) return;
    m_selected = selected;
    updateHighlight();
}

void TableCell::updateHighlight() {
    // The text changes for a selection but not for a press, which just fills the background in
    // paintEvent().
    m_text->setHighlighted(m_selected && m_highlights);
    update();
    highlightChanged();
}

void TableCell::setPlace(const Place& place) {
    // The table calls this for its visible rows on each scroll step, so an unchanged place must
    // cost nothing.
    if (m_place == place) return;
    m_place = place;
    setNeedsLayout();
    update();
}

// The width kept free at the right end. For a switch it needs m_switch, which setAccessory() makes
// before it stores that accessory.
int TableCell::accessoryWidth() const {
    if (!m_accessoryIcon.isNull()) return measure::icon;
    switch (m_accessory) {
        case Accessory::None:
            return 0;
        case Accessory::Disclosure:
        case Accessory::Check:
        case Accessory::Mark:
            return measure::icon;
        case Accessory::Switch:
            return m_switch->sizeHint().width();
    }
    return 0;
}

void TableCell::layoutChildren() {
    const int left = m_place.leading + (m_icon.isNull() ? measure::margin : textLeft);
    int right = width() - m_place.trailing - measure::margin;
    if (m_accessory == Accessory::Switch) {
        const QSize size = m_switch->sizeHint();
        m_switch->setGeometry(right - size.width() + 4, (height() - size.height()) / 2, size.width(), size.height());
    }
    const bool isSmall = m_accessory == Accessory::Disclosure || !m_accessoryIcon.isNull();
    if (const int accessory = accessoryWidth()) right -= accessory + (isSmall ? 4 : gap);
    bool beside = false;
    for (auto it = m_buttons.rbegin(); it != m_buttons.rend(); ++it) {
        // A hidden button takes no room, and the ones to its left move up.
        if ((*it)->isHidden()) continue;
        if (!beside && !accessoryWidth()) right += gap;  // the icon lines up with the margin, not its frame
        right -= measure::touch;
        (*it)->setGeometry(right, (height() - measure::touch) / 2, measure::touch, measure::touch);
        beside = true;
    }
    m_content->setGeometry(left, 0, std::max(0, right - left), height());
    layoutContent(m_content->rect());
}

// Positions are relative to m_content, not to the cell. right limits both labels, detailRight the
// detail alone, when progress shares its line.
void TableCell::layoutContent(const QRect& content) {
    int right = content.width(), detailRight = right;
    const int textHeight = m_text->sizeHint().height(), detailHeight = m_detail->sizeHint().height();
    // Centers both lines as one block: with 60 in height, a text of 20 and a detail of 16, the top
    // is (60 - 20 - 3 - 16) / 2 = 10.
    int top = (content.height() - textHeight - lineGap - detailHeight) / 2;
    if (m_progressBar && !m_progressBar->isHidden()) {
        const int height = m_progressText->sizeHint().height();
        const int middle = content.height() / 2;
        if (right >= wide) {
            const int textWidth = std::max(64, m_progressText->sizeHint().width());
            right -= textWidth;
            m_progressText->setAlignment(Qt::AlignRight);
            m_progressText->setGeometry(right, middle - height + 3, textWidth, height);
            m_progressBar->setGeometry(right, middle + 9, textWidth, 3);
            right -= gap;
        } else {
            // In a content 300 wide, a detail of 100 puts the progress text at 112. A detail of
            // 200 is held to 138 and the progress text starts at the half, 150.
            const int start = std::min(m_detail->sizeHint().width() + gap, content.width() / 2);
            detailRight = start - gap;
            m_progressText->setAlignment(Qt::AlignLeft);
            top -= 4;  // the bar needs its room
            m_progressText->setGeometry(start, top + textHeight + lineGap, content.width() - start, height);
            m_progressBar->setGeometry(0, content.height() - 10, content.width(), 3);
        }
    }
    if (m_style == CellStyle::Value) {
        // With 300 in all, a title of 250 and a value of 120, the value gets max(38, 100) = 100
        // and the title 188. A title of 150 leaves 138, so the value has its full 120.
        const int wanted = m_detail->sizeHint().width(), textWidth = m_text->sizeHint().width();
        // The title stays whole as long as the value keeps a third.
        const int detailWidth = std::min(wanted, std::max(right - textWidth - gap, right / 3));
        m_text->setGeometry(0, 0, std::max(0, right - detailWidth - (detailWidth ? gap : 0)), content.height());
        m_detail->setGeometry(right - detailWidth, 0, detailWidth, content.height());
    } else if (m_style == CellStyle::Subtitle && !m_detail->text().isEmpty()) {
        m_text->setGeometry(0, top, right, textHeight);
        m_detail->setGeometry(0, top + textHeight + lineGap, std::min(right, detailRight), detailHeight);
    } else {
        m_text->setGeometry(0, 0, right, content.height());
        m_detail->setGeometry(0, 0, 0, 0);
    }
}

void TableCell::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QRectF shape = rect();
    if (m_place.grouped) {
        // The rest of a rounded card that is larger than this row.
        const int radius = measure::radius;
        // Moves the rounded corners out of the row, so that the clip has straight edges where the
        // card goes on.
        if (!m_place.first) shape.setTop(-2 * radius);
        if (!m_place.last) shape.setBottom(height() + 2 * radius);
        QPainterPath card;
        card.addRoundedRect(shape, radius, radius);
        painter.setClipPath(card);
        painter.fillRect(rect(), ThemeColor(ColorRole::Raised).in(this));
    }
    if (m_highlights && (m_selected || m_pressed)) {
        painter.fillRect(rect(), ThemeColor(ColorRole::Selection).in(this));
    }
    // After the highlight and over it, so a dragged row has the same ground whether selected or
    // not.
    if (m_place.moving) painter.fillRect(rect(), ThemeColor(ColorRole::Raised).in(this));

    QColor secondary = ThemeColor(ColorRole::Secondary).in(this);
    const QColor accent = ThemeColor(ColorRole::Accent).in(this);
    const int middle = height() / 2;
    if (!m_icon.isNull()) {
        const int size = m_icon.isTinted() ? measure::icon : 36;
        // Shifts by half the difference in size, so that small tinted icons and larger pictures
        // share one center line.
        const int left = m_place.leading + iconLeft - (size - measure::icon) / 2;
        if (m_dimmed) painter.setOpacity(0.4);
        m_icon.paint(painter, QRectF(left, middle - size / 2, size, size),
                     m_selected && m_highlights ? accent : secondary);
        // Only the icon is dimmed here; the labels are disabled by setDimmed() and the accessory
        // keeps its strength.
        painter.setOpacity(1);
    }

    const double right = width() - m_place.trailing - measure::margin;
    const QRectF end(right - measure::icon, middle - measure::icon / 2, measure::icon, measure::icon);
    if (!m_accessoryIcon.isNull()) {
        m_accessoryIcon.paint(painter, end.adjusted(3, 3, -3, -3), secondary);
    } else if (m_accessory == Accessory::Disclosure) {
        secondary.setAlphaF(secondary.alphaF() * 0.75F);
        Icon("disclosure").paint(painter, end.translated(2, 0), secondary);
    } else if (m_accessory == Accessory::Check && m_checked) {
        Icon("check").paint(painter, end, accent);
    } else if (m_accessory == Accessory::Mark) {
        const QRectF circle = end.adjusted(1, 1, -1, -1);
        painter.setPen(QPen(m_checked ? accent : secondary, 1.6));
        painter.setBrush(m_checked ? QBrush(accent) : Qt::NoBrush);
        painter.drawEllipse(circle);
        if (m_checked) Icon("check").paint(painter, circle.adjusted(3, 3, -3, -3), readableOn(accent));
    }

    // The line starts where the text does. The table reports a last row just for cards, so a plain
    // list has a line below its final row too.
    if (m_separator && !m_place.last && !(m_selected && m_highlights)) {
        const int left = m_place.leading + (m_icon.isNull() ? measure::margin : textLeft);
        painter.fillRect(QRectF(left, height() - 1, width() - left, 1), ThemeColor(ColorRole::Line).in(this));
    }
    if (m_place.focused) {
        painter.setPen(QPen(accent, 2));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(QRectF(rect()).adjusted(3, 3, -3, -4), measure::radiusSmall, measure::radiusSmall);
    }
}
