#include "app/library/folder_settings_view_controller.h"

#include <QFileInfo>

#include "app/library/file_name_view_controller.h"
#include "app/shell/passcode_change_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"

FolderSettingsViewController::FolderSettingsViewController(const QString& path)
    : SettingsScreen(localized("File Details")),
      parentFolderPath_(QFileInfo(path).path()),
      foldName_(QFileInfo(path).fileName()) {
    const auto folder = [this] { return parentFolderPath_ + u'/' + foldName_; };
    addLink("Name", [folder] { return FileNameViewController::forRename(folder(), true); }).detail = [this] {
        return foldName_;
    };
    Row& lock = addSwitch("Set Password");
    lock.isOn = [folder] { return Passcodes::isSet(PasscodeOf::folders) && Passcodes::isLocked(folder()); };
    lock.switched = [this, folder](bool on) {
        goTo(new PasscodeChangeViewController(PasscodeOf::folders,
                                              [folder, on] { Passcodes::setLocked(folder(), on); }));
    };
    NotificationCenter::defaultCenter().addObserver(
        this, "NewNameView_ReNameSucceedKey", [this, folder](const Notification& notice) {
            if (notice.userInfo["NewNameView_OldPathKey"] != folder()) return;
            foldName_ = notice.userInfo["NewNameView_NewNameKey"].toString();
            reload();
        });
}

void FolderSettingsViewController::viewDidLoad() {
    SettingsScreen::viewDidLoad();
    setLeftItems({closeButton(this)});
    setRightItems({});
}

FolderSettingsViewController::~FolderSettingsViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
}
