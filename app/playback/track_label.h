// What a track or a subtitle file is, as its name says: "Commentary [eng]", "Deutsch (SDH)", ".pt-BR.forced". By this
// it is found again in other films, whatever language the screens are in. Any thread.
#pragma once

#include <QStringList>
#include <optional>

struct TrackLabel {
    enum Kind { full, forced, forDeaf, commentary };  // forced: only what nobody is expected to understand

    QString language;  // "de", "pt-BR", "zh-Hant"; empty when the name doesn't tell
    Kind kind = full;
    QString name;  // all other words

    static TrackLabel of(const QString& text);
    // What follows a film's name in the name of a file. Nothing when that says anything else: then it is another
    // film's.
    static std::optional<TrackLabel> ofAddition(const QString& text);

    QString text() const;  // of() makes the same of it
    bool operator==(const TrackLabel&) const = default;
};

// How far a track's language is from the wanted one: 0 for the same, more where it is, or may be, that of another
// country or script. Nothing for another language, or an unknown one.
std::optional<int> languageDistance(const QString& wanted, const QString& language);
// What the system's user reads, the best first.
QStringList systemLanguages();
QString shownLanguage(const QString& language);
