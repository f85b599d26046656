#pragma once

#include "app/store/store_table_view_controller.h"

// Chooses the country whose store is shown from now on.
class CountryViewController : public StoreTableViewController {
    Q_OBJECT
  public:
    CountryViewController();
    ~CountryViewController() override;

  protected:
    void viewDidLayout() override;

  private:
    int rowCount(int section) override { return int(countries_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const QStringList countries_;
    int markedRow_;  // -1 for none
    bool hasShownMark_ = false;
};
