/*
 * Shows the bookmarks, adds the open page's address and emits chosen() for a tapped one. The table
 * reads shownBookmarks_, a copy of the stored list that has to change along with it.
 */
#include "app/network/web/bookmark_view_controller.h"

#include "app/shell/settings_screen.h"
#include "platform/foundation/localization.h"

BookmarkViewController::BookmarkViewController(const QString& newURL) : newURL_(newURL) {
    setTitle(localized("Bookmark"));
    setPreferredSize({380, 540});
}

void BookmarkViewController::viewDidLoad() {
    auto* add = new Button(localized("Add"), ButtonStyle::Bar);
    add->setEnabled(!newURL_.isEmpty());
    connect(add, &Button::tapped, this, &BookmarkViewController::addURL);
    setLeftItems({add});
    setRightItems({closeButton(this)});
    table_ = new TableView(TableStyle::Plain, view());
    table_->setEmptyText(localized("No bookmarks"), localized("Tap \"Add\" to keep the page that is open."));
    table_->setSource(this);
}

void BookmarkViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void BookmarkViewController::addURL() {
    bookmarks_.add(newURL_);
    // Read back instead of appended, because the list may hold the address already or store it
    // without its password.
    shownBookmarks_ = bookmarks_.entries();
    table_->reload();
}

TableCell* BookmarkViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell();
    cell->setIcon("open-url");
    cell->setText(shownBookmarks_[row.row]);
    // One line with the middle left out keeps both the host and the end of a long address in
    // sight.
    cell->textLabel()->setLines(1);
    cell->textLabel()->setElide(Qt::ElideMiddle);
    return cell;
}

void BookmarkViewController::rowTapped(RowIndex row) {
    table_->deselect();
    emit chosen(shownBookmarks_[row.row]);
}

void BookmarkViewController::deleteRow(RowIndex row) {
    // takeAt() shortens the shown list and yields the stored entry to remove, all before the table
    // drops its row.
    bookmarks_.remove(shownBookmarks_.takeAt(row.row));
    table_->deleteRows({row});
}
