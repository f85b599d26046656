/*
 * Lists the playlists below a fixed row for what was played lately, and opens the tapped one in
 * the next pane. The rows are drawn from playlists_, a copy of the last Playlists::all(), in which
 * row n is entry n - 1. Notices about the playlists or the player end in reloadTable, which only
 * refreshes the table if the copy still holds. A deletion is written to the store first and then
 * made in the copy and the table.
 */
#include "app/library/playlists/playlists_view_controller.h"

#include "app/library/file_cell.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/library/playlists/playlist_name_view_controller.h"
#include "app/library/playlists/playlist_view_controller.h"
#include "app/library/playlists/recently_played_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"

namespace {

RootViewController& root() {
    return *SharedState::shared()->rootController();
}

}  // namespace

PlaylistsViewController::PlaylistsViewController() {
    setTitle(localized("Playlists"));
}

// The observers and their posted tasks capture this, so both have to end with the controller.
PlaylistsViewController::~PlaylistsViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    MainThread::release(this);
}

void PlaylistsViewController::viewDidLoad() {
    auto* add = new Button("add", localized("Add Playlist"), ButtonStyle::Bar);
    connect(add, &Button::tapped, this, [] { root().presentSheet(new PlaylistNameViewController); });
    setRightItems({editButton(), add});
    table_ = new TableView(TableStyle::Plain, view());
    // Has to be filled before setSource, because rowCount and cellForRow read it.
    playlists_ = Playlists::all();
    table_->setSource(this);
    for (const char* notice : {"PlaylistsChangedKey", "CurrentPlayChanged", "PlayClosed"}) {
        // Posted, because Playlists::remove sends its notice in the middle of deleteRow. Once that
        // has finished, the copy equals the stored playlists, and reloadTable leaves the rows in
        // place.
        NotificationCenter::defaultCenter().addObserver(
            this, notice, [this](const Notification&) { MainThread::post(this, [this] { reloadTable(); }); });
    }
}

void PlaylistsViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void PlaylistsViewController::reloadTable() {
    const QList<Playlist> playlists = Playlists::all();
    if (playlists == playlists_) return table_->refresh();  // only what plays has changed
    // The open playlist may have another place now.
    const std::optional<RowIndex> selected = table_->selectedRow();
    // Row 0 leads to value(-1), a default Playlist with the id 0, which no stored playlist has, so
    // nothing is selected again below.
    const int open = selected ? playlists_.value(selected->row - 1).id : 0;
    playlists_ = playlists;
    table_->reload();
    for (int row = 0; open != 0 && row < playlists_.size(); row++) {
        // Row 0 isn't a playlist, hence the added 1: the open playlist found at index 2 is
        // selected in row 3.
        if (playlists_[row].id == open) table_->select({0, row + 1});
    }
}

void PlaylistsViewController::setEditing(bool editing) {
    // The base class comes first, since the cells made by the reload ask isEditing().
    PaneViewController::setEditing(editing);
    table_->setEditing(editing);
    table_->reload();
}

QString PlaylistsViewController::footerText(int section) {
    return playlists_.isEmpty() ? localized("Tap + to put films and music into lists of your own.") : QString();
}

TableCell* PlaylistsViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<FileCell>();
    const std::optional<Playlist> playlist = row.row > 0 ? std::optional(playlists_[row.row - 1]) : std::nullopt;
    cell->setIcon(playlist ? "playlist" : "recent");
    cell->setText(playlist ? playlist->title : localized("Recently Played"));
    cell->setAccessory(isEditing() ? Accessory::None : Accessory::Disclosure);
    QList<FileCell::Action> actions;
    if (isEditing() && playlist) {
        actions.append({"rename", localized("Rename"),
                        [playlist] { root().presentSheet(new PlaylistNameViewController(*playlist)); }});
    }
    cell->setActions(actions);
    const PlaybackViewController* player = SharedState::shared()->playbackScreen();
    // Compared by id, so the mark stays with its playlist when a new name moves it to another row.
    // Row 0 has no playlist and isn't marked here.
    cell->setPlaying(playlist && player && player->userPlaylist() == playlist->id);
    return cell;
}

void PlaylistsViewController::rowTapped(RowIndex row) {
    if (row.row == 0) return openPane(new RecentlyPlayedViewController);
    openPane(new PlaylistViewController(playlists_[row.row - 1]));
}

void PlaylistsViewController::deleteRow(RowIndex row) {
    const int id = playlists_[row.row - 1].id;
    // Nothing on screen changes unless the removal was kept.
    if (!Playlists::remove(id)) return tellThatPlaylistsCantBeSaved();
    // The next pane may show the playlist that was just removed.
    root().panesController()->closePanesAfter(this);
    // The copy comes first, because rowCount is counted from it and has to be one less when the
    // table drops the row.
    playlists_.removeAt(row.row - 1);
    table_->deleteRows({row});
}

void PlaylistsViewController::openPane(ViewController* pane) {
    root().panesController()->openPane(pane, this, false);
}
