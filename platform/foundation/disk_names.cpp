#include "platform/foundation/disk_names.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QSet>

#include "platform/foundation/main_thread.h"
#include "platform/foundation/text_encoding.h"
#include "platform/text/charset.h"

namespace {

// The standard library would take each path apart, which counts in large folders.
template <class Found>
void eachEntry(const QByteArray& folder, Found found) {
    DIR* directory = opendir(folder.isEmpty() ? "/" : folder.constData());
    if (!directory) return;
    while (const dirent* entry = readdir(directory)) {
        const QByteArray name = entry->d_name;
        if (name != "." && name != "..") found(name, entry->d_type);
    }
    closedir(directory);
}

bool isTaken(const QByteArray& path) {
    struct stat status {};
    return lstat(path.constData(), &status) == 0;
}

bool isFile(const QByteArray& path) {
    struct stat status {};
    return stat(path.constData(), &status) == 0 && S_ISREG(status.st_mode);
}

// Whether the disk has said so, after a question that failed. Everything but a plain no is trouble of its own.
bool isCertainlyMissing(QByteArray path, int error) {
    struct stat status {};
    while (error == ENOENT || error == ENOTDIR) {
        // A link that leads somewhere leads to a folder that hasn't got it.
        if (lstat(path.constData(), &status) == 0)
            return !S_ISLNK(status.st_mode) || stat(path.constData(), &status) == 0;
        error = errno;
        path.truncate(path.lastIndexOf('/'));
        if (path.isEmpty()) return true;
    }
    return error == ENAMETOOLONG;
}

template <class T>
DiskAnswer<T> ask(const QString& path, T nothing, T (*answer)(const struct stat& status)) {
    struct stat status {};
    if (path.isEmpty()) return nothing;
    const QByteArray place = DiskNames::pathOnDisk(path);
    if (stat(place.constData(), &status) == 0) return answer(status);
    return isCertainlyMissing(place, errno) ? DiskAnswer<T>(nothing) : DiskAnswer<T>::notYet();
}

// Calls `found` with each name's text, its path on the disk, and what kind it is, as far as that is known.
template <class Found>
void eachText(const QString& folder, Found found) {
    const QByteArray place = DiskNames::pathOnDisk(folder);
    const DiskNames::Spellings spellings = DiskNames::spellingsIn(place);
    eachEntry(place, [&](const QByteArray& name, int type) {
        found(spellings.value(name, QString::fromUtf8(name)), place + '/' + name, type);
    });
}

}  // namespace

