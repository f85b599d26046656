#include "app/transfer/ftp/ftp_listing.h"

#include <sys/stat.h>

#include <QDateTime>
#include <QDir>
#include <QLocale>

#include "app/transfer/shared_library.h"

namespace {

QString permissionLetters(const QString& path) {
    struct stat status {};
    stat(QFile::encodeName(path).constData(), &status);
    QString letters;
    for (int place = 0; place < 9; ++place) letters += status.st_mode & (S_IRUSR >> place) ? "rwx"[place % 3] : '-';
    return letters;
}

// Clients count the columns, so none may be empty or hold a blank.
QString account(QString name, uint number) {
    return (name.isEmpty() ? QString::number(number) : name.replace(u' ', u'_')).rightJustified(12);
}

QString lineOf(const QFileInfo& entry) {
    constexpr QDir::Filters everything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    const uint inside = entry.isDir() ? QDir(entry.filePath(), {}, QDir::Unsorted, everything).count() : 0;
    const QStringList columns{
        (entry.isDir() ? u'd' : u'-') + permissionLetters(entry.filePath()),
        QString::number(std::max(1u, inside)).rightJustified(5),
        account(entry.owner(), entry.ownerId()),
        account(entry.group(), entry.groupId()),
        QString::number(entry.size()).rightJustified(10),
        QLocale::c().toString(entry.lastModified(), u"MMM dd HH:mm"),
        entry.fileName(),
    };
    return columns.join(u' ') + u'\n';
}

}  // namespace

QStringList createList(const QString& folder) {
    const QFileInfoList entries = SharedLibrary::entries(folder);
    QStringList lines{QStringLiteral("total %1\r\n").arg(entries.size())};
    for (const QFileInfo& entry : entries) lines.append(lineOf(entry));
    return lines;
}
