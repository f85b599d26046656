#include "app/data/resume_records.h"

#include <QHash>
#include <QSet>
#include <QUrl>
#include <algorithm>
#include <atomic>
#include <mutex>

#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr int recentlyPlayedLimit = 20;

PropertyList& recordStore() {
    return PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
}

auto findRecord(auto& records, const QString& key) {
    return std::find_if(records.begin(), records.end(),
                        [&](const QVariant& record) { return record.toMap().value("FilePath") == key; });
}

ResumeRecord recordIn(const QVariant& stored) {
    const QVariantMap record = stored.toMap();
    return {record.value("FilePosition").toLongLong(), record.value("FileEndPosition").toLongLong(),
            record.value("SubDelayTime").toFloat(),    record.value("MySubDelayTime").toFloat(),
            record.value("SoundTrack").toString(),     record.value("SubtitleTrack").toString()};
}

// What nobody has to wait for, by the records' keys.
struct RecordsInMemory {
    std::mutex mutex;
    QVariantList asRead;
    QHash<QString, ResumeRecord> known;
    QSet<QString> leaving;  // still in the store
    std::atomic<int> changes = 0;
    int changesRead = -1;

    void change(const QString& key, const std::optional<ResumeRecord>& record, bool leaves = false) {
        const std::lock_guard lock(mutex);
        changes++;
        if (record)
            known.insert(key, *record);
        else
            known.remove(key);
        if (leaves)
            leaving.insert(key);
        else
            leaving.remove(key);
    }
    bool leaves(const QString& key) {
        const std::lock_guard lock(mutex);
        return leaving.contains(key);
    }
    bool hasLeft(const QString& key) {  // false when it has come back meanwhile
        const std::lock_guard lock(mutex);
        return leaving.remove(key);
    }
};
RecordsInMemory& inMemory = *new RecordsInMemory;  // other threads may still use it while the process ends

// Earlier versions left such records behind.
bool holdsPassword(const QVariant& record) {
    const QString key = record.toMap().value("FilePath").toString();
    return !Paths::isLocal(key) && key != withoutPassword(key);
}

Credentials::Account accountOf(const QUrl& url) {
    QString host = url.host();
    if (url.port() != -1) host += ':' + QString::number(url.port());
    return {url.scheme(), host, url.userName()};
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
    const QString key = LibraryFiles::recordKey(url);
    if (inMemory.leaves(key)) return {};
    const QVariantList records = recordStore().list();
    const auto found = findRecord(records, key);
    return found == records.end() ? std::nullopt : std::optional(recordIn(*found));
}

std::optional<ResumeRecord> ResumeRecords::known(const QString& url) {
    const QString key = LibraryFiles::recordKey(url);
    const std::lock_guard lock(inMemory.mutex);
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
        for (const QVariant& record : records)
            known.insert(record.toMap().value("FilePath").toString(), recordIn(record));
        const std::lock_guard lock(inMemory.mutex);
        if (changes != inMemory.changes) continue;
        for (const QString& key : std::as_const(inMemory.leaving)) known.remove(key);
        inMemory.known = known;
        inMemory.asRead = records;
        inMemory.changesRead = changes;
        return true;
    }
}

void ResumeRecords::save(const QString& url, const ResumeRecord& record, const std::function<bool()>& isWanted) {
    const QString key = LibraryFiles::recordKey(url);
    if (key.isEmpty()) return;
    recordStore().changeList([&](QVariantList& records) {
        if (isWanted && !isWanted()) return;
        inMemory.change(key, record);
        records.removeIf(holdsPassword);
        auto found = findRecord(records, key);
        if (found == records.end()) found = records.insert(records.end(), QVariantMap{{"FilePath", key}});
        QVariantMap changed = found->toMap();
        changed["FilePosition"] = record.position;
        changed["FileEndPosition"] = record.end;
        changed["SubDelayTime"] = double(record.subDelay);
        changed["MySubDelayTime"] = double(record.shownSubtitleDelay);
        if (!record.sound.isEmpty()) changed["SoundTrack"] = record.sound;
        if (!record.subtitles.isEmpty()) changed["SubtitleTrack"] = record.subtitles;
        *found = changed;
    });
}

void ResumeRecords::remove(const QString& url) {
    inMemory.change(LibraryFiles::recordKey(url), {});
    recordStore().changeList([&](QVariantList& records) {
        const auto found = findRecord(records, LibraryFiles::recordKey(url));
        if (found != records.end()) records.erase(found);
    });
}

void ResumeRecords::forget(const QString& url) {
    const QString key = LibraryFiles::recordKey(url);
    inMemory.change(key, {}, true);
    runInBackground([key] {
        recordStore().changeList([&](QVariantList& records) {
            const auto found = findRecord(records, key);
            if (inMemory.hasLeft(key) && found != records.end()) records.erase(found);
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
        if (Passcodes::guardsFile(url)) return;
        entry["RecentPlayedUrl"] = LibraryFiles::recordKey(url);
    } else if (url.startsWith("ipod-library://")) {
        entry["RecentPlayedName"] = url;
    } else if (isFileServer(url)) {
        keepPassword(url);
        entry["RecentPlayedUrl"] = withoutPassword(url);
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
    if (!isFileServer(url)) return url;
    QUrl address(url);
    if (address.userName().isEmpty() || !address.password().isEmpty()) return url;
    const std::optional<QString> password = Credentials::password(accountOf(address));
    if (!password) return url;
    address.setPassword(*password);
    return address.toString(QUrl::FullyEncoded);
}

void keepPassword(const QString& url) {
    const QUrl address(url);
    if (!address.password().isEmpty()) Credentials::setPassword(accountOf(address), address.password());
}
