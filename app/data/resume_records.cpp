#include "app/data/resume_records.h"

#include <QUrl>
#include <algorithm>

#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "platform/foundation/address.h"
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
    const QVariantList records = recordStore().list();
    const auto found = findRecord(records, LibraryFiles::recordKey(url));
    if (found == records.end()) return {};
    const QVariantMap record = found->toMap();
    return ResumeRecord{record.value("FilePosition").toLongLong(), record.value("FileEndPosition").toLongLong(),
                        record.value("SubDelayTime").toFloat(), record.value("MySubDelayTime").toFloat()};
}

void ResumeRecords::save(const QString& url, const ResumeRecord& record, const std::function<bool()>& isWanted) {
    const QString key = LibraryFiles::recordKey(url);
    if (key.isEmpty()) return;
    recordStore().changeList([&](QVariantList& records) {
        if (isWanted && !isWanted()) return;
        records.removeIf(holdsPassword);
        auto found = findRecord(records, key);
        if (found == records.end()) found = records.insert(records.end(), QVariantMap{{"FilePath", key}});
        QVariantMap changed = found->toMap();
        changed["FilePosition"] = record.position;
        changed["FileEndPosition"] = record.end;
        changed["SubDelayTime"] = double(record.subDelay);
        changed["MySubDelayTime"] = double(record.shownSubtitleDelay);
        *found = changed;
    });
}

void ResumeRecords::remove(const QString& url) {
    recordStore().changeList([&](QVariantList& records) {
        const auto found = findRecord(records, LibraryFiles::recordKey(url));
        if (found != records.end()) records.erase(found);
    });
}

bool ResumeRecords::clear() {
    return recordStore().setList({});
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
        if (entries.contains(entry)) return;
        if (url.startsWith("smb://") && std::ranges::count(entries, addressInOneSpelling(entry), addressInOneSpelling))
            return;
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
