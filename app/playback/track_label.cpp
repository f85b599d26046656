#include "app/playback/track_label.h"

#include <QHash>
#include <QLocale>
#include <QRegularExpression>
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
    {"latin american", "es-419"},
    {"farsi", "fa"},
    {"esp", "es"},
    {"ptbr", "pt-BR"},
    {"gr", "el"},
    {"vn", "vi"},
    {"ua", "uk"},
    {"dk", "da"},
    {"flemish", "nl-BE"},
    {"norwegian", "nb"},
    {"norsk", "nb"},
    {"nor", "nb"},
    {"no", "nb"},
    {"cz", "cs"},
    {"jp", "ja"},
    {"iw", "he"},
    {"cn", "zh"},
    {"mandarin", "zh"},
    {"chs", "zh-Hans"},
    {"hans", "zh-Hans"},
    {"chinese simplified", "zh-Hans"},
    {"simplified chinese", "zh-Hans"},
    {"cht", "zh-Hant"},
    {"sc", "zh-Hans"},
    {"tc", "zh-Hant"},
    {"jpsc", "zh-Hans"},
    {"jptc", "zh-Hant"},
    {"scjp", "zh-Hans"},
    {"tcjp", "zh-Hant"},
    {"gb", "zh-Hans"},
    {"big5", "zh-Hant"},
    {"عربي", "ar"},
    {"한글", "ko"},
    {"hant", "zh-Hant"},
    {"chinese traditional", "zh-Hant"},
    {"traditional chinese", "zh-Hant"},
};

// "简体", "中英双语": Chinese words name each language by one sign. What is in two has Chinese beside the other.
constexpr std::pair<char16_t, const char*> signs[] = {{u'简', "zh-Hans"}, {u'繁', "zh-Hant"}, {u'中', "zh"},
                                                      {u'双', "zh"},      {u'雙', "zh"},      {u'英', "en"},
                                                      {u'日', "ja"},      {u'韩', "ko"},      {u'韓', "ko"}};
constexpr QStringView signsBeside = u"体體文语語字幕";  // "script", "language", "subtitles"

constexpr std::pair<const char*, TrackLabel::Kind> kinds[] = {
    {"full", TrackLabel::full},       {"default", TrackLabel::full},     {"utf8", TrackLabel::full},
    {"utf", TrackLabel::full},        {"forced", TrackLabel::forced},    {"foreign", TrackLabel::forced},
    {"signs", TrackLabel::forced},    {"sdh", TrackLabel::forDeaf},      {"cc", TrackLabel::forDeaf},
    {"hearing", TrackLabel::forDeaf}, {"impaired", TrackLabel::forDeaf},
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
    bool isApart;    // by more than a space, so that it may be a code
    bool isCapital;  // at its end, or a number: behind a language it may be a country, as shownLanguage() has it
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
            words.append({text.mid(start, at - start).toLower(), !text.mid(gap, start - gap).trimmed().isEmpty(),
                          text[at - 1].isUpper() || text[at - 1].isDigit()});
    }
    return words;
}

// Not every keyboard has the accents of a name: "Espanol".
QString withoutAccents(const QString& name) {
    QString plain = name.normalized(QString::NormalizationForm_D);
    plain.removeIf([](QChar one) { return one >= u'\u0300' && one <= u'\u036F'; });
    return plain;
}

QString joined(const QList<Word>& words) {
    QStringList texts;
    for (const Word& word : words) texts << word.text;
    return withoutAccents(texts.join(' '));
}

QHash<QString, QString> namedLanguages() {
    QHash<QString, QString> names;
    const auto insert = [&](const QString& name, const QString& language) {
        names.insert(joined(wordsOf(name)), language);
    };
    for (int i = QLocale::C + 1; i <= QLocale::LastLanguage; i++) {
        const auto language = QLocale::Language(i);
        const QString name = QLocale::languageToString(language), code = QLocale::languageToCode(language);
        insert(name, code);
        insert(localized(name), code);
        // Of a language that it doesn't know, Qt tells the system's.
        if (const QLocale own(language); own.language() == language) insert(own.nativeLanguageName(), code);
    }
    for (const auto& [name, language] : otherNames) insert(name, language);
    for (const char* script : {"zh-Hans", "zh-Hant", "sr-Cyrl", "sr-Latn"}) insert(shownLanguage(script), script);
    return names;
}