namespace DiskNames {

Spellings spellingsIn(const QByteArray& folder) {
    MainThread::assertMayWait("DiskNames::spellingsIn");
    QByteArrayList names;
    eachEntry(folder, [&](const QByteArray& name, const auto&) {
        if (!name.isValidUtf8()) names.append(name);
    });
    if (names.isEmpty()) return {};
    std::ranges::sort(names);
    // One guess for all: it is a better one, and films keep their subtitles.
    const CharsetGuess guess = guessCharset(names.join('\n').toStdString());
    const QByteArray charset = QByteArray::fromStdString(guess.charset);
    Spellings spellings;
    spellings.areSure = guess.sure;
    QSet<QString> taken;
    for (const QByteArray& name : names) {
        const auto guessed = TextEncodings::decode(name, charset);
        const QString plain = guessed.value_or(QString::fromLatin1(name));
        QString spelling = plain;
        for (int number = 2; taken.contains(spelling) || isTaken(folder + '/' + spelling.toUtf8()); number++)
            spelling = numbered(plain, number);
        taken.insert(spelling);
        spellings.insert(name, spelling);
    }
    return spellings;
}

QString pathAsText(const QByteArray& path) {
    const qsizetype slash = path.lastIndexOf('/');
    if (slash < 0 || path.isValidUtf8()) return QString::fromUtf8(path);
    const QByteArray folder = path.left(slash), name = path.mid(slash + 1);
    const QString plain = QString::fromUtf8(name);
    return pathAsText(folder) + u'/' + (name.isValidUtf8() ? plain : spellingsIn(folder).value(name, plain));
}

QByteArray entryOnDisk(const QByteArray& folder, const QString& name) {
    const QByteArray plain = name.toUtf8(), ordinary = folder + '/' + plain;
    const bool isAscii = plain.size() == name.size();
    return isAscii || isTaken(ordinary) ? ordinary : folder + '/' + spellingsIn(folder).key(name, plain);
}

QByteArray pathOnDisk(const QString& path) {
    MainThread::assertMayWait("DiskNames::pathOnDisk");  // also where the name is ordinary, or most tests would miss it
    const QByteArray plain = path.toUtf8();
    const bool isAscii = plain.size() == path.size();
    if (isAscii || !path.startsWith(u'/') || isTaken(plain)) return plain;
    const qsizetype slash = path.lastIndexOf(u'/');
    return entryOnDisk(pathOnDisk(path.left(slash)), path.mid(slash + 1));
}

QList<Entry> entriesIn(const QString& folder) {
    QList<Entry> entries;
    eachText(folder, [&](const QString& name, const QByteArray& place, int) { entries.append({name, place}); });
    return entries;
}

QStringList filesIn(const QString& folder, bool (*isWanted)(const QString& name)) {
    QStringList names;
    eachText(folder, [&](const QString& name, const QByteArray& place, int type) {
        if (name.startsWith('.') || (isWanted && !isWanted(name))) return;
        const bool isKnown = type != DT_UNKNOWN && type != DT_LNK;
        if (isKnown ? type == DT_REG : isFile(place)) names.append(name);
    });
    return names;
}

QString endingOf(const QString& name) {
    const qsizetype dot = name.lastIndexOf(u'.');
    const bool hasOne = dot > 0 && dot + 1 < name.size() && name.indexOf(u' ', dot) < 0;
    return hasOne ? name.mid(dot) : QString();
}

QString numbered(const QString& name, int number) {
    const QString ending = endingOf(name);
    return name.chopped(ending.size()) + u' ' + QString::number(number) + ending;
}

QString nameIn(const QString& folder, const QString& name) {
    const auto isSign = [](QChar character) { return QStringView(u"\\:*?\"<>|").contains(character); };
    QString plain = name;
    plain.removeIf(isSign);
    while (plain.endsWith(u'.') || plain.endsWith(u' ')) plain.chop(1);
    if (plain == name) return name;
    // Only trying tells: one kind of disk may have either rules.
    const QByteArray trial = pathOnDisk(folder) + "/.?";
    const bool takesAll = mkdir(trial.constData(), 0700) == 0 || errno == EEXIST;
    rmdir(trial.constData());
    if (takesAll) return name;
    return plain.isEmpty() || plain.startsWith(u'.') ? u'_' + plain : plain;
}

DiskAnswer<bool> exists(const QString& path) {
    return ask<bool>(path, false, [](const struct stat&) { return true; });
}

DiskAnswer<Kind> kindOf(const QString& path) {
    return ask<Kind>(path, Kind::nothing, [](const struct stat& status) {
        return S_ISREG(status.st_mode) ? Kind::file : S_ISDIR(status.st_mode) ? Kind::folder : Kind::other;
    });
}

bool isSurely(Kind kind, const QString& path) {
    return kindOf(path).untilKnown(Kind::nothing) == kind;
}

DiskAnswer<quint64> sizeOf(const QString& path) {
    return ask<quint64>(path, 0, [](const struct stat& status) { return quint64(status.st_size); });
}

DiskAnswer<bool> isBeingWritten(const QString& path) {
    constexpr time_t longestPause = 10;  // as the engine has it
    return ask<bool>(path, false, [](const struct stat& status) {
        return std::abs(time(nullptr) - status.st_mtime) < longestPause;
    });
}

qint64 identityOf(const QString& path) {
    struct statx file {};
    const bool isThere = statx(AT_FDCWD, pathOnDisk(path).constData(), 0, STATX_BTIME, &file) == 0;
    // When it was made. Its number says less: another file gets it at once, and some disks count anew each time.
    if (!isThere || !(file.stx_mask & STATX_BTIME)) return 0;
    return file.stx_btime.tv_sec * 1'000'000'000 + file.stx_btime.tv_nsec;
}

std::unique_ptr<QFile> open(const QString& path) {
    auto file = std::make_unique<QFile>();
    const int handle = ::open(pathOnDisk(path).constData(), O_RDONLY | O_CLOEXEC);
    if (handle >= 0 && !file->open(handle, QIODevice::ReadOnly, QFile::AutoCloseHandle)) close(handle);
    return file;
}

}  // namespace DiskNames
