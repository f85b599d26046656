/*
 * Declares the pane that is both the controller and the row source of the playlists table, with
 * one row more than there are playlists.
 */
#pragma once

#include "app/library/playlists/playlists.h"
#include "app/shell/pane_view_controller.h"
#include "platform/ui/tables/table_view.h"

// The playlists, below what was played lately. Each opens in the next pane.
class PlaylistsViewController : public PaneViewController, private TableSource {
    Q_OBJECT
  public:
    PlaylistsViewController();
    ~PlaylistsViewController() override;

    TableView* table() const { return table_; }
    void setEditing(bool editing) override;

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void reloadTable();
    void openPane(ViewController* pane);

    // The extra row is "Recently Played" at the top: three playlists make four rows, and row 3
    // shows playlists_[2].
    int rowCount(int section) override { return int(playlists_.size()) + 1; }
    QString footerText(int section) override;
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    // Row 0 can't be deleted, which keeps deleteRow from reaching for playlists_[-1].
    EditStyle editStyle(RowIndex row) override { return row.row == 0 ? EditStyle::None : EditStyle::Delete; }
    void deleteRow(RowIndex row) override;

    QList<Playlist> playlists_;
    TableView* table_ = nullptr;
};
