#pragma once

#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

class FilmOutput;

// The "TV Out" panel: where the film is to be seen. Its bar has the button that connects to a cast receiver.
class OutputViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    explicit OutputViewController(FilmOutput& output);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    enum class Target { device, secondScreen, receiver };
    struct Row {
        Target target;
        QString text;
        QSize mode;  // of the second screen
    };

    void reload();
    Target targetInUse() const;

    int rowCount(int section) override { return int(rows_.size()); }
    int rowHeight(RowIndex row) override { return 52; }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    QString headerText(int section) override;
    QString footerText(int section) override;
    void rowTapped(RowIndex row) override;

    const QPointer<FilmOutput> output_;  // the panel fades away after its screen has closed
    QList<Row> rows_;
    TableView* table_ = nullptr;
    Button* castButton_ = nullptr;
};
