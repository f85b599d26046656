/*
 * Keeps the download rows in memory and merges them with the property list on each save. save()
 * replaces the rows in the file whose paths it knows and takes in the others, which is also how
 * the constructor loads the list, by way of look(). read() and written() translate between a row
 * and its keys. `places_` has to follow each change of `rows_` or of a row's path, since find()
 * and change() go by it. A save ends by telling the rest of the app which files are still
 * arriving.
 */
#include "app/network/downloads/download_list_store.h"

#include "app/data/arriving_files.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/passwords.h"
#include "app/network/downloads/download_file.h"
#include "platform/foundation/address.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"

namespace {

PropertyList& file() {
    return PropertyList::at(LibraryFiles::storeFile(".Downloading.plist"));
}

// Nothing is there, and nobody can make it: earlier releases take what a row names for its file, and write to it.
constexpr QLatin1StringView ofNoFile("/.Waiting");

QString pathIn(const QVariant& row) {
    return row.toMap()["FilePath"].toString();
}

// Each known key is taken out of the map, so that what is left at the end are keys of others,
// which written() puts back untouched.
DownloadRecord read(QVariantMap keys) {
    const QString url = keys.take("FileURL").toString(), oldPassword = keys.take("RemotePassword").toString();
    DownloadRecord record{.downloadType = keys.take("DownloadType").toString(),
                          .fileURL = withoutPassword(url),
                          .expectedSize = keys.take("FileDesiredLen").toLongLong(),
                          .remoteUsername = keys.take("RemoteUsername").toString(),
                          .remoteHost = keys.take("RemoteHost").toString(),
                          .page = keys.take("Page").toString(),
                          .userAgent = keys.take("UserAgent").toString(),
                          .filePath = keys.take("FilePath").toString(),
                          .hasFile = !keys.take("HasNoFile").toBool(),  // earlier releases made one at once
                          .wantedName = keys.take("WantedName").toString(),
                          .disk = keys.take("Disk").toString()};
    // Undoes what written() does for a row without a file: "/.Waiting/Films/a.avi" is
    // "/Films/a.avi" in memory.
    if (!record.hasFile && record.filePath.startsWith(ofNoFile + u'/')) record.filePath.remove(0, ofNoFile.size());
    record.status = keys.take("FileStatus").toInt() == DownloadCompleted ? DownloadCompleted : DownloadStopped;
    record.otherKeys = keys;
    // A password with a key of its own goes before one in the address. It is filed under the
    // account of the finished record, whose user name must be set by then.
    const QString password = oldPassword.isEmpty() ? Passwords::writtenIn(url) : oldPassword;
    if (!password.isEmpty()) Passwords::keep(DownloadListStore::accountOf(record), password);
    return record;
}

QVariantMap written(const DownloadRecord& record) {
    QVariantMap keys = record.otherKeys;
    keys.insert({{"DownloadType", record.downloadType},
                 {"FileURL", withoutPassword(record.fileURL)},
                 {"FileDesiredLen", record.expectedSize},
                 {"RemoteUsername", record.remoteUsername},
                 {"RemoteHost", record.remoteHost},
                 {"FilePath", record.hasFile ? record.filePath : ofNoFile + record.filePath},
                 {"FileStatus", qlonglong(record.status)}});
    // Left out when empty. As read() has removed these keys from `otherKeys`, an old value can't
    // linger in the file.
    if (!record.page.isEmpty()) keys.insert("Page", record.page);
    if (!record.userAgent.isEmpty()) keys.insert("UserAgent", record.userAgent);
    if (!record.hasFile) keys.insert("HasNoFile", true);
    if (!record.wantedName.isEmpty()) keys.insert("WantedName", record.wantedName);
    if (!record.disk.isEmpty()) keys.insert("Disk", record.disk);
    return keys;
}

}  // namespace

QString DownloadRecord::localFile() const {
    if (!hasFile) return {};
    const QString root = LibraryFiles::libraryFolder(), path = LibraryPaths::confine(root, filePath);
    // A path that comes down to the library folder itself counts as none, or the folder would be
    // taken for the download.
    return path == root ? QString() : path;
}

DownloadListStore::DownloadListStore() {
    look();
}

void DownloadListStore::look() {
    const auto isNew = [this](const QVariant& row) { return !paths_.contains(pathIn(row)); };
    // Saving is what reads the file. It is done only if there is a row with an unknown path, so a
    // look that finds none neither writes nor posts.
    if (rows_.isEmpty() && std::ranges::any_of(file().list(), isNew)) save();
}

