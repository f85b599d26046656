/*
 * Draws and lays out one row of a table: icon, title, detail, progress, buttons and an accessory
 * at the right end. Setters store state and ask for a new layout, a repaint or both, depending on
 * what the change can affect. layoutChildren() works inward from the row's edges, places the
 * switch and buttons, and leaves the remaining width to content_, in which layoutContent()
 * arranges the labels and progress. The row icon and accessories other than the switch are no
 * child views: paintEvent() draws them into room the layout kept free, so both must use the same
 * measures.
 */
#include "platform/ui/tables/table_cell.h"

#include <QPainter>
#include <QPainterPath>

#include "platform/foundation/localization.h"
#include "platform/ui/tables/row_measures.h"

namespace {

using namespace row_measures;
constexpr int wide = 360;  // from here on there is room for progress beside the text

// The least width at which a label wraps between words only.
int widestWord(const Label& label) {
    int widest = 0;
    // Splits at spaces only, so a hyphenated word counts as one.
    for (const QString& word : label.text().split(' ')) widest = std::max(widest, Label::textWidth(word, label.font()));
    return widest;
}

}  // namespace

TableCell::TableCell(CellStyle style)
    : style_(style), content_(new View(this)), text_(new Label(content_)), detail_(new Label(content_)) {
    content_->setTouchThrough(true);
    setStyle(style);
}

void TableCell::setStyle(CellStyle style) {
    style_ = style;
    detail_->setTextStyle(TextStyle::Detail);
    detail_->setHighlightedColor(ColorRole::Secondary);
    if (style == CellStyle::Value) detail_->setFont(themeFont(15));
    detail_->setAlignment(style == CellStyle::Value ? Qt::AlignRight : Qt::AlignLeft);
    detail_->setVisible(style != CellStyle::Plain);
    // A subtitle gets the height of a single line in layoutContent(), while a value has the whole
    // row height and may wrap.
    detail_->setLines(style == CellStyle::Subtitle ? 1 : 2);
    setNeedsLayout();
}

void TableCell::setIcon(const Icon& icon) {
    if (icon_ == icon) return;
    // The text's left edge depends only on whether there is an icon, so swapping one icon for
    // another needs just a repaint.
    if (icon_.isNull() != icon.isNull()) setNeedsLayout();
    icon_ = icon;
    update();
}

void TableCell::setText(const QString& text) {
    // Compared before the label takes the new text, as the old one is gone afterwards.
    if (text_->text() != text) setNeedsLayout();  // one line or two
    text_->setText(text);
    setAccessibleName(text);
}

void TableCell::setDetail(const QString& detail) {
    if (detail.isEmpty() != detail_->text().isEmpty()) setNeedsLayout();  // one line or two
    detail_->setText(detail);
    setAccessibleDescription(detail);
}

void TableCell::setProgress(double progress, const QString& text) {
    // Bar and text are made on first use and then kept; clearProgress() only hides them, so later
    // code has to test for both null and hidden.
    if (!progressBar_) {
        progressBar_ = new ProgressBar(content_);
        progressText_ = new Label(text, TextStyle::Detail, content_);
        progressText_->setTabular(true);
    }
    progressText_->setText(text);
    progressBar_->setValue(progress);
    progressBar_->show();
    progressText_->show();
    setNeedsLayout();
}

void TableCell::clearProgress() {
    if (!progressBar_ || progressBar_->isHidden()) return;
    progressBar_->hide();
    progressText_->hide();
    setNeedsLayout();
}

void TableCell::setAccessory(Accessory accessory) {
    accessoryIcon_ = {};
    setAccessibleDescription(detail_->text());  // and no longer what the icon says
    if (accessory_ == accessory) return;
    accessory_ = accessory;
    // The switch is made once and afterwards only shown or hidden. accessoryWidth() and
    // layoutChildren() use switch_ without a null check when accessory_ is Switch, so the two must
    // change together here.
    if (accessory == Accessory::Switch && !switch_) {
        switch_ = new SwitchControl(this);
        // Set before the connection is made, so taking over the stored state can't emit
        // switched().
        switch_->setOn(checked_);
        connect(switch_, &SwitchControl::toggled, this, [this](bool on) {
            checked_ = on;
            emit switched(on);
        });
    }
    if (switch_) {
        switch_->setVisible(accessory == Accessory::Switch);
        switch_->setEnabled(true);
    }
    setNeedsLayout();
    update();
}

