#pragma once

#include <QStringList>

// A folder as a Unix long listing, line by line with their line ends. What isn't a folder has no entries.
QStringList createList(const QString& folder);
