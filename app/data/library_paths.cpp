/*
 * Makes names fit for the disk, decides which entries may be seen, and turns a folder and a
 * relative path into a path that stays in the library. confine walks down from the library's root
 * and puts each name to shows, which refuses hidden or unreadable names and links that lead out.
 * An empty result means refusal.
 */
#include "app/data/library_paths.h"

#include <sys/stat.h>

#include <QFile>
#include <QRegularExpression>
#include <algorithm>
#include <climits>
#include <filesystem>

#include "app/data/library_files.h"
#include "platform/foundation/disk_names.h"

namespace {

bool isHidden(const QString& name) {
    return name.startsWith(u'.');
}

bool isControl(QChar character) {
    return character.category() == QChar::Other_Control;
}

// Empty when it can't be told.
QByteArray realPath(const QByteArray& path) {
    std::error_code error;
    return std::filesystem::canonical(path.toStdString(), error).c_str();
}

// A link that leads nowhere is refused too: writing to it would make its target.
bool leadsAway(const QByteArray& place) {
    struct stat status {};
    // Looks at the link itself, not at its target. What doesn't exist yet is no link, so a new
    // name passes.
    if (lstat(place.constData(), &status) != 0 || !S_ISLNK(status.st_mode)) return false;
    const QByteArray target = realPath(place), root = realPath(QFile::encodeName(LibraryFiles::libraryFolder()));
    // Both sides are real paths here, so a library reached through a link compares rightly. A
    // target inside the library is still refused if a part of its path below the root begins with
    // a dot.
    return target.isEmpty() || !LibraryPaths::isAtOrIn(target, root) || target.mid(root.size()).contains("/.");
}

}  // namespace

namespace LibraryPaths {

QString safeName(const QString& name) {
    QString last = QString(name).replace(u'\\', u'/').section(u'/', -1, -1, QString::SectionSkipEmpty);
    last = QString::fromUtf8(last.toUtf8());  // as the disk will have it: no half characters
    // Goes before the dots, since a control character in front of one would hide it from the loop
    // below.
    last.removeIf(isControl);
    while (last.startsWith(u'.')) last.remove(0, 1);
    return last.trimmed().isEmpty() ? QStringLiteral("download") : shortened(last);
}

QString shortened(const QString& name) {
    // The limit is in bytes, not characters: 100 characters of three bytes each are 300 and too
    // long where NAME_MAX is 255.
    if (name.toUtf8().size() <= NAME_MAX) return name;
    constexpr int longestEnding = 8, roomForNumber = 8;  // "Film 2.mkv", should the name be taken
    const qsizetype dot = name.lastIndexOf(u'.');
    // The ending counts with its dot, so ".mkv" stays but a longer tail than eight characters is
    // cut like the rest. A name that gets here is far longer than that, so a missing dot, -1,
    // never qualifies.
    const QString ending = dot >= name.size() - longestEnding ? name.mid(dot) : QString();
    QString start = name.chopped(ending.size()).left(NAME_MAX);
    while (start.back().isHighSurrogate() || (start + ending).toUtf8().size() > NAME_MAX - roomForNumber) start.chop(1);
    return start + ending;
}

bool isListed(const QString& name) {
    static const QRegularExpression piece("\\.part-Frag\\d");
    return !isHidden(name) && !name.endsWith(u".plist") && !name.contains(piece);
}

bool shows(const QString& name, const QByteArray& place) {
    // The disk is asked last, after the tests that need only the name.
    return !isHidden(name) && name.isValidUtf16() && std::none_of(name.begin(), name.end(), isControl) &&
           !leadsAway(place);
}

QString confine(const QString& folder, const QString& relative) {
    const QString root = LibraryFiles::libraryFolder();
    if (!isAtOrIn(folder, root)) return {};
    QString path = root;
    QByteArray place = DiskNames::pathOnDisk(root);
    // A ".." can't climb out, because shows refuses a name that begins with a dot. Doubled slashes
    // vanish in the split.
    for (const QString& name : (folder.mid(root.size()) + u'/' + relative).split(u'/', Qt::SkipEmptyParts)) {
        path += u'/' + name;
        // The path keeps the names as they were asked for, and this one follows their spelling on
        // the disk. Checking at each step catches a link halfway down, too.
        place = DiskNames::entryOnDisk(place, name);
        if (place.size() > PATH_MAX || !shows(name, place)) return {};
    }
    return path;
}

}  // namespace LibraryPaths
