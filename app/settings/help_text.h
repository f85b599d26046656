#pragma once

#include <QString>

// What resources/help/LANGUAGE/FILE says, in the user's language or else in English. Empty if there is no such file.
QString helpText(const QString& file);
