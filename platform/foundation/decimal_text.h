#pragma once

#include <QLocale>

// A number as the user writes it: "1,7" in Russian.
inline QString decimalText(double value, int decimals) {
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale.toString(value, 'f', decimals);
}
