#include "app/transfer/shared_library.h"

#include <QDir>

#include "app/data/kavendor_utility.h"
#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/text_order.h"

namespace {

bool canChange(const QString& path) {
    return !path.isEmpty() && path != KavendorUtility::newRootDocPath();
}

}  // namespace

namespace SharedLibrary {

QFileInfoList entries(const QString& folder) {
    if (folder.isEmpty()) return {};
    QFileInfoList found = QDir(folder).entryInfoList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Unsorted);
    found.removeIf([&](const QFileInfo& entry) { return LibraryPaths::confine(folder, entry.fileName()).isEmpty(); });
    std::sort(found.begin(), found.end(),
              [](const QFileInfo& a, const QFileInfo& b) { return nameComesBefore(a.fileName(), b.fileName()); });
    return found;
}

bool rename(const QString& from, const QString& to) {
    if (!canChange(from) || !canChange(to) || !FileOperations::move(from, to)) return false;
    PathRecords::follow({{from, to}});
    return true;
}

bool remove(const QString& path) {
    return canChange(path) && FileOperations::remove({path}).isEmpty();
}

}  // namespace SharedLibrary
