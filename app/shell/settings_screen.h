#pragma once

#include <functional>

#include "app/shell/picker_view_controller.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// A table of settings. Each row shows what is stored now, and a change is stored at once.
// Screens derive from it and add their sections and rows in their constructor.
class SettingsScreen : public ViewController, private TableSource {
    Q_OBJECT
  public:
    TableView* table() const { return table_; }

  protected:
    struct Row {
        enum class Kind { Switch, Choice, Action };
        Kind kind;
        QString title;
        QString key;                      // of the setting; empty for rows without one
        std::function<QString()> detail;  // at the right end of a choice
        std::function<void()> tapped;
        std::function<bool()> isOn;          // of a switch, instead of the setting
        std::function<void(bool)> switched;  // after the change is stored, or all there is without a key
        std::function<bool()> isEnabled = {};
        Icon icon = {};
    };

    explicit SettingsScreen(const QString& title);

    void addSection(const QString& header = {}, std::function<QString()> footer = {});
    // Titles are English; the rows can be completed until the screen shows. References hold until the next row.
    Row& addSwitch(const char* title, const char* key = "");
    Row& addChoice(const char* title, const char* key, const Picker& picker);
    Row& addLink(const char* title, std::function<ViewController*()> screen);
    Row& addAction(const char* title, std::function<void()> tapped);

    void reload();

    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

  private:
    struct Section {
        QString header;
        std::function<QString()> footer;
        QList<Row> rows;
    };

    Row& add(Row row);
    const Row& at(RowIndex index) const { return sections_[index.section].rows[index.row]; }

    int sectionCount() override;
    int rowCount(int section) override;
    QString headerText(int section) override;
    QString footerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex index) override;
    bool canTap(RowIndex index) override;
    void rowTapped(RowIndex index) override;
    void rowSwitched(RowIndex index, bool on) override;

    QList<Section> sections_;
    TableView* table_ = nullptr;
};

// The button that closes the card on which settings and information lie.
Button* closeButton(ViewController* screen);
