#include "app/transfer/ftp/ftp_listing.h"

#include <grp.h>
#include <pwd.h>

#include <QDateTime>
#include <QLocale>
#include <filesystem>

#include "app/transfer/shared_library.h"

namespace fs = std::filesystem;

namespace {

QString permissionLetters(mode_t mode) {
    QString letters;
    for (int place = 0; place < 9; ++place) letters += mode & (S_IRUSR >> place) ? "rwx"[place % 3] : '-';
    return letters;
}

int countIn(const QByteArray& folder) {
    int count = 0;
    std::error_code error;
    fs::directory_iterator entry(folder.toStdString(), error);
    for (; !error && entry != end(entry); entry.increment(error)) count++;
    return count;
}

// A user's or a group's name. Clients count the columns, so none may be empty or hold a blank.
template <class Record>
QString account(uint number, int (*find)(uint, Record*, char*, size_t, Record**), char* Record::*name) {
    char texts[4096];
    Record record{};
    Record* found = nullptr;
    find(number, &record, texts, sizeof texts, &found);
    const QString text = found ? QString::fromUtf8(found->*name) : QString();
    return (text.isEmpty() ? QString::number(number) : QString(text).replace(u' ', u'_')).rightJustified(12);
}

// Clients take a date without a year for the latest such day.
QString dateText(const QDateTime& date) {
    constexpr int days = 180;
    const bool isRecent = std::abs(date.daysTo(QDateTime::currentDateTime())) < days;
    return QLocale::c().toString(date, isRecent ? u"MMM dd HH:mm" : u"MMM dd  yyyy");
}

QString lineOf(const SharedLibrary::Entry& entry) {
    const struct stat& status = entry.status;
    const QStringList columns{
        (entry.isFolder() ? u'd' : u'-') + permissionLetters(status.st_mode),
        QString::number(std::max(1, entry.isFolder() ? countIn(entry.place) : 0)).rightJustified(5),
        account(status.st_uid, getpwuid_r, &passwd::pw_name),
        account(status.st_gid, getgrgid_r, &group::gr_name),
        QString::number(status.st_size).rightJustified(10),
        dateText(QDateTime::fromSecsSinceEpoch(status.st_mtime)),
        entry.name,
    };
    return columns.join(u' ') + u'\n';
}

}  // namespace

QStringList longListing(const QString& folder) {
    const std::vector<SharedLibrary::Entry> entries = SharedLibrary::entries(folder);
    QStringList lines{QStringLiteral("total %1\r\n").arg(entries.size())};
    for (const SharedLibrary::Entry& entry : entries) lines.append(lineOf(entry));
    return lines;
}

QStringList nameListing(const QString& folder) {
    QStringList lines;
    for (const SharedLibrary::Entry& entry : SharedLibrary::entries(folder)) lines.append(entry.name + "\r\n");
    return lines;
}
