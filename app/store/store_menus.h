// The two menus of the store. Each row opens a pane beside them.
#pragma once

#include "app/store/store_table_view_controller.h"

class StoreMenuController : public StoreTableViewController {
    Q_OBJECT
  public:
    struct Row {
        QString text;
        const char* icon;
        std::function<ViewController*()> screen;
    };
    struct Section {
        QString header;
        QList<Row> rows;
    };

    ~StoreMenuController() override;

  protected:
    // The choice of country follows these sections, with the footer below it.
    StoreMenuController(const QString& title, const QList<Section>& sections, const QString& footer);

    void viewDidLoad() override;
    void viewDidDisappear() override;

  private:
    int sectionCount() override { return int(sections_.size()); }
    int rowCount(int section) override { return int(sections_[section].rows.size()); }
    QString headerText(int section) override { return sections_[section].header; }
    QWidget* headerView(int section) override;
    QString footerText(int section) override { return section == locationSection() ? footer_ : QString(); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    int locationSection() const { return int(sections_.size()) - 1; }

    QList<Section> sections_;
    const QString footer_;
};

class FilmStoreViewController : public StoreMenuController {
  public:
    FilmStoreViewController();
};

class MusicStoreViewController : public StoreMenuController {
  public:
    MusicStoreViewController();
};
