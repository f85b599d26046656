#include "platform/foundation/text_order.h"

#include <QCollator>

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
