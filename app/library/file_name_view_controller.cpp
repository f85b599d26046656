#include "app/library/file_name_view_controller.h"

#include <sys/stat.h>

#include <QFileInfo>
#include <cerrno>

#include "app/data/file_kinds.h"
#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

namespace {

// A new folder without an old path. Answers what went wrong.
QString makeOrMove(const QString& oldPath, const QString& path) {
    const bool isNew = oldPath.isEmpty();
    const bool done =
        isNew ? mkdir(DiskNames::pathOnDisk(path).constData(), 0777) == 0 : FileOperations::move(oldPath, path);
    if (!done && errno == EEXIST) return localized("There is something with this name already.");
    if (!done) return isNew ? localized("The folder couldn't be made.") : localized("The name couldn't be changed.");
    if (isNew) return {};
    PathRecords::follow({{oldPath, path}});
    FileOperations::renameSubtitles(oldPath, path);
    return {};
}

// Whoever has emptied the field has typed no ending, though there may be a point in "Heat.1995". Another one that we
// know is meant, and so is what stands behind the old one.
bool lacksEnding(const QString& typed, const QString& oldName) {
    if (DiskNames::endingOf(typed).isEmpty()) return true;
    return FileKinds::isKnownName(oldName) && !FileKinds::isKnownName(typed) && !typed.startsWith(oldName);
}

}  // namespace

FileNameViewController::FileNameViewController(const QString& parentFolderPath, const QString& oldFileName,
                                               bool isFolder)
    : NameFormViewController(oldFileName.isEmpty() ? localized("New Folder") : localized("Rename"), oldFileName),
      parentFolderPath_(parentFolderPath),
      isFolder_(isFolder) {}

FileNameViewController* FileNameViewController::forNewFolder(const QString& parentFolderPath) {
    return new FileNameViewController(parentFolderPath, {}, true);
}

FileNameViewController* FileNameViewController::forRename(const QString& path, bool isFolder) {
    return new FileNameViewController(QFileInfo(path).path(), QFileInfo(path).fileName(), isFolder);
}

// What no list shows would seem to be lost.
bool FileNameViewController::isPossible(const QString& name) const {
    return !name.isEmpty() && !name.contains(u'/') && LibraryPaths::isListed(name) && name != oldName_;
}

// The ending says what a file is.
qsizetype FileNameViewController::replaceable() const {
    return isFolder_ ? oldName_.size() : QFileInfo(oldName_).completeBaseName().size();
}

void FileNameViewController::save(const QString& typed) {
    const QString name = !isFolder_ && lacksEnding(typed, oldName_) ? typed + DiskNames::endingOf(oldName_) : typed;
    if (name == oldName_) return saved({});
    const QString path = parentFolderPath_ + u'/' + name;
    const QString oldPath = oldName_.isEmpty() ? QString() : parentFolderPath_ + u'/' + oldName_;
    // Whoever leaves before a slow disk has answered finds the new name all the same.
    runInBackground(
        qApp, [=] { return makeOrMove(oldPath, path); },
        [form = QPointer(this), name, path, oldPath](const QString& problem) {
            auto& notices = NotificationCenter::defaultCenter();
            if (problem.isEmpty() && !oldPath.isEmpty())
                notices.post("NewNameView_ReNameSucceedKey",
                             {{"NewNameView_NewNameKey", name}, {"NewNameView_OldPathKey", oldPath}});
            if (problem.isEmpty())
                notices.post("FileNameChangedKey",
                             {{"NewNameView_PathKey", path}, {"NewNameView_OldPathKey", oldPath}});
            if (form) form->saved(problem);
        });
}
