#include "platform/foundation/text_order.h"

#include <QCollator>
#include <QRegularExpression>
#include <algorithm>

namespace {

// Accents stand apart from their letters.
QString decomposed(const QString& name) {
    return name.normalized(QString::NormalizationForm_D);
}

// What people leave out as they type: accents, vowel points, hamzas and nuktas, and what only joins or parts letters.
bool isAccent(QChar one) {
    static constexpr std::pair<char16_t, char16_t> ranges[] = {{0x0300, 0x036F}, {0x0591, 0x05C7}, {0x0610, 0x061A},
                                                               {0x0640, 0x0640}, {0x064B, 0x065F}, {0x0670, 0x0670},
                                                               {0x093C, 0x093C}, {0x200C, 0x200F}};
    return std::ranges::any_of(ranges, [=](const auto& range) { return one >= range.first && one <= range.second; });
}

// Most keyboards lack some letters of other countries, and French ones even "œ".
constexpr std::pair<QStringView, QStringView> letters[] = {{u"ı", u"i"},  {u"ł", u"l"},  {u"đ", u"d"}, {u"ø", u"o"},
                                                           {u"œ", u"oe"}, {u"æ", u"ae"}, {u"ß", u"ss"}};

// Arabic and Persian keyboards have other signs for the same letter, and typed apostrophes differ from printed ones.
QChar usual(QChar one) {
    if (one == u'\u064A' || one == u'\u0649') return u'\u06CC';
    if (one == u'\u0643') return u'\u06A9';
    if (one == u'\u0629') return u'\u0647';
    if (QStringView(u"‘’ʼ`").contains(one)) return u'\'';
    return one.isDigit() ? QChar(u'0' + one.digitValue()) : one;
}

}  // namespace

const QCollator& nameCollator() {
    thread_local const QCollator order = [] {
        const QLocale locale;
        // Without a language there would be no numbers either, just bytes.
        QCollator made(locale.language() == QLocale::C ? QLocale(QLocale::English) : locale);
        made.setNumericMode(true);
        made.setCaseSensitivity(Qt::CaseInsensitive);
        return made;
    }();
    return order;
}

int compareNames(const QString& a, const QString& b) {
    return nameCollator().compare(a, b);
}

bool isSameName(const QString& a, const QString& b) {
    return decomposed(a).compare(decomposed(b), Qt::CaseInsensitive) == 0;
}

bool nameContains(const QString& name, const QString& text) {
    static const QRegularExpression spaces("[\\s._/-]+"), number("^\\d+$");
    static const QRegularExpression ending("\\.(mp[234]|m[24][a-z]+|3gp)$", QRegularExpression::CaseInsensitiveOption);
    const auto withoutAccents = [](const QString& text) {
        QString simple = text.normalized(QString::NormalizationForm_KD);
        simple.removeIf(isAccent);
        std::ranges::transform(simple, simple.begin(), usual);
        for (const auto& [letter, plain] : letters) simple.replace(letter[0], plain.toString(), Qt::CaseInsensitive);
        return simple;
    };
    const QString simple = withoutAccents(QString(name).replace(u'´', u'\''));  // "Let´s Dance"
    return std::ranges::all_of(withoutAccents(text).split(spaces, Qt::SkipEmptyParts), [&](const QString& word) {
        const QString searched = word.contains(number) ? QString(simple).remove(ending) : simple;
        return searched.contains(word, Qt::CaseInsensitive);
    });
}
