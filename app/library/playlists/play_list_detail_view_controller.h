/*
 * Declares the pane for a single playlist, which fills in the steps of PlayableListViewController:
 * reading, changing, clearing and marking what plays.
 */
#pragma once

#include "app/library/playlists/playable_list_view_controller.h"

// The items of one playlist.
class PlayListDetailViewController : public PlayableListViewController {
    Q_OBJECT
  public:
    explicit PlayListDetailViewController(const Playlist& playlist);

  protected:
    QList<PlaylistItem> readItems() override;
    bool changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) override;
    void askToClear(QWidget* button) override;
    std::optional<int> playingRow() const override;
    void willPlay(int row) override;

  private:
    int playListIndex() const;  // among all playlists

    // The id, since a position changes when playlists are added, renamed or removed.
    const int playlist_;
};
