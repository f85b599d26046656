#include "app/data/resume_records.h"

#include <QHash>
#include <QUrl>
#include <algorithm>
#include <atomic>
#include <mutex>

#include "app/data/file_kinds.h"
#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/passwords.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr int recentlyPlayedLimit = 20;
constexpr char balanceKey[] = "Key_PlayingFile_Balance";

PropertyList& recordStore() {
    return PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
}

auto findRecord(auto& records, const QString& key) {
    return std::find_if(records.begin(), records.end(),
                        [&](const QVariant& record) { return record.toMap().value("FilePath") == key; });
}

// Earlier versions kept their places, too.
bool isOfSong(const QVariantMap& record) {
    const int end = record.value("FileEndPosition").toInt();  // 0 where more is to come
    return end > 0 && end < ResumeRecords::longestSong && FileKinds::isMusicName(record.value("FilePath").toString());
}

ResumeRecord recordIn(const QVariantMap& record) {
    return {isOfSong(record) ? 0 : record.value("FilePosition").toLongLong(),
            record.value("FileEndPosition").toLongLong(),
            record.value("SubDelayTime").toFloat(),
            record.value("MySubDelayTime").toFloat(),
            record.value("SoundTrack").toString(),
            record.value("SubtitleTrack").toString(),
            std::clamp(record.value(balanceKey).toInt(), -1, 1),
            record.value("FileIdentity").toLongLong(),
            record.value("FileSize").toLongLong()};
}

// What nobody has to wait for.
struct RecordsInMemory {
    std::mutex mutex;
    QVariantList asRead;
    QHash<QString, ResumeRecord> known;                     // by their keys in the store
    QHash<QString, std::optional<ResumeRecord>> unwritten;  // by the items' paths; empty for what is to go
    std::atomic<int> changes = 0;
    int changesRead = -1;

    void change(const QString& url, const std::optional<ResumeRecord>& record) {
        const std::lock_guard lock(mutex);
        unwritten.insert(Paths::fromUrl(url), record);
        changes++;
    }
    // Under the mutex. Null when the store has all of this item.
    const std::optional<ResumeRecord>* waiting(const QString& url) const {
        const auto found = unwritten.constFind(Paths::fromUrl(url));
        return found == unwritten.cend() ? nullptr : &*found;
    }
    // For who is about to write it: the newest. False when somebody else has written that.
    bool take(const QString& url, const QString& key, std::optional<ResumeRecord>& record) {
        const std::lock_guard lock(mutex);
        if (!waiting(url)) return false;
        record = unwritten.take(Paths::fromUrl(url));
        changes++;
        known.remove(key);
        if (record) known.insert(key, *record);
        return true;
    }
};
RecordsInMemory& inMemory = *new RecordsInMemory;  // other threads may still use it while the process ends

void put(QVariantList& records, const QString& key, const QVariantMap& values) {
    auto found = findRecord(records, key);
    if (found == records.end()) found = records.insert(records.end(), QVariantMap{{"FilePath", key}});
    QVariantMap changed = found->toMap();
    changed.insert(values);
    *found = changed;
}

// Earlier versions left such records behind.
bool holdsPassword(const QVariant& record) {
    const QString key = record.toMap().value("FilePath").toString();
    return !Paths::isLocal(key) && key != withoutPassword(key);
}

void writeWaiting(const QString& url) {
    const QString key = LibraryFiles::recordKey(url);
    if (key.isEmpty()) return;
    recordStore().changeList([&](QVariantList& records) {
        std::optional<ResumeRecord> record;
        if (!inMemory.take(url, key, record)) return;
        if (!record) {
            if (const auto found = findRecord(records, key); found != records.end()) records.erase(found);
            return;
        }
        QVariantMap values{{"FilePosition", record->position},
                           {"FileEndPosition", record->end},
                           {"SubDelayTime", double(record->subDelay)},
                           {"MySubDelayTime", double(record->shownSubtitleDelay)},
                           {"FileIdentity", record->file},
                           {"FileSize", record->size}};
        if (!record->sound.isEmpty()) values["SoundTrack"] = record->sound;
        if (!record->subtitles.isEmpty()) values["SubtitleTrack"] = record->subtitles;
        records.removeIf(holdsPassword);
        put(records, key, values);
    });
}

bool isFileServer(const QString& url) {
    return url.startsWith("ftp://") || url.startsWith("smb://");
}

// The SMB browser escapes the names in its addresses; playlists do so only where one holds a "%".
QString addressInOneSpelling(const QVariant& recentEntry) {
    const QString url = recentEntry.toMap().value("RecentPlayedUrl").toString();
    const QString server = url.section(u'/', 0, 2), path = url.mid(server.size());
    return path.contains(u'%') ? url : server + QString::fromLatin1(QUrl::toPercentEncoding(path, "/"));
}

}  // namespace

