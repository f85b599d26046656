/*
 * Asks for a name and makes a folder or renames an entry with it, an empty oldFileName_ meaning a
 * new folder all through. Save leads to saveNewFile(), which looks for the name on the disk,
 * changes the disk, and only then updates the path records and posts notices. A refusal shows an
 * alert and leaves the form open with the typed name.
 */
#include "app/library/new_name_view_controller.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "app/library/path_records.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/alert.h"
#include "platform/ui/navigation_controller.h"
#include "platform/ui/text_field.h"

namespace {

// Names with a dot in front are ours, and hidden.
bool isPossible(const QString& name) {
    // A slash would lead into another folder, and the dot rule also keeps out "." and "..": "a.b"
    // passes, ".a" and "a/b" don't.
    return !name.isEmpty() && !name.contains(u'/') && !name.startsWith(u'.');
}

}  // namespace

NewNameViewController::NewNameViewController(const QString& parentFolderPath, const QString& oldFileName)
    : parentFolderPath_(parentFolderPath), oldFileName_(oldFileName) {
    setTitle(oldFileName.isEmpty() ? localized("New Folder") : localized("Rename"));
    setPreferredSize({400, 160});
}

NewNameViewController* NewNameViewController::forNewFolder(const QString& parentFolderPath) {
    return new NewNameViewController(parentFolderPath, {});
}

NewNameViewController* NewNameViewController::forRename(const QString& path) {
    const QFileInfo item(path);
    // "/films/a.mkv" splits into "/films" and "a.mkv". The path mustn't end in a slash: fileName()
    // would be empty and the form would make a folder instead.
    return new NewNameViewController(item.path(), item.fileName());
}

void NewNameViewController::viewDidLoad() {
    if (navigationController()->root() == this) {
        auto* cancel = new Button(localized("Cancel"), ButtonStyle::Bar);
        connect(cancel, &Button::tapped, this, &NewNameViewController::close);
        setLeftItems({cancel});
    }
    save_ = new Button(localized("Save"), ButtonStyle::Bar);
    save_->setEnabled(false);
    connect(save_, &Button::tapped, this, &NewNameViewController::saveNewFile);
    setRightItems({save_});

    newName_ = new TextField(view());
    newName_->setText(oldFileName_);
    newName_->setClearButton(true);
    connect(newName_, &TextField::edited, this,
            [this](const QString& name) { save_->setEnabled(isPossible(name) && name != oldFileName_); });
    connect(newName_, &TextField::returned, this, [this] { save_->click(); });
}

void NewNameViewController::viewDidAppear() {
    newName_->beginEditing();
}

void NewNameViewController::viewDidLayout() {
    newName_->setGeometry(measure::margin, 24, view()->width() - 2 * measure::margin, measure::touch);
}

void NewNameViewController::saveNewFile() {
    const QString name = newName_->text(), path = parentFolderPath_ + u'/' + name;
    const auto refuse = [this](const QString& why) { (new Alert({}, why, {localized("OK")}))->show(view()); };
    // exists() follows links and is false for one whose target is gone, so isSymLink() is asked as
    // well.
    if (QFileInfo::exists(path) || QFileInfo(path).isSymLink()) {
        return refuse(localized("There is something with this name already."));
    }
    if (oldFileName_.isEmpty()) {
        if (!QDir().mkdir(path)) return refuse(localized("The folder couldn't be made."));
    } else {
        const QString oldPath = parentFolderPath_ + u'/' + oldFileName_;
        if (!QFile::rename(oldPath, path)) return refuse(localized("The name couldn't be changed."));
        // After the rename has worked, and before the notices, so that whoever reads the records
        // on hearing them comes after this step.
        PathRecords::follow(oldPath, path);
        NotificationCenter::defaultCenter().post("NewNameView_ReNameSucceedKey", {{"NewNameView_NewNameKey", name}});
    }
    // Goes out for new folders and renames alike, and has the folder lists read their rows again.
    NotificationCenter::defaultCenter().post("FileNameChangedKey");
    close();
}

void NewNameViewController::close() {
    if (navigationController()->root() == this) {
        dismiss();
    } else {
        navigationController()->pop();
    }
}
