#include "app/library/playlists/playlist_name_view_controller.h"

#include "platform/foundation/localization.h"

PlaylistNameViewController::PlaylistNameViewController() : NameFormViewController(localized("Add Playlist"), {}) {}

PlaylistNameViewController::PlaylistNameViewController(const Playlist& playlist)
    : NameFormViewController(localized("Rename"), playlist.title), playlist_(playlist.id) {}

QString PlaylistNameViewController::save(const QString& name) {
    if (name == oldName_) return {};
    if (Playlists::isTaken(name)) return localized("There is a playlist with this name already.");
    const bool saved = playlist_ ? Playlists::rename(playlist_, name) : Playlists::add(name);
    return saved ? QString() : localized("The playlists couldn't be saved.");
}
