#pragma once

#include "app/shell/pane_view_controller.h"
#include "platform/ui/tables/table_view.h"

// The way into the device's library: its films, and its music by artists or by albums.
class DeviceLibraryViewController : public PaneViewController, private TableSource {
    Q_OBJECT
  public:
    DeviceLibraryViewController();

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    int sectionCount() override;
    int rowCount(int section) override;
    QString headerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    TableView* table_ = nullptr;
};
