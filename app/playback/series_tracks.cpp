#include "app/playback/series_tracks.h"

#include <QDir>
#include <QHash>
#include <QRegularExpression>
#include <QUrl>
#include <mutex>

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

// What the store will hold soon.
struct Latest {
    std::mutex mutex;
    QHash<QString, TrackChoice> choices;
};
Latest& latest = *new Latest;  // other threads may still use it while the process ends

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
        if (const auto known = latest.choices.constFind(series); known != latest.choices.cend()) return *known;
    }
    for (const QVariant& one : store().list()) {
        const QVariantMap record = one.toMap();
        if (record.value("Series") == series)
            return {record.value("SoundTrack").toString(), record.value("SubtitleTrack").toString()};
    }
    return formerChoice(film);
}

void SeriesTracks::keep(const QString& film, const TrackChoice& choice) {
    const QString series = seriesOf(film);
    {
        const std::lock_guard lock(latest.mutex);
        latest.choices.insert(series, choice);
    }
    runInBackground([series] {
        store().changeList([&](QVariantList& records) {
            const std::lock_guard lock(latest.mutex);
            const TrackChoice chosen = latest.choices.value(series);
            records.removeIf([&](const QVariant& one) { return one.toMap().value("Series") == series; });
            records.append(
                QVariantMap{{"Series", series}, {"SoundTrack", chosen.sound}, {"SubtitleTrack", chosen.subtitles}});
            if (records.size() > mostSeries) records.removeFirst();
        });
    });
}
