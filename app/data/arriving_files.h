#pragma once

#include <QHash>
#include <QSet>
#include <QString>

// The files whose rest is still to be downloaded, by their LibraryFiles::recordKey(). They grow unless that is paused,
// so whoever plays one isn't through when he gets to its end. Any thread.
namespace ArrivingFiles {

void set(const QSet<QString>& growing, const QSet<QString>& paused = {}, const QHash<QString, qint64>& wholeSizes = {});
bool hold(const QString& key);         // among those that grow
bool lackRest(const QString& key);     // among all
qint64 wholeSize(const QString& key);  // that such a file will have; 0 when it isn't known

}  // namespace ArrivingFiles
