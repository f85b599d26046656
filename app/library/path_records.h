#pragma once

#include <QString>

// What we remember about files and folders by their place: locks, where films were left, what was played lately, and
// each file's own settings. Any thread.
namespace PathRecords {

// After the file or folder has moved or got another name; for a folder also what is in it.
void follow(const QString& from, const QString& to);
// After a file or folder is really gone.
void forget(const QString& path);

}  // namespace PathRecords
