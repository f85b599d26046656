#include "app/library/files/path_records.h"

#include <QCoreApplication>
#include <QDir>
#include <QSet>

#include "app/convert/preview.h"
#include "app/data/file_settings_record.h"
#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/settings_store.h"
#include "app/playback/series_tracks.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

using LibraryPaths::isAtOrIn;
using PathRecords::moved;
using PathRecords::Places;

// The one of these that the key is, or lies in: the innermost, if there are several.
template <class Keys>
auto findHolder(const QString& key, const Keys& keys) {
    auto found = keys.constEnd();
    for (qsizetype end = key.size(); end > 0 && found == keys.constEnd(); end = key.lastIndexOf(u'/', end - 1))
        found = keys.constFind(key.left(end));
    return found;
}

// Changes the places in these records, and what they are called where that is the file's own name.
void moveRecords(QVariantList& records, const Places& places, const char* placeKey, const char* nameKey = nullptr) {
    for (QVariant& one : records) {
        QVariantMap record = one.toMap();
        const QString place = record.value(placeKey).toString(), now = moved(place, places);
        if (now == place) continue;
        record[placeKey] = now;
        if (nameKey && record.value(nameKey) == place.section('/', -1)) record[nameKey] = now.section('/', -1);
        one = record;
    }
}

// What stands at the new places belonged to files that are gone.
void dropReplaced(QVariantList& records, const Places& places, const char* placeKey) {
    const QSet<QString> taken(places.begin(), places.end());
    records.removeIf([&](const QVariant& record) {
        const QString place = record.toMap().value(placeKey).toString();
        return moved(place, places) == place && findHolder(place, taken) != taken.constEnd();
    });
}

// What plays, perhaps behind the lists, and what comes next. A preview may also wait for its whole film.
void tellPlayer(const Places& places) {
    MainThread::post(qApp, [places] {
        const auto now = [&](const QString& url) {
            const QString path = Paths::isLocal(url) ? LibraryFiles::canonicalPath(url) : url;
            const QString place = moved(path, places);
            return place == path ? url : place;
        };
        Preview::followFolders(now);
        const SharedState* application = SharedState::shared();
        if (application && application->playbackScreen()) application->playbackScreen()->session().followFiles(now);
    });
}

PropertyList* existing(const QString& path) {
    PropertyList& store = PropertyList::at(path);
    return store.state() == PropertyList::State::good ? &store : nullptr;
}

PropertyList& announced() {
    return PropertyList::at(LibraryFiles::storeFile(".Moving.plist"));
}

}  // namespace

