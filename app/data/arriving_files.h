#pragma once

#include <QSet>
#include <QString>

// The files that are still being downloaded, by their LibraryFiles::recordKey(). They grow, so whoever plays one isn't
// through when he gets to its end. Any thread.
namespace ArrivingFiles {

void set(const QSet<QString>& keys);
bool hold(const QString& key);

}  // namespace ArrivingFiles
