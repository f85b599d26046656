#pragma once

#include <QString>

// The text in the user's language; the English text is its key, and stands for itself where there is no translation.
// Translations are the JSON files in resources/translations/LANGUAGE/, one object {"English": "translation"} a file.
QString localized(const QString& english);

// "en", "zh-Hans", "zh-Hant" or "ru": what the system asks for, as far as Vesmira speaks it.
QString preferredLanguage();

// For tests; an unknown language is English.
void setPreferredLanguage(const QString& language);
