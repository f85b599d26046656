#include "app/playback/item_configuration.h"

#include <QFileInfo>
#include <algorithm>
#include <cmath>
#include <thread>

#include "app/data/file_settings_record.h"
#include "app/data/kavendor_utility.h"
#include "app/data/named_colors.h"
#include "app/data/passcodes.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/playback/subtitles/subtitle_files.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/paths.h"

namespace {

constexpr int kilobytes = 1024;

void useThreads(load_record_t& load, bool several) {
    const bool possible = std::thread::hardware_concurrency() >= 2;
    load.fix_thread_bug = several && possible ? 2 : 1;
}

void skipDecoding(load_record_t& load, bool loopFilter, bool frames) {
    if (loopFilter) load.lavc_param_skip_loop_filter_str = "all";
    if (frames) load.lavc_param_skip_frame_str = "nonref";
    load.lavc_param_fast = loopFilter || frames;
}

void applyFileSettings(const FileSettingsRecord& record, ItemConfiguration& configuration) {
    load_record_t& load = configuration.load;
    configuration.subtitleEncoding = record[FileSettingsRecord::encodingMethod];
    if (record.isOn(FileSettingsRecord::maxVolume)) configuration.maxmizeVolume = true;
    skipDecoding(load, record.isOn(FileSettingsRecord::useSkiploopfilter),
                 record.isOn(FileSettingsRecord::useSkipframe));
    load.skips_for_width = record[FileSettingsRecord::imageWidth].toInt();
    load.skips_for_height = record[FileSettingsRecord::imageHeight].toInt();
    configuration.skipsDecoding = load.lavc_param_fast;
    const QString cache = record[FileSettingsRecord::cacheSize];
    if (!cache.isEmpty() && cache.toInt() >= 0) load.stream_cache_size = cache.toInt() * kilobytes;
    if (!record[FileSettingsRecord::useMultipleThreads].isEmpty()) {
        load.has_threadcount_saved = true;
        useThreads(load, record.wantsThreads());
    }
    load.mirrorSetting = record.isOn(FileSettingsRecord::mirrorSet);
    load.flipSetting = record.isOn(FileSettingsRecord::flipSet);
}

// Probably. A large archive beside a film rather is the one that the film came in.
bool holdsSubtitles(const QString& archive) {
    return DiskNames::kindOf(archive) == DiskNames::Kind::file && DiskNames::sizeOf(archive) < 32 << 20;
}

void configureLocal(const QString& url, ItemConfiguration& configuration) {
    load_record_t& load = configuration.load;
    const QString path = Paths::fromUrl(url);
    const QFileInfo subtitle(getSubFromMoviePath(path));
    if (isVobSub(subtitle.filePath()))
        load.vobsub_name = DiskNames::pathOnDisk(subtitle.filePath()).chopped(qstrlen(".sub")).toStdString();
    else if (const QString base = path.section('.', 0, -2);
             subtitle.filePath().isEmpty() && holdsSubtitles(base + ".rar"))
        load.vobsub_name = DiskNames::pathOnDisk(base + ".rar").chopped(qstrlen(".rar")).toStdString();

    load.my_actual_filesize = DiskNames::sizeOf(path);
    const QString key = FileSettingsRecord::keyOf(path, load.my_actual_filesize);
    load.my_file_name_as_key = key.toStdString();
    useThreads(load, true);
    if (const auto record = FileSettingsRecord::load(key)) applyFileSettings(*record, configuration);
}

void configureRemote(ItemConfiguration& configuration) {
    using SettingsStore::isOn, SettingsStore::number, SettingsStore::text;  // rather than others in this room
    load_record_t& load = configuration.load;
    load.has_threadcount_saved = true;
    load.stream_cache_size = number("CacheSizeKey") * kilobytes;
    useThreads(load, isOn("VideoMultiThread"));
    skipDecoding(load, isOn("VideoSkipLoopfilter"), isOn("VideoSkipFrame"));
    configuration.useFFmpeg = isOn("FFmpegPluginOn");
    configuration.transferTypeForRtsp = text("RtspProtocolKey") == "Use RTP over RTSP(UDP)";
    configuration.transferTypeForMMS = text("MMSProtocolKey") == "Use HTTP";
    load.rtsp_over_tcp = !configuration.transferTypeForRtsp;
    load.mms_over_http = configuration.transferTypeForMMS;
    if (!isOn("AutoDemuxerOnOffKey")) load.demuxer_name = "lavf";
    configuration.maxmizeVolume = isOn("MaxVolumeKey");
    load.mirrorSetting = isOn("FlipHorKey");
    load.flipSetting = isOn("FlipVerKey");
}

// A few seconds early, so that the thread is found again.
int startBefore(int seconds) {
    return seconds > 3 ? seconds - 3 : seconds;
}

void configureStart(const QString& url, ItemConfiguration& configuration) {
    if (SettingsStore::isOn("VideoStartPlace")) return;
    if (const auto record = ResumeRecords::find(url)) {
        configuration.mySubDelay = record->mySubDelay;
        // Whoever has left it in its trailer has seen it.
        const double rest = record->end > 0 ? double(record->end - record->position) : INFINITY;
        if (record->position >= 4 && rest > std::max(5.0, KavendorUtility::isMusicType(url) ? 0 : skippedEnding())) {
            configuration.load.seek_to_sec = record->position - 3;
            return;
        }
    }
    configuration.skipsBeginning = SettingsStore::isOn("VideoSkipBeginning") && !KavendorUtility::isMusicType(url);
    if (configuration.skipsBeginning)
        configuration.load.seek_to_sec = startBefore(std::max(0, SettingsStore::number("VideoSkipBeginningTime")));
}

}  // namespace

