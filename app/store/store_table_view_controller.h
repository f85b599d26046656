#pragma once

#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// A screen of the store that is all table. Its header is the bar of the pane that it is in.
class StoreTableViewController : public ViewController, protected TableSource {
    Q_OBJECT
  public:
    TableView* tableView() const { return tableView_; }  // null until the view is loaded

  protected:
    explicit StoreTableViewController(const QString& title) { setTitle(title); }

    void viewDidLoad() override {
        tableView_ = new TableView(TableStyle::Plain, view());
        tableView_->setSource(this);
    }
    void viewDidLayout() override { tableView_->setGeometry(view()->rect()); }

  private:
    TableView* tableView_ = nullptr;
};