std::optional<ResumeRecord> ResumeRecords::find(const QString& url) {
    {
        const std::lock_guard lock(inMemory.mutex);
        if (const auto* waiting = inMemory.waiting(url)) return *waiting;
    }
    const QVariantList records = recordStore().list();
    const auto found = findRecord(records, LibraryFiles::recordKey(url));
    return found == records.end() ? std::nullopt : std::optional(recordIn(found->toMap()));
}

std::optional<ResumeRecord> ResumeRecords::known(const QString& url) {
    const QString key = LibraryFiles::recordKey(url);
    const std::lock_guard lock(inMemory.mutex);
    if (const auto* waiting = inMemory.waiting(url)) return *waiting;
    const auto found = inMemory.known.constFind(key);
    return found == inMemory.known.cend() ? std::nullopt : std::optional(*found);
}

bool ResumeRecords::read() {
    while (true) {
        const int changes = inMemory.changes;
        const QVariantList records = recordStore().list();
        {
            const std::lock_guard lock(inMemory.mutex);
            if (changes == inMemory.changesRead && records.constData() == inMemory.asRead.constData()) return false;
        }
        QHash<QString, ResumeRecord> known;
        for (const QVariant& one : records)
            if (const QVariantMap record = one.toMap(); record.contains("FilePosition") && !isOfSong(record))
                known.insert(record.value("FilePath").toString(), recordIn(record));
        const std::lock_guard lock(inMemory.mutex);
        if (changes != inMemory.changes) continue;
        inMemory.known = known;
        inMemory.asRead = records;
        inMemory.changesRead = changes;
        return true;
    }
}

void ResumeRecords::save(const QString& url, const ResumeRecord& record) {
    inMemory.change(url, record);
    writeWaiting(url);
}

void ResumeRecords::remove(const QString& url) {
    inMemory.change(url, {});
    writeWaiting(url);
}

void ResumeRecords::keep(const QString& url, const ResumeRecord& record) {
    inMemory.change(url, record);
    runInBackground([url] { writeWaiting(url); });
}

void ResumeRecords::forget(const QString& url) {
    inMemory.change(url, {});
    runInBackground([url] { writeWaiting(url); });
}

void ResumeRecords::keepBalance(const QString& url, int balance) {
    runInBackground([url, balance] {
        recordStore().changeList([&, key = LibraryFiles::recordKey(url)](QVariantList& records) {
            put(records, key, {{balanceKey, double(balance)}});
        });
    });
}

bool ResumeRecords::clear() {
    const bool cleared = recordStore().setList({});
    read();
    return cleared;
}

void addToRecentPlayedList(const QString& title, const QString& url) {
    QVariantMap entry{{"RecentPlayedName", withoutPassword(title)}, {"RecentPlayedUrl", url}};
    if (Paths::isLocal(url)) {
        if (FolderLocks::guard(url)) return;
        entry["RecentPlayedUrl"] = LibraryFiles::recordKey(url);
    } else if (url.startsWith("ipod-library://")) {
        entry["RecentPlayedName"] = url;
    } else if (isFileServer(url)) {
        entry["RecentPlayedUrl"] = Passwords::takeFrom(url);
    } else {
        return;
    }
    PropertyList::at(LibraryFiles::recentlyPlayedFile()).changeList([&](QVariantList& entries) {
        const bool isOnShare = url.startsWith("smb://");
        entries.removeIf([&](const QVariant& old) {
            return old == entry || (isOnShare && addressInOneSpelling(old) == addressInOneSpelling(entry));
        });
        while (entries.size() >= recentlyPlayedLimit) entries.removeFirst();
        entries.append(entry);
    });
}

void removeFromRecentPlayedList(const QString& path) {
    PropertyList::at(LibraryFiles::recentlyPlayedFile()).changeList([&](QVariantList& entries) {
        entries.removeIf([played = LibraryFiles::recordKey(path)](const QVariant& entry) {
            return entry.toMap().value("RecentPlayedUrl") == played;
        });
    });
}

QString withStoredPassword(const QString& url) {
    if (!Passwords::isMissingIn(url)) return url;
    const std::optional<QString> password = Passwords::find(Passwords::accountOf(url));
    if (!password) return url;
    QUrl address(url);
    address.setPassword(*password);
    return address.toString(QUrl::FullyEncoded);
}

void noteRefusedPassword(const QString& url, bool isSure) {
    const Credentials::Account account = Passwords::accountOf(url);
    const bool isForAll = isSure && isFileServer(url);  // a site may refuse a login for one page only
    if (!account.user.isEmpty()) Passwords::noteRefusal(account, isForAll ? QString() : withoutPassword(url));
}
