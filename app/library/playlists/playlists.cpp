/*
 * Keeps the user's playlists in a property list file, with a sorted copy in memory that gives each
 * playlist an id for this run. Reads go through all(), which first takes over an old list if there
 * is one and reads the file again when its records differ from those last seen. Changes go through
 * edit(), which works on a copy inside the store's changeList and takes it into memory only after
 * the file was written. The public calls that change something add the notice through editAndTell.
 * The shared state belongs to the main thread.
 */
#include "app/library/playlists/playlists.h"

#include <algorithm>

#include "app/data/library_files.h"
#include "app/data/passwords.h"
#include "app/data/resume_records.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/text_order.h"

namespace {

// The records are kept beside the playlists so that a comparison with the file shows whether
// somebody else has written it.
struct State {
    QList<Playlist> playlists;
    QVariantList stored;  // what they were read from
    // Raised before use, so the first id is 1 and 0 is free to mean no playlist.
    int lastId = 0;
};

State& state() {
    MainThread::assertCurrent();
    static State only;
    return only;
}

PropertyList& store() {
    return PropertyList::at(LibraryFiles::playlistsFile());
}

PlaylistItem itemOf(const QVariantMap& record) {
    return {record.value("MovieName").toString(), record.value("MoviePath").toString()};
}

// Ids aren't written, as they hold for one run only. A playlist without items gets no
// "MovieDetail", which read() takes as an empty list.
QVariantList recordsOf(const QList<Playlist>& playlists) {
    QVariantList records;
    for (const Playlist& playlist : playlists) {
        QVariantMap record{{"MovieName", playlist.title}};
        QVariantList items;
        for (const PlaylistItem& item : playlist.items)
            items.append(QVariantMap{{"MovieName", item.title}, {"MoviePath", item.address}});
        if (!items.isEmpty()) record["MovieDetail"] = items;
        records.append(record);
    }
    return records;
}

void show(QList<Playlist> playlists) {
    // Stable, so playlists whose names compare as equal keep the order they came in.
    std::stable_sort(playlists.begin(), playlists.end(),
                     [](const Playlist& a, const Playlist& b) { return nameComesBefore(a.title, b.title); });
    state().playlists = std::move(playlists);
}

// Somebody else has written the file, perhaps because files have moved. Playlists are known again by their names.
void read(const QVariantList& records) {
    QList<Playlist> before = state().playlists, playlists;
    for (const QVariant& one : records) {
        const QVariantMap record = one.toMap();
        Playlist playlist{0, record.value("MovieName").toString(), {}};
        for (const QVariant& item : record.value("MovieDetail").toList()) playlist.items.append(itemOf(item.toMap()));
        const auto known = std::find_if(before.begin(), before.end(),
                                        [&](const Playlist& one) { return one.title == playlist.title; });
        // An id lives on through its name: if "A" was 1 and the file now holds "A" and "B", "A"
        // stays 1 and "B" gets the next free number. A playlist renamed by somebody else counts as
        // new.
        playlist.id = known == before.end() ? ++state().lastId : known->id;
        // Each old entry is used once, so two playlists with the same name don't end up with the
        // same id.
        if (known != before.end()) before.erase(known);
        playlists.append(playlist);
    }
    show(playlists);
    state().stored = records;
}

bool edit(const std::function<void(QList<Playlist>&)>& change) {
    QList<Playlist> playlists;
    const bool kept = store().changeList([&](QVariantList& records) {
        // Changes by others are read first, so that this edit builds on them instead of writing
        // over them.
        if (records != state().stored) read(records);
        playlists = state().playlists;
        change(playlists);
        records = recordsOf(playlists);
    });
    // The edited copy is dropped here, so memory never shows a change that isn't in the file.
    if (!kept) return false;
    show(playlists);
    // Taken from the store, so that the next all() finds no difference. Otherwise read() would
    // match by name, and a playlist just renamed would lose its id.
    state().stored = store().list();
    return true;
}

bool editAndTell(const std::function<void(QList<Playlist>&)>& change) {
    if (!edit(change)) return false;
    NotificationCenter::defaultCenter().post("PlaylistsChangedKey");
    return true;
}

// There used to be a single list without a name.
void takeOverOldList() {
    PropertyList& old = PropertyList::at(LibraryFiles::storeFile(".PlayList.plist"));
    if (old.state() == PropertyList::State::damaged) old.setList({});  // which sets it aside
    // This runs at each all(), and without an old file it ends here.
    if (old.state() != PropertyList::State::good) return;
    Playlist playlist{++state().lastId, "Default", {}};
    for (const QVariant& item : old.list()) playlist.items.append(itemOf(item.toMap()));
    // Uses edit() and not editAndTell(), so merely reading the playlists sends no notice. An empty
    // old list needs no playlist, and its file just goes.
    const bool kept = playlist.items.isEmpty() || edit([&](QList<Playlist>& playlists) {
                          // It may be there already, if we were ended before the old file was gone.
                          const bool known =
                              std::any_of(playlists.begin(), playlists.end(), [&](const Playlist& other) {
                                  return other.title == playlist.title && other.items == playlist.items;
                              });
                          if (!known) playlists.prepend(playlist);
                      });
    // The old file goes only after its items are in the new one; if they couldn't be written, the
    // next call tries again.
    if (kept) old.removeFile();
}

// Takes a list that can be changed, because rename and change write through the iterator.
auto findId(QList<Playlist>& playlists, int id) {
    return std::find_if(playlists.begin(), playlists.end(), [id](const Playlist& one) { return one.id == id; });
}

}  // namespace