void TableCell::setAccessoryIcon(const Icon& icon, const QString& accessibleName) {
    // Has to come first: setAccessory() clears accessoryIcon_ and resets the description, and
    // would wipe out what the next lines set.
    setAccessory(Accessory::None);
    accessoryIcon_ = icon;
    setAccessibleDescription(detail_->text() + ' ' + accessibleName);
    setNeedsLayout();
    update();
}

void TableCell::setChecked(bool checked) {
    // Done ahead of the early return, so the switch is brought into line even if checked_ already
    // has this value.
    if (switch_) switch_->setOn(checked);
    if (checked_ == checked) return;
    checked_ = checked;
    update();
}

// The cell is the button's parent and keeps the pointer in buttons_, from which nothing here
// removes it. A caller can hide the button, which the layout then skips, but must not delete it.
Button* TableCell::addButton(const Icon& icon, const QString& accessibleName) {
    auto* button = new Button(icon, accessibleName, ButtonStyle::Plain, this);
    button->setColor(ColorRole::Secondary);
    button->setFocusPolicy(Qt::NoFocus);
    button->show();
    buttons_.append(button);
    setNeedsLayout();
    return button;
}

void TableCell::setHighlights(bool highlights) {
    highlights_ = highlights;
    updateHighlight();
}

void TableCell::setDimmed(bool dimmed) {
    if (dimmed_ == dimmed) return;
    dimmed_ = dimmed;
    // Covers the labels only; paintEvent() fades the icon itself.
    text_->setEnabled(!dimmed);
    detail_->setEnabled(!dimmed);
    update();
}

void TableCell::setMarked(bool marked) {
    if (marked_ == marked) return;
    marked_ = marked;
    updateHighlight();
}

void TableCell::setSeparator(bool visible) {
    if (separator_ == visible) return;
    separator_ = visible;
    update();
}

void TableCell::setPressed(bool pressed) {
    if (pressed_ == pressed) return;
    pressed_ = pressed;
    updateHighlight();
}

void TableCell::setSelected(bool selected) {
    if (selected_ == selected) return;
    selected_ = selected;
    updateHighlight();
}

// Shared end of the setters that affect the highlight. highlightChanged() runs last, when state
// and title are up to date, and may run without a visible difference, since setHighlights()
// doesn't compare values.
void TableCell::updateHighlight() {
    text_->setHighlighted(looksSelected());
    update();
    highlightChanged();
}

void TableCell::setPlace(const Place& place) {
    if (place_ == place) return;
    place_ = place;
    setNeedsLayout();
    update();
}

int TableCell::accessoryWidth() const {
    // A custom icon goes before accessory_, in the same order as in paintEvent().
    if (!accessoryIcon_.isNull()) return measure::icon;
    switch (accessory_) {
        case Accessory::None:
            return 0;
        case Accessory::Disclosure:
        // The room is kept even while unchecked, so setChecked() needs only a repaint and the text
        // doesn't shift.
        case Accessory::Check:
        case Accessory::Mark:
            return measure::icon;
        case Accessory::Switch:
            return switch_->sizeHint().width();
    }
    return 0;
}

