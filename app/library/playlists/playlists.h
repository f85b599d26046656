#pragma once

#include <QList>
#include <QString>
#include <functional>
#include <optional>

struct PlaylistItem {
    QString title;    // as shown
    QString address;  // below the library, such as "/Series/One.mkv", or an address

    bool operator==(const PlaylistItem&) const = default;
};

struct Playlist {
    int id = 0;  // for as long as Vesmira runs, whatever it is called
    QString title;
    QList<PlaylistItem> items;

    bool operator==(const Playlist&) const = default;
};

// The user's playlists. Everybody sees and changes the same ones. Each change is kept at once, and then the notice
// "PlaylistsChangedKey" goes out; one that can't be kept answers false and changes nothing. Main thread.
namespace Playlists {

// In the order of their names.
QList<Playlist> all();
std::optional<Playlist> find(int id);

bool isTaken(const QString& name);
bool add(const QString& name);
bool rename(int id, const QString& name);
bool remove(int id);
// Passwords in addresses go to the credential store.
bool append(int id, const QList<PlaylistItem>& items);
// To put the items in another order or take some out.
bool change(int id, const std::function<void(QList<PlaylistItem>& items)>& edit);

}  // namespace Playlists

PlaylistItem playlistItemFor(const QString& libraryFile);
// What the player is to open.
QString addressOf(const PlaylistItem& item);
