#pragma once

#include "app/library/name_view_controller.h"
#include "app/library/playlists/playlists.h"

// Asks for the name of a new playlist, or for another name of one.
class NewPlaylistViewController : public NameViewController {
    Q_OBJECT
  public:
    NewPlaylistViewController();
    explicit NewPlaylistViewController(const Playlist& playlist);

  protected:
    QString save(const QString& name) override;

  private:
    const int playlist_ = 0;
};