double skippedEnding() {
    return SettingsStore::isOn("VideoSkipEnding") ? std::max(0, SettingsStore::number("VideoSkipEndingTime")) : 0;
}

ItemConfiguration LoadConfiguration(const QString& url, bool local) {
    ItemConfiguration configuration;
    load_record_t& load = configuration.load;
    load.stream_cache_size = url.endsWith(".mp4", Qt::CaseInsensitive) ? 0 : 2 * kilobytes;
    load.stream_cache_min_percent = 50;
    for (const QString& folder : Passcodes::guardedPlaces())
        load.closed_folders.push_back(DiskNames::pathOnDisk(folder).toStdString());
    if (Paths::isLocal(url))
        configureLocal(url, configuration);
    else if (!local)
        configureRemote(configuration);

    configuration.subtitleColor = getColorInUIColor(SettingsStore::text("SubtitleColor"));
    configuration.subtitleBorderColor = getColorInUIColor(SettingsStore::text("SubtitleBorderColor"), Qt::black);
    configureStart(url, configuration);
    return configuration;
}

void LoadConfigurationOnlyAudio(ItemConfiguration& configuration, bool hybrid) {
    load_record_t& load = configuration.load;
    load.only_play_audio = true;
    load.demuxer_name.clear();  // the readers of our own know the places in recordings that FFmpeg gets lost in
    load.vobsub_name.clear();
    if (!hybrid || load.stream_cache_size >= 10 * kilobytes) return;
    // The converter keeps the disk busy.
    load.stream_cache_size = (std::thread::hardware_concurrency() >= 2 ? 10 : 40) * kilobytes;
    load.stream_cache_min_percent = 50;
    load.stream_cache_seek_min_percent = 10;
}

QString engineAddress(const QString& url, const ItemConfiguration& configuration) {
    if (!configuration.useFFmpeg) return url;
    if (url.startsWith("http://") || url.startsWith("applehttp://")) return "ffmpeg://" + url;
    if (url.startsWith("mms://"))
        return QString(url).replace("mms://",
                                    configuration.transferTypeForMMS ? "ffmpeg://mmsh://" : "ffmpeg://mmst://");
    if (url.startsWith("rtp://") || url.startsWith("rtmp://"))
        return "ffmpeg://" + url + (configuration.transferTypeForRtsp ? "" : "?tcp");
    return url;
}
