/*
 * Keeps the address of what is playing and the values remembered for it in a store of its own.
 * That store is a list of maps, each known by the item's recordKey under "FilePath". Reading and
 * writing both go by the current address, so setUrl has to come first. The mutex guards the
 * address alone, and url() hands out a copy.
 */
#include "app/data/kv_player_helper.h"

#include <algorithm>

#include "app/data/kavendor_utility.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"

namespace {

PropertyList& records() {
    return PropertyList::at(KavendorUtility::newConfigFilePath(".Playing.plist"));
}

}  // namespace

KVPlayerHelper& KVPlayerHelper::getPlayingHelper() {
    // It is never deleted, so the reference stays good until the process ends.
    static KVPlayerHelper& helper = *new KVPlayerHelper;
    return helper;
}

void KVPlayerHelper::setUrl(const QString& url) {
    const std::lock_guard lock(mutex_);
    url_ = url;
}

QString KVPlayerHelper::url() const {
    const std::lock_guard lock(mutex_);
    return url_;
}

bool KVPlayerHelper::isLocalFile() const {
    return Paths::isLocal(url()) || isiPodFile();
}

bool KVPlayerHelper::isiPodFile() const {
    return url().startsWith(QLatin1StringView("ipod-library://"));
}

QVariant KVPlayerHelper::getPlayingSettingsValueForKey(const QString& key) const {
    const QString item = KavendorUtility::recordKey(url());
    for (const QVariant& record : records().list()) {
        if (record.toMap().value("FilePath") == item) return record.toMap().value(key);
    }
    // An invalid value stands both for an item without a record and for a record without this key.
    return {};
}

bool KVPlayerHelper::setPlayingSettingsValue(const QVariant& value, const QString& key) {
    if (!isLocalFile()) return false;
    const QString item = KavendorUtility::recordKey(url());
    return records().changeList([&](QVariantList& all) {
        auto record = std::find_if(all.begin(), all.end(),
                                   [&](const QVariant& one) { return one.toMap().value("FilePath") == item; });
        // Inserting may move the list's contents, so the iterator is taken anew from what insert
        // returns.
        if (record == all.end()) record = all.insert(all.end(), QVariantMap{{"FilePath", item}});
        // This map is a copy, so the edit counts only once it is assigned back to the record.
        QVariantMap changed = record->toMap();
        changed.insert(key, value);  // the store leaves out invalid values
        *record = changed;
    });
}
