#pragma once

#include "app/store/kv_table_view_controller.h"

// Chooses the country whose store is shown from now on.
class KVCountrySelectorController : public KVTableViewController {
    Q_OBJECT
  public:
    KVCountrySelectorController();
    ~KVCountrySelectorController() override;

  protected:
    void viewDidLayout() override;

  private:
    int rowCount(int section) override { return int(indexArray_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const QStringList indexArray_;
    int markedRow_;  // -1 for none
    bool hasShownMark_ = false;
};
