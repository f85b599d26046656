#pragma once

#include <QList>
#include <QStringList>

// What we remember about files and folders by their place: locks, where films were left, what was played lately,
// playlists, and each file's own settings. Any thread.
namespace PathRecords {

using Moves = QList<std::pair<QString, QString>>;  // from, to

// After files or folders have moved or got other names; for a folder also what is in it.
void follow(const Moves& moves);

// After they are really gone. Locks end with their folders, and settings with their files (by their keys). Places and
// lists are kept: a film that comes back goes on where it was left.
void forget(const QStringList& paths, const QStringList& settingsKeys);

}  // namespace PathRecords
