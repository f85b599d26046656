/*
 * Turns the body of a posted form into one operation on a folder of the library. The constructor
 * splits the body into decoded fields and takes the first field's name as the verb. That field's
 * value is the name that carryOut works on, after pathOfName has confined it to the folder.
 */
#include "app/transfer/http/form_command.h"

#include <sys/stat.h>

#include "app/data/library_paths.h"
#include "app/library/files/file_operations.h"
#include "app/transfer/shared_library.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"

FormCommand::FormCommand(const QByteArray& body) {
    for (QByteArray field : body.split('&')) {
        // A plus must become a space before the percent signs are decoded, or an encoded plus
        // would be lost: "a%2Bb+c" gives "a+b c".
        const QByteArray bytes = QByteArray::fromPercentEncoding(field.replace('+', ' '));
        if (!bytes.isValidUtf8()) {
            // Without a verb carryOut finds no operation to do, even if earlier fields were
            // readable.
            verb_.clear();
            return;
        }
        const QString text = QString::fromUtf8(bytes), name = text.section(u'=', 0, 0);
        if (fields_.isEmpty()) verb_ = name;
        // Only the first "=" divides, so "deleteFile=a=b.mkv" names the file "a=b.mkv".
        fields_.insert(name, text.section(u'=', 1));
    }
}

QString FormCommand::carryOut(const QString& folder) const {
    const QString name = fields_.value(verb_), path = pathOfName(folder, name);
    if (verb_ == "createFolder") {
        if (!path.isEmpty() && mkdir(DiskNames::pathOnDisk(path).constData(), 0777) == 0) return {};
        qWarning("Error creating folder by client: %s", qPrintable(path));
        return localized("The folder \"%1\" couldn't be made. Try another name.").arg(name);
    }
    if (verb_ == "renameFile") {
        const QString oldName = fields_.value("ID"), oldPath = pathOfName(folder, oldName);
        if (name == oldName) return {};
        if (SharedLibrary::rename(oldPath, path)) {
            FileOperations::renameSubtitles(oldPath, path);
            return {};
        }
        qWarning("Error Rename file by client: %s", qPrintable(path));
        return localized("\"%1\" couldn't be renamed. Try another name.").arg(oldName);
    }
    if (verb_ == "deleteFile") {
        // A file that is already gone counts as deleted. While that isn't known, it is taken to
        // exist and the removal is tried.
        if (!DiskNames::exists(path).untilKnown(true) || SharedLibrary::remove(path)) return {};
        qWarning("Error Delete file by client: %s", qPrintable(path));
        return localized("\"%1\" couldn't be deleted.").arg(name);
    }
    qWarning("Error:unknow command!");
    return {};
}

QString pathOfName(const QString& folder, const QString& name) {
    return name.isEmpty() || name.contains(u'/') ? QString() : LibraryPaths::confine(folder, name);
}
