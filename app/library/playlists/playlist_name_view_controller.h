#pragma once

#include "app/library/name_form_view_controller.h"
#include "app/library/playlists/playlists.h"

// Asks for the name of a new playlist, or for another name of one.
class PlaylistNameViewController : public NameFormViewController {
    Q_OBJECT
  public:
    PlaylistNameViewController();
    explicit PlaylistNameViewController(const Playlist& playlist);

  protected:
    void save(const QString& name) override;

  private:
    const int playlist_ = 0;
};
