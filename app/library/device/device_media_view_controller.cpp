#include "app/library/device/device_media_view_controller.h"

#include <QCollator>

#include "app/data/file_kinds.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_order.h"

namespace {

QString shown(const QString& group) {
    if (group == u"Unknown Artist") return localized("Unknown Artist");
    return group == u"Unknown Album" ? localized("Unknown Album") : group;
}

bool isMovie(const DeviceSongEntry& song) {
    return FileKinds::isFilmForSystemPlayer(song.url);
}

QStringView typeOf(const QString& url) {
    return QStringView(url).mid(url.indexOf(u'.') + 1, 3);
}

}  // namespace

DeviceMediaViewController::DeviceMediaViewController(Kind kind, const QString& group) : kind_(kind), group_(group) {
    const bool movies = kind == Kind::movies;
    const QString all = movies                  ? localized("Movies")
                        : kind == Kind::artists ? localized("Artists")
                                                : localized("Albums");
    setTitle(group.isEmpty() ? all : shown(group));
    const QString folder = pathOf(movies ? MediaFolder::movies : MediaFolder::music);
    setEmptyText(movies ? localized("No films yet") : localized("No music yet"),
                 folder.isEmpty() ? localized("Your desktop has no folder for them.")
                                  : localized("What you copy into this folder appears here.") + "\n\n" + folder);
}

void DeviceMediaViewController::viewDidLoad() {
    // What was there the last time shows at once, while the folders are looked through.
    if (const auto songs = DeviceSongs::snapshotInMemory()) makeRows(*songs);
    DeviceListViewController::viewDidLoad();
    if (isGroupList()) setRightItems({});
}

void DeviceMediaViewController::readLibrary() {
    const auto show = [this](const QList<DeviceSongEntry>& songs) {
        if (songs != snapshot_) makeRows(songs);
    };
    // Whoever has chosen rows keeps them.
    const auto showSoFar = [list = QPointer(this), show](const QList<DeviceSongEntry>& songs) {
        MainThread::post(qApp, [list, show, songs] {
            if (list && !list->isEditing() && songs.size() > list->snapshot_.size()) show(songs);
        });
    };
    read([showSoFar](const Cancelled& cancelled) { return DeviceSongs::renewedSnapshot(cancelled, showSoFar); },
         [show](const std::optional<QList<DeviceSongEntry>>& songs) {
             if (songs) show(*songs);
         });
}

// Rows

const QString& DeviceMediaViewController::groupOf(const DeviceSongEntry& song) const {
    return kind_ == Kind::artists ? song.artist : song.album;
}

void DeviceMediaViewController::makeRows(const QList<DeviceSongEntry>& songs) {
    snapshot_ = songs;
    songs_ = isGroupList() ? firstOfEachGroup(songs) : itemsIn(songs);
    places_.clear();
    QList<FileEntry> rows;
    for (const DeviceSongEntry& song : std::as_const(songs_)) {
        places_.insert(song.url, rows.size());
        rows.append({song.url, isGroupList() ? shown(groupOf(song)) : song.title});
    }
    setRows(rows);
}

QList<DeviceSongEntry> DeviceMediaViewController::itemsIn(const QList<DeviceSongEntry>& songs) const {
    QList<DeviceSongEntry> items;
    for (const DeviceSongEntry& song : songs) {
        if (kind_ == Kind::movies ? isMovie(song) : groupOf(song) == group_ && !isMovie(song)) items.append(song);
    }
    std::stable_sort(items.begin(), items.end(), [](auto& a, auto& b) { return typeOf(a.url) < typeOf(b.url); });
    return items;
}

QList<DeviceSongEntry> DeviceMediaViewController::firstOfEachGroup(const QList<DeviceSongEntry>& songs) const {
    std::vector<std::pair<QCollatorSortKey, const DeviceSongEntry*>> runs;  // comparing names is slow: one for each run
    for (const DeviceSongEntry& song : songs) {
        if (isMovie(song) || (!runs.empty() && groupOf(*runs.back().second) == groupOf(song))) continue;
        runs.emplace_back(nameCollator().sortKey(groupOf(song)), &song);
    }
    // Names that differ in capitals alone have the same key.
    std::stable_sort(runs.begin(), runs.end(), [this](auto& a, auto& b) {
        const int order = a.first.compare(b.first);
        return order ? order < 0 : groupOf(*a.second) < groupOf(*b.second);
    });
    QList<DeviceSongEntry> firsts;
    for (const auto& [key, song] : runs) {
        if (firsts.isEmpty() || groupOf(firsts.last()) != groupOf(*song)) firsts.append(*song);
    }
    return firsts;
}

// Items have neither date nor size.
void DeviceMediaViewController::sortRows(QList<FileEntry>& rows, SortColumn column, bool ascending) const {
    if (column == SortColumn::Name) sortFiles(rows, column, ascending);
    if (column != SortColumn::Kind) return;
    const auto kindOf = [this](const FileEntry& row) { return std::pair(typeOf(row.path), places_.value(row.path)); };
    std::sort(rows.begin(), rows.end(),
              [&](auto& a, auto& b) { return ascending ? kindOf(a) < kindOf(b) : kindOf(b) < kindOf(a); });
}

void DeviceMediaViewController::fillCell(FileCell& cell, const FileEntry& entry) {
    const DeviceSongEntry song = songs_.value(places_.value(entry.path, -1));
    cell.setText(entry.name);
    cell.setIcon(isGroupList() ? "playlist" : iconOf(entry.path));
    cell.setDetail(isGroupList() ? shown(song.artist) : shown(song.album) + " - " + shown(song.artist));
    cell.setAccessory(isGroupList() ? Accessory::Disclosure : Accessory::None);
    if (!isGroupList()) offerAddToPlaylist(cell, entry);
}

void DeviceMediaViewController::openFile(const FileEntry& file) {
    if (!isGroupList()) return play(shownFiles(), file.path);
    const DeviceSongEntry first = songs_.value(places_.value(file.path, -1));
    goTo(new DeviceMediaViewController(kind_, groupOf(first)));
}

QList<PlaylistItem> DeviceMediaViewController::playlistItemsOf(const FileEntry& entry) {
    return {{entry.path.section(u'/', -1), entry.path}};
}

// Nothing changes the device's library: deleting only shortens the list, and so what plays from it. There is no
// cutting, since nothing could be pasted afterwards, not even what was cut before.
QList<Button*> DeviceMediaViewController::makeEditButtons() {
    return {makeDeleteButton(localized("Take the chosen rows out of this list? The files stay."),
                             [this](const QList<FileEntry>& rows) { leaveOut(rows); })};
}
