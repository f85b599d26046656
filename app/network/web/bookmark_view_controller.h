#pragma once

#include "app/network/web/address_list.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// The web browser's bookmarks.
class BookmarkViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    explicit BookmarkViewController(const QString& newURL);  // what "Add" adds

  signals:
    void chosen(const QString& address);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void addURL();

    int rowCount(int section) override { return int(shownBookmarks_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    EditStyle editStyle(RowIndex row) override { return EditStyle::Delete; }
    void deleteRow(RowIndex row) override;

    const QString newURL_;
    AddressList bookmarks_{".BrowserBookmarks.plist"};
    QStringList shownBookmarks_ = bookmarks_.entries();
    TableView* table_ = nullptr;
};
