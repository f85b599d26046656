/*
 * Declares the pane for one playlist on top of OrderedItemsViewController, to which it gives the
 * reading, changing and clearing of items and the playlist's id.
 */
#pragma once

#include "app/library/playlists/ordered_items_view_controller.h"

// The items of one playlist.
class PlaylistViewController : public OrderedItemsViewController {
    Q_OBJECT
  public:
    explicit PlaylistViewController(const Playlist& playlist);

  protected:
    QList<PlaylistItem> readItems() override;
    bool changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) override;
    void askToClear(QWidget* button) override;
    std::optional<int> playingRow() const override;
    int userPlaylist() const override { return playlist_; }

  private:
    const int playlist_;
};
