#include "app/playback/player_tracks.h"

#include <QRegularExpression>
#include <tuple>

#include "app/playback/track_label.h"
#include "platform/foundation/localization.h"

namespace {

// "eng" is "English", and "Commentary [eng]" is "Commentary (English)".
QString readable(const QString& name) {
    static const QRegularExpression code("^(?:(.*?) ?\\[)?([a-z]{2,3}(?:-\\w+)*)\\]?$");
    const QRegularExpressionMatch match = code.match(name);
    const QString title = localized(match.captured(1)), language = TrackLabel::of(match.captured(2)).language;
    if (language.isEmpty()) return localized(name);
    if (title.isEmpty()) return shownLanguage(language);
    const bool saysItself = languageDistance(language, TrackLabel::of(title).language).has_value();
    return saysItself ? title : title + " (" + shownLanguage(language) + ')';
}

// Where the track's name stands; a new one is appended.
qsizetype placeOfName(QStringList& tracks, int id) {
    qsizetype pair = 0;
    while (pair < tracks.size() && tracks[pair].toInt() != id) pair += 2;
    if (pair == tracks.size()) tracks << QString::number(id) << QString();
    return pair + 1;
}

// Of two with the same name, nobody could tell which is which.
QString distinct(const QString& name, const QStringList& tracks, qsizetype place) {
    QString own = name;
    int number = 1;
    for (qsizetype i = 1; i < place; i += 2)
        if (tracks[i] == own) own = name + ' ' + QString::number(++number);
    return own;
}

void add(QStringList& tracks, int id, const QString& name, const QString& kind) {
    const qsizetype place = placeOfName(tracks, id);
    tracks[place] = name.isEmpty() ? kind + ' ' + QString::number(place / 2) : distinct(readable(name), tracks, place);
}

}  // namespace

void PlayerTracks::addVideoTrack(int id, const QString& name) {
    add(videoTracks, id, name, localized("Video"));
}

void PlayerTracks::addAudioTrack(int id, const QString& name) {
    add(soundTracks, id, name, localized("Audio"));
}

void PlayerTracks::addSubTrack(int id, const QString& name) {
    if (subtitleTracks.isEmpty()) {
        subtitleTracks << "-1" << localized("Disabled");
        selectedSubID = -1;
    }
    const qsizetype place = placeOfName(subtitleTracks, id);
    subtitleTracks[place] = name.isEmpty() ? QString::number(id) : distinct(readable(name), subtitleTracks, place);
    const auto rank = [&](qsizetype pair) {
        const int number = subtitleTracks[pair].toInt();
        const bool isFile = number >= firstFile || number == unreadable;
        return std::tuple(isFile, TrackLabel::of(subtitleTracks[pair + 1]).kind, isFile ? 0 : number);
    };
    for (qsizetype pair = place - 1; pair > 2 && rank(pair) < rank(pair - 2); pair -= 2) {
        subtitleTracks.swapItemsAt(pair, pair - 2);
        subtitleTracks.swapItemsAt(pair + 1, pair - 1);
    }
}

void PlayerTracks::addTextSubTrack(int id, const QString& path) {
    hasExternalTextSub = true;
    for (int i = 0; i + 1 < subtitleTracks.size(); i += 2) {
        if (subtitleTracks[i + 1] != path) continue;
        subtitleTracks[i] = QString::number(id);
        return;
    }
    addSubTrack(id, path);
}

void PlayerTracks::select(TrackKind kind, int id) {
    (kind == TrackKind::video ? selectedVideoID : kind == TrackKind::audio ? selectedAudioID : selectedSubID) = id;
}

int PlayerTracks::selected(TrackKind kind) const {
    return kind == TrackKind::video ? selectedVideoID : kind == TrackKind::audio ? selectedAudioID : selectedSubID;
}

const QStringList& PlayerTracks::of(TrackKind kind) const {
    return kind == TrackKind::video ? videoTracks : kind == TrackKind::audio ? soundTracks : subtitleTracks;
}

QString PlayerTracks::nameOf(TrackKind kind, int id) const {
    const QStringList& tracks = of(kind);
    for (qsizetype i = 0; i + 1 < tracks.size(); i += 2)
        if (tracks[i].toInt() == id) return tracks[i + 1];
    return {};
}

std::optional<int> PlayerTracks::videoLike(const PlayerTracks& other) const {
    for (qsizetype i = 0; i < std::min(videoTracks.size(), other.videoTracks.size()); i += 2)
        if (other.videoTracks[i].toInt() == other.selectedVideoID && videoTracks[i].toInt() != selectedVideoID)
            return videoTracks[i].toInt();
    return {};
}
