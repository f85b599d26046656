/*
 * Passes what its text field reports on to two optional callbacks, and places the field beside a
 * label whose width the form sets.
 */
#include "app/network/servers/field_cell.h"

FieldCell::FieldCell() : TableCell(CellStyle::Plain), field_(new TextField(content())) {
    setHighlights(false);
    field_->setBackground(ColorRole::Pane);  // its own is that of the card
    field_->setClearButton(true);
    connect(field_, &TextField::returned, this, [this] {
        // Without a callback, Return ends the editing, as in the last row.
        if (!editNext || !editNext()) field_->endEditing();
    });
    connect(field_, &TextField::edited, this, [this](const QString& text) {
        if (edited) edited(text);
    });
}

void FieldCell::setLabelWidth(int width) {
    labelWidth_ = width;
    setNeedsLayout();
}

void FieldCell::layoutContent(const QRect& content) {
    // The label gets at most half: of a content 200 wide, 100 stay for the field, however long the
    // label is.
    const int label = std::min(labelWidth_ + 3 * measure::unit, content.width() / 2);
    textLabel()->setGeometry(content.x(), content.y(), label, content.height());
    field_->setGeometry(content.x() + label, content.y() + (content.height() - measure::touch) / 2,
                        content.width() - label, measure::touch);
}
