/*
 * Decides by names alone which subtitle files belong to a film, what they are labelled and in
 * which order they come. placeOf brings addresses into one comparable form, labelBehind compares
 * their beginnings, and subtitlesOf filters and sorts the matches. Nothing is kept between calls.
 */
#include "app/playback/subtitles/subtitle_names.h"

#include <QSet>
#include <algorithm>

#include "platform/foundation/address.h"
#include "platform/foundation/paths.h"

namespace {

QString withoutLogin(const QString& address) {
    const qsizetype host = address.indexOf("://") + 3, path = address.indexOf('/', host);
    const qsizetype login = address.lastIndexOf('@', path);
    return login > host ? address.left(host) + address.mid(login + 1) : address;
}

// An é may be one character or an e with a separate accent; both have to compare equal.
QString folded(const QString& name) {
    return name.normalized(QString::NormalizationForm_C).toCaseFolded();
}

QString withoutEnding(const QString& place) {
    const qsizetype point = place.lastIndexOf('.');
    return point > place.lastIndexOf('/') ? place.left(point) : place;
}

// As placeWithoutEnding, but with it.
QString placeOf(const QString& url) {
    QString place = Paths::fromUrl(url);
    if (!Paths::isLocal(url)) {
        // This has to come before unescaping, which would turn a "%3F" in a name into the "?" that
        // begins a query.
        if (url.startsWith("http")) place = place.section('?', 0, 0);
        place = withoutLogin(unescaped(place));
    }
    return folded(place);
}

// Its ending tells apart what is there in several formats. Some name the film with its own: "Film.mkv.srt".
std::optional<TrackLabel> labelBehind(const QString& film, const QString& place, const QString& file) {
    const QString start = withoutEnding(film), ending = film.mid(start.size());
    if (!place.startsWith(start)) return {};
    // The added points make only whole endings match. For "film.mkv", the place "film.mkv.en"
    // leaves ".en", and "film.mkvs" isn't taken for the whole name.
    const bool isWhole = !ending.isEmpty() && (place + '.').startsWith(film + '.');
    std::optional<TrackLabel> label = TrackLabel::ofAddition(place.mid(isWhole ? film.size() : start.size()));
    if (label) label->name = (label->name + ' ' + file.section('.', -1).toLower()).trimmed();
    return label;
}

}  // namespace

QString placeWithoutEnding(const QString& url) {
    return withoutEnding(placeOf(url));
}

std::optional<TrackLabel> subtitleLabel(const QString& film, const QString& name) {
    return labelBehind(placeOf(film).section('/', -1), withoutEnding(folded(name)), name);
}

bool isSurelyText(const QString& file) {
    return !file.endsWith(".txt", Qt::CaseInsensitive) && !file.endsWith(".sub", Qt::CaseInsensitive);
}

QList<FilmSubtitle> subtitlesOf(const QString& film, const QStringList& films, const QStringList& files) {
    const QString whole = placeOf(film), start = withoutEnding(whole);
    QSet<QString> others;
    // With "film.mkv" and "film 2.mkv" in the folder, "film 2.en" is cut before the point to "film
    // 2", which is another film, so the file isn't offered for "film.mkv".
    const auto hasLongerName = [&](const QString& place) {
        if (place == start) return false;
        if (others.isEmpty())
            for (const QString& one : films) others.insert(placeWithoutEnding(one));
        for (qsizetype end = start.size() + 1; end <= place.size(); end++)
            if ((end == place.size() || !place[end].isLetterOrNumber()) && others.contains(place.left(end)))
                return true;
        return false;
    };
    QList<FilmSubtitle> found;
    for (const QString& file : files) {
        const QString place = placeWithoutEnding(file);
        const auto label = labelBehind(whole, place, file);
        if (label && !hasLongerName(place)) found.append({file, *label});
    }
    std::ranges::stable_sort(found, {}, [](const FilmSubtitle& one) {
        // False sorts before true, so within a kind the sure texts come before ".txt" and ".sub".
        return std::tuple(one.label.kind, !isSurelyText(one.file), placeWithoutEnding(one.file), one.label.name);
    });
    return found;
}
