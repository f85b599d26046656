#include "app/playback/series_tracks.h"

#include <QDir>
#include <QMultiHash>
#include <QRegularExpression>
#include <QSet>
#include <QUrl>
#include <algorithm>
#include <mutex>
#include <optional>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/ui_state.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/paths.h"

namespace {

constexpr qsizetype mostSeries = 500;

QString folderOf(const QString& film) {
    if (!Paths::isLocal(film)) return placeWithoutEnding(film).section('/', 0, -2);
    const QString folder = QDir::cleanPath(Paths::fromUrl(film)).section('/', 0, -2),
                  library = LibraryFiles::libraryFolder();
    const bool isInLibrary = (folder + '/').startsWith(library + '/');  // which may move
    return isInLibrary ? folder.mid(library.size()) : QUrl::fromLocalFile(folder).toString();
}

// The folder, and what the names of all episodes begin with. Years count no episodes, nor does the size of pictures.
QString seriesOf(const QString& film) {
    static const QRegularExpression episode("(?<![a-z])s\\d+[ ._-]*e\\d|(?<!\\d)\\d{1,2}x\\d\\d(?!\\d)");
    static const QRegularExpression number("(?<!\\d)(?!(19|20)\\d\\d(?!\\d))\\d+(?![\\dpi])");
    const QString name = placeWithoutEnding(film).section('/', -1);
    const qsizetype counted = name.indexOf(episode);
    QString start = name.left(counted < 0 ? name.indexOf(number) : counted);  // all of it where nothing counts
    while (!start.isEmpty() && !start.back().isLetterOrNumber()) start.chop(1);
    return folderOf(film) + '/' + start;
}

PropertyList& store() {
    return PropertyList::at(LibraryFiles::storeFile(".ChosenTracks.plist"));
}

// What the store will hold soon. In both, the newest choice is the last one.
struct Latest {
    std::mutex mutex;
    QVariantList records;
};
Latest& latest = *new Latest;  // other threads may still use it while the process ends

QString seriesIn(const QVariant& record) {
    return record.toMap().value("Series").toString();
}

void dropOld(QVariantList& records) {
    QSet<QString> kept;
    for (qsizetype i = records.size(); i-- > 0;) {
        const QString series = seriesIn(records[i]);
        if (kept.size() == mostSeries || kept.contains(series)) {
            records.removeAt(i);
        } else {
            kept.insert(series);
        }
    }
}

std::optional<TrackChoice> choiceIn(const QVariantList& records, const QString& series) {
    const auto found = std::ranges::find(records, series, seriesIn);
    if (found == records.end()) return {};
    const QVariantMap record = found->toMap();
    return TrackChoice{record.value("SoundTrack").toString(), record.value("SubtitleTrack").toString()};
}

// Earlier versions kept the last choice of all, for the films beside it. Who had switched subtitles off had done so for
// names that were alike up to any digit.
TrackChoice formerChoice(const QString& film) {
    static const QRegularExpression digit("\\d");
    const QVariantMap last = uiState().map();
    const QString path = withoutPassword(Paths::isLocal(film) ? Paths::fromUrl(film) : film);
    if (last.value("ChosenInFolderKey") != path.section('/', 0, -2)) return {};
    const QString name = path.section('/', -1), subtitles = last.value("ChosenSubtitlesKey").toString();
    const bool isOff = subtitles.startsWith("none:"), isOffHere = subtitles == "none:" + name.left(name.indexOf(digit));
    return {last.value("ChosenSoundKey").toString(), isOff && !isOffHere ? QString() : subtitles};
}

}  // namespace

bool SeriesTracks::areAlike(const QString& film, const QString& other) {
    return seriesOf(film) == seriesOf(other);
}

TrackChoice SeriesTracks::of(const QString& film) {
    const QString series = seriesOf(film);
    {
        const std::lock_guard lock(latest.mutex);
        if (const auto choice = choiceIn(latest.records, series)) return *choice;
    }
    const auto choice = choiceIn(store().list(), series);
    return choice ? *choice : formerChoice(film);
}

void SeriesTracks::keep(const QString& film, const TrackChoice& choice) {
    const QVariantMap record{
        {"Series", seriesOf(film)}, {"SoundTrack", choice.sound}, {"SubtitleTrack", choice.subtitles}};
    {
        const std::lock_guard lock(latest.mutex);
        latest.records.append(record);
        dropOld(latest.records);
    }
    runInBackground([] {
        store().changeList([](QVariantList& records) {
            const std::lock_guard lock(latest.mutex);
            records += latest.records;
            dropOld(records);
        });
    });
}

bool SeriesTracks::follow(const QList<std::pair<QString, QString>>& moves,
                          const std::function<QString(const QString& folder)>& folderNow) {
    QMultiHash<QString, QString> joined;
    for (const auto& [from, to] : moves) {
        if (!FileKinds::isFilmName(from)) continue;
        const QString series = seriesOf(from), now = seriesOf(to);
        if (now != series && !joined.contains(series, now)) joined.insert(series, now);
    }
    const auto follow = [&](QVariantList& records) {
        for (const QVariant& one : std::exchange(records, {})) {
            QVariantMap record = one.toMap();
            const QString series = seriesIn(one), folder = series.section('/', 0, -2);
            QStringList places = joined.values(series);
            places.prepend(folderNow(folder) + series.mid(folder.size()));
            for (const QString& place : std::as_const(places)) {
                record["Series"] = place;
                records.append(record);
            }
        }
        dropOld(records);
    };
    {
        const std::lock_guard lock(latest.mutex);
        follow(latest.records);
    }
    return store().state() != PropertyList::State::good || store().changeList(follow);
}
