/*
 * Lists a Picker's entries with a check mark at the current one. Comparing and reporting use the
 * stored texts, while textOf() only serves display. A tap reports the entry, moves the mark and
 * goes back unless the picker stays open.
 */
#include "app/shell/picker_view_controller.h"

#include "app/shell/store_notices.h"
#include "platform/foundation/localization.h"

QString Picker::textOf(const QString& entry) const {
    return shown ? shown(entry) : localized(entry);
}

PickerViewController::PickerViewController(Picker picker, const QString& current,
                                           std::function<void(const QString&)> chosen)
    : picker_(std::move(picker)), current_(current), chosen_(std::move(chosen)) {
    setTitle(picker_.title);
}

void PickerViewController::viewDidLoad() {
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setSource(this);
}

void PickerViewController::viewDidLayout() {
    const bool first = table_->height() != view()->height();
    table_->setGeometry(view()->rect());
    // An unknown current entry gives -1: nothing is scrolled to and no row is checked. Layouts
    // that keep the height leave the user's scroll position alone.
    const qsizetype row = picker_.entries.indexOf(current_);
    if (first && row >= 0) table_->scrollToRow({0, int(row)}, false);
}

int PickerViewController::rowCount(int) {
    return int(picker_.entries.size());
}

TableCell* PickerViewController::cellForRow(TableView& table, RowIndex row) {
    const QString& entry = picker_.entries[row.row];
    auto* cell = table.cell();
    cell->setStyle(CellStyle::Plain);
    cell->setText(picker_.textOf(entry));
    cell->setIcon(picker_.icon ? picker_.icon(entry) : Icon());
    cell->setAccessory(Accessory::Check);
    cell->setChecked(entry == current_);
    return cell;
}

void PickerViewController::rowTapped(RowIndex row) {
    const QString entry = picker_.entries[row.row];
    if (chosen_) chosen_(entry);
    // Asked only after chosen_ has run, so it reflects the outcome: if B was tapped but A is still
    // kept, the mark stays at A and the user is told.
    current_ = picker_.kept ? picker_.kept() : entry;
    if (current_ != entry) StoreNotices::tellNotKept();
    table_->deselect();
    table_->reload();
    if (!picker_.staysOpen) goBack();
}