std::optional<TrackLabel::Kind> kindOf(const QString& word) {
    for (const auto& [name, kind] : kinds)
        if (word == QLatin1StringView(name)) return kind;
    for (const char* start : commentaries)
        if (word.contains(QString::fromUtf8(start))) return TrackLabel::commentary;
    return word == localized("Forced").toLower() ? std::optional(TrackLabel::forced) : std::nullopt;
}

// Of one word or several. Nobody means the language of Sichuan by "II", nor Sardinia's by "SC".
QString languageNamed(const QString& name, bool mayBeCode) {
    static const QHash<QString, QString> names = namedLanguages();
    const bool isCode = name.size() <= 3 && name[0].unicode() < 128;
    if (isCode && !mayBeCode) return {};
    const QLocale::Language code =
        isCode ? QLocale::codeToLanguage(name, QLocale::ISO639Part1 | QLocale::ISO639Alpha3) : QLocale::AnyLanguage;
    if (code == QLocale::SichuanYi) return {};
    return code == QLocale::AnyLanguage || name == u"sc" ? names.value(withoutAccents(name))
                                                         : QLocale::languageToCode(code);
}

// Empty when it has other signs too. A single one may stand for anything, such as the second part of three.
QStringList languagesInSigns(const QString& word) {
    QStringList languages;
    if (word.size() < 2) return {};
    for (const QChar one : word) {
        const auto sign = std::ranges::find(signs, one, [](const auto& known) { return QChar(known.first); });
        if (sign != std::end(signs))
            languages << sign->second;
        else if (!signsBeside.contains(one))
            return {};
    }
    return languages;
}

// By a language and the English or own name of a country where it is spoken.
QHash<QString, QString> namedCountries() {
    QHash<QString, QString> variants{{"en uk", "GB"}, {"es la", "419"}};
    for (const QLocale& locale :
         QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory))
        for (const QString& name : {QLocale::territoryToString(locale.territory()), locale.nativeTerritoryName()})
            variants.insert(QLocale::languageToCode(locale.language()) + ' ' + joined(wordsOf(name)),
                            variantOf(locale));
    return variants;
}

// Takes its words: "Portuguese (Brazil)", "Español (España)".
QString takeCountry(const QString& language, QList<Word>& words) {
    static const QHash<QString, QString> countries = namedCountries();
    for (qsizetype count = std::min<qsizetype>(words.size(), 3); count > 0; count--) {
        const QString variant = countries.value(language + ' ' + joined(words.mid(0, count)));
        if (variant.isEmpty()) continue;
        words.remove(0, count);
        return variant;
    }
    return {};
}

// Takes the words of a language from the beginning.
QString takeLanguage(QList<Word>& words) {
    QString language;
    qsizetype count = std::min<qsizetype>(words.size(), 2);
    for (; count > 0 && language.isEmpty(); count--)
        language = languageNamed(count == 2 ? words[0].text + ' ' + words[1].text : words[0].text, words[0].isApart);
    if (language.isEmpty()) return {};
    words.remove(0, count + 1);
    if (language.contains('-') || words.isEmpty() || kindOf(words[0].text)) return language;
    if (!words[0].isApart && !words[0].isCapital) return language;
    QString variant = words[0].text;
    variant[0] = variant[0].toUpper();               // scripts are known in no other way
    const QLocale locale(language + '-' + variant);  // another country's if nobody speaks it there: "Japanese (TV)"
    const auto country = QLocale::codeToTerritory(variant);
    const bool isScript = variant.size() == 4 && QLocale::codeToScript(variant) != QLocale::AnyScript;
    if (isScript || (country != QLocale::AnyTerritory && country == locale.territory())) {
        words.removeFirst();
        return language + '-' + variantOf(locale);
    }
    const QString named = takeCountry(language, words);
    return named.isEmpty() ? language : language + '-' + named;
}

struct Reading {
    TrackLabel label;
    bool hasOtherWords = false;
};

