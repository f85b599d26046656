/*
 * Keeps two lists of server records in property list files, and their passwords apart from them in
 * the credential store. Reading goes through file(), which first moves out any password still
 * found in a list. The functions that change a list go through replace(), which writes it, keeps
 * the new record's password, and then forgets the old one's if nothing else needs it. A password
 * can be under two accounts: one taken from the server's address, and a former one, which
 * keepPassword() clears.
 */
#include "app/network/servers/server_lists.h"

#include "app/data/library_files.h"
#include "app/data/passwords.h"
#include "app/library/playlists/playlists.h"
#include "app/network/downloads/download_queue.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/network/smb/smb_folder.h"
#include "platform/foundation/background.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr char savedFile[] = ".ServerList.plist", rememberedFile[] = ".AutoServerList.plist";

// Both recordOf() and mapOf() go by this table, so a field added here is read and written alike.
// The password isn't in it, so mapOf() never puts one into a file. An empty optional field is left
// out, and its missing key is read back as an empty string.
constexpr struct {
    const char* key;
    QString ServerRecord::*field;
    bool isAlwaysWritten;
} keys[] = {
    {"ServerType", &ServerRecord::type, true},
    {"ServerTitle", &ServerRecord::title, true},
    {"ServerHost", &ServerRecord::host, true},
    {"ServerPort", &ServerRecord::port, false},
    {"ServerUsername", &ServerRecord::username, true},
    {"ServerHostname", &ServerRecord::hostname, false},
    {"ServerFindType", &ServerRecord::discoveredBy, false},
};

ServerRecord recordOf(const QVariant& stored) {
    const QVariantMap map = stored.toMap();
    ServerRecord record;
    for (const auto& [key, field, isAlwaysWritten] : keys) record.*field = map.value(key).toString();
    // Absent and empty differ: keepPassword() ignores an absent password but stores an empty one.
    if (map.contains("ServerPassword")) record.password = map.value("ServerPassword").toString();
    return record;
}

QVariantMap mapOf(const ServerRecord& record) {
    QVariantMap map;
    for (const auto& [key, field, isAlwaysWritten] : keys) {
        if (isAlwaysWritten || !(record.*field).isEmpty()) map.insert(key, record.*field);
    }
    return map;
}

// Where earlier releases kept it.
Credentials::Account formerAccountOf(const ServerRecord& record) {
    if (!record.hostname.isEmpty()) return {"discovered", record.hostname, record.username};
    // An FTP server "nas" with port 21 gives "saved-ftp" and "nas:21", so here another port means
    // another account.
    return {"saved-" + record.type.toLower(), record.host + u':' + record.port, record.username};
}

// The one of all addresses on this server, so that playlists and downloads learn of a new password.
Credentials::Account accountOf(const ServerRecord& record) {
    // Types other than FTP go by the SMB address of their host alone; the record's port isn't
    // passed on.
    Credentials::Account account = Passwords::accountOf(record.type == u"FTP" ? "ftp://" + FtpFolder(record).server()
                                                                              : SmbFolder::urlOfHost(record.host));
    account.user = record.username;
    return account.host.isEmpty() ? formerAccountOf(record) : account;  // no address can name such a host
}

// By what stays when a server is deleted.
bool isInUse(const Credentials::Account& account) {
    const auto isOn = [&](const QString& address) { return Passwords::accountOf(address) == account; };
    const auto hasOn = [&](const Playlist& list) {
        return std::ranges::any_of(list.items, isOn, &PlaylistItem::address);
    };
    const auto wasOn = [&](const QVariant& played) { return isOn(played.toMap().value("RecentPlayedUrl").toString()); };
    const auto comesFrom = [&](const DownloadRecord& row) { return DownloadListStore::accountOf(row) == account; };
    return std::ranges::any_of(Playlists::all(), hasOn) ||
           std::ranges::any_of(PropertyList::at(LibraryFiles::recentlyPlayedFile()).list(), wasOn) ||
           std::ranges::any_of(DownloadQueue::shared().rows(), comesFrom);
}

// Without the passwords that older versions kept in it.
PropertyList& file(const char* name) {
    PropertyList& file = PropertyList::at(LibraryFiles::storeFile(name));
    QVariantList list = file.list();
    bool hadPasswords = false;
    for (QVariant& stored : list) {
        QVariantMap map = stored.toMap();
        if (!map.remove("ServerPassword")) continue;
        // Has to come before `stored` is replaced, since recordOf() takes the password from it.
        ServerLists::keepPassword(recordOf(stored));
        stored = map;
        hadPasswords = true;
    }
    // Without this test, each read would write the file again.
    if (hadPasswords) file.setList(list);
    return file;
}

