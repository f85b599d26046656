#include "app/data/settings_store.h"

#include <QCoreApplication>
#include <algorithm>
#include <thread>

#include "app/data/library_files.h"
#include "platform/foundation/address.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"

namespace {

// When the file gets a key.
enum class Kept {
    always,   // in every store
    fresh,    // in new ones only
    whenSet,  // once the user has chosen
};

struct Setting {
    const char* key;
    const char* value;
    Kept kept = Kept::always;
};

constexpr Setting settings[] = {
    {"BrowserStartPage", "about:blank"},
    {"BrowserDownloadPath", "/"},
    {"FTPEncodingKey", "Unicode (UTF-8)"},
    {"VideoAspectRadio", "default"},
    {"CacheSizeKey", "20"},
    {"VideoMultiThread", "1"},  // "0" with one processor
    {"QuickTimePluginOn", "0"},
    {"FFmpegPluginOn", "0"},
    {"AutoDemuxerOnOffKey", "0"},
    {"MaxVolumeKey", "0"},
    {"FlipHorKey", "0"},
    {"FlipVerKey", "0"},
    {"BackupOn", "0"},
    {"AudioStreamIndex", "-1"},
    {"SubtitleStreamIndex", "-1"},
    {"SRTEncodingMethod", "Auto Detect"},
    {"VideoStartPlace", "0"},
    {"PauseBackground", "0"},
    {"kSettingsTVOutKey", "1"},
    {"kSettingsTVOutResKey", "0x0"},
    {"PhotoSlideTime", "2"},  // a number
    {"SeekInterval", "10 SEC"},
    {"SeekGestureSelect", "Slide Seek"},
    {"PauseOfGesture", "1"},
    {"HardwareDecoding", "1"},
    {"HybridDecoding", "1"},
    {"MinSizeForPreview", "8"},
    {"DeletePreviewFile", "1"},
    {"SimpleUI", "0"},
    {"PasswordOn", "0"},
    {"FolderPasswordOn", "0"},
    {"SubtitleColor", "White"},
    {"SubtitleBorderColor", "Black"},
    {"RtspProtocolKey", "Use RTP over RTSP(TCP)"},
    {"MMSProtocolKey", "Use TCP"},
    {"VideoSkipFrame", "0", Kept::fresh},
    {"VideoSkipLoopfilter", "0", Kept::fresh},
    {"FTPPassive", "1", Kept::fresh},
    {"DownloadPath", "/", Kept::fresh},
    {"AutoDiscover", "1", Kept::whenSet},
    {"WDWiFiStorageDefaultAddress", "192.168.60.1", Kept::whenSet},
    {"FtpMode", "0", Kept::whenSet},
    {"TransferHelpAddress", "", Kept::whenSet},              // where the Wi-Fi transfer page links to for help
    {"CastReceiverApplication", "CC1AD845", Kept::whenSet},  // the player that every receiver has
    {"SharedLinkAddress", "", Kept::whenSet},                // goes with a shared picture
    {"BrowserSearchAddress", "", Kept::whenSet},             // takes the terms as "q"
    {"BrowserReachabilityHost", "", Kept::whenSet},          // this and the next two: see DownloadPermission
    {"BrowserLocalCheckPage", "", Kept::whenSet},
    {"BrowserInternalCheckPage", "", Kept::whenSet},
    {"DropboxAppKey", "", Kept::whenSet},
    {"DropboxServer", "", Kept::whenSet},  // in place of Dropbox's own
    {"VideoSkipBeginning", "0", Kept::whenSet},
    {"VideoSkipEnding", "0", Kept::whenSet},
    {"VideoSkipBeginningTime", "", Kept::whenSet},
    {"VideoSkipEndingTime", "", Kept::whenSet},
    {"ThemeNewStyleColor", "", Kept::whenSet},
    {"PasswordKey", "", Kept::whenSet},
    {"FolderPasswordKey", "", Kept::whenSet},
    {"FtpServerPassword", "", Kept::whenSet},
    {"BrowserFileHostA", "", Kept::whenSet},
    {"BrowserFileHostB", "", Kept::whenSet},
    {"BrowserFileHostC", "", Kept::whenSet},
    {"BrowserFileHostCWeb", "", Kept::whenSet},
    {"BrowserFileHostD", "", Kept::whenSet},
    {"BrowserFileHostDDownload", "", Kept::whenSet},
};

QVariant defaultOf(const Setting& setting) {
    const QLatin1StringView key(setting.key);
    if (key == QLatin1StringView("VideoMultiThread")) return std::thread::hardware_concurrency() >= 2 ? "1" : "0";
    if (key == QLatin1StringView("PhotoSlideTime")) return 2;
    return QString::fromLatin1(setting.value);
}

bool store(const QString& key, const QVariant& value) {
    if (key == u"FtpMode")  // the store has this setting under two names
        return SettingsStore::file().setValues({{key, value}, {"FTPPassive", value.toInt() == 1 ? "0" : "1"}});
    return SettingsStore::file().setValue(
        key, value.typeId() == QMetaType::QString ? withoutPassword(value.toString()) : value);
}

}  // namespace

namespace SettingsStore {

PropertyList& file() {
    return PropertyList::at(LibraryFiles::settingsFile());
}

void complete() {
    file().changeMap([](QVariantMap& map) {
        const bool fresh = map.isEmpty();
        for (const Setting& setting : settings) {
            if (setting.kept == Kept::whenSet || (setting.kept == Kept::fresh && !fresh)) continue;
            const QString key = QString::fromLatin1(setting.key);
            if (!map.contains(key)) map.insert(key, defaultOf(setting));
        }
        if (!map.contains("FtpMode") && map.value("FTPPassive").toString() == u"0") map.insert("FtpMode", "1");
    });
}

QVariant value(const QString& key) {
    const auto* setting = std::find_if(std::begin(settings), std::end(settings),
                                       [&](const Setting& one) { return key == QLatin1StringView(one.key); });
    Q_ASSERT_X(setting != std::end(settings), qPrintable(key), "no such setting");
    if (const QVariant stored = file().value(key); stored.isValid()) return stored;
    return setting == std::end(settings) ? QVariant() : defaultOf(*setting);
}

QString text(const QString& key) {
    return value(key).toString();
}
int number(const QString& key) {
    return value(key).toInt();
}
bool isOn(const QString& key) {
    return number(key) == 1;
}

bool set(const QString& key, const QVariant& value) {
    if (!store(key, value)) return false;
    MainThread::post(qApp, [key] { NotificationCenter::defaultCenter().post(noticeOf(key)); });
    return true;
}
bool setOn(const QString& key, bool on) {
    return set(key, QString(on ? "1" : "0"));
}

QString noticeOf(const QString& key) {
    return "SettingChanged " + key;
}

}  // namespace SettingsStore
