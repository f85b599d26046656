#pragma once

#include "app/library/name_form_view_controller.h"

// Asks for the name of a new folder, or for another name of a file or folder.
//
// After each save the notice "FileNameChangedKey" tells the lists to look again. It carries the path under
// "NewNameView_PathKey", and the one before, if there was one, under "NewNameView_OldPathKey". So does
// "NewNameView_ReNameSucceedKey", with the new name under "NewNameView_NewNameKey".
class FileNameViewController : public NameFormViewController {
    Q_OBJECT
  public:
    static FileNameViewController* forNewFolder(const QString& parentFolderPath);
    static FileNameViewController* forRename(const QString& path, bool isFolder = false);

  protected:
    bool isPossible(const QString& name) const override;
    qsizetype replaceable() const override;
    void save(const QString& name) override;

  private:
    // Without an old name it makes a folder.
    FileNameViewController(const QString& parentFolderPath, const QString& oldFileName, bool isFolder);

    const QString parentFolderPath_;
    const bool isFolder_;
};
