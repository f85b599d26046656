/*
 * Keeps the stored records in step with files and folders that have moved or gone. Both entry
 * points turn their paths into record keys and run one KeyChange over the folder locks, the list
 * of what is playing and the recently played list. Only the move of a single file goes on to the
 * per-file settings, whose keys also depend on the file's size.
 */
#include "app/library/path_records.h"

#include <QFileInfo>
#include <optional>

#include "app/player/file_settings_record.h"
#include "app/shell/kavendor_utility.h"
#include "platform/foundation/property_list.h"

namespace {

// The new key of a record after a move; the same one if it isn't concerned, none if its file is gone.
class KeyChange {
  public:
    KeyChange(const QString& from, const QString& to) : from_(from), to_(to) {}

    std::optional<QString> operator()(const QString& key) const {
        // The slash keeps neighbours out: a move from "/Films" to "/Kino" turns "/Films/a.mkv"
        // into "/Kino/a.mkv" but leaves "/Films2/a.mkv" alone.
        if (key != from_ && !key.startsWith(from_ + u'/')) return key;
        if (to_.isEmpty()) return std::nullopt;
        return to_ + key.mid(from_.size());
    }

  private:
    QString from_, to_;
};

void changeList(const QString& path, const QString& field, const KeyChange& change) {
    PropertyList::at(path).changeList([&](QVariantList& records) {
        QVariantList kept;
        for (const QVariant& one : records) {
            QVariantMap record = one.toMap();
            const std::optional<QString> key = change(record.value(field).toString());
            if (!key) continue;
            // A record that lacks the field isn't given an empty one.
            if (record.contains(field)) record.insert(field, *key);
            kept.append(record);
        }
        records = kept;
    });
}

void change(const KeyChange& change) {
    if (PropertyList& locks = PropertyList::at(KavendorUtility::folderPwdConfigPath());
        locks.state() == PropertyList::State::good) {
        locks.changeMap([&](QVariantMap& folders) {
            QVariantMap kept;
            for (auto folder = folders.begin(); folder != folders.end(); ++folder) {
                if (const std::optional<QString> key = change(folder.key())) kept.insert(*key, *folder);
            }
            folders = kept;
        });
    }
    const QString playing = KavendorUtility::newConfigFilePath(".Playing.plist");
    if (QFileInfo::exists(playing)) changeList(playing, "FilePath", change);
    const QString recent = KavendorUtility::recentPlayedFilePath();
    if (QFileInfo::exists(recent)) changeList(recent, "RecentPlayedUrl", change);
}

}  // namespace

namespace PathRecords {

void follow(const QString& from, const QString& to) {
    change({KavendorUtility::recordKey(from), KavendorUtility::recordKey(to)});

    // The move must already be done: type and size are read at the new place. The size serves for
    // the old key too, because a move doesn't change it.
    const QFileInfo file(to);
    const QString store = FileSettingsRecord::storePath();
    if (!file.isFile() || !QFileInfo::exists(store)) return;
    const QString oldKey = FileSettingsRecord::keyOf(from, quint64(file.size()));
    const QString newKey = FileSettingsRecord::keyOf(to, quint64(file.size()));
    if (oldKey == newKey) return;
    PropertyList::at(store).changeMap([&](QVariantMap& records) {
        if (records.contains(oldKey)) records.insert(newKey, records.take(oldKey));
    });
}

void forget(const QString& path) {
    // An empty target makes KeyChange answer with no key, which drops the record.
    change({KavendorUtility::recordKey(path), {}});
}

}  // namespace PathRecords
