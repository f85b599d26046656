#pragma once

#include "app/library/name_view_controller.h"

// Asks for the name of a new folder, or for another name of a file or folder.
//
// After each save the notice "FileNameChangedKey" tells the lists to look again. "NewNameView_ReNameSucceedKey" carries
// the new name under "NewNameView_NewNameKey".
class NewNameViewController : public NameViewController {
    Q_OBJECT
  public:
    static NewNameViewController* forNewFolder(const QString& parentFolderPath);
    static NewNameViewController* forRename(const QString& path);

  protected:
    bool isPossible(const QString& name) const override;
    qsizetype replaceable() const override;
    QString save(const QString& name) override;

  private:
    // Without an old name it makes a folder.
    NewNameViewController(const QString& parentFolderPath, const QString& oldFileName);

    const QString parentFolderPath_;
};
