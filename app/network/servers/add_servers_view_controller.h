#pragma once

#include "app/network/servers/server_kinds.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// Asks which kind of server is to be added, and leads to its editor.
class AddServersViewController : public ViewController, private TableSource {
    Q_OBJECT
  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    int rowCount(int section) override { return int(kinds_.size()); }
    QString headerText(int section) override { return title(); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const QList<ServerKind> kinds_ = serverKinds();
    TableView* table_ = nullptr;
};
