#include "platform/media/library/media_notes.h"

#include <QDataStream>
#include <QFile>
#include <QHash>
#include <chrono>
#include <tuple>

#include "platform/foundation/disks.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"

namespace {

constexpr qint32 version = 2, versionWithoutDisks = 1;
constexpr std::chrono::milliseconds often(1500);

struct Kept {
    qint64 size = -1, changed = -1;
    MediaNote note;
    QString disk;  // see Disks
};
using Cache = QHash<QString, Kept>;  // by path

auto fieldsOf(auto& kept) {
    auto& note = kept.note;
    return std::tie(kept.size, kept.changed, note.title, note.artist, note.album, note.disc, note.track, note.recorded,
                    note.thumbnail);
}

Cache load(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    QDataStream stream(file.readAll());
    qint32 written = 0;
    stream >> written;
    Cache cache;
    while ((written == version || written == versionWithoutDisks) && !stream.atEnd()) {
        QString key;
        Kept kept;
        std::apply([&](auto&... fields) { ((stream >> key) >> ... >> fields); }, fieldsOf(kept));
        if (written == version) stream >> kept.disk;
        if (stream.status() != QDataStream::Ok) return {};
        cache.insert(key, kept);
    }
    return cache;
}

void save(const QString& path, const Cache& cache) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << version;
    for (auto kept = cache.begin(); kept != cache.end(); ++kept) {
        std::apply([&](const auto&... fields) { ((stream << kept.key()) << ... << fields); }, fieldsOf(*kept));
        stream << kept->disk;
    }
    std::ignore = replaceFile(path, bytes);  // without it the files are only read again
}

// Disks, asked for once for each folder.
class DisksOfFiles {
  public:
    QString of(const QString& path) {
        const QString folder = path.section(u'/', 0, -2);
        if (!known_.contains(folder)) {
            const QString disk = Disks::folderOf(path);
            known_.insert(folder, disk.isNull() ? QStringLiteral("") : disk);
        }
        return known_.value(folder);
    }

  private:
    QHash<QString, QString> known_;
};

// Files that were deleted leave nothing behind, least of all their pictures.
void keepWhatIsAway(const Cache& rest, Cache& current) {
    QHash<QString, bool> away;
    for (auto kept = rest.begin(); kept != rest.end(); ++kept) {
        if (!away.contains(kept->disk)) away.insert(kept->disk, Disks::isAway(kept->disk));
        if (away.value(kept->disk)) current.insert(kept.key(), *kept);
    }
}

}  // namespace

std::optional<QList<MediaNote>> notesOn(const QList<MediaFile>& files, const QString& cacheName,
                                        MediaNote (*read)(const QString& path), const Cancelled& cancelled,
                                        const NotesSoFar& soFar) {
    const QString path = Paths::caches() + u'/' + cacheName;
    Cache cache = load(path), current;
    DisksOfFiles disks;
    bool learnt = false;
    QList<MediaFile> unread, done;
    QList<MediaNote> notes;
    for (const MediaFile& file : files) {
        Kept kept = cache.take(file.path);
        if (kept.size != file.size || kept.changed != file.changed) {
            unread.append(file);
            continue;
        }
        if (kept.disk.isNull()) {  // an earlier version's
            kept.disk = disks.of(file.path);
            learnt = true;
        }
        current.insert(file.path, kept);
        done.append(file);
        notes.append(kept.note);
    }
    auto told = std::chrono::steady_clock::now() - often;
    for (const MediaFile& file : std::as_const(unread)) {
        if (cancelled()) break;
        const auto now = std::chrono::steady_clock::now();
        if (soFar && now - told >= often + std::chrono::milliseconds(done.size() / 5)) {
            soFar(done, notes);
            told = std::chrono::steady_clock::now();
        }
        const Kept kept{file.size, file.changed, read(file.path), disks.of(file.path)};
        current.insert(file.path, kept);
        done.append(file);
        notes.append(kept.note);
    }
    keepWhatIsAway(cache, current);
    if (learnt || !unread.isEmpty()) save(path, current);
    if (cancelled()) return {};
    notes.clear();
    for (const MediaFile& file : files) notes.append(current.value(file.path).note);
    return notes;
}
