#include "app/library/device/device_list_view_controller.h"

#include <QCoreApplication>

#include "app/library/playlists/choose_playlist_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_order.h"

DeviceListViewController::DeviceListViewController() {
    keepOwnOrder();
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { *gone_ = true; });
}

DeviceListViewController::~DeviceListViewController() {
    *gone_ = true;
}

void DeviceListViewController::setRows(const QList<FileEntry>& rows) {
    rows_ = rows;
    if (table()) readRows();
}

void DeviceListViewController::leaveOut(const QList<FileEntry>& rows) {
    const QStringList paths = pathsOf(rows);
    const QSet<QString> gone(paths.begin(), paths.end());
    rows_.removeIf([&](const FileEntry& row) { return gone.contains(row.path); });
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
