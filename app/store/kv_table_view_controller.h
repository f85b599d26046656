#pragma once

#include "platform/ui/table_view.h"
#include "platform/ui/view_controller.h"

// A screen of the store that is all table. Its header is the bar of the pane that it is in.
class KVTableViewController : public ViewController, protected TableSource {
    Q_OBJECT
  public:
    TableView* tableView() const { return tableView_; }  // null until the view is loaded

  protected:
    explicit KVTableViewController(const QString& title) { setTitle(title); }

    void viewDidLoad() override {
        tableView_ = new TableView(TableStyle::Plain, view());
        tableView_->setSource(this);
    }
    void viewDidLayout() override { tableView_->setGeometry(view()->rect()); }

  private:
    TableView* tableView_ = nullptr;
};
