#pragma once

#include "app/data/file_settings_record.h"
#include "app/shell/folder_door.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// A screen of switches about one file. Each change is kept at once, and by itself: whatever the engine or the playback
// screen has stored for the file meanwhile stays.
class FileSwitchesViewController : public ViewController, protected TableSource {
    Q_OBJECT
  protected:
    FileSwitchesViewController(const QString& fileUrl, quint64 fileSizeExact);

    const FileSettingsRecord& record() const { return record_; }
    void set(FileSettingsRecord::Field field, const QString& value);
    TableCell* switchCell(TableView& table, const char* text, bool on);

    View* loadView() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

    const QString fileUrl_;
    const quint64 fileSizeExact_;
    TableView* table_ = nullptr;

  private:
    FileSettingsRecord record_;
};

// "File Details": what a file holds, and how it is to be played. Lists show it in a sheet of its own.
class FileDetailsViewController : public FileSwitchesViewController {
    Q_OBJECT
  public:
    FileDetailsViewController(const QString& fileUrl, quint64 fileSizeExact, const FolderPass& pass = {});

    // With its own bar, ready to be presented as a sheet.
    static ViewController* sheetFor(const QString& fileUrl, quint64 fileSizeExact, const FolderPass& pass = {});

  protected:
    void viewDidLoad() override;

  private:
    void openInWith();
    void offerOthers();
    QString videoText() const;
    QString audioText() const;

    const FolderPass pass_;

    int sectionCount() override;
    int rowCount(int section) override { return 2; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString headerText(int section) override;
    QString footerText(int section) override;
    bool canTap(RowIndex row) override { return row == RowIndex{0, 0}; }
    void rowTapped(RowIndex row) override;
    void rowSwitched(RowIndex row, bool on) override;
};

// "Video Settings": how a file is read and decoded.
class FileVideoSettingsViewController : public FileSwitchesViewController {
    Q_OBJECT
  public:
    FileVideoSettingsViewController(const QString& fileUrl, quint64 fileSizeExact);

  protected:
    void viewDidLoad() override;

  private:
    int rowCount(int section) override { return 4; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    bool canTap(RowIndex row) override { return row.row == 0; }
    void rowTapped(RowIndex row) override;
    void rowSwitched(RowIndex row, bool on) override;
};
