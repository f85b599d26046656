#include "platform/media/library/media_notes.h"

#include <QDataStream>
#include <QFile>
#include <QHash>
#include <tuple>

#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"

namespace {

constexpr qint32 version = 1;

struct Kept {
    qint64 size = -1, changed = -1;
    MediaNote note;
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
    while (written == version && !stream.atEnd()) {
        QString key;
        Kept kept;
        std::apply([&](auto&... fields) { ((stream >> key) >> ... >> fields); }, fieldsOf(kept));
        if (stream.status() != QDataStream::Ok) return {};
        cache.insert(key, kept);
    }
    return cache;
}

void save(const QString& path, const Cache& cache) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << version;
    for (auto kept = cache.begin(); kept != cache.end(); ++kept)
        std::apply([&](const auto&... fields) { ((stream << kept.key()) << ... << fields); }, fieldsOf(*kept));
    std::ignore = replaceFile(path, bytes);  // without it the files are only read again
}

}  // namespace

std::optional<QList<MediaNote>> notesOn(const QList<MediaFile>& files, const QString& cacheName,
                                        MediaNote (*read)(const QString& path), const Cancelled& cancelled) {
    const QString path = Paths::caches() + u'/' + cacheName;
    Cache cache = load(path);
    QList<MediaNote> notes;
    Cache current;
    bool learnt = false;
    for (const MediaFile& file : files) {
        Kept kept = cache.take(file.path);
        if (kept.size != file.size || kept.changed != file.changed) {
            if (cancelled()) continue;
            kept = {file.size, file.changed, read(file.path)};
            learnt = true;
        }
        current.insert(file.path, kept);
        notes.append(kept.note);
    }
    if (learnt) save(path, current);  // a disk that is merely unplugged costs no notes
    if (cancelled()) return {};
    return notes;
}
