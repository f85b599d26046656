#include "platform/foundation/text_order.h"

#include <QCollator>
#include <QRegularExpression>
#include <algorithm>

namespace {

// Accents stand apart from their letters.
QString decomposed(const QString& name) {
    return name.normalized(QString::NormalizationForm_D);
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
    static const QRegularExpression spaces("[\\s._-]+"), number("^\\d+$");
    static const QRegularExpression ending("\\.(mp[234]|m[24][a-z]+|3gp)$", QRegularExpression::CaseInsensitiveOption);
    const auto withoutAccents = [](const QString& text) {
        return decomposed(text).removeIf([](QChar one) { return one >= u'\u0300' && one <= u'\u036F'; });
    };
    const QString simple = withoutAccents(name);
    return std::ranges::all_of(withoutAccents(text).split(spaces, Qt::SkipEmptyParts), [&](const QString& word) {
        const QString searched = word.contains(number) ? QString(simple).remove(ending) : simple;
        return searched.contains(word, Qt::CaseInsensitive);
    });
}
