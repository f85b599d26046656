#pragma once

#include "app/shell/right_view_controller.h"
#include "platform/ui/table_view.h"

// Every place that films come from. Choosing one opens it in the next pane.
class SourcesViewController : public RightViewController, private TableSource {
    Q_OBJECT
  public:
    explicit SourcesViewController(QObject* parent = nullptr);

    void openFirst();

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    struct Source {
        const char* title;
        const char* icon;
        ViewController* (*make)();
    };
    struct Section {
        const char* title;
        QList<Source> sources;
    };

    static QList<Section> sections();
    int sectionCount() override;
    int rowCount(int section) override;
    QString headerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;

    const QList<Section> sections_;
    TableView* table_ = nullptr;
};
