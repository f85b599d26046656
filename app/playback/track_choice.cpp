#include "app/playback/track_choice.h"

#include <algorithm>
#include <functional>
#include <limits>

namespace {

constexpr QLatin1StringView none("none:"), file("file:");  // before what is stored of subtitles

struct Offer {
    TrackLabel label;
    bool isFile = false;
    int id = -1;
};

bool isDrawnFile(const Offer& offer) {
    return offer.id >= PlayerTracks::firstDrawn && offer.id < PlayerTracks::captions;
}

QList<Offer> offersIn(TrackKind kind, const PlayerTracks& tracks, const QString& film) {
    const QStringList& list = tracks.of(kind);
    QList<Offer> offers;
    for (qsizetype i = 0; i + 1 < list.size(); i += 2) {
        const int id = list[i].toInt();
        const bool isFile = kind == TrackKind::subtitles && id >= PlayerTracks::firstFile;
        // What has no name is shown by its id, which is another one in each way to play. Its place is the same.
        const QString name = list[i + 1] == list[i] ? QString::number(i / 2) : list[i + 1];
        const auto ofFile = isFile ? subtitleLabel(film, name) : std::nullopt;
        if (id >= 0) offers.append({ofFile.value_or(TrackLabel::of(name)), isFile, id});
    }
    return offers;
}

// Nothing when somebody who wants the one has no use for the other.
std::optional<int> kindDistance(TrackLabel::Kind wanted, TrackLabel::Kind kind) {
    using enum TrackLabel::Kind;
    if (wanted == kind) return 0;
    if (wanted == forced || kind == forced || kind == commentary) return {};
    return 1;
}

std::optional<int> closest(const Offer& wanted, const QList<Offer>& offers) {
    using Distance = std::tuple<int, int, bool, bool>;
    std::optional<std::pair<Distance, int>> best;
    for (const Offer& offer : offers) {
        const bool isSameName = offer.label.name == wanted.label.name;
        const bool isUnknown = offer.label.language.isEmpty() && wanted.label.language.isEmpty();
        const auto kind = kindDistance(wanted.label.kind, offer.label.kind);
        const auto language = isUnknown && (isSameName || (offer.isFile && wanted.isFile))
                                  ? std::optional(0)
                                  : languageDistance(wanted.label.language, offer.label.language);
        if (!kind || !language) continue;
        const Distance distance{*language, *kind, offer.isFile != wanted.isFile, !isSameName};
        if (!best || distance < best->first) best = {distance, offer.id};
    }
    return best ? std::optional(best->second) : std::nullopt;
}

std::optional<int> inLanguage(const QString& language, const QList<Offer>& offers) {
    return closest({{language}, true}, offers);
}

std::optional<int> understood(const QList<Offer>& offers) {
    for (const QString& language : systemLanguages())
        if (const auto id = inLanguage(language, offers)) return id;
    return {};
}

TrackLabel labelOf(int id, const QList<Offer>& offers) {
    const auto offer = std::ranges::find(offers, id, &Offer::id);
    return offer == offers.end() ? TrackLabel() : offer->label;
}

int usualSound(const QList<Offer>& offers, int preferred) {
    for (const QString& own : systemLanguages()) {
        if (languageDistance(own, labelOf(preferred, offers).language)) break;
        if (const auto id = inLanguage(own, offers)) return *id;
    }
    return preferred;
}

// A file beside a film was put there to be read, texts rather than pictures. Of the film's own subtitles nobody needs
// any in a language that he knows no better than the one that he hears.
int usualSubtitles(const QList<Offer>& offers, int preferred, const QString& heard) {
    QList<Offer> files = offers, drawn = offers, own = offers;
    files.removeIf([](const Offer& offer) { return !offer.isFile; });
    drawn.removeIf(std::not_fn(isDrawnFile));
    own.removeIf([](const Offer& offer) { return offer.isFile || isDrawnFile(offer); });
    if (const auto id = understood(files)) return *id;
    if (const auto id = closest({{}, true}, files)) return *id;
    if (const auto id = understood(drawn)) return *id;
    bool isUnderstood = false;
    for (const QString& language : systemLanguages()) {
        isUnderstood = languageDistance(language, heard).has_value();
        if (isUnderstood) break;
        if (const auto id = inLanguage(language, own)) return *id;
    }
    if (!files.isEmpty()) return files[0].id;
    if (!drawn.isEmpty()) return std::ranges::count(drawn, preferred, &Offer::id) ? preferred : drawn[0].id;
    if (!isUnderstood) return preferred;
    if (const auto id = closest({{heard, TrackLabel::forced}}, own)) return *id;
    // The film may prefer those of another sound.
    const QString language = labelOf(preferred, offers).language;
    return language.isEmpty() || languageDistance(heard, language) ? preferred : -1;
}

int subtitlesFrom(const TrackChoice& choice, const QList<Offer>& offers, int preferred, const QString& heard) {
    if (choice.subtitles.isEmpty()) return usualSubtitles(offers, preferred, heard);
    if (choice.subtitles.startsWith(none)) return -1;
    const bool isFile = choice.subtitles.startsWith(file);
    const TrackLabel wanted = TrackLabel::of(isFile ? choice.subtitles.mid(file.size()) : choice.subtitles);
    if (const auto chosen = closest({wanted, isFile}, offers)) return *chosen;
    // Who reads only what nobody understands doesn't want all of it.
    return wanted.kind == TrackLabel::forced ? -1 : usualSubtitles(offers, preferred, heard);
}

}  // namespace

void TrackChoice::take(TrackKind kind, const PlayerTracks& tracks, const QString& film) {
    const int id = tracks.selected(kind);
    const QList<Offer> offers = offersIn(kind, tracks, film);
    const QString label = labelOf(id, offers).text();
    if (kind == TrackKind::audio)
        sound = label;
    else
        subtitles = id < 0 ? none : id < PlayerTracks::firstFile ? label : file + label;
}

TrackChoice TrackChoice::orElse(const TrackChoice& other) const {
    return {sound.isEmpty() ? other.sound : sound, subtitles.isEmpty() ? other.subtitles : subtitles};
}

int TrackChoice::trackIn(TrackKind kind, const PlayerTracks& tracks, const QString& film) const {
    const QList<Offer> offers = offersIn(kind, tracks, film);
    const int preferred = tracks.selected(kind);
    if (kind == TrackKind::video) return preferred;
    const QString heard = tracks.nameOf(TrackKind::audio, tracks.selectedAudioID);
    if (kind == TrackKind::subtitles) return subtitlesFrom(*this, offers, preferred, TrackLabel::of(heard).language);
    const auto chosen = closest({TrackLabel::of(sound)}, offers);
    return !sound.isEmpty() && chosen ? *chosen : usualSound(offers, preferred);
}

qsizetype TrackChoice::fileAmong(const QList<FilmSubtitle>& files) const {
    QList<Offer> offers;
    for (const FilmSubtitle& one : files) offers.append({one.label, true, int(offers.size())});
    return std::max(subtitlesFrom(*this, offers, -1, {}), 0);
}

bool TrackChoice::wantsFile(const QString& name, PlayerTracks tracks, const QString& film) const {
    constexpr int id = std::numeric_limits<int>::max();
    tracks.addTextSubTrack(id, name);
    return trackIn(TrackKind::subtitles, tracks, film) == id;
}
