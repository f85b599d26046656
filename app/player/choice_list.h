#pragma once

#include <QStringList>

#include "platform/ui/table_view.h"
#include "platform/ui/view_controller.h"

// A few choices of which one holds, for a popover. It stays open, so that the effect can be seen.
class ChoiceListController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    ChoiceListController(const QString& title, const QStringList& values, int selected);

    TableView* table() const { return table_; }
    int selected() const { return selected_; }

  protected:
    virtual QString textOf(const QString& value) const;
    virtual void chosen(const QString& value, bool again) = 0;

    View* loadView() override;
    void viewDidLayout() override;

  private:
    int rowCount(int section) override { return values_.size(); }
    int rowHeight(RowIndex row) override { return 48; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    QStringList values_;
    int selected_;
    TableView* table_ = nullptr;
};