namespace Playlists {

QList<Playlist> all() {
    takeOverOldList();
    if (const QVariantList records = store().list(); records != state().stored) read(records);
    return state().playlists;
}

std::optional<Playlist> find(int id) {
    QList<Playlist> playlists = all();
    const auto found = findId(playlists, id);
    return found == playlists.end() ? std::nullopt : std::optional(*found);
}

bool isTaken(const QString& name) {
    const QList<Playlist> playlists = all();
    return std::any_of(playlists.begin(), playlists.end(),
                       [&](const Playlist& playlist) { return playlist.title == name; });
}

bool add(const QString& name) {
    // A failed write leaves a gap in the numbers, which does no harm, as ids only have to differ.
    return editAndTell([&](QList<Playlist>& playlists) { playlists.append({++state().lastId, name, {}}); });
}

bool rename(int id, const QString& name) {
    return editAndTell([&](QList<Playlist>& playlists) {
        if (const auto found = findId(playlists, id); found != playlists.end()) found->title = name;
    });
}

bool remove(int id) {
    return editAndTell([&](QList<Playlist>& playlists) {
        playlists.removeIf([id](const Playlist& playlist) { return playlist.id == id; });
    });
}

bool append(int id, const QList<PlaylistItem>& items) {
    // The task gets its own copy of the items, since it may run after the caller's list is gone.
    // The edit below is over before append returns and can use references.
    runInBackground([items] {
        QList<Credentials::Account> kept;  // each once, since a keyring takes its time
        for (const PlaylistItem& item : items) {
            if (Passwords::writtenIn(item.address).isEmpty()) continue;
            const Credentials::Account account = Passwords::accountOf(item.address);
            // Two files with the same account need one visit to the keyring, so the second is
            // skipped.
            if (kept.contains(account)) continue;
            kept.append(account);
            Passwords::takeFrom(item.address);
        }
    });
    return change(id, [&](QList<PlaylistItem>& all) {
        // What goes into the playlist file has the password taken out of both the title and the
        // address, as a title may be made from an address.
        for (const PlaylistItem& item : items) all.append({withoutPassword(item.title), withoutPassword(item.address)});
    });
}

// For an id that is gone, edit isn't called, and the answer tells only whether the file could be
// written.
bool change(int id, const std::function<void(QList<PlaylistItem>& items)>& edit) {
    return editAndTell([&](QList<Playlist>& playlists) {
        if (const auto found = findId(playlists, id); found != playlists.end()) edit(found->items);
    });
}

}  // namespace Playlists

// The title is what follows the last slash: "/Films/Series/One.mkv" gives "One.mkv".
PlaylistItem playlistItemFor(const QString& libraryFile) {
    return {libraryFile.section('/', -1), LibraryFiles::recordKey(libraryFile)};
}

// A leading slash marks a path below the library, so "/Series/One.mkv" gets the library folder put
// before it. Other addresses are passed on as they are.
QString addressOf(const PlaylistItem& item) {
    return item.address.startsWith(u'/') ? LibraryFiles::libraryFolder() + item.address : item.address;
}