Reading read(QList<Word> words) {
    Reading reading;
    QStringList others;
    TrackLabel& label = reading.label;
    // "[por] Portuguese (Brazil)" tells more at its end.
    const auto add = [&](const QString& language) {
        const auto distance = languageDistance(label.language, language);
        if (label.language.isEmpty() || (distance && !label.language.contains('-')))
            label.language = language;
        else if (!distance)
            others << language;
    };
    while (!words.isEmpty()) {
        const Word word = words[0];
        if (word.text == u"hi" && !label.language.isEmpty()) {  // else it is Hindi
            label.kind = TrackLabel::forDeaf;
        } else if (const auto kind = kindOf(word.text)) {
            label.kind = std::max(label.kind, *kind);
        } else if (const QStringList languages = languagesInSigns(word.text); !languages.isEmpty()) {
            for (const QString& language : languages) add(language);
        } else if (const QString language = takeLanguage(words); !language.isEmpty()) {
            add(language);
            continue;
        } else {
            others << word.text;
            const bool isCountry = word.isApart && !label.language.isEmpty() &&
                                   QLocale::codeToTerritory(word.text) != QLocale::AnyTerritory;
            reading.hasOtherWords |= word.text.size() > 2 || (word.text.toInt() <= 0 && !isCountry);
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
    // What stands in brackets at the end tells the language, whatever the title speaks of, unless it says more of that
    // one: "French (CA)", "English (HI)".
    const qsizetype bracket = std::max(text.lastIndexOf('['), text.lastIndexOf('('));
    if (bracket > 0 && (text.endsWith(']') || text.endsWith(')'))) {
        const auto inBracket = wordsOf(text.mid(bracket));
        const QString told = read(inBracket).label.language;
        // "PT-BR SDH (Portuguese)", "IT SDH (Italian)", "PT-PT (SDH)" begin with a code, and tell more in their order.
        QList<Word> coded = words;
        coded[0].isApart = true;
        QList<Word> beforeBracket = coded.first(words.size() - inBracket.size());
        const QString code = takeLanguage(beforeBracket);
        if (told.isEmpty() ? code.contains('-') : languageDistance(told, code).has_value()) return read(coded).label;
        const auto title = read(words.first(words.size() - inBracket.size())).label, whole = read(words).label;
        const bool saysMore =
            !title.language.isEmpty() && whole.name == title.name && !languageDistance(told, whole.language);
        if (!saysMore) std::ranges::rotate(words, words.end() - inBracket.size());
    } else if (words.size() == 1 || words[1].isApart) {
        words[0].isApart = true;
    }
    return read(words).label;
}

std::optional<TrackLabel> TrackLabel::ofAddition(const QString& text) {
    const QList<Word> words = wordsOf(text);
    if (words.isEmpty()) return TrackLabel();
    // "Film 2" is the next film, "Film.2" has a second file.
    const bool isSequel = !words[0].isApart && words[0].text[0].isDigit();
    const Reading reading = read(words);
    // Sites tell their tracks of one language apart: "Film.en-orig.srt", "Film.en-GB-j3PyPqV-e1s.srt".
    static const QRegularExpression marked("^\\.[A-Za-z]{2,3}(-\\w{2,4})?-(orig|[\\w-]{11})$");
    const bool isOther = reading.hasOtherWords && (reading.label.language.isEmpty() || !marked.match(text).hasMatch());
    if (isSequel || isOther || reading.label.kind == commentary || text[0].isLetterOrNumber()) return {};
    return reading.label;
}

QString TrackLabel::text() const {
    constexpr const char* words[] = {"", "forced", "sdh", "commentary"};
    return QStringList{language.isEmpty() ? QString() : '[' + language + ']', words[kind], name}.join(' ').simplified();
}

std::optional<int> languageDistance(const QString& wanted, const QString& language) {
    const QString variant = wanted.section('-', 1), other = language.section('-', 1);
    if (wanted.isEmpty() || wanted.section('-', 0, 0) != language.section('-', 0, 0)) return {};
    if (variant == other) return 0;
    if (variant.isEmpty() || other.isEmpty()) return 2;
    const auto isLatinAmerica = [](const QString& one) { return one == u"419"; };
    const bool areNeighbours =
        (isLatinAmerica(variant) && other != u"ES") || (isLatinAmerica(other) && variant != u"ES");
    return areNeighbours ? 1 : 3;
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
