/*
 * Shows one row for each entry of serverKinds(), fetched once so that a row number means the same
 * kind when drawn and when tapped, and opens the tapped kind's editor.
 */
#include "app/network/servers/add_servers_view_controller.h"

#include "app/shell/settings_screen.h"
#include "platform/foundation/localization.h"

void AddServersViewController::viewDidLoad() {
    setTitle(localized("Add Server"));
    setLeftItems({closeButton(this)});
    table_ = new TableView(TableStyle::Grouped, view());
    table_->setSource(this);
}

void AddServersViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

TableCell* AddServersViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell();
    cell->setIcon(kinds_[row.row].icon);
    cell->setText(kinds_[row.row].name);
    cell->setAccessory(Accessory::Disclosure);
    return cell;
}

void AddServersViewController::rowTapped(RowIndex row) {
    table_->deselect();
    const ServerKind& kind = kinds_[row.row];
    // Without an index, the editor starts a new record.
    goTo(kind.editor(kind.type, std::nullopt));
}
