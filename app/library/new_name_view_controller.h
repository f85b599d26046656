#pragma once

#include "platform/ui/view_controller.h"

class TextField;

// Asks for the name of a new folder, or for another name of a file or folder. Presented in a navigation controller of
// its own, or pushed onto one that is there.
//
// After each save the notice "FileNameChangedKey" tells the lists to look again. "NewNameView_ReNameSucceedKey" carries
// the new name under "NewNameView_NewNameKey".
class NewNameViewController : public ViewController {
    Q_OBJECT
  public:
    static NewNameViewController* forNewFolder(const QString& parentFolderPath);
    static NewNameViewController* forRename(const QString& path);

  protected:
    void viewDidLoad() override;
    void viewDidAppear() override;
    void viewDidLayout() override;

  private:
    // Without an old name it makes a folder.
    NewNameViewController(const QString& parentFolderPath, const QString& oldFileName);
    void saveNewFile();
    void close();

    const QString parentFolderPath_, oldFileName_;
    TextField* newName_ = nullptr;
    Button* save_ = nullptr;
};
