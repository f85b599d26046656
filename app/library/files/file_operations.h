#pragma once

#include <QStringList>
#include <functional>

// What can be done to files and folders of the library. Nothing here ever replaces something that exists, and a link is
// only a link: what it leads to stays as it is. What is remembered by place follows (see PathRecords). Any thread.
namespace FileOperations {

// This name in the folder, with a number behind it when it is taken: "Film 2.mkv". Names of folders have no ending:
// "Season.1 2".
QString freePath(const QString& folder, const QString& name, bool isOfFolder = false);
// The same for several files and folders at once, which are there, but names only. What belongs together by its name
// gets the same number, or a film would lose its subtitles to another one. Another disk may refuse some names: there
// they get others that it takes.
QStringList freeNames(const QString& folder, const QStringList& paths, bool isOnOtherDisk = false);

// On one disk. False when there is something at `to` already, or it can't be done: errno says why, and everything is as
// before. PathRecords::follow() is to be called afterwards.
bool move(const QString& from, const QString& to);
// The same for paths as the disk has them, and without a look at locks.
bool moveBytes(const QByteArray& from, const QByteArray& to);
// Under this name or a free one. Its new path, or nothing when it stays where it is.
QString moveInto(const QString& folder, const QString& name, const QString& path);

// After a film has got another name: its subtitle files get it too, unless something has that already, or they are also
// those of another film, which has kept the name.
void renameSubtitles(const QString& film, const QString& now);

struct Pasted {
    QStringList left;  // couldn't be moved
    int error = 0;     // why, for the first of them; ECANCELED when `progress` has ended it
};
// All of these into the folder, also from another disk. Those that are gone are skipped. `progress` gets 0 to 1 when it
// takes a while, and answers whether to go on.
Pasted paste(const QStringList& paths, const QString& folder, const std::function<bool(double)>& progress = {});
// For good, folders with everything in them. Answers those that are still there, whole or in part.
QStringList remove(const QStringList& paths);
// The same for what was never part of the library, by its path on the disk: nothing is remembered about it.
void removeTemporary(const QByteArray& path);

}  // namespace FileOperations
