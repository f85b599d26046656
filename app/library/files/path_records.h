#pragma once

#include <QHash>
#include <QList>
#include <QStringList>
#include <optional>

// What we remember about files and folders by their place: locks, where films were left, what was played lately,
// playlists, what plays now, the tracks chosen for series, where downloads go, and each file's own settings. Any
// thread.
namespace PathRecords {

using Moves = QList<std::pair<QString, QString>>;  // from, to

// Before something moves: what is locked gets its locks at the new place too, since we may be ended before follow() is
// called. Answers the new ones, for unlock() if it doesn't move after all. Without an answer they couldn't be kept, and
// it must not move.
std::optional<QStringList> lockAhead(const Moves& moves);
void unlock(const QStringList& locks);

// After files or folders have moved or got other names; for a folder also what is in it. If that is done again, some
// records are at the new places already. Other rooms hear of it on the main thread by this notice, whose "Places" are
// for moved(). False when the disk has refused some records, which are at the old places then.
bool follow(const Moves& moves, bool isAgain = false);
inline constexpr char filesMoved[] = "LibraryFilesMoved";

// Before many things move, one after the other: if we are ended before follow() is called for all, or it fails, the
// next launch does it. Nothing is announced any more after an empty list.
void announce(const Moves& moves);
void followAnnounced();  // at launch

using Places = QHash<QString, QString>;  // from, to; record keys or paths
// Where the thing with this key or path is now: it may have moved itself, or a folder that it lies in.
QString moved(const QString& key, const Places& places);

// After they are really gone. Locks end with their folders, and settings with their files (by their keys). Places and
// lists are kept: a film that comes back goes on where it was left.
void forget(const QStringList& paths, const QStringList& settingsKeys);

}  // namespace PathRecords
