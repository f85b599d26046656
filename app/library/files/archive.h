#pragma once

#include <QString>
#include <functional>

// Zip, 7z and rar archives.
namespace Archive {

enum class Outcome {
    done,
    cancelled,
    diskFull,
    fileTooLarge,  // for the disk, however much room there is
    notWritable,   // the folder
    locked,        // with a password
    unknownKind,   // packed in a way that nobody here can undo
    inParts,       // of which this is one
    damaged,       // or not an archive at all
};

// Unpacks into a folder: all of it or nothing, and never over something that is there. What is in the archive's top
// level comes into `folder` itself, or into a new folder there if `newFolder` names one. Hidden files, links, and names
// that lead elsewhere are left out.
//
// Any thread. `progress` gets 0 to 1, and answers whether to go on.
Outcome unpack(const QString& archive, const QString& folder, const QString& newFolder,
               const std::function<bool(double)>& progress = {});

}  // namespace Archive
