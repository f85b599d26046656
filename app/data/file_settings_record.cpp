#include "app/data/file_settings_record.h"

#include <QFileInfo>
#include <QStringList>
#include <thread>

#include "app/data/kavendor_utility.h"
#include "platform/foundation/property_list.h"

FileSettingsRecord FileSettingsRecord::defaultsFor(const QString& path) {
    FileSettingsRecord record;
    record.fields.fill("0");
    record[cacheSize] = path.endsWith(".mp4", Qt::CaseInsensitive) ? "0" : "2";
    record[useMultipleThreads] = std::thread::hardware_concurrency() >= 2 ? "1" : "0";
    record[versionNum] = "4";
    return record;
}

QString FileSettingsRecord::keyOf(const QString& path, quint64 size) {
    return QFileInfo(path).fileName().replace(' ', "Quendar%20") + '_' + QString::number(size);
}

QString FileSettingsRecord::storePath() {
    return KavendorUtility::newConfigFilePath(".FileSettings.plist");
}

std::optional<FileSettingsRecord> FileSettingsRecord::parse(const QString& text) {
    const QStringList parts = text.split(':');
    if (parts.size() < 12) return {};
    FileSettingsRecord record;
    record.fields.fill("0");
    record.stored = parts.size() < count ? 12 : count;
    for (int i = 0; i < record.stored; ++i) record.fields[i] = parts[i];
    return record;
}

QString FileSettingsRecord::toText() const {
    return QStringList(fields.begin(), fields.end()).join(':');
}

std::optional<FileSettingsRecord> FileSettingsRecord::load(const QString& key) {
    return parse(PropertyList::at(storePath()).value(key).toString());
}

bool FileSettingsRecord::change(const QString& key, const std::function<void(FileSettingsRecord&)>& change,
                                const std::optional<FileSettingsRecord>& fresh) {
    return PropertyList::at(storePath()).changeMap([&](QVariantMap& records) {
        std::optional<FileSettingsRecord> record = parse(records.value(key).toString());
        if (!record) record = fresh;
        if (!record) return;
        change(*record);
        records[key] = record->toText();
    });
}
