#include "app/data/library_paths.h"

#include <QFileInfo>
#include <algorithm>
#include <climits>
#include <filesystem>

#include "app/data/kavendor_utility.h"

namespace {

bool isControl(QChar character) {
    return character.category() == QChar::Other_Control;
}

bool isAtOrIn(const QString& path, const QString& folder) {
    return (path + u'/').startsWith(folder + u'/');
}

// Empty when it can't be told. Qt would answer with the link itself for most failures.
QString realPath(const QString& path) {
    std::error_code error;
    return QFile::decodeName(std::filesystem::canonical(QFile::encodeName(path).toStdString(), error).c_str());
}

// A link that leads nowhere is refused too: writing to it would make its target.
bool leadsAway(const QString& path, const QString& root) {
    if (!QFileInfo(path).isSymLink()) return false;
    const QString target = realPath(path), realRoot = realPath(root);
    return target.isEmpty() || !isAtOrIn(target, realRoot) || target.mid(realRoot.size()).contains(u"/.");
}

}  // namespace

namespace LibraryPaths {

QString safeName(const QString& name) {
    QString last = QString(name).replace(u'\\', u'/').section(u'/', -1, -1, QString::SectionSkipEmpty);
    last = QString::fromUtf8(last.toUtf8());  // as the disk will have it: no half characters
    last.removeIf(isControl);
    while (last.startsWith(u'.')) last.remove(0, 1);
    return last.trimmed().isEmpty() ? QStringLiteral("download") : shortened(last);
}

QString shortened(const QString& name) {
    if (name.toUtf8().size() <= NAME_MAX) return name;
    constexpr int longestEnding = 8, roomForNumber = 8;  // "Film 2.mkv", should the name be taken
    const qsizetype dot = name.lastIndexOf(u'.');
    const QString ending = dot >= name.size() - longestEnding ? name.mid(dot) : QString();
    QString start = name.chopped(ending.size()).left(NAME_MAX);
    while (start.back().isHighSurrogate() || (start + ending).toUtf8().size() > NAME_MAX - roomForNumber) start.chop(1);
    return start + ending;
}

QString confine(const QString& folder, const QString& relative) {
    const QString root = KavendorUtility::newRootDocPath();
    if (!isAtOrIn(folder, root)) return {};
    QString path = root;
    for (const QString& name : (folder.mid(root.size()) + u'/' + relative).split(u'/', Qt::SkipEmptyParts)) {
        if (name.startsWith(u'.') || !name.isValidUtf16() || std::any_of(name.begin(), name.end(), isControl))
            return {};
        path += u'/' + name;
        if (leadsAway(path, root)) return {};
    }
    return path;
}

}  // namespace LibraryPaths
