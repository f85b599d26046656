#include "app/player/choice_list.h"

#include "platform/foundation/localization.h"

ChoiceListController::ChoiceListController(const QString& title, const QStringList& values, int selected)
    : values_(values), selected_(selected) {
    setTitle(title);
    setPreferredSize({320, 300});
}

QString ChoiceListController::textOf(const QString& value) const {
    return localized(value);
}

View* ChoiceListController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    table_ = new TableView(TableStyle::Plain, view);
    table_->setSource(this);
    return view;
}

void ChoiceListController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

TableCell* ChoiceListController::cellForRow(TableView& table, RowIndex row) {
    TableCell* cell = table.cell();
    cell->setStyle(CellStyle::Plain);
    cell->setText(textOf(values_[row.row]));
    cell->setAccessory(Accessory::Check);
    cell->setChecked(row.row == selected_);
    return cell;
}

void ChoiceListController::rowTapped(RowIndex row) {
    table_->deselect();
    const int last = std::exchange(selected_, row.row);
    table_->reloadRow({0, last});
    table_->reloadRow(row);
    chosen(values_[selected_], last == selected_);
}