void TableCell::layoutChildren() {
    const int left = place_.leading + (icon_.isNull() ? measure::margin : textLeft);
    int right = width() - place_.trailing - measure::margin;
    if (accessory_ == Accessory::Switch) {
        const QSize size = switch_->sizeHint();
        // The switch reaches 4 past the margin. As the text gives up the switch's width plus gap
        // (12), 16 remain between them when there are no buttons.
        switch_->setGeometry(right - size.width() + 4, (height() - size.height()) / 2, size.width(), size.height());
    }
    const bool isSmall = accessory_ == Accessory::Disclosure || !accessoryIcon_.isNull();
    if (const int accessory = accessoryWidth()) right -= accessory + (isSmall ? 4 : gap);
    bool beside = false;
    // Goes from right to left, so the button added last stands outermost.
    for (auto it = buttons_.rbegin(); it != buttons_.rend(); ++it) {
        if ((*it)->isHidden()) continue;
        if (!beside && !accessoryWidth()) right += gap;  // the icon lines up with the margin, not its frame
        right -= measure::touch;
        (*it)->setGeometry(right, (height() - measure::touch) / 2, measure::touch, measure::touch);
        beside = true;
    }
    content_->setGeometry(left, 0, std::max(0, right - left), height());
    // Passes content_'s own rectangle, so positions there count from its left edge and not from
    // the row's.
    layoutContent(content_->rect());
}

void TableCell::layoutContent(const QRect& content) {
    int right = content.width(), detailRight = right;
    const int line = text_->minimumSizeHint().height(), detailHeight = detail_->sizeHint().height();
    const int textWidth = text_->sizeHint().width();
    // The title wraps only if two lines and the detail fit the height. With a line of 20 and a
    // detail of 16 that takes 2 * 20 + 3 + 16 = 59: a row of 60 wraps, one of 56 keeps a single
    // line.
    const bool hasTwoLines = textWidth > right + 1 && 2 * line + lineGap + detailHeight <= content.height();
    const int textHeight = hasTwoLines ? 2 * line : line;
    const bool isAboveDetail = style_ == CellStyle::Subtitle && !detail_->text().isEmpty();
    text_->setLines(isAboveDetail && !hasTwoLines ? 1 : 2);
    int top = (content.height() - textHeight - lineGap - detailHeight) / 2;
    if (progressBar_ && !progressBar_->isHidden()) {
        const int height = progressText_->sizeHint().height();
        const int middle = content.height() / 2;
        const int timesWidth = std::max(64, progressText_->sizeHint().width());
        progressText_->setAlignment(Qt::AlignRight);
        // Progress goes beside the text only if the title still fits on one line. At a width of
        // 400 and a timesWidth of 64, the title may take up to 400 - 64 - 12 = 324.
        if (right >= wide && textWidth <= right - timesWidth - gap) {
            right -= timesWidth;
            progressText_->setGeometry(right, middle - height + 3, timesWidth, height);
            progressBar_->setGeometry(right, middle + 9, timesWidth, 3);
            right -= gap;
        } else {
            // Progress text shares the detail's line and starts no later than halfway. At a width
            // of 300, a detail of 100 puts it at 112; a detail of 200 would need 212, so it starts
            // at 150 and the detail is cut to 138.
            const int start = std::min(detail_->sizeHint().width() + gap, content.width() / 2);
            detailRight = start - gap;
            top -= 4;  // the bar needs its room
            progressText_->setGeometry(start, top + textHeight + lineGap, content.width() - start, height);
            progressBar_->setGeometry(0, content.height() - 10, content.width(), 3);
        }
    }
    if (style_ == CellStyle::Value) {
        const int wanted = detail_->sizeHint().width();
        // The title stays whole as long as the value keeps a third, and its words.
        const int least = std::max(right / 3, std::min(widestWord(*detail_), right - gap - widestWord(*text_)));
        // For example, with right at 300, a value of 120 and widest words of 60 and 90, least is
        // 100. A title of 150 leaves 138, so the value gets its full 120; a title of 250 leaves
        // only 38, so the value gets 100 and the title 188.
        const int detailWidth = std::min(wanted, std::max(right - textWidth - gap, least));
        text_->setGeometry(0, 0, std::max(0, right - detailWidth - (detailWidth ? gap : 0)), content.height());
        detail_->setGeometry(right - detailWidth, 0, detailWidth, content.height());
    } else if (isAboveDetail) {
        text_->setGeometry(0, top, right, textHeight);
        // Progress beside the text has lowered right, progress below the title has lowered
        // detailRight; the smaller one holds in either case.
        detail_->setGeometry(0, top + textHeight + lineGap, std::min(right, detailRight), detailHeight);
    } else {
        // Also reached by a subtitle row whose detail is empty: its title is then centred on the
        // full height like a plain one.
        text_->setGeometry(0, 0, right, content.height());
        detail_->setGeometry(0, 0, 0, 0);
    }
}

