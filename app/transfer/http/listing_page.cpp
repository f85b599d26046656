/*
 * Builds the HTML of a folder's page from templates in the program's resources. folderPage
 * collects the values for the frame, and rowsOf makes a row for each entry of the folder. Both go
 * through filled, from the inside out: a finished piece of HTML becomes a value of the template
 * around it.
 */
#include "app/transfer/http/listing_page.h"

#include <QDateTime>
#include <QFile>
#include <QRegularExpression>
#include <QSysInfo>
#include <QUrl>

#include "app/data/settings_store.h"
#include "app/transfer/shared_library.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/localization.h"

namespace {

using Values = QHash<QString, QString>;

// A template that can't be opened counts as empty, so its part of the page is missing without an
// error.
QString pattern(const char* name) {
    QFile file(QStringLiteral(":/transfer/") + name);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// "{{name}}" is a value, "{{{name}}}" one that is HTML already, "[[Text]]" a text in the user's language. What is put
// in isn't looked at again.
QString filled(const QString& pattern, const Values& values) {
    // Just one of the three groups captures something in a match, and which one it is tells how to
    // fill the gap. A name without a value leaves nothing in its place.
    static const QRegularExpression gap(R"(\{\{\{(\w+)\}\}\}|\{\{(\w+)\}\}|\[\[(.+?)\]\])");
    QString html;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : gap.globalMatch(pattern)) {
        html += QStringView(pattern).sliced(done, match.capturedStart() - done);
        // Text between gaps is copied as it stands from here on. With x as "<", "a{{x}}b" has its
        // gap from 1 to 6 and becomes "a&lt;b".
        done = match.capturedEnd();
        if (match.capturedLength(1) > 0)
            html += values.value(match.captured(1));
        else if (match.capturedLength(2) > 0)
            html += values.value(match.captured(2)).toHtmlEscaped();
        else
            html += localized(match.captured(3)).toHtmlEscaped();
    }
    return html + pattern.sliced(done);
}

// Slashes stay, as they divide the path; characters such as "?" and "#" are encoded, or they would
// end it. "a b/c" becomes "a%20b/c".
QString escapedPath(const QString& path) {
    return QString::fromLatin1(QUrl::toPercentEncoding(path, "/"));
}

// Backslashes go first. The other way round, the one put before a quote would itself be doubled,
// and the quote would end the string.
QString inScriptString(QString text) {
    return text.replace(u'\\', "\\\\").replace(u'\'', "\\'");
}

QString sizeText(qint64 bytes) {
    constexpr std::pair<int, const char*> units[] = {{1 << 30, "GB"}, {1 << 20, "MB"}, {1 << 10, "KB"}};
    for (const auto& [unit, name] : units) {
        // A size must exceed a unit to be shown in it: 1024 stays "1024 Byte", while 1536 becomes
        // "1.50 KB".
        if (bytes > unit) return QString::number(double(bytes) / unit, 'f', 2) + u' ' + name;
    }
    return QString::number(bytes) + " Byte";
}

QString rowsOf(const QString& folder) {
    const QString row = pattern("row.html"), download = pattern("download_button.html");
    QString rows;
    bool isSecond = false;
    for (const SharedLibrary::Entry& entry : SharedLibrary::entries(folder)) {
        const bool isFile = !entry.isFolder();
        // A folder's target ends in a slash and its size stays empty. The date is in UTC, whatever
        // the zone of the device.
        Values values{
            {"stripe", isSecond ? " class=\"c\"" : ""},
            {"name", entry.name},
            {"quoted", inScriptString(entry.name)},
            {"target", escapedPath(entry.name) + (isFile ? "" : "/")},
            {"icon", isFile ? "/unknown.png" : "/folder.png"},
            {"date", QDateTime::fromSecsSinceEpoch(entry.status.st_mtime).toUTC().toString("yyyy-MM-dd HH:mm:ss")},
            {"size", isFile ? sizeText(entry.status.st_size) : ""},
            {"kind", isFile ? localized("File") : localized("Folder")},
            {"isFile", QString::number(isFile)},
        };
        // The button is filled from the same values as the row, so they must be complete before it
        // is added to them.
        values.insert("download", isFile ? filled(download, values) : "<span class=\"placeholder\"></span>");
        rows += filled(row, values);
        isSecond = !isSecond;
    }
    return rows;
}

}  // namespace

QString folderPage(const QString& folder, const QString& uri, const QString& notice) {
    const QString help = SettingsStore::text("TransferHelpAddress");
    const QStringList names = uri.split(u'/', Qt::SkipEmptyParts);
    // Repeated slashes vanish and one is put at the end: "//a/b" becomes "/a/b/". The root is a
    // case of its own, since joining no names would give "//".
    const QString path = names.isEmpty() ? "/" : u'/' + names.join(u'/') + u'/';
    return filled(pattern("page.html"),
                  {
                      {"language", preferredLanguage()},
                      {"host", QSysInfo::machineHostName()},
                      {"path", path},
                      {"base", escapedPath(path)},
                      {"notice", notice},
                      {"rows", rowsOf(folder)},
                      {"longest", QString::number(Disks::longestFileAt(folder))},
                      {"help", help.isEmpty() ? "" : filled(pattern("help_link.html"), {{"address", help}})},
                  });
}
