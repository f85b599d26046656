#pragma once

#include <memory>
#include <optional>

#include "platform/ui/tables/table_cell.h"
#include "platform/ui/touch/scroll_view.h"

struct RowIndex {
    int section = 0;
    int row = 0;
    bool operator==(const RowIndex&) const = default;
    bool operator<(const RowIndex& other) const {
        return section != other.section ? section < other.section : row < other.row;
    }
};

enum class EditStyle { None, Delete };

// Says what a table shows and hears what happens to it. The table keeps no data: it asks again after reload().
class TableSource {
  public:
    virtual int sectionCount() { return 1; }
    virtual int rowCount(int section) = 0;
    // Take the cell from table.cell<...>() and fill it.
    virtual TableCell* cellForRow(TableView& table, RowIndex row) = 0;
    virtual int rowHeight(RowIndex row) { return measure::row; }

    virtual QString headerText(int section) { return {}; }
    virtual QString footerText(int section) { return {}; }
    // A view of your own instead of the header's text; the table owns it from then on, and asks again at each reload.
    virtual QWidget* headerView(int section) { return nullptr; }

    // What no other row has. By it the rows that are seen, swiped or under a finger are found again when the table is
    // reloaded, wherever they are by then. Without a key a row is only known in its old place, by its text.
    virtual QString rowKey(RowIndex row) { return {}; }
    virtual bool canTap(RowIndex row) { return true; }
    // The row stays selected until deselect(), which suits a row whose pane stays open; call it for the others.
    virtual void rowTapped(RowIndex row) {}
    virtual void rowSwitched(RowIndex row, bool on) {}  // its switch accessory, by the user

    virtual EditStyle editStyle(RowIndex row) { return EditStyle::None; }  // Delete also allows the swipe
    // The user wants this row gone. Remove it from your data, then call table.deleteRows().
    virtual void deleteRow(RowIndex row) {}
    virtual bool canMove(RowIndex row) { return false; }  // in edit mode, by its handle
    // The table shows the new order already.
    virtual void rowMoved(RowIndex from, RowIndex to) {}

  protected:
    ~TableSource() = default;
};

enum class TableStyle { Plain, Grouped };  // Grouped: sections on cards, for settings

// A list that is as quick with ten thousand rows as with ten: only the rows on screen have a cell.
class TableView : public ScrollView {
    Q_OBJECT
  public:
    explicit TableView(TableStyle style = TableStyle::Plain, QWidget* parent = nullptr);
    ~TableView() override;

    void setSource(TableSource* source);  // must outlive the table, or be reset to null
    // Keeps the selection as far as the rows are still there, and a finger on the row that it is on. What is seen stays
    // where it is, whatever comes or goes above it; only at the top, new rows push it down.
    void reload();
    // The rows are the same, but not what they say: nothing flickers, and what is on screen stays there. Whatever has
    // begun goes on: a finger on a row, rows on the move.
    void refresh();
    void deleteRows(const QList<RowIndex>& rows);  // fade away; the source has removed them already

    // A cell for cellForRow(): one that left the screen, or a new one. Cells with the same `kind` replace each other.
    template <class Cell = TableCell>
    Cell* cell(const char* kind = "") {
        if (TableCell* used = reusableCell(kind)) return static_cast<Cell*>(used);
        auto* made = new Cell;
        adopt(made, kind);
        return made;
    }

    int sectionCount() const;
    int rowCount(int section) const;
    void withCell(RowIndex row, const std::function<void(TableCell& cell)>& act) const;  // if it is on screen
    std::optional<RowIndex> rowOf(const QWidget* view) const;  // the row that a cell, or anything in it, belongs to
    std::optional<RowIndex> rowAt(QPoint position) const;      // in the table
    QRect rowRect(RowIndex row) const;                         // in the table
    QList<RowIndex> visibleRows() const;

    std::optional<RowIndex> selectedRow() const { return selected_; }
    void select(RowIndex row, bool show = false);  // doesn't call rowTapped()
    void deselect();
    void tap(RowIndex row);  // as if tapped, canTap() included
    void scrollToRow(RowIndex row, bool animated = true);

    bool isEditing() const { return editing_; }
    void setEditing(bool editing, bool animated = true);

    void setSeparators(bool visible);
    // Scroll with the rows, above the first and below the last; owned by the table.
    void setHeaderView(QWidget* view);
    void setFooterView(QWidget* view);
    // Shown in the middle while there are no rows: what this list is for and how to fill it.
    void setEmptyText(const QString& title, const QString& detail = {});

  protected:
    void offsetChanged() override;
    bool enterByKey() override;
    void layoutChildren() override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;

  private:
    struct Private;

    TableCell* reusableCell(const char* kind);
    void adopt(TableCell* cell, const char* kind);
    bool enterAt(std::optional<RowIndex> wanted);

    std::unique_ptr<Private> d;
    std::optional<RowIndex> selected_;
    bool editing_ = false;
};
