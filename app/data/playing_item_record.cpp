#include "app/data/playing_item_record.h"

#include <algorithm>

#include "app/data/library_files.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

PropertyList& records() {
    return PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
}

}  // namespace

PlayingItemRecord& PlayingItemRecord::current() {
    static PlayingItemRecord& helper = *new PlayingItemRecord;
    return helper;
}

void PlayingItemRecord::setUrl(const QString& url) {
    const std::lock_guard lock(mutex_);
    url_ = url;
}

QString PlayingItemRecord::url() const {
    const std::lock_guard lock(mutex_);
    return url_;
}

bool PlayingItemRecord::isLocalFile() const {
    return Paths::isLocal(url()) || isFromDeviceLibrary();
}

bool PlayingItemRecord::isFromDeviceLibrary() const {
    return url().startsWith(QLatin1StringView("ipod-library://"));
}

QVariant PlayingItemRecord::storedValue(const QString& key) const {
    const QString item = LibraryFiles::recordKey(url());
    for (const QVariant& record : records().list()) {
        if (record.toMap().value("FilePath") == item) return record.toMap().value(key);
    }
    return {};
}

bool PlayingItemRecord::storeValue(const QVariant& value, const QString& key) {
    if (!isLocalFile()) return false;
    const QString item = LibraryFiles::recordKey(url());
    return records().changeList([&](QVariantList& all) {
        auto record = std::find_if(all.begin(), all.end(),
                                   [&](const QVariant& one) { return one.toMap().value("FilePath") == item; });
        if (record == all.end()) record = all.insert(all.end(), QVariantMap{{"FilePath", item}});
        QVariantMap changed = record->toMap();
        changed.insert(key, value);  // the store leaves out invalid values
        *record = changed;
    });
}
