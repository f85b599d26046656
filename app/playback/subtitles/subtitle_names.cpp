#include "app/playback/subtitles/subtitle_names.h"

#include <QHash>
#include <QLocale>
#include <QRegularExpression>
#include <algorithm>

#include "app/data/ui_state.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char languageKey[] = "SubtitleLanguageKey";

struct Addition {
    QLocale::Language language = QLocale::AnyLanguage;
    bool isForced = false;  // only what a film's own language doesn't say
};

QHash<QString, QLocale::Language> namedLanguages() {
    QHash<QString, QLocale::Language> names{{"chs", QLocale::Chinese}, {"cht", QLocale::Chinese}};
    for (int i = QLocale::C + 1; i <= QLocale::LastLanguage; i++) {
        const auto language = QLocale::Language(i);
        names.insert(QLocale::languageToString(language).toLower(), language);
        names.insert(QLocale(language).nativeLanguageName().toLower(), language);
    }
    return names;
}

QLocale::Language languageOf(const QString& word) {
    static const QHash<QString, QLocale::Language> names = namedLanguages();
    const auto code = word.size() <= 3 ? QLocale::codeToLanguage(word, QLocale::ISO639Part1 | QLocale::ISO639Part2)
                                       : QLocale::AnyLanguage;
    return code == QLocale::AnyLanguage ? names.value(word) : code;
}

// What follows a film's name; nothing when any of its words means something else.
std::optional<Addition> readAddition(const QString& text) {
    static const QRegularExpression separators("[ ._()\\[\\]-]+");
    static const QStringList kinds{"forced", "foreign", "sdh", "cc", "full", "default", "hans", "hant"};
    if (text.isEmpty() || separators.match(text.left(1)).capturedLength() == 0) return {};
    const QStringList words = text.toLower().split(separators, Qt::SkipEmptyParts);
    if (words.isEmpty()) return {};
    Addition addition;
    for (const QString& word : words) {
        const bool hasLanguage = addition.language != QLocale::AnyLanguage;
        if (word == u"forced" || word == u"foreign") addition.isForced = true;
        if (kinds.contains(word)) continue;
        if (hasLanguage && (languageOf(word) != QLocale::AnyLanguage ||  // "hi" is for those who hear badly
                            QLocale::codeToTerritory(word) != QLocale::AnyTerritory))
            continue;
        addition.language = languageOf(word);
        if (addition.language == QLocale::AnyLanguage) return {};
    }
    return addition;
}

QString shownName(QLocale::Language language) {
    return language == QLocale::AnyLanguage ? QString() : localized(QLocale::languageToString(language));
}

}  // namespace

QString languageAtEnd(const QString& name) {
    for (qsizetype i = 0; i < name.size(); i++)
        if (const auto addition = readAddition(name.mid(i))) return shownName(addition->language);
    return {};
}

QStringList filesWithLanguage(const QString& film, const QStringList& files,
                              const std::function<QString(const QString& file)>& nameOf) {
    const auto simple = [](const QString& name) { return name.normalized(QString::NormalizationForm_C).toLower(); };
    QStringList wanted{uiState().value(languageKey).toString()};
    for (const QString& own : QLocale::system().uiLanguages()) wanted << shownName(QLocale(own).language());
    if (QLocale::system().language() == QLocale::C) wanted << shownName(QLocale::English);  // as all texts are then
    struct Found {
        QString file;
        qsizetype rank;
        bool isForced;
    };
    QList<Found> found;
    const QString start = simple(film);
    for (const QString& file : files) {
        const QString name = simple(nameOf(file));
        const auto addition = name.startsWith(start) ? readAddition(name.mid(start.size())) : std::nullopt;
        if (!addition) continue;
        const QString language = shownName(addition->language);
        const qsizetype rank = language.isEmpty() ? -1 : wanted.indexOf(language);
        found.append({file, rank < 0 ? wanted.size() : rank, addition->isForced});
    }
    std::ranges::stable_sort(found, [](const Found& a, const Found& b) {
        return std::pair(a.rank, a.isForced) < std::pair(b.rank, b.isForced);
    });
    QStringList sorted;
    for (const Found& one : found) sorted << one.file;
    return sorted;
}

void rememberSubtitleLanguage(const QString& language) {
    uiState().setValue(languageKey, language);
}
