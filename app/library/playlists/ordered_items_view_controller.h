#pragma once

#include "app/library/playlists/playlists.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/pane_view_controller.h"
#include "platform/ui/tables/table_view.h"

// Things to play in the order that the user gives them: the items of a playlist, or what was played lately. A tap plays
// one, with all others as its playlist, or shows a picture; those in locked folders only after their passcode.
class OrderedItemsViewController : public PaneViewController, private TableSource {
    Q_OBJECT
  public:
    OrderedItemsViewController() = default;
    ~OrderedItemsViewController() override;

    TableView* table() const { return table_; }
    void setEditing(bool editing) override;

  protected:
    virtual QList<PlaylistItem> readItems() = 0;
    // False when it couldn't be kept; then everything is as before.
    virtual bool changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) = 0;
    virtual bool clearItems() {
        return changeItems([](QList<PlaylistItem>& items) { items.clear(); });
    }
    virtual void askToClear(QWidget* button) = 0;
    virtual std::optional<int> playingRow() const { return {}; }
    virtual int userPlaylist() const { return 0; }  // its id, where the items are one

    const QList<PlaylistItem>& items() const { return items_; }
    void setEmptyText(const QString& title, const QString& detail = {});
    void clear();
    void reloadTable();

    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

  private:
    void setItems(const QList<PlaylistItem>& items);
    void readSongTitles();
    void takeChange(bool isKept);

    int rowCount(int section) override { return int(items_.size()); }
    int rowHeight(RowIndex row) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    EditStyle editStyle(RowIndex row) override { return EditStyle::Delete; }
    void deleteRow(RowIndex row) override;
    bool canMove(RowIndex row) override { return true; }
    void rowMoved(RowIndex from, RowIndex to) override;

    QList<PlaylistItem> items_;
    std::optional<int> playing_;
    QString emptyTitle_, emptyDetail_;
    TableView* table_ = nullptr;
};

// What the player gets for the item in this row: all that can be played, and the subtitles that lie on servers.
PlayRequest requestFor(const QList<PlaylistItem>& items, int row, int userPlaylist);
