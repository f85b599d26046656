#include "app/library/playlists/ordered_items_view_controller.h"

#include <QUrl>

#include "app/data/device_songs.h"
#include "app/data/file_kinds.h"
#include "app/library/file_cell.h"
#include "app/library/file_list_view_controller.h"
#include "app/library/photos/photo_view_controller.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/player/smb_turns.h"
#include "app/player/system_player_view_controller.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/paths.h"
#include "platform/media/library/media_address.h"
#include "platform/ui/tables/row_measures.h"

namespace {

RemoteStream streamOf(const QString& path) {
    return path.startsWith("smb://") ? smbShare : path.startsWith("ftp://") ? ftpServer : localItem;
}

// Where it is, without anybody's name or password.
QString placeOf(const QString& path) {
    if (streamOf(path) == localItem) return MediaAddress::resolve(path);
    const QString address = withoutPassword(path),
                  place = QUrl(address).toDisplayString(QUrl::RemoveUserInfo | QUrl::PreferLocalFile);
    return place.isEmpty() ? address : place;
}

QString shownTitle(const PlaylistItem& item) {
    return FileKinds::isDeviceLibraryAddress(item.title) ? DeviceSongs::titleOfSong(item.address) : item.title;
}

// Those of the list, from the one in this row on.
void showPictures(const QList<PlaylistItem>& items, int row) {
    QStringList pictures;
    int index = 0;
    for (int i = 0; i < items.size(); i++) {
        if (i == row) index = int(pictures.size());
        if (FileKinds::isPictureName(items[i].title)) pictures.append(addressOf(items[i]));
    }
    PhotoViewController::present(pictures, index);
}

void openPlayer(const PlayRequest& request) {
    const QString url = request.playlist.value(request.index);
    if (MediaAddress::isCameraVideo(url) && SystemPlayerViewController::takes(url))
        SystemPlayerViewController::playBySystemPlayer(url);
    else if (Paths::isLocal(url) && SystemPlayerViewController::isWantedFor(url))
        SystemPlayerViewController::playBySystemPlayer(url, SystemPlayerViewController::Resume::yes);
    else
        PlaybackViewController::play(request);
}

}  // namespace

PlayRequest requestFor(const QList<PlaylistItem>& items, int row, int userPlaylist) {
    PlayRequest request{.userPlaylist = userPlaylist};
    // The lists that radio stations come as follow each other. Beside songs, a list only names them again.
    const bool beginsWithList = !FileKinds::playsWithItsFolder(items[row].title);
    for (int i = 0; i < items.size(); i++) {
        const PlaylistItem& item = items[i];
        if (i == row) request.index = int(request.playlist.size());
        const bool isWebAddress = item.address.startsWith("http");  // a stream's may end in .m3u8
        if ((beginsWithList || isWebAddress ? FileKinds::isPlayable : FileKinds::playsWithItsFolder)(item.title)) {
            request.playlist.append(addressOf(item));
        } else if (FileKinds::isSubtitleName(item.title) && streamOf(item.address) != localItem) {
            request.subtitles.append(item.address);
        }
    }
    request.remoteStreamType = streamOf(items[row].address);
    return request;
}

OrderedItemsViewController::~OrderedItemsViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
    MainThread::release(this);
}

void OrderedItemsViewController::viewDidLoad() {
    setRightItems({editButton()});
    table_ = new TableView(TableStyle::Plain, view());
    table_->setEmptyText(emptyTitle_, emptyDetail_);
    setItems(readItems());
    table_->setSource(this);
    for (const char* notice : {"CurrentPlayChanged", "PlayClosed", "PlaylistsChangedKey"}) {
        NotificationCenter::defaultCenter().addObserver(
            this, notice, [this](const Notification&) { MainThread::post(this, [this] { reloadTable(); }); });
    }
}

void OrderedItemsViewController::viewWillAppear() {
    reloadTable();
}

void OrderedItemsViewController::viewDidLayout() {
    table_->setGeometry(view()->rect());
}

void OrderedItemsViewController::setItems(const QList<PlaylistItem>& items) {
    items_ = items;
    playing_ = playingRow();
}

void OrderedItemsViewController::setEmptyText(const QString& title, const QString& detail) {
    emptyTitle_ = title;
    emptyDetail_ = detail;
    if (table_) table_->setEmptyText(title, detail);
}

void OrderedItemsViewController::reloadTable() {
    const QList<PlaylistItem> before = items_;
    setItems(readItems());
    items_ == before ? table_->refresh() : table_->reload();
    readSongTitles();
}

// For the rows, and for the player that they open. A large library takes a moment.
void OrderedItemsViewController::readSongTitles() {
    const auto isSong = [](const PlaylistItem& item) { return MediaAddress::isLibraryItem(item.address); };
    if (DeviceSongs::snapshotInMemory() || std::ranges::none_of(items(), isSong)) return;
    runInBackground(this, DeviceSongs::snapshot, [this](const auto&) { reloadTable(); });
}

void OrderedItemsViewController::setEditing(bool editing) {
    PaneViewController::setEditing(editing);
    if (editing) {
        auto* clearAll = new Button(localized("Clear All"), ButtonStyle::Bar);
        connect(clearAll, &Button::tapped, this, [this, clearAll] { askToClear(clearAll); });
        setLeftItems({clearAll});
    } else {
        setLeftItems({});
    }
    table_->setEditing(editing);
    table_->reload();
}

int OrderedItemsViewController::rowHeight(RowIndex row) {
    const int controls = isEditing() ? 2 * row_measures::editWidth : 0;
    return FileCell::heightFor(shownTitle(items_[row.row]), table_->width() - controls, 0,
                               !isEditing() && playing_ == row.row);
}

TableCell* OrderedItemsViewController::cellForRow(TableView& table, RowIndex row) {
    const PlaylistItem& item = items_[row.row];
    auto* cell = table.cell<FileCell>();
    cell->setIcon(iconOf(item.title));
    cell->setText(shownTitle(item));
    cell->setNeighbours(shownTitle(items_.value(row.row - 1)), shownTitle(items_.value(row.row + 1)));
    cell->setDetail(placeOf(item.address));
    cell->setAccessory(Accessory::None);
    cell->setPlaying(!isEditing() && playing_ == row.row);
    return cell;
}

void OrderedItemsViewController::rowTapped(RowIndex row) {
    table_->deselect();
    if (isEditing()) return;
    if (FileKinds::isPictureName(items_[row.row].title)) return showPictures(items_, row.row);
    if (!FileKinds::isPlayable(items_[row.row].title)) return;
    if (streamOf(items_[row.row].address) == smbShare && !SmbTurns::mayPlayFromList()) return;
    openPlayer(requestFor(items_, row.row, userPlaylist()));
}

// Changes

void OrderedItemsViewController::takeChange(bool isKept) {
    if (!isKept) tellThatPlaylistsCantBeSaved();
    setItems(readItems());
}

void OrderedItemsViewController::deleteRow(RowIndex row) {
    takeChange(changeItems([row, item = items_[row.row]](QList<PlaylistItem>& items) {
        if (items.value(row.row) == item) items.removeAt(row.row);
    }));
    table_->deleteRows({row});  // or asks for everything again, if it is still there
}

void OrderedItemsViewController::rowMoved(RowIndex from, RowIndex to) {
    takeChange(changeItems([=, item = items_[from.row]](QList<PlaylistItem>& items) {
        if (items.value(from.row) == item && to.row < items.size()) items.move(from.row, to.row);
    }));
}

void OrderedItemsViewController::clear() {
    takeChange(clearItems());
    table_->reload();
}
