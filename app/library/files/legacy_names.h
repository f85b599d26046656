#pragma once

#include "platform/foundation/disk_names.h"

// A file of the library whose name isn't UTF-8 gets the same name in UTF-8 before it is listed, and is like any other
// from then on, also for those who fetch it over the network. What it says has to be sure, though. Any thread.
namespace LegacyNames {

// Renames such entries of a folder, which is at `place` on the disk, never over another. Answers those that have
// stayed: what lies outside the library, can't be renamed, might say something else or, for now, is a folder that is
// still being filled. For that one, "FileNameChangedKey" is posted when it is worth trying again.
DiskNames::Spellings convert(const QString& folder, const QByteArray& place);

}  // namespace LegacyNames
