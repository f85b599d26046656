#pragma once

#include "app/network/downloads/download_record.h"
#include "app/shell/lock_watch.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// The downloads of every kind: pauses, resumes and deletes them.
class DownloadsViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    DownloadsViewController();
    ~DownloadsViewController() override;

    // In a popover at this button.
    static void presentFrom(QWidget* button);

    TableView* table() const { return table_; }

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewWillDisappear() override;
    void viewDidLayout() override;

  private:
    enum Section { downloading, completed };

    void showTransfers();
    void readSizes();
    QString nameOf(const QString& filePath);
    void toggleDownload(const QString& filePath);

    int sectionCount() override { return 2; }
    int rowCount(int section) override { return int(filePaths_[section].size()); }
    QString headerText(int section) override;
    int rowHeight(RowIndex row) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString rowKey(RowIndex row) override { return filePaths_[row.section][row.row]; }
    bool canTap(RowIndex row) override { return false; }

    std::array<QStringList, 2> filePaths_;  // of the rows, by section
    QHash<QString, qint64> sizes_;          // of what is there of those that are under way
    bool isReading_ = false;
    UnlockedFiles unlocked_;
    TableView* table_ = nullptr;
    Button* clearButton_ = nullptr;
    DelayedCalls delayed_;
};
