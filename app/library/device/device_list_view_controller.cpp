#include "app/library/device/device_list_view_controller.h"

#include <QCoreApplication>

#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_order.h"

DeviceListViewController::DeviceListViewController() {
    keepOwnOrder();
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { *gone_ = true; });
}

DeviceListViewController::~DeviceListViewController() {
    *gone_ = true;
}

void DeviceListViewController::viewDidLoad() {
    FileListViewController::viewDidLoad();
    readLibrary();
    // The camera is another application, which may have covered this one.
    connect(SharedState::shared(), &SharedState::enteredForeground, this, [this] {
        if (isVisible()) readAgain();
    });
}

void DeviceListViewController::viewWillAppear() {
    FileListViewController::viewWillAppear();
    readAgain();
}

void DeviceListViewController::setEditing(bool editing) {
    if (editing == isEditing()) return;
    FileListViewController::setEditing(editing);
    readAgain();
}

void DeviceListViewController::readAgain() {
    if (!isUnderWay_ && !isEditing()) readLibrary();
}

void DeviceListViewController::setRows(const QList<FileEntry>& rows) {
    const QList<FileEntry> before = std::exchange(rows_, rows);
    rows_.removeIf([this](const FileEntry& row) { return leftOut_.contains(row.path); });
    if (table()) rows_ == before ? table()->refresh() : readRows();
}

void DeviceListViewController::leaveOut(const QList<FileEntry>& rows) {
    const QStringList paths = pathsOf(rows);
    leftOut_.unite({paths.begin(), paths.end()});
    rows_.removeIf([this](const FileEntry& row) { return leftOut_.contains(row.path); });
    removeRows(paths);
}

void DeviceListViewController::offerAddToPlaylist(FileCell& cell, const FileEntry& entry) {
    if (isEditing()) return cell.setActions({});
    cell.setActions({{"add-to-playlist", localized("Add to Playlist"),
                      [this, entry] { ChoosePlaylistViewController::present(playlistItemsOf(entry)); }}});
}

FileListViewController::Rows DeviceListViewController::rowsFor(const QString& search) {
    QList<FileEntry> rows = rows_;
    if (!search.isEmpty()) rows.removeIf([&](const FileEntry& row) { return !nameContains(row.name, search); });
    return [rows](const auto&...) { return rows; };
}
