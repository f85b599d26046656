#include "app/network/servers/server_lists.h"

#include "app/data/library_files.h"
#include "app/network/passwords.h"
#include "platform/foundation/background.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr char savedFile[] = ".ServerList.plist", rememberedFile[] = ".AutoServerList.plist";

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

// Not the entries of playlists and downloads, which still need theirs when a server is deleted.
Credentials::Account accountOf(const ServerRecord& record) {
    if (!record.hostname.isEmpty()) return {"discovered", record.hostname, record.username};
    return {"saved-" + record.type.toLower(), record.host + u':' + record.port, record.username};
}

// Without the passwords that older versions kept in it.
PropertyList& file(const char* name) {
    PropertyList& file = PropertyList::at(LibraryFiles::storeFile(name));
    QVariantList list = file.list();
    bool hadPasswords = false;
    for (QVariant& stored : list) {
        QVariantMap map = stored.toMap();
        if (!map.remove("ServerPassword")) continue;
        ServerLists::keepPassword(recordOf(stored));
        stored = map;
        hadPasswords = true;
    }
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
        if (index >= 0 && index < list.size()) old = recordOf(list.takeAt(index));
        if (record) list.insert(old ? index : list.size(), mapOf(*record));
    });
    if (!written) return;
    if (record) ServerLists::keepPassword(*record);
    if (old && std::ranges::count(read(name), accountOf(*old), accountOf) == 0) Passwords::forget(accountOf(*old));
}

qsizetype indexOfRemembered(const QString& hostname) {
    const QList<ServerRecord> records = read(rememberedFile);
    return std::ranges::find(records, hostname, &ServerRecord::hostname) - records.begin();
}

}  // namespace

namespace ServerLists {

QList<ServerRecord> saved() {
    return read(savedFile);
}

void save(const ServerRecord& record, std::optional<int> index) {
    replace(savedFile, index.value_or(-1), record);
    NotificationCenter::defaultCenter().post("ServerSettingsChangedKey");
}

void remove(int index) {
    replace(savedFile, index, std::nullopt);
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
    if (record.password || record.username.isEmpty()) return take(record);
    const auto complete = [record] {
        ServerRecord whole = record;
        whole.password = Passwords::find(accountOf(record));
        return whole;
    };
    runInBackground(owner, complete, take);
}

void keepPassword(const ServerRecord& record) {
    if (record.password && !record.username.isEmpty()) Passwords::keep(accountOf(record), *record.password);
}

}  // namespace ServerLists
