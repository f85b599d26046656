#include "app/playback/track_choice.h"

#include <QRegularExpression>
#include <QUrl>

#include "app/data/ui_state.h"
#include "app/playback/subtitles/subtitle_names.h"
#include "platform/foundation/address.h"
#include "platform/foundation/paths.h"

namespace {

constexpr char soundKey[] = "ChosenSoundKey", subtitlesKey[] = "ChosenSubtitlesKey", folderKey[] = "ChosenInFolderKey";
constexpr QLatin1StringView none("none:"), file("file:");  // and the series, or the language of the file

QString folderOf(const QString& url) {
    return withoutPassword(Paths::isLocal(url) ? Paths::fromUrl(url) : url).section('/', 0, -2);
}

// What the names of its episodes begin with, before their numbers.
QString seriesOf(const QString& url) {
    static const QRegularExpression number("\\d");
    const QString path = Paths::isLocal(url) ? Paths::fromUrl(url) : QUrl::fromPercentEncoding(url.toUtf8());
    const QString name = path.section('/', -1);
    return name.left(name.indexOf(number));
}

// "English" in "English" and "Commentary (English)".
QString languageIn(const QString& track) {
    return track.endsWith(')') ? track.section('(', -1).chopped(1) : track;
}

}  // namespace

void TrackChoice::take(TrackKind kind, const PlayerTracks& tracks, const QString& url) {
    const int id = tracks.selected(kind);
    const QString name = tracks.nameOf(kind, id);
    if (kind == TrackKind::audio)
        sound = name;
    else if (id < 0)
        subtitles = none + seriesOf(url);
    else
        subtitles = id < PlayerTracks::firstFile ? name : file + languageAtEnd(name.section('.', 0, -2));
}

TrackChoice TrackChoice::orElse(const TrackChoice& other) const {
    return {sound.isEmpty() ? other.sound : sound, subtitles.isEmpty() ? other.subtitles : subtitles};
}

TrackChoice TrackChoice::meantFor(const QString& url) const {
    return {sound, subtitles.startsWith(none) && subtitles != none + seriesOf(url) ? QString() : subtitles};
}

bool TrackChoice::wantsSubtitleFile() const {
    return subtitles.isEmpty() || subtitles.startsWith(file);
}

std::optional<int> TrackChoice::trackIn(TrackKind kind, const PlayerTracks& tracks) const {
    const bool reads = kind == TrackKind::subtitles;
    if (reads && subtitles.startsWith(none)) return -1;
    const QString wanted = kind == TrackKind::audio ? sound
                           : !reads                 ? QString()
                           : wantsSubtitleFile()    ? subtitles.mid(file.size())
                                                    : subtitles;
    if (wanted.isEmpty()) return {};
    const QStringList& list = tracks.of(kind);
    std::optional<int> sameLanguage;
    for (qsizetype i = 0; i + 1 < list.size(); i += 2) {
        if (list[i + 1] == wanted) return list[i].toInt();
        if (!sameLanguage && languageIn(list[i + 1]) == languageIn(wanted)) sameLanguage = list[i].toInt();
    }
    return sameLanguage;
}

TrackChoice TrackChoice::lastIn(const QString& url) {
    const QVariantMap last = uiState().map();
    if (last.value(folderKey) != folderOf(url)) return {};
    return TrackChoice{last.value(soundKey).toString(), last.value(subtitlesKey).toString()}.meantFor(url);
}

void TrackChoice::keepAsLast(const QString& url) const {
    uiState().setValues({{soundKey, sound}, {subtitlesKey, subtitles}, {folderKey, folderOf(url)}});
    const QString language = wantsSubtitleFile() ? subtitles.mid(file.size()) : languageIn(subtitles);
    if (!language.isEmpty() && !subtitles.startsWith(none)) rememberSubtitleLanguage(language);
}
