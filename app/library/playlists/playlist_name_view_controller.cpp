/*
 * Saves the name typed into the form, either for a new playlist or for the one given to the
 * constructor, and hands saved() an error text or an empty one on success.
 */
#include "app/library/playlists/playlist_name_view_controller.h"

#include "platform/foundation/localization.h"

PlaylistNameViewController::PlaylistNameViewController() : NameFormViewController(localized("Add Playlist"), {}) {}

PlaylistNameViewController::PlaylistNameViewController(const Playlist& playlist)
    : NameFormViewController(localized("Rename"), playlist.title), playlist_(playlist.id) {}

void PlaylistNameViewController::save(const QString& name) {
    // Must come before isTaken, which would find the playlist's own name.
    if (name == oldName_) return saved({});
    if (Playlists::isTaken(name)) return saved(localized("There is a playlist with this name already."));
    // Ids start at 1, so 0 means that a new playlist is wanted.
    const bool isKept = playlist_ ? Playlists::rename(playlist_, name) : Playlists::add(name);
    saved(isKept ? QString() : localized("The playlists couldn't be saved."));
}
