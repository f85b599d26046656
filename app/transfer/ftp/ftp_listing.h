#pragma once

#include <QStringList>

// A folder as a Unix long listing, line by line with their line ends. What isn't a folder has no entries.
QStringList longListing(const QString& folder);
// The names alone, for programs that ask for each of them then.
QStringList nameListing(const QString& folder);
