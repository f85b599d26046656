#include "app/library/files/clipboard.h"

#include <QDir>

#include "app/data/library_files.h"
#include "platform/foundation/property_list.h"

namespace {

PropertyList& store() {
    return PropertyList::at(LibraryFiles::storeFile(".Clipboard.plist"));
}

bool isInLibrary(const QString& file) {
    const QString root = LibraryFiles::libraryFolder() + u'/';
    return file.startsWith(root) && QDir::cleanPath(file) == file && !file.mid(root.size() - 1).contains("/.");
}

}  // namespace

namespace Clipboard {

QStringList files() {
    QStringList paths;
    for (const QVariant& file : store().list()) {
        if (isInLibrary(file.toString())) paths.append(file.toString());
    }
    return paths;
}

bool set(const QStringList& paths) {
    // An earlier cut that can't be taken back would pass for this one.
    return store().removeFile() && store().setList(QVariantList(paths.begin(), paths.end()));
}

void clear() {
    store().removeFile();
}

}  // namespace Clipboard
