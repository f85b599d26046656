#include "app/data/file_settings_record.h"

#include <QFileInfo>
#include <QStringList>
#include <algorithm>
#include <thread>

#include "app/data/library_files.h"
#include "platform/foundation/property_list.h"

namespace {

constexpr const char* mpeg4Tags[] = {
    "XVID", "MPEG4", "DX50", "MP4V", "FMP4", "DIV1", "MP4S", "M4S2", "XVIX", "BLZ0", "UMP4", "RMP4", "3IV2", "DXGM",
    "SEDG", "SMP4",  "VIDM", "M4CC", "HDX4", "FVFW", "FFDS", "DCOD", "MVXM", "EM4A", "PM4V", "M4T3", "DMK2", "DIGI",
    "INMC", "EPHV",  "SN40", "WAWV", "ULDX", "VSPX", "SIPP", "DREX", "DM4V", "LMP4", "DP02", "QMP4", "HV60",
};

}  // namespace

FileSettingsRecord FileSettingsRecord::defaultsFor(const QString& path) {
    FileSettingsRecord record;
    record.fields.fill("0");
    record[cacheSize] = path.endsWith(".mp4", Qt::CaseInsensitive) ? "0" : "2";
    record[useMultipleThreads] = std::thread::hardware_concurrency() >= 2 ? "1" : "0";
    record[versionNum] = "4";
    return record;
}

// One thread was chosen for large MPEG-4 films before it was clear that they need two.
bool FileSettingsRecord::wantsThreads() const {
    const QString version = fields[versionNum], tag = fields[videoFourcc].toUpper();
    const bool isOld = version == "0" || version == "1" || version == "2";
    const bool isLarge = fields[imageWidth].toInt() * fields[imageHeight].toInt() > 840000;
    return fields[useMultipleThreads] == "1" ||
           (isOld && isLarge && std::ranges::any_of(mpeg4Tags, [&](const char* one) { return tag == one; }));
}

QString FileSettingsRecord::keyOf(const QString& path, quint64 size) {
    return QFileInfo(path).fileName().replace(' ', "Quendar%20") + '_' + QString::number(size);
}

QString FileSettingsRecord::storePath() {
    return LibraryFiles::storeFile(".FileSettings.plist");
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

void FileSettingsRecord::remember(const QString& key, const QString& video, const QString& audio, QSize picture) {
    const auto describe = [&](FileSettingsRecord& record) {
        record[useMultipleThreads] = record.wantsThreads() ? "1" : "0";
        if (!audio.isEmpty()) record[audioFourcc] = audio;
        if (!video.isEmpty()) {
            const QSize before(record[imageWidth].toInt(), record[imageHeight].toInt());
            // They were chosen for another film that had the same name and length.
            if (!before.isEmpty() && before != picture) record[skipsLoopFilter] = record[skipsFrames] = "0";
            record[videoFourcc] = video;
            record[imageWidth] = QString::number(picture.width());
            record[imageHeight] = QString::number(picture.height());
        }
        record[versionNum] = "4";
        for (const Field field : {usePlugin, reserved3, reserved4, reserved5}) record[field] = "0";
    };
    change(key, describe, defaultsFor(key.section('_', 0, -2)));
}
