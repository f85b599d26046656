/*
 * Lists a folder for the transfer servers, and renames or deletes what is in it. Both changes ask
 * canChange() first and leave the work on the disk to FileOperations. No state is kept here, so
 * each listing is read anew from the disk.
 */
#include "app/transfer/shared_library.h"

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/text_order.h"

namespace {

bool canChange(const QString& path) {
    return !path.isEmpty() && path != LibraryFiles::libraryFolder();
}

}  // namespace

namespace SharedLibrary {

std::vector<Entry> entries(const QString& folder) {
    std::vector<Entry> found;
    if (folder.isEmpty()) return found;
    for (const auto& [name, place] : DiskNames::entriesIn(folder)) {
        struct stat status {};
        // stat() follows links, so a link counts as its target, and one that leads nowhere is left
        // out.
        const bool isThere = LibraryPaths::shows(name, place) && stat(place.constData(), &status) == 0;
        if (isThere && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))) found.push_back({name, place, status});
    }
    std::ranges::sort(found, nameComesBefore, &Entry::name);
    return found;
}

bool rename(const QString& from, const QString& to) {
    if (!canChange(from) || !canChange(to)) return false;
    if (from == to) return true;
    // The records follow only a move that succeeded, or they would name a path where nothing is.
    if (!FileOperations::move(from, to)) return false;
    PathRecords::follow({{from, to}});
    return true;
}

bool remove(const QString& path) {
    return canChange(path) && FileOperations::remove({path}).isEmpty();
}

}  // namespace SharedLibrary
