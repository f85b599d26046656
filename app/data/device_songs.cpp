#include "app/data/device_songs.h"

#include <QCollator>
#include <QDateTime>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <mutex>
#include <set>

#include "app/data/file_kinds.h"
#include "app/data/ui_state.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/text_order.h"
#include "platform/media/library/media_address.h"
#include "platform/media/library/media_notes.h"
#include "platform/media/library/media_probe.h"

namespace {

constexpr char dateKey[] = "iPodLibraryLastModifiedDate";
const QString titleKey = "ipodSongTitle", urlKey = "ipodSongURL", albumKey = "ipodSongAlbum",
              artistKey = "ipodSongArtist";

struct KnownSongs {
    explicit KnownSongs(const QList<DeviceSongEntry>& known) : songs(known) {
        for (const DeviceSongEntry& song : songs) titlesByUrl.insert(song.url, song.title);
    }

    QList<DeviceSongEntry> songs;
    QHash<QString, QString> titlesByUrl;
};

std::mutex songsMutex;  // never held while waiting for the disk
std::optional<KnownSongs> ipodGlobalSongs;

PropertyList& songStore() {
    return PropertyList::at(DeviceSongs::deviceSongsFile());
}

bool isMedia(const QString& name) {
    return FileKinds::isMusicName(name) || FileKinds::isFilmName(name);
}

MediaNote readTags(const QString& path) {
    const MediaProbe probe(path);
    const auto number = [&](const char* name) { return probe.tag(name).section(u'/', 0, 0).toInt(); };  // "3/12"
    return {FileKinds::isFilmName(path) ? probe.fileTag("title") : probe.tag("title"), probe.tag("artist"),
            probe.tag("album"), number("disc"), number("track")};
}

QString orElse(const QString& text, const QString& other) {
    return LibraryFiles::isBlankText(text) ? other : text;
}

// Titles under which several albums lie, or discs that don't say which they are: a track's number occurs twice there.
// The songs of one compilation may be in their artists' folders.
QSet<QString> titlesOfSeveral(const QList<MediaNote>& notes) {
    std::set<std::tuple<QString, int, int>> seen;
    QSet<QString> titles;
    for (const MediaNote& note : notes)
        if (note.track && !seen.insert({note.album, note.disc, note.track}).second) titles.insert(note.album);
    return titles;
}

QList<DeviceSongEntry> entriesOf(const QList<MediaFile>& files, const QList<MediaNote>& notes) {
    using Place = std::tuple<QCollatorSortKey, QCollatorSortKey, int, int, QCollatorSortKey>;
    std::vector<std::pair<Place, DeviceSongEntry>> placed;
    const QSet<QString> several = titlesOfSeveral(notes);
    for (qsizetype i = 0; i < files.size(); i++) {
        const MediaFile& file = files[i];
        const MediaNote& note = notes[i];
        const QString folder = several.contains(note.album) ? file.place.section(u'/', 0, -2) : QString();
        placed.push_back({{nameCollator().sortKey(note.album), nameCollator().sortKey(folder), note.disc, note.track,
                           nameCollator().sortKey(file.place)},
                          {note.title.isEmpty() ? QFileInfo(file.place).completeBaseName() : note.title,
                           MediaAddress::ofLibraryItem(file, FileKinds::isFilmName(file.place)),
                           orElse(note.album, "Unknown Album"), orElse(note.artist, "Unknown Artist")}});
    }
    std::sort(placed.begin(), placed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    QList<DeviceSongEntry> songs;
    for (auto& one : placed) songs.append(std::move(one.second));
    return songs;
}

bool write(const QList<DeviceSongEntry>& songs) {
    QVariantList records;
    for (const DeviceSongEntry& song : songs)
        records.append(
            QVariantMap{{titleKey, song.title}, {urlKey, song.url}, {albumKey, song.album}, {artistKey, song.artist}});
    return songStore().setList(records);
}

}  // namespace

namespace DeviceSongs {

QString deviceSongsFile() {
    return LibraryFiles::storeFile(".ipodSong.plist");
}

std::optional<QList<DeviceSongEntry>> renewedSnapshot(const Cancelled& cancelled, const SongsSoFar& soFar) {
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    if (soFar && !snapshotInMemory()) soFar(snapshot());  // a disk may take minutes to tell what it has
    // What earlier versions have noted by other rules is read again.
    for (const char* earlier : {"/songs", "/tags", "/titles"})
        if (QFile::remove(Paths::caches() + earlier)) uiState().setValue(dateKey, {});
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    const MediaFiles found = findMediaFiles({MediaFolder::music, MediaFolder::movies}, isMedia, cancelled);
    if (cancelled()) return {};
    const QDateTime date = QDateTime::fromSecsSinceEpoch(found.changed / 1'000'000'000).toUTC();
    // The count tells when the folder with the older date has gone.
    if (uiState().value(dateKey).toDateTime() == date && songStore().state() == PropertyList::State::good &&
        snapshot().size() == found.files.size()) {
        return snapshot();
    }

    const std::optional<QList<MediaNote>> notes = notesOn(
        found.files, "names", readTags, cancelled, [&](const QList<MediaFile>& files, const QList<MediaNote>& notes) {
            if (soFar) soFar(entriesOf(files, notes));
        });
    if (!notes) return {};
    const QList<DeviceSongEntry> songs = entriesOf(found.files, *notes);
    {
        KnownSongs known(songs);
        const std::lock_guard songsLock(songsMutex);
        ipodGlobalSongs = std::move(known);
    }
    // Dates are coarse: one that isn't over yet could also be that of the next change.
    const bool isOver = date.toSecsSinceEpoch() < now - 2;
    uiState().setValue(dateKey, write(songs) && isOver ? date : QVariant());
    return songs;
}

QList<DeviceSongEntry> snapshot() {
    if (const auto songs = snapshotInMemory()) return *songs;
    QList<DeviceSongEntry> songs;
    for (const QVariant& one : songStore().list()) {
        const QVariantMap record = one.toMap();
        songs.append({record[titleKey].toString(), record[urlKey].toString(), record[albumKey].toString(),
                      record[artistKey].toString()});
    }
    KnownSongs known(songs);
    const std::lock_guard lock(songsMutex);
    if (!ipodGlobalSongs) ipodGlobalSongs = std::move(known);
    return ipodGlobalSongs->songs;
}

std::optional<QList<DeviceSongEntry>> snapshotInMemory() {
    const std::lock_guard lock(songsMutex);
    return ipodGlobalSongs ? std::optional(ipodGlobalSongs->songs) : std::nullopt;
}

QString titleOfSong(const QString& url) {
    std::unique_lock lock(songsMutex);
    const QHash<QString, QString> titles = ipodGlobalSongs ? ipodGlobalSongs->titlesByUrl : QHash<QString, QString>();
    lock.unlock();
    const auto known = titles.constFind(url);
    return known == titles.constEnd() ? MediaAddress::resolve(url).section(u'/', -1) : *known;
}

}  // namespace DeviceSongs
