#pragma once

#include <QByteArrayList>
#include <QString>

// Names that aren't UTF-8, as old disks and careless programs leave them. Texts, stores and addresses can't hold such a
// name, so the file gets the same name in UTF-8 before it is listed, and is like any other from then on. Any thread.
namespace LegacyNames {

bool isLegacy(const QByteArray& name);

// Renames these entries of a folder, never over another. What can't be renamed stays as it is. So does, for now, a
// folder that is still being filled: "FileNameChangedKey" is posted when it is worth trying again.
void convert(const QString& folder, const QByteArrayList& names);

// Whether this path stands for one that has stayed, and so is there although it can't be found by it.
bool isUnconverted(const QString& path);

}  // namespace LegacyNames
