#include "app/playback/track_label.h"

#include <QHash>
#include <QLocale>
#include <algorithm>

#include "platform/foundation/localization.h"

namespace {

// Languages by names that the system's table lacks, and those that tell more.
constexpr std::pair<const char*, const char*> otherNames[] = {
    {"brazilian", "pt-BR"},
    {"brazilian portuguese", "pt-BR"},
    {"pob", "pt-BR"},
    {"español", "es"},
    {"castellano", "es-ES"},
    {"latino", "es-419"},
    {"farsi", "fa"},
    {"flemish", "nl-BE"},
    {"norwegian", "nb"},
    {"norsk", "nb"},
    {"nor", "nb"},
    {"no", "nb"},
    {"cz", "cs"},
    {"jp", "ja"},
    {"cn", "zh"},
    {"mandarin", "zh"},
    {"中文", "zh"},
    {"chs", "zh-Hans"},
    {"hans", "zh-Hans"},
    {"chinese simplified", "zh-Hans"},
    {"simplified chinese", "zh-Hans"},
    {"简体", "zh-Hans"},
    {"简体中文", "zh-Hans"},
    {"cht", "zh-Hant"},
    {"hant", "zh-Hant"},
    {"chinese traditional", "zh-Hant"},
    {"traditional chinese", "zh-Hant"},
    {"繁體", "zh-Hant"},
    {"繁體中文", "zh-Hant"},
};

constexpr std::pair<const char*, TrackLabel::Kind> kinds[] = {
    {"full", TrackLabel::full},      {"default", TrackLabel::full},    {"forced", TrackLabel::forced},
    {"foreign", TrackLabel::forced}, {"signs", TrackLabel::forced},    {"sdh", TrackLabel::forDeaf},
    {"cc", TrackLabel::forDeaf},     {"hearing", TrackLabel::forDeaf}, {"impaired", TrackLabel::forDeaf},
};
// Whoever talks over the film, in many languages.
constexpr const char* commentaries[] = {"comment", "coment", "komment", "koment",   "коммент", "评论",
                                        "評論",    "descri", "deskri",  "audiodes", "口述"};

// Some languages differ by their script, others by their countries.
QString variantOf(const QLocale& locale) {
    const bool isByScript = locale.language() == QLocale::Chinese || locale.language() == QLocale::Serbian;
    return isByScript ? QLocale::scriptToCode(locale.script()) : QLocale::territoryToCode(locale.territory());
}

struct Word {
    QString text;
    bool isApart;  // by more than a space, so that it may be a code
};

QList<Word> wordsOf(const QString& text) {
    const auto separates = [](QChar one) { return QStringView(u" ._-()[]{},&+").contains(one); };
    QList<Word> words;
    for (qsizetype at = 0; at < text.size();) {
        const qsizetype gap = at;
        while (at < text.size() && separates(text[at])) at++;
        const qsizetype start = at;
        while (at < text.size() && !separates(text[at])) at++;
        if (at > start)
            words.append({text.mid(start, at - start).toLower(), !text.mid(gap, start - gap).trimmed().isEmpty()});
    }
    return words;
}

QHash<QString, QString> namedLanguages() {
    QHash<QString, QString> names;
    const auto insert = [&](const QString& name, const QString& language) {
        QStringList words;
        for (const Word& word : wordsOf(name)) words << word.text;
        names.insert(words.join(' '), language);
    };
    for (int i = QLocale::C + 1; i <= QLocale::LastLanguage; i++) {
        const auto language = QLocale::Language(i);
        const QString name = QLocale::languageToString(language), code = QLocale::languageToCode(language);
        for (const QString& known : {name, localized(name), QLocale(language).nativeLanguageName()})
            insert(known, code);
    }
    for (const auto& [name, language] : otherNames) insert(name, language);
    for (const char* script : {"zh-Hans", "zh-Hant"}) insert(shownLanguage(script), script);
    return names;
}

std::optional<TrackLabel::Kind> kindOf(const QString& word) {
    for (const auto& [name, kind] : kinds)
        if (word == QLatin1StringView(name)) return kind;
    for (const char* start : commentaries)
        if (word.contains(QString::fromUtf8(start))) return TrackLabel::commentary;
    return word == localized("Forced").toLower() ? std::optional(TrackLabel::forced) : std::nullopt;
}

// Of one word or several. Nobody means the language of Sichuan by "II".
QString languageNamed(const QString& name, bool mayBeCode) {
    static const QHash<QString, QString> names = namedLanguages();
    const bool isCode = name.size() <= 3 && name[0].unicode() < 128;
    if (isCode && !mayBeCode) return {};
    const QLocale::Language code =
        isCode ? QLocale::codeToLanguage(name, QLocale::ISO639Part1 | QLocale::ISO639Alpha3) : QLocale::AnyLanguage;
    if (code == QLocale::SichuanYi) return {};
    return code == QLocale::AnyLanguage ? names.value(name) : QLocale::languageToCode(code);
}

bool isVariant(const QString& word) {
    return !kindOf(word) && (QLocale::codeToTerritory(word) != QLocale::AnyTerritory ||
                             (word.size() == 4 && QLocale::codeToScript(word) != QLocale::AnyScript));
}

// Takes the words of a language from the beginning.
QString takeLanguage(QList<Word>& words) {
    QString language;
    qsizetype count = std::min<qsizetype>(words.size(), 2);
    for (; count > 0 && language.isEmpty(); count--)
        language = languageNamed(count == 2 ? words[0].text + ' ' + words[1].text : words[0].text, words[0].isApart);
    if (language.isEmpty()) return {};
    words.remove(0, count + 1);
    if (language.contains('-') || words.isEmpty() || !words[0].isApart || !isVariant(words[0].text)) return language;
    QString variant = words.takeFirst().text;
    variant[0] = variant[0].toUpper();  // scripts are known in no other way
    return language + '-' + variantOf(QLocale(language + '-' + variant));
}

struct Reading {
    TrackLabel label;
    bool hasOtherWords = false;
};

Reading read(QList<Word> words) {
    Reading reading;
    QStringList others;
    TrackLabel& label = reading.label;
    while (!words.isEmpty()) {
        const Word word = words[0];
        if (word.text == u"hi" && !label.language.isEmpty()) {  // else it is Hindi
            label.kind = TrackLabel::forDeaf;
        } else if (const auto kind = kindOf(word.text)) {
            label.kind = std::max(label.kind, *kind);
        } else if (const QString language = takeLanguage(words); !language.isEmpty()) {
            if (label.language.isEmpty())
                label.language = language;
            else if (!languageDistance(label.language, language))
                others << language;
            continue;
        } else {
            others << word.text;
            reading.hasOtherWords |= word.text.size() > 2 || word.text.toInt() <= 0;
        }
        words.removeFirst();
    }
    label.name = others.join(' ');
    return reading;
}

}  // namespace

