#pragma once

#include "app/network/web/address_list.h"
#include "app/shell/pane_view_controller.h"
#include "platform/ui/tables/table_view.h"

class SearchBar;
class TextField;

// "Open URL": plays a typed address, and lists those that were played before.
class OpenAddressViewController : public PaneViewController, private TableSource {
    Q_OBJECT
  public:
    TableView* table() const { return table_; }

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void playTyped();
    void showBeginningWith(const QString& text, Qt::CaseSensitivity sensitivity);
    void search();
    void showEntries(const QStringList& entries);

    int rowCount(int section) override { return int(tableData_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    EditStyle editStyle(RowIndex row) override { return EditStyle::Delete; }
    void deleteRow(RowIndex row) override;

    AddressList history_{".Bookmarks.plist"};
    QStringList tableData_;
    TextField* addressField_ = nullptr;
    Button* goButton_ = nullptr;
    SearchBar* searchBar_ = nullptr;
    TableView* table_ = nullptr;
};