namespace PathRecords {

QString moved(const QString& key, const Places& places) {
    const auto place = findHolder(key, places);
    return place == places.constEnd() ? key : *place + key.mid(place.key().size());
}

std::optional<QStringList> lockAhead(const Moves& moves) {
    PropertyList* locks = existing(LibraryFiles::lockedFoldersFile());
    if (!locks) return QStringList();
    Places keys;
    for (const auto& [from, to] : moves) keys.insert(LibraryFiles::recordKey(from), LibraryFiles::recordKey(to));
    QStringList added;
    const bool kept = locks->changeMap([&](QVariantMap& folders) {
        for (const QString& folder : folders.keys()) {
            const QString soon = moved(folder, keys);
            if (folders.contains(soon)) continue;
            folders.insert(soon, folders.value(folder));
            added.append(soon);
        }
    });
    return kept ? std::optional(added) : std::nullopt;
}

void unlock(const QStringList& locks) {
    if (locks.isEmpty()) return;
    PropertyList::at(LibraryFiles::lockedFoldersFile()).changeMap([&](QVariantMap& folders) {
        for (const QString& folder : locks) folders.remove(folder);
    });
}

bool follow(const Moves& moves, bool isAgain) {
    if (moves.isEmpty()) return true;
    Places paths, keys;
    QList<std::pair<QString, QString>> settings;
    for (const auto& [from, to] : moves) {
        paths.insert(from, to);
        keys.insert(LibraryFiles::recordKey(from), LibraryFiles::recordKey(to));
        const bool isRenamed = from.section(u'/', -1) != to.section(u'/', -1);
        if (!isRenamed || !DiskNames::isSurely(DiskNames::Kind::file, to)) continue;
        const quint64 size = DiskNames::sizeOf(to).untilKnown(0);
        settings.append({FileSettingsRecord::keyOf(from, size), FileSettingsRecord::keyOf(to, size)});
    }

    bool areKept = true;
    if (PropertyList* locks = existing(LibraryFiles::lockedFoldersFile())) {
        areKept &= locks->changeMap([&](QVariantMap& folders) {
            QVariantMap now;
            for (auto folder = folders.begin(); folder != folders.end(); ++folder)
                now.insert(moved(folder.key(), keys), *folder);
            folders = now;
        });
    }
    if (PropertyList* playing = existing(LibraryFiles::storeFile(".Playing.plist")))
        areKept &= playing->changeList([&](QVariantList& records) {
            if (!isAgain) dropReplaced(records, keys, "FilePath");
            moveRecords(records, keys, "FilePath");
        });
    if (PropertyList* recent = existing(LibraryFiles::recentlyPlayedFile()))
        areKept &= recent->changeList([&](QVariantList& records) {
            if (!isAgain) dropReplaced(records, keys, "RecentPlayedUrl");
            moveRecords(records, keys, "RecentPlayedUrl", "RecentPlayedName");
        });
    areKept &= SeriesTracks::follow(moves, [&](const QString& folder) { return moved(folder, keys); });
    for (const char* setting : {"DownloadPath", "BrowserDownloadPath"}) {
        const QString folder = QDir::cleanPath(u'/' + SettingsStore::text(setting).trimmed()),
                      now = moved(folder, keys);
        const bool hasLeftLibrary = !now.startsWith(u'/');
        if (now != folder && !hasLeftLibrary) areKept &= SettingsStore::set(setting, now);
    }
    if (PropertyList* playlists = existing(LibraryFiles::playlistsFile())) {
        areKept &= playlists->changeList([&](QVariantList& records) {
            for (QVariant& one : records) {
                QVariantMap playlist = one.toMap();
                QVariantList items = playlist.value("MovieDetail").toList();
                if (items.isEmpty()) continue;
                moveRecords(items, keys, "MoviePath", "MovieName");
                playlist["MovieDetail"] = items;
                one = playlist;
            }
        });
    }
    if (PropertyList* store = settings.isEmpty() ? nullptr : existing(FileSettingsRecord::storePath())) {
        areKept &= store->changeMap([&](QVariantMap& records) {
            for (const auto& [from, to] : settings) {
                if (records.contains(from)) records.insert(to, records.take(from));
            }
        });
    }
    if (PropertyList* cut = existing(LibraryFiles::storeFile(".Clipboard.plist")))
        cut->changeList([&](QVariantList& files) {
            for (QVariant& file : files) file = moved(file.toString(), paths);
        });
    tellPlayer(paths);
    MainThread::post(qApp, [keys] {
        NotificationCenter::defaultCenter().post(filesMoved, {{"Places", QVariant::fromValue(keys)}});
    });
    if (FolderLocks::areAny()) FolderLocks::haveChanged();
    return areKept;
}

void announce(const Moves& moves) {
    if (moves.isEmpty()) {
        announced().removeFile();
        return;
    }
    QVariantList ends;
    for (const auto& [from, to] : moves) ends << from << to;
    announced().setList(ends);
}

void followAnnounced() {
    const QVariantList ends = announced().list();
    Moves moves;
    bool areKnown = true;  // else the rest is followed at a later start
    for (qsizetype i = 0; i + 1 < ends.size(); i += 2) {
        const QString from = ends[i].toString(), to = ends[i + 1].toString();
        const DiskAnswer<bool> isLeft = DiskNames::exists(from), hasCome = DiskNames::exists(to);
        if (!isLeft.untilKnown(true) && hasCome.untilKnown(false)) moves.append({from, to});
        areKnown = areKnown && isLeft.isKnown() && hasCome.isKnown();
    }
    const bool areKept = follow(moves, true) && areKnown;
    if (areKept && announced().list() == ends) announce({});  // else somebody moves things already
}

void forget(const QStringList& paths, const QStringList& settingsKeys) {
    if (PropertyList* locks = paths.isEmpty() ? nullptr : existing(LibraryFiles::lockedFoldersFile())) {
        QStringList gone;
        for (const QString& path : paths) gone.append(LibraryFiles::recordKey(path));
        locks->changeMap([&](QVariantMap& folders) {
            folders.removeIf([&](const std::pair<const QString&, QVariant&>& folder) {
                return std::any_of(gone.begin(), gone.end(),
                                   [&](const QString& place) { return isAtOrIn(folder.first, place); });
            });
        });
    }
    if (PropertyList* settings = settingsKeys.isEmpty() ? nullptr : existing(FileSettingsRecord::storePath())) {
        settings->changeMap([&](QVariantMap& records) {
            for (const QString& key : settingsKeys) records.remove(key);
        });
    }
}

}  // namespace PathRecords
