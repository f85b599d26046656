/*
 * Shows the items of one playlist and tells which of them is playing. The playlist is held by id
 * and looked up at each read, and edits go back through Playlists::change. The player knows the id
 * of the playlist it was started from, so playingRow needs no position among the playlists, only
 * the address and the row.
 */
#include "app/library/playlists/playlist_view_controller.h"

#include "app/data/library_files.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

PlaylistViewController::PlaylistViewController(const Playlist& playlist) : playlist_(playlist.id) {
    setTitle(playlist.title);
    setEmptyText(localized("This playlist is empty"),
                 localized("Tap “Edit” in a list of films, choose some, and add them to this playlist."));
}

QList<PlaylistItem> PlaylistViewController::readItems() {
    const std::optional<Playlist> playlist = Playlists::find(playlist_);
    // Once the playlist is removed, the list reads as empty and the last title stays.
    if (!playlist) return {};
    setTitle(playlist->title);
    return playlist->items;
}

bool PlaylistViewController::changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) {
    return Playlists::change(playlist_, edit);
}

void PlaylistViewController::askToClear(QWidget* button) {
    auto* sheet =
        new ActionSheet(localized("Clear this list? The files stay."), {localized("OK"), localized("Cancel")}, 1, 0);
    connect(sheet, &ActionSheet::chosen, this, [this](int chosen) {
        // Answer 0 is "OK"; with "Cancel" nothing happens.
        if (chosen == 0) clear();
    });
    sheet->show(button);
}

// By its address, since rows may have moved after the player got them.
std::optional<int> PlaylistViewController::playingRow() const {
    const PlaybackViewController* player = SharedState::shared()->playbackScreen();
    if (!player || player->userPlaylist() != playlist_) return {};
    std::optional<int> row;
    const QString url = player->url(), root = LibraryFiles::libraryFolder();
    // The slash is part of the test but stays in the result: with the root "/Films",
    // "/Films/Series/One.mkv" becomes "/Series/One.mkv", while "/Films2/One.mkv" is left whole.
    const QString path = url.startsWith(root + u'/') ? url.mid(root.size()) : url;  // as items have it
    const auto distance = [&](int row) { return std::abs(row - player->playlistIndex()); };
    for (int i = 0; i < items().size(); i++) {
        // Of several rows with this address the nearest to the player's index wins. For rows 2 and
        // 4 and the index 3 both distances are 1, and row 2 stays, as only a smaller distance
        // replaces it.
        if (items()[i].address == path && (!row || distance(i) < distance(*row))) row = i;
    }
    return row;
}