QList<ServerRecord> read(const char* name) {
    QList<ServerRecord> records;
    for (const QVariant& stored : file(name).list()) records.append(recordOf(stored));
    return records;
}

// Puts a record, or nothing, in place of the one at `index`; at the end if there is no such one.
void replace(const char* name, qsizetype index, const std::optional<ServerRecord>& record) {
    std::optional<ServerRecord> old;
    const bool written = file(name).changeList([&](QVariantList& list) {
        // With [a, b, c] and index 1, taking b out and inserting at 1 keeps the row. An index of
        // -1 or past the end leaves `old` empty, so a record is appended, and without a record
        // nothing changes.
        if (index >= 0 && index < list.size()) old = recordOf(list.takeAt(index));
        if (record) list.insert(old ? index : list.size(), mapOf(*record));
    });
    // Stops before any password is kept or forgotten.
    if (!written) return;
    if (record) ServerLists::keepPassword(*record);
    if (!old || old->username.isEmpty()) return;
    // Read after the change, so the new record counts too: if it shares the old one's account, the
    // password just kept isn't forgotten. Both files count, since a saved server and a discovered
    // host can have the same address and user.
    const QList<ServerRecord> others = read(savedFile) + read(rememberedFile);
    // Each account is checked by itself, because records can share one and not the other: a saved
    // and a remembered record of the same host differ in their former accounts.
    for (const auto account : {accountOf, formerAccountOf})
        if (std::ranges::count(others, account(*old), account) == 0 && !isInUse(account(*old)))
            Passwords::forget(account(*old));
}

qsizetype indexOfRemembered(const QString& hostname) {
    const QList<ServerRecord> records = read(rememberedFile);
    // Without a match, this is the size of the list: 3 for three records. replace() then appends,
    // which is how remember() adds a new host.
    return std::ranges::find(records, hostname, &ServerRecord::hostname) - records.begin();
}

}  // namespace

namespace ServerLists {

QList<ServerRecord> saved() {
    return read(savedFile);
}

void save(const ServerRecord& record, std::optional<int> index) {
    replace(savedFile, index.value_or(-1), record);
    // Comes after the change, so that whoever calls saved() in response reads the new list.
    NotificationCenter::defaultCenter().post("ServerSettingsChangedKey");
}

void remove(int index) {
    replace(savedFile, index, std::nullopt);
}

void changeLogin(const ServerRecord& record, const QString& user, const QString& password) {
    const qsizetype index = saved().indexOf(record);
    ServerRecord changed = record;
    changed.username = user;
    changed.password = password;
    // A record that isn't in the list gives -1, which replace() would append as another server.
    if (index >= 0) replace(savedFile, index, changed);
}

std::optional<ServerRecord> remembered(const QString& hostname) {
    for (const ServerRecord& record : read(rememberedFile)) {
        if (record.hostname == hostname) return record;
    }
    return {};
}

void remember(const ServerRecord& record) {
    replace(rememberedFile, indexOfRemembered(record.hostname), record);
}

void forget(const QString& hostname) {
    if (remembered(hostname)) replace(rememberedFile, indexOfRemembered(hostname), std::nullopt);
}

void withPassword(const ServerRecord& record, QObject* owner, std::function<void(const ServerRecord&)> take) {
    // With nothing to look up, `take` runs before this function returns, so callers must be ready
    // for it when they call.
    if (record.password || record.username.isEmpty()) return take(record);
    const auto complete = [record] {
        ServerRecord whole = record;
        // The former account is tried first. A password found there is moved by keepPassword(), so
        // the next lookup finds it under the account of the address instead.
        whole.password = Passwords::find(formerAccountOf(record));
        if (whole.password)
            keepPassword(whole);
        else
            whole.password = Passwords::find(accountOf(record));
        return whole;
    };
    runInBackground(owner, complete, take);
}

bool isRefused(const ServerRecord& record) {
    return Passwords::isRefused(accountOf(record));
}

void keepPassword(const ServerRecord& record) {
    // An absent password means "unchanged", so saving just a new title leaves the store alone.
    if (!record.password || record.username.isEmpty()) return;
    // The order matters: if no address can name the host, both accounts are the same, and
    // forgetting last would erase the password just kept.
    Passwords::forget(formerAccountOf(record));
    Passwords::keep(accountOf(record), *record.password);
}

}  // namespace ServerLists
