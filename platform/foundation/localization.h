#pragma once

#include <QString>
#include <QStringList>

#include "platform/failures/failure.h"

// The text in the user's language; the English text is its key, and stands for itself where there is no translation.
// Translations are the JSON files in resources/translations/LANGUAGE/, one object {"English": "translation"} a file.
QString localized(const QString& english);
QString localized(const char* english);     // a text of our own: one without translations ends a test build
QString localized(const Failure& failure);  // its sentence; empty for none

// The names of all languages that there are texts in, such as "zh-Hans": "en", then the folders of the translations.
QStringList languages();

// The one among them that the system asks for.
QString preferredLanguage();

// For tests; an unknown language is English.
void setPreferredLanguage(const QString& language);