const DownloadRecord* DownloadListStore::find(const QString& filePath) const {
    const auto place = places_.constFind(filePath);
    return place == places_.cend() ? nullptr : &rows_[*place];
}

void DownloadListStore::index() {
    places_.clear();
    for (qsizetype i = 0; i < rows_.size(); i++) places_.insert(rows_[i].filePath, i);
}

QString DownloadListStore::freeKey(const QString& wanted) const {
    QString key = wanted;
    // Numbers the wanted key each time, so "film(1).avi" is followed by "film(2).avi", not
    // "film(1)(1).avi". It asks the rows only; the disk may still have a file of that name.
    for (int number = 1; places_.contains(key); number++) key = numbered(wanted, number);
    return key;
}

void DownloadListStore::append(const DownloadRecord& record) {
    // Before the row is added, the size is the place it will get. Its path must be one that no row
    // has, as from freeKey().
    places_.insert(record.filePath, rows_.size());
    rows_.append(record);
    save();
}

void DownloadListStore::change(const QString& filePath, const std::function<void(DownloadRecord&)>& edit) {
    if (const auto place = places_.constFind(filePath); place != places_.cend()) {
        const qsizetype i = *place;
        // The entry goes before the edit, which may change the path it is filed under. The new
        // path must not belong to another row.
        places_.erase(place);
        edit(rows_[i]);
        places_.insert(rows_[i].filePath, i);
    }
    save();
}

void DownloadListStore::removeIf(const std::function<bool(const DownloadRecord&)>& which) {
    if (!rows_.removeIf(which)) return;
    // Rows behind a removed one have moved up, so their places are counted anew.
    index();
    save();
}

Credentials::Account DownloadListStore::accountOf(const DownloadRecord& record) {
    Credentials::Account account = Passwords::accountOf(record.fileURL);
    if (!record.remoteUsername.isEmpty()) account.user = record.remoteUsername;
    return account;
}

void DownloadListStore::saveOnce(const std::function<void()>& changes) {
    isSavedLater_ = true;
    changes();
    isSavedLater_ = false;
    // The mark is cleared before saving. If no change came, the file isn't written.
    if (std::exchange(hasChanged_, false)) save();
}

void DownloadListStore::save() {
    MainThread::assertCurrent();
    // The change is already in memory; only the writing waits for saveOnce() to end.
    if (isSavedLater_) {
        hasChanged_ = true;
        return;
    }
    QVariantList ours, late;
    for (const DownloadRecord& row : rows_) {
        ours.append(written(row));
        paths_.insert(pathIn(ours.last()));
    }
    file().changeList([&](QVariantList& list) {
        // `paths_` also holds rows that were since removed or renamed, or they would come back as
        // late ones. If the file has A, B and C, and we knew A and B but have removed B, then C is
        // late and the file becomes C, A.
        list.removeIf([&](const QVariant& row) { return paths_.contains(pathIn(row)); });
        late = list;
        list += ours;
    });
    QList<DownloadRecord> older;
    for (const QVariant& row : late) {
        DownloadRecord record = read(row.toMap());
        // Without a file its name is free to change, so a clash gets a number. A row with a file
        // can't be renamed here and is skipped if its path is taken.
        if (!record.hasFile) record.filePath = freeKey(record.filePath);
        if (places_.contains(record.filePath)) continue;  // it stays in the file until the next start
        paths_.insert(pathIn(row));
        // This place is provisional and only marks the path as taken for the next late rows;
        // index() sets the real ones.
        places_.insert(record.filePath, older.size());
        older.append(record);
    }
    if (!older.isEmpty()) {
        rows_ = older + rows_;
        index();
        // The new rows are now known by their old paths, so the second round replaces them in the
        // file and ends, as it finds no more to add.
        return save();
    }
    QSet<QString> growing, paused;
    QHash<QString, qint64> wholeSizes;
    for (const DownloadRecord& row : rows_) {
        if (!row.hasFile || row.status == DownloadCompleted) continue;
        (row.status == DownloadStopped ? paused : growing).insert(row.filePath);
        if (row.expectedSize > 0) wholeSizes.insert(row.filePath, row.expectedSize);
    }
    ArrivingFiles::set(growing, paused, wholeSizes);
    NotificationCenter::defaultCenter().post("NewDownloadFile");
}