TrackLabel TrackLabel::of(const QString& text) {
    QList<Word> words = wordsOf(text);
    if (words.isEmpty()) return {};
    // What stands in brackets at the end tells the language, whatever the title speaks of.
    const qsizetype bracket = std::max(text.lastIndexOf('['), text.lastIndexOf('('));
    if (bracket > 0 && (text.endsWith(']') || text.endsWith(')')))
        std::ranges::rotate(words, words.end() - wordsOf(text.mid(bracket)).size());
    else if (words.size() == 1 || words[1].isApart)
        words[0].isApart = true;
    return read(words).label;
}

std::optional<TrackLabel> TrackLabel::ofAddition(const QString& text) {
    const QList<Word> words = wordsOf(text);
    if (words.isEmpty()) return TrackLabel();
    // "Film 2" is the next film, "Film.2" has a second file.
    const bool isSequel = !words[0].isApart && words[0].text[0].isDigit();
    const Reading reading = read(words);
    if (isSequel || reading.hasOtherWords || reading.label.kind == commentary || text[0].isLetterOrNumber()) return {};
    return reading.label;
}

QString TrackLabel::text() const {
    constexpr const char* words[] = {"", "forced", "sdh", "commentary"};
    return QStringList{language.isEmpty() ? QString() : '[' + language + ']', words[kind], name}.join(' ').simplified();
}

std::optional<int> languageDistance(const QString& wanted, const QString& language) {
    const QString variant = wanted.section('-', 1), other = language.section('-', 1);
    if (wanted.isEmpty() || wanted.section('-', 0, 0) != language.section('-', 0, 0)) return {};
    return variant == other ? 0 : variant.isEmpty() || other.isEmpty() ? 1 : 2;
}

QStringList systemLanguages() {
    QStringList languages;
    for (const QString& name : QLocale::system().uiLanguages()) {
        const QLocale locale(name);
        if (locale.language() != QLocale::C)
            languages << QLocale::languageToCode(locale.language()) + '-' + variantOf(locale);
    }
    languages.removeDuplicates();
    return languages.isEmpty() ? QStringList("en") : languages;  // as all texts are then
}

QString shownLanguage(const QString& language) {
    if (language == u"zh-Hans") return localized("Chinese Simplified");
    if (language == u"zh-Hant") return localized("Chinese Traditional");
    const QString name = localized(QLocale::languageToString(QLocale::codeToLanguage(language.section('-', 0, 0))));
    return (name + ' ' + language.section('-', 1)).trimmed();
}
