#pragma once

#include "app/library/playlists/playlists.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/tables/table_view.h"

// Asks for the playlist that gets these items, and adds them.
class ChoosePlaylistViewController : public ViewController, private TableSource {
    Q_OBJECT
  public:
    static void present(const QList<PlaylistItem>& items);

    explicit ChoosePlaylistViewController(const QList<PlaylistItem>& items);

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidLayout() override;

  private:
    int rowCount(int section) override { return int(playlists_.size()); }
    TableCell* cellForRow(TableView& table, RowIndex row) override;
    void rowTapped(RowIndex row) override;
    EditStyle editStyle(RowIndex row) override { return EditStyle::Delete; }
    void deleteRow(RowIndex row) override;

    const QList<PlaylistItem> items_;
    QList<Playlist> playlists_;
    TableView* table_ = nullptr;
};

void tellThatPlaylistsCantBeSaved();
