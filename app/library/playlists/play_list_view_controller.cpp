/*
 * Lists the user's playlists below a fixed first row for what was played lately, and opens the
 * tapped one in the next pane. The table is drawn from playlists_, a copy of what Playlists::all()
 * gave last, so row n shows playlists_[n - 1]. Notices about changed playlists or a closed player
 * lead to reloadTable, which compares the copy with the present lists and does as little as it
 * can. Adding and renaming happen in a sheet, and their results come back through the same notice.
 */
#include "app/library/playlists/play_list_view_controller.h"

#include "app/library/file_cell.h"
#include "app/library/playlists/add_to_play_list_view_controller.h"
#include "app/library/playlists/new_playlist_view_controller.h"
#include "app/library/playlists/play_list_detail_view_controller.h"
#include "app/library/playlists/smart_playlist_detail.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/stack_scroll_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"

namespace {

RootViewController& root() {
    return *VesmiraAppDelegate::sharedAppDelegate()->rootController();
}

}  // namespace

PlayListViewController::PlayListViewController() {
    setTitle(localized("Playlists"));
}

// The observers and the tasks that they post both capture this, so neither may outlive the
// controller.
PlayListViewController::~PlayListViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    MainThread::release(this);
}

void PlayListViewController::viewDidLoad() {
    auto* add = new Button("add", localized("Add Playlist"), ButtonStyle::Bar);
    connect(add, &Button::tapped, this, [] { root().presentSheet(new NewPlaylistViewController); });
    setRightItems({editButton(), add});
    playListTableView_ = new TableView(TableStyle::Plain, view());
    // Filled before the table gets its source, as cells are made from this copy.
    playlists_ = Playlists::all();
    playListTableView_->setSource(this);
    for (const char* notice : {"PlaylistsChangedKey", "PlayClosed"}) {
        // The reload is posted rather than run within the notice, because Playlists::remove sends
        // the notice while deleteRow is still at work and playlists_ still has the removed entry.
        NotificationCenter::defaultCenter().addObserver(
            this, notice, [this](const Notification&) { MainThread::post(this, [this] { reloadTable(); }); });
    }
}

void PlayListViewController::viewDidLayout() {
    playListTableView_->setGeometry(view()->rect());
}

void PlayListViewController::reloadTable() {
    const QList<Playlist> playlists = Playlists::all();
    if (playlists == playlists_) {  // only what plays has changed; rows may still be on the move
        for (const RowIndex row : playListTableView_->visibleRows()) playListTableView_->reloadRow(row);
        return;
    }
    // The open playlist may have another place now.
    const std::optional<RowIndex> selected = playListTableView_->selectedRow();
    // With row 0 selected, value(-1) gives a default Playlist with the id 0. Real ids start at 1,
    // so 0 stands for no open playlist and the loop below is skipped.
    const int open = selected ? playlists_.value(selected->row - 1).id : 0;
    playlists_ = playlists;
    playListTableView_->reload();
    for (int row = 0; open != 0 && row < playlists_.size(); row++) {
        // Selected by id: if the open playlist was in row 1 and a new name puts it third,
        // playlists_[2] matches and row 3 is selected.
        if (playlists_[row].id == open) playListTableView_->select({0, row + 1});
    }
}

void PlayListViewController::setEditing(bool editing) {
    // The base class goes first and the reload last, since cellForRow asks isEditing() for the
    // accessory and the rename button.
    RightViewController::setEditing(editing);
    playListTableView_->setEditing(editing);
    playListTableView_->reload();
}

QString PlayListViewController::footerText(int section) {
    return playlists_.isEmpty() ? localized("Tap + to put films and music into lists of your own.") : QString();
}

TableCell* PlayListViewController::cellForRow(TableView& table, RowIndex row) {
    auto* cell = table.cell<FileCell>();
    const std::optional<Playlist> playlist = row.row > 0 ? std::optional(playlists_[row.row - 1]) : std::nullopt;
    cell->setIcon(playlist ? "playlist" : "recent");
    cell->setText(playlist ? playlist->movieName : localized("Recently Played"));
    cell->setAccessory(isEditing() ? Accessory::None : Accessory::Disclosure);
    QList<FileCell::Action> actions;
    if (isEditing() && playlist) {
        actions.append({"rename", localized("Rename"),
                        [playlist] { root().presentSheet(new NewPlaylistViewController(*playlist)); }});
    }
    cell->setActions(actions);
    const VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    // Row 0 has to be left out by the test for a playlist, because its row.row - 1 is -1, the very
    // index stored while something from the recent list plays.
    cell->setPlaying(playlist && application->globalPlayViewController() &&
                     application->currentPlaylistIndex == row.row - 1);
    return cell;
}

void PlayListViewController::rowTapped(RowIndex row) {
    if (row.row == 0) return openPane(new SmartPlaylistDetail);
    openPane(new PlayListDetailViewController(playlists_[row.row - 1]));
}

// The row must be 1 or more. If the removal can't be kept, the table and its copy stay as they
// were. Otherwise the panes to the right close, as they may show the removed playlist.
void PlayListViewController::deleteRow(RowIndex row) {
    const int id = playlists_[row.row - 1].id;
    if (!Playlists::remove(id)) return tellThatPlaylistsCantBeSaved();
    root().stackScrollViewController()->closePanesAfter(this);
    // The copy must lose its entry before the table drops the row, so that the two agree on the
    // number of rows.
    playlists_.removeAt(row.row - 1);
    playListTableView_->deleteRows({row});
}

void PlayListViewController::openPane(ViewController* pane) {
    root().stackScrollViewController()->addViewInSlider(pane, this, false);
}
