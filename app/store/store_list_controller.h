#pragma once

#include "app/store/lists/store_data_sources.h"
#include "app/store/store_table_view_controller.h"

class RefreshHeader;

// A table whose rows come from the store. It says when it waits, is empty or has failed, and reloads when pulled down.
class StoreListController : public StoreTableViewController {
    Q_OBJECT
  protected:
    using StoreTableViewController::StoreTableViewController;

    // Shows this list instead of the one before, and loads it. The view must be loaded.
    void setDataSource(std::unique_ptr<StoreDataSource> source, CachePolicy policy);
    StoreDataSource* dataSource() const { return source_.get(); }

    void viewDidLoad() override;

  private:
    int rowCount(int section) override { return source_ ? source_->rowCount() : 0; }
    int rowHeight(RowIndex row) override { return source_->rowHeight(); }
    TableCell* cellForRow(TableView& table, RowIndex row) override { return source_->cellForRow(table, row.row); }
    void showState();

    std::unique_ptr<StoreDataSource> source_;
    RefreshHeader* refreshHeader_ = nullptr;
    ActivityIndicator* activity_ = nullptr;
};