void TableCell::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QRectF shape = rect();
    if (place_.grouped) {
        // The rest of a rounded card that is larger than this row.
        const int radius = measure::radius;
        // Moving the edge out by twice the radius puts the rounded corners wholly outside the row,
        // so inner rows get straight sides. The clip set below stays on for everything painted
        // afterwards.
        if (!place_.first) shape.setTop(-2 * radius);
        if (!place_.last) shape.setBottom(height() + 2 * radius);
        QPainterPath card;
        card.addRoundedRect(shape, radius, radius);
        painter.setClipPath(card);
        painter.fillRect(rect(), ThemeColor(ColorRole::Raised).in(this));
    }
    if (looksSelected() || (highlights_ && (pressed_ || (accessory_ == Accessory::Mark && checked_)))) {
        painter.fillRect(rect(), ThemeColor(ColorRole::Selection).in(this));
    }
    // Painted after the selection, so it covers that colour while the row is moving.
    if (place_.moving) painter.fillRect(rect(), ThemeColor(ColorRole::Raised).in(this));

    QColor secondary = ThemeColor(ColorRole::Secondary).in(this);
    const QColor accent = ThemeColor(ColorRole::Accent).in(this);
    const int middle = height() / 2;
    if (!icon_.isNull()) {
        const int size = icon_.isTinted() ? measure::icon : 36;
        // Shifts by half the difference in size, so icons of both sizes share one centre line.
        const int left = place_.leading + iconLeft - (size - measure::icon) / 2;
        if (dimmed_) painter.setOpacity(0.4);
        icon_.paint(painter, QRectF(left, middle - size / 2, size, size), looksSelected() ? accent : secondary);
        // Without this reset, the accessory, separator and focus frame would fade too.
        painter.setOpacity(1);
    }

    const double right = width() - place_.trailing - measure::margin;
    const QRectF end(right - measure::icon, middle - measure::icon / 2, measure::icon, measure::icon);
    if (!accessoryIcon_.isNull()) {
        accessoryIcon_.paint(painter, end.adjusted(3, 3, -3, -3), secondary);
    } else if (accessory_ == Accessory::Disclosure) {
        // Changes the shared colour, which works because nothing after this branch uses secondary.
        secondary.setAlphaF(secondary.alphaF() * 0.75F);
        Icon("disclosure").paint(painter, end.translated(2, 0), secondary);
    } else if (accessory_ == Accessory::Check && checked_) {
        Icon("check").paint(painter, end, accent);
    } else if (accessory_ == Accessory::Mark) {
        // The pen is 1.6 wide and reaches 0.8 beyond the circle, so an inset of 1 keeps it inside
        // the square.
        const QRectF circle = end.adjusted(1, 1, -1, -1);
        painter.setPen(QPen(checked_ ? accent : secondary, 1.6));
        painter.setBrush(checked_ ? QBrush(accent) : Qt::NoBrush);
        painter.drawEllipse(circle);
        if (checked_) Icon("check").paint(painter, circle.adjusted(3, 3, -3, -3), readableOn(accent));
    }

    if (separator_ && !place_.last && !looksSelected()) {
        // The same left edge as in layoutChildren(), so the line starts under the text; change
        // both together.
        const int left = place_.leading + (icon_.isNull() ? measure::margin : textLeft);
        painter.fillRect(QRectF(left, height() - 1, width() - left, 1), ThemeColor(ColorRole::Line).in(this));
    }
    if (place_.focused) {
        painter.setPen(QPen(accent, 2));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(QRectF(rect()).adjusted(3, 3, -3, -4), measure::radiusSmall, measure::radiusSmall);
    }
}
