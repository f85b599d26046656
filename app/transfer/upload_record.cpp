/*
 * Keeps the uploads as a list of maps in a property list on disk, which all() reads back as
 * records. An upload is known by its current path: uploadBegan stores the local one, and arrived
 * or failed must name that same path to find the entry. These three then have a notice posted on
 * the main thread, while stopAll and removeAll change the store without one.
 */
#include "app/transfer/upload_record.h"

#include <QCoreApplication>
#include <QFileInfo>

#include "app/data/library_files.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr char nameKey[] = "FileURL", pathKey[] = "FilePath", lengthKey[] = "FileDesiredLen",
               statusKey[] = "FileStatus", failureKey[] = "FileFailure";

constexpr int mostKept = 200;

PropertyList& store() {
    return PropertyList::at(UploadRecord::storePath());
}

void tell() {
    MainThread::post(qApp, [] { NotificationCenter::defaultCenter().post(UploadRecord::uploadChangedNotice); });
}

void update(const std::function<bool(const QVariantMap&)>& which, const QVariantMap& values) {
    // In any other state the list is left as it is and the new values are dropped.
    if (store().state() != PropertyList::State::good) return;
    store().changeList([&](QVariantList& records) {
        for (QVariant& one : records) {
            QVariantMap record = one.toMap();
            if (!which(record)) continue;
            // The given keys replace those of the record and its other keys stay, so a failed
            // upload keeps its name and length.
            record.insert(values);
            one = record;
        }
    });
}

void updateAt(const QString& path, const QVariantMap& values) {
    update([&](const QVariantMap& record) { return record.value(pathKey) == path; }, values);
    tell();
}

}  // namespace

void UploadRecord::uploadBegan(const QString& name, const QString& localPath, qint64 expectedSize) {
    const QVariantMap record{
        {nameKey, name}, {pathKey, localPath}, {lengthKey, expectedSize}, {statusKey, qint64(receiving)}};
    // A new try takes the place of a stopped one with the same name. Only the folders of the two
    // paths are compared, as the local file names may differ from try to try.
    const auto isEarlierTry = [&](const QVariant& one) {
        const QVariantMap earlier = one.toMap();
        return earlier[nameKey] == name && earlier[statusKey].toInt() == stopped &&
               QFileInfo(earlier[pathKey].toString()).path() == QFileInfo(localPath).path();
    };
    // Each upload writes all of them, and somebody may send a whole collection of songs.
    const auto isOver = [](const QVariant& one) {
        const QVariantMap upload = one.toMap();
        const bool hasItsName = !upload[pathKey].toString().section(u'/', -1).startsWith(u'.');
        return hasItsName || upload[statusKey].toInt() != receiving;
    };
    store().changeList([&](QVariantList& records) {
        records.removeIf(isEarlierTry);
        // The oldest upload that is over makes room for the new one. If all 200 are still
        // receiving under dotted names, none is erased and the list grows past the limit.
        if (records.size() >= mostKept) {
            const auto oldest = std::find_if(records.cbegin(), records.cend(), isOver);
            if (oldest != records.cend()) records.erase(oldest);
        }
        records.append(record);
    });
    tell();
}

void UploadRecord::arrived(const QString& localPath, const QString& finalPath, qint64 length) {
    // From here on the entry is found by its final path only. The length also replaces an expected
    // size that was unknown until now.
    updateAt(localPath, {{pathKey, finalPath}, {lengthKey, length}});
}

void UploadRecord::failed(const QString& localPath, const QString& failure) {
    updateAt(localPath, {{statusKey, qint64(stopped)}, {failureKey, failure}});
}

QString UploadRecord::storePath() {
    return LibraryFiles::storeFile(".WIFIUpload.plist");
}

QList<UploadRecord> UploadRecord::all() {
    QList<UploadRecord> records;
    for (const QVariant& one : store().list()) {
        const QVariantMap record = one.toMap();
        records.append({record[nameKey].toString(), record[pathKey].toString(), record[lengthKey].toLongLong(),
                        record[statusKey].toInt(), record[failureKey].toString()});
    }
    return records;
}

void UploadRecord::stopAll() {
    update([](const QVariantMap& record) { return record.value(statusKey).toInt() != completed; },
           {{statusKey, qint64(stopped)}});
}

void UploadRecord::removeAll() {
    store().removeFile();
}
