#pragma once

#include "app/shell/lock_watch.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// How far the conversion in the background has come, and a button that cancels it.
class ConvertingViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    ConvertingViewController();
    ~ConvertingViewController() override;

    static void presentFrom(QWidget* button);

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

  private:
    void showConversionProgress();

    int rowCount(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString headerText(int section) override;
    QString footerText(int section) override;
    bool canTap(RowIndex row) override { return false; }

    UnlockedFiles unlocked_;
    QPointer<TableView> table_;
};
