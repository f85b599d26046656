// Names that aren't UTF-8, as old disks and careless programs leave them. Texts, stores and addresses can't hold such a
// name, so it goes by its spelling: what it says in the encoding that it probably has. A path with a spelling in it
// leads nowhere by itself; whoever opens it asks here first. Any thread.
#pragma once

#include <QFile>
#include <QMap>
#include <memory>

#include "platform/foundation/disk_answer.h"

namespace DiskNames {

struct Spellings : QMap<QByteArray, QString> {
    bool areSure = true;  // else another encoding might be the right one
};

// Of the entries of a folder that need one. No two are alike, and none is the name of another entry.
Spellings spellingsIn(const QByteArray& folder);

// There and back, for full paths. Ordinary ones, and those that name nothing, stay as they are.
QString pathAsText(const QByteArray& path);
QByteArray pathOnDisk(const QString& path);
QByteArray entryOnDisk(const QByteArray& folder, const QString& name);  // of a folder on the disk

struct Entry {
    QString name;
    QByteArray place;  // its path on the disk
};
QList<Entry> entriesIn(const QString& folder);  // all of them, in no order

// Their names, without folders and hidden ones. Links may lead to disks that sleep: only those with a name that is
// wanted are followed.
QStringList filesIn(const QString& folder, bool (*isWanted)(const QString& name) = nullptr);

QString endingOf(const QString& name);              // ".mkv", or nothing: "1. Season" has none
QString numbered(const QString& name, int number);  // "Film 2.mkv", where "Film.mkv" is taken

// How something new in this folder, which is there, can be called: on disks with Windows' rules without the signs that
// mean something else there.
QString nameIn(const QString& folder, const QString& name);

// Of what a link leads to. One that leads nowhere is that of a stick that isn't in.
enum class Kind { nothing, file, folder, other };
DiskAnswer<Kind> kindOf(const QString& path);
bool isSurely(Kind kind, const QString& path);  // not as long as that isn't known
DiskAnswer<bool> exists(const QString& path);
DiskAnswer<quint64> sizeOf(const QString& path);       // 0 when there is no such file
DiskAnswer<bool> isBeingWritten(const QString& path);  // within the last seconds, so that there may be more to come
// The same for a file that grows or gets another name, and not for another one in its place. 0 when nobody knows.
qint64 identityOf(const QString& path);
std::unique_ptr<QFile> open(const QString& path);  // for reading; on failure it isn't open

}  // namespace DiskNames
