#include "app/player/subtitle_files.h"

#include <QDir>
#include <QFileInfo>

#include "app/shell/kavendor_utility.h"

QString getSubFromMoviePath(const QString& moviePath) {
    const QFileInfo movie(moviePath);
    if (!movie.exists()) return {};
    const QDir folder = movie.dir();
    const QFileInfoList files = folder.entryInfoList(QDir::Files, QDir::Name | QDir::IgnoreCase);
    for (const QFileInfo& file : files) {
        if (file.completeBaseName().compare(movie.completeBaseName(), Qt::CaseInsensitive) == 0 &&
            KavendorUtility::isSubtitleType(file.fileName()))
            return file.filePath();
    }
    return {};
}
