#include "app/library/playlists/choose_playlist_view_controller.h"

#include "app/library/playlists/playlist_name_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "app/shell/store_notices.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

void tellThatPlaylistsCantBeSaved() {
    StoreNotices::tellNotKept(localized("The playlists couldn't be saved."));
}

void ChoosePlaylistViewController::present(const QList<PlaylistItem>& items) {
    SharedState::shared()->rootController()->presentSheet(new ChoosePlaylistViewController(items));
}

ChoosePlaylistViewController::ChoosePlaylistViewController(const QList<PlaylistItem>& items) : items_(items) {
    setTitle(localized("Playlists"));
}

void ChoosePlaylistViewController::viewDidLoad() {
    auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
    connect(cancel, &Button::tapped, this, [this] { dismiss(); });
    setLeftItems({cancel});
    auto* add = new Button("add", localized("Add Playlist"), ButtonStyle::Bar);
    connect(add, &Button::tapped, this, [this] { goTo(new PlaylistNameViewController); });
    setRightItems({add});
    table_ = new TableView(TableStyle::Plain, view());
    table_->setEmptyText(localized("No playlists yet"),
                         localized("Tap + to put films and music into lists of your own."));
    table_->setSource(this);
}

void ChoosePlaylistViewController::viewWillAppear() {
    playlists_ = Playlists::all();  // one may have been added
    table_->reload();
}

void ChoosePlaylistViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

TableCell* ChoosePlaylistViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell();
    cell->setIcon("playlist");
    cell->setText(playlists_[row.row].title);
    return cell;
}

void ChoosePlaylistViewController::rowTapped(RowIndex row) {
    const Playlist& playlist = playlists_[row.row];
    const bool added = Playlists::append(playlist.id, items_);
    dismiss();
    if (!added) return tellThatPlaylistsCantBeSaved();
    if (!items_.isEmpty()) showNotice(localized("Added to %1").arg(playlist.title));
}

void ChoosePlaylistViewController::deleteRow(RowIndex row) {
    if (!Playlists::remove(playlists_[row.row].id)) return tellThatPlaylistsCantBeSaved();
    playlists_.removeAt(row.row);
    table_->deleteRows({row});
}
