#include "app/library/file_name_view_controller.h"

#include <sys/stat.h>

#include <QFileInfo>
#include <cerrno>

#include "app/library/file_entry.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/path_records.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

FileNameViewController::FileNameViewController(const QString& parentFolderPath, const QString& oldFileName)
    : NameFormViewController(oldFileName.isEmpty() ? localized("New Folder") : localized("Rename"), oldFileName),
      parentFolderPath_(parentFolderPath) {}

FileNameViewController* FileNameViewController::forNewFolder(const QString& parentFolderPath) {
    return new FileNameViewController(parentFolderPath, {});
}

FileNameViewController* FileNameViewController::forRename(const QString& path) {
    const QFileInfo item(path);
    return new FileNameViewController(item.path(), item.fileName());
}

// What no list shows would seem to be lost.
bool FileNameViewController::isPossible(const QString& name) const {
    return !name.isEmpty() && !name.contains(u'/') && isShown(name) && name != oldName_;
}

// The ending says what a file is.
qsizetype FileNameViewController::replaceable() const {
    const bool isFile = DiskNames::kindOf(parentFolderPath_ + u'/' + oldName_) == DiskNames::Kind::file;
    return isFile ? QFileInfo(oldName_).completeBaseName().size() : oldName_.size();
}

QString FileNameViewController::save(const QString& name) {
    const QString path = parentFolderPath_ + u'/' + name, oldPath = parentFolderPath_ + u'/' + oldName_;
    const bool isNew = oldName_.isEmpty();
    const bool done =
        isNew ? mkdir(DiskNames::pathOnDisk(path).constData(), 0777) == 0 : FileOperations::move(oldPath, path);
    if (!done && errno == EEXIST) return localized("There is something with this name already.");
    if (!done) return isNew ? localized("The folder couldn't be made.") : localized("The name couldn't be changed.");
    if (!isNew) {
        PathRecords::follow({{oldPath, path}});
        const auto rename = [=] {
            FileOperations::renameSubtitles(oldPath, path);
            return true;
        };
        runInBackground(qApp, rename, [](bool) { NotificationCenter::defaultCenter().post("FileNameChangedKey"); });
        NotificationCenter::defaultCenter().post("NewNameView_ReNameSucceedKey", {{"NewNameView_NewNameKey", name}});
    }
    NotificationCenter::defaultCenter().post("FileNameChangedKey");
    return {};
}
