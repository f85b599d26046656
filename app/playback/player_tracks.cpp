#include "app/playback/player_tracks.h"

#include <QLocale>
#include <QRegularExpression>

#include "platform/foundation/localization.h"

namespace {

// "eng" is "English", and "Commentary [eng]" is "Commentary (English)".
QString readable(const QString& name) {
    static const QRegularExpression code("^(.*?) ?\\[?\\b([a-z]{2,3})\\]?$");
    const QRegularExpressionMatch match = code.match(name);
    if (!match.hasMatch() || (!match.captured(1).isEmpty() && !name.endsWith(']'))) return name;
    const QLocale::Language language = QLocale::codeToLanguage(match.captured(2));
    if (language == QLocale::AnyLanguage || language == QLocale::C) return name;
    const QString shown = localized(QLocale::languageToString(language));
    return match.captured(1).isEmpty() ? shown : match.captured(1) + " (" + shown + ')';
}

// Where the track's name stands; a new one is appended.
qsizetype placeOfName(QStringList& tracks, int id) {
    qsizetype pair = 0;
    while (pair < tracks.size() && tracks[pair].toInt() != id) pair += 2;
    if (pair == tracks.size()) tracks << QString::number(id) << QString();
    return pair + 1;
}

void add(QStringList& tracks, int id, const QString& name, const QString& kind) {
    const qsizetype place = placeOfName(tracks, id);
    tracks[place] = name.isEmpty() ? kind + ' ' + QString::number(place / 2) : readable(name);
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
    subtitleTracks[place] = name.isEmpty() ? QString::number(id) : readable(name);
}

void PlayerTracks::addTextSubTrack(int id, const QString& path) {
    if (!path.endsWith("sub", Qt::CaseInsensitive)) hasExternalTextSub = true;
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

std::optional<int> PlayerTracks::counterpart(TrackKind kind, const PlayerTracks& other) const {
    const QStringList &ours = of(kind), &theirs = other.of(kind);
    const int ourChoice = selected(kind), theirChoice = other.selected(kind);
    if (kind == TrackKind::subtitles && theirChoice == captions) return captions;
    for (qsizetype i = 0; i < std::min(ours.size(), theirs.size()); i += 2)
        if (theirs[i].toInt() == theirChoice && ours[i].toInt() != ourChoice) return ours[i].toInt();
    return {};
}
