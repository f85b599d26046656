#include "app/library/playlists/new_playlist_view_controller.h"

#include "platform/foundation/localization.h"

NewPlaylistViewController::NewPlaylistViewController() : NameViewController(localized("Add Playlist"), {}) {}

NewPlaylistViewController::NewPlaylistViewController(const Playlist& playlist)
    : NameViewController(localized("Rename"), playlist.movieName), playlist_(playlist.id) {}

QString NewPlaylistViewController::save(const QString& name) {
    if (name == oldName_) return {};
    if (Playlists::isTaken(name)) return localized("There is a playlist with this name already.");
    const bool saved = playlist_ ? Playlists::rename(playlist_, name) : Playlists::add(name);
    return saved ? QString() : localized("The playlists couldn't be saved.");
}
