#include "platform/foundation/disk_names.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QSet>
#include <filesystem>

#include "platform/foundation/text_encoding.h"
#include "platform/text/charset.h"

namespace fs = std::filesystem;

namespace {

template <class Found>
void eachEntry(const QByteArray& folder, Found found) {
    std::error_code error;
    fs::directory_iterator entry(folder.isEmpty() ? "/" : folder.toStdString(), error);
    for (; !error && entry != end(entry); entry.increment(error))
        found(QByteArray(entry->path().filename().c_str()), *entry);
}

bool exists(const QByteArray& path) {
    struct stat status {};
    return lstat(path.constData(), &status) == 0;
}

// Calls `found` with the text of each name.
template <class Found>
void eachText(const QString& folder, Found found) {
    const QByteArray place = DiskNames::pathOnDisk(folder);
    const DiskNames::Spellings spellings = DiskNames::spellingsIn(place);
    eachEntry(place, [&](const QByteArray& name, const fs::directory_entry& entry) {
        found(spellings.value(name, QString::fromUtf8(name)), entry);
    });
}

QString numbered(const QString& name, int number) {
    const qsizetype dot = name.lastIndexOf(u'.');
    return QString(name).insert(dot > 0 ? dot : name.size(), u' ' + QString::number(number));
}

}  // namespace

namespace DiskNames {

Spellings spellingsIn(const QByteArray& folder) {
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
        for (int number = 2; taken.contains(spelling) || exists(folder + '/' + spelling.toUtf8()); number++)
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

QByteArray pathOnDisk(const QString& path) {
    const QByteArray plain = path.toUtf8();
    const bool isAscii = plain.size() == path.size();
    if (isAscii || !path.startsWith(u'/') || exists(plain)) return plain;
    const qsizetype slash = path.lastIndexOf(u'/');
    const QByteArray folder = pathOnDisk(path.left(slash));
    const QString name = path.mid(slash + 1);
    const QByteArray ordinary = folder + '/' + name.toUtf8();
    return exists(ordinary) ? ordinary : folder + '/' + spellingsIn(folder).key(name, name.toUtf8());
}

QList<Entry> entriesIn(const QString& folder) {
    QList<Entry> entries;
    eachText(folder, [&](const QString& name, const fs::directory_entry& entry) {
        entries.append({name, entry.path().c_str()});
    });
    return entries;
}

QStringList filesIn(const QString& folder) {
    QStringList names;
    eachText(folder, [&](const QString& name, const fs::directory_entry& entry) {
        std::error_code error;
        if (!name.startsWith('.') && entry.is_regular_file(error)) names.append(name);
    });
    return names;
}

Kind kindOf(const QString& path) {
    struct stat status {};
    if (path.isEmpty() || stat(pathOnDisk(path).constData(), &status) != 0) return Kind::nothing;
    return S_ISREG(status.st_mode) ? Kind::file : S_ISDIR(status.st_mode) ? Kind::folder : Kind::other;
}

quint64 sizeOf(const QString& path) {
    struct stat status {};
    return stat(pathOnDisk(path).constData(), &status) == 0 ? quint64(status.st_size) : 0;
}

std::unique_ptr<QFile> open(const QString& path) {
    auto file = std::make_unique<QFile>();
    const int handle = ::open(pathOnDisk(path).constData(), O_RDONLY | O_CLOEXEC);
    if (handle >= 0 && !file->open(handle, QIODevice::ReadOnly, QFile::AutoCloseHandle)) close(handle);
    return file;
}

}  // namespace DiskNames
