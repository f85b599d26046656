/*
 * Shows the items of one playlist, held by its id and looked up again at each read, so that a new
 * name or changed items come through. Edits go back through Playlists::change. What plays is known
 * from two numbers on the app delegate, a playlist's position and a row: willPlay sets them, and
 * playingRow compares them with the place this playlist has now.
 */
#include "app/library/playlists/play_list_detail_view_controller.h"

#include "app/data/kavendor_utility.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/layers/alert.h"

PlayListDetailViewController::PlayListDetailViewController(const Playlist& playlist) : playlist_(playlist.id) {
    setTitle(playlist.movieName);
    setEmptyText(localized("This playlist is empty"),
                 localized("Tap “Edit” in a list of films, choose some, and add them to this playlist."));
}

QList<PlaylistItem> PlayListDetailViewController::readItems() {
    const std::optional<Playlist> playlist = Playlists::find(playlist_);
    // A playlist that has been removed meanwhile reads as an empty list, and the last title stays.
    if (!playlist) return {};
    setTitle(playlist->movieName);
    return playlist->movieDetail;
}

bool PlayListDetailViewController::changeItems(const std::function<void(QList<PlaylistItem>& items)>& edit) {
    return Playlists::change(playlist_, edit);
}

void PlayListDetailViewController::askToClear(QWidget* button) {
    auto* sheet = new ActionSheet({}, {localized("OK"), localized("Cancel")}, 1, 0);
    connect(sheet, &ActionSheet::chosen, this, [this](int chosen) {
        if (chosen == 0) clear();
    });
    sheet->show(button);
}

// Positions follow the order of Playlists::all(), so adding or renaming a playlist can shift them.
// The answer is -1 once the playlist is gone.
int PlayListDetailViewController::playListIndex() const {
    const QList<Playlist> all = Playlists::all();
    const auto found =
        std::find_if(all.begin(), all.end(), [this](const Playlist& one) { return one.id == playlist_; });
    return found == all.end() ? -1 : int(found - all.begin());
}

// By its address, since rows may have moved after the player got them.
std::optional<int> PlayListDetailViewController::playingRow() const {
    const VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    const PlayViewController* player = application->globalPlayViewController();
    // The negative index has to be ruled out by itself: a removed playlist has the position -1,
    // which would otherwise match the -1 that SmartPlaylistDetail stores.
    if (!player || application->currentPlaylistIndex < 0 || application->currentPlaylistIndex != playListIndex())
        return {};
    std::optional<int> row;
    // Each row asks, and there may be thousands of items.
    const QString url = player->url(), root = KavendorUtility::newRootDocPath();
    const QString path = url.startsWith(root + u'/') ? url.mid(root.size()) : url;  // as items have it
    const auto distance = [&](int row) { return std::abs(row - application->currentPlaylistDetailIndex); };
    for (int i = 0; i < items().size(); i++) {
        // The same file may be in the list twice. The row nearest to the one started wins, the
        // upper one on a tie: with rows 1 and 4 and the index 3, the distances are 2 and 1, so row
        // 4 is taken.
        if (items()[i].moviePath == path && (!row || distance(i) < distance(*row))) row = i;
    }
    return row;
}

void PlayListDetailViewController::willPlay(int row) {
    VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    application->currentPlaylistIndex = playListIndex();
    application->currentPlaylistDetailIndex = row;
    // PlayListViewController listens for this, finds its playlists unchanged and reloads just the
    // visible rows, which moves the playing mark.
    NotificationCenter::defaultCenter().post("PlaylistsChangedKey");
}
