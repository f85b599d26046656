#include "app/library/playlists/add_to_play_list_view_controller.h"

#include "app/library/playlists/new_playlist_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/store_notices.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

void tellThatPlaylistsCantBeSaved() {
    StoreNotices::tellNotKept(localized("The playlists couldn't be saved."));
}

void AddToPlayListViewController::present(const QList<PlaylistItem>& items) {
    VesmiraAppDelegate::sharedAppDelegate()->rootController()->presentSheet(new AddToPlayListViewController(items));
}

AddToPlayListViewController::AddToPlayListViewController(const QList<PlaylistItem>& items) : toAddedArray_(items) {
    setTitle(localized("Playlists"));
}

void AddToPlayListViewController::viewDidLoad() {
    auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
    connect(cancel, &Button::tapped, this, [this] { dismiss(); });
    setLeftItems({cancel});
    auto* add = new Button("add", localized("Add Playlist"), ButtonStyle::Bar);
    connect(add, &Button::tapped, this, [this] { goTo(new NewPlaylistViewController); });
    setRightItems({add});
    playListTableView_ = new TableView(TableStyle::Plain, view());
    playListTableView_->setEmptyText(localized("No playlists yet"),
                                     localized("Tap + to put films and music into lists of your own."));
    playListTableView_->setSource(this);
}

void AddToPlayListViewController::viewWillAppear() {
    playlists_ = Playlists::all();  // one may have been added
    playListTableView_->reload();
}

void AddToPlayListViewController::viewDidLayout() {
    playListTableView_->setGeometry(view()->rect());
}

TableCell* AddToPlayListViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell();
    cell->setIcon("playlist");
    cell->setText(playlists_[row.row].movieName);
    return cell;
}

void AddToPlayListViewController::rowTapped(RowIndex row) {
    const Playlist& playlist = playlists_[row.row];
    const bool added = Playlists::append(playlist.id, toAddedArray_);
    dismiss();
    if (!added) return tellThatPlaylistsCantBeSaved();
    if (!toAddedArray_.isEmpty()) showNotice(localized("Added to %1").arg(playlist.movieName));
}

void AddToPlayListViewController::deleteRow(RowIndex row) {
    if (!Playlists::remove(playlists_[row.row].id)) return tellThatPlaylistsCantBeSaved();
    playlists_.removeAt(row.row);
    playListTableView_->deleteRows({row});
}
