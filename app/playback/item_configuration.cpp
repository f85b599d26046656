#include "app/playback/item_configuration.h"

#include <QFileInfo>
#include <algorithm>
#include <cmath>
#include <thread>

#include "app/data/arriving_files.h"
#include "app/data/file_kinds.h"
#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/named_colors.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/playback/subtitles/subtitle_files.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/paths.h"

namespace {

constexpr int kilobytes = 1024;

void useThreads(load_record_t& load, bool several) {
    const bool possible = std::thread::hardware_concurrency() >= 2;
    load.one_decoder_thread = several && possible ? 2 : 1;
}

void skipDecoding(load_record_t& load, bool loopFilter, bool frames) {
    if (loopFilter) load.skip_loop_filter = "all";
    if (frames) load.skip_frames = "nonref";
    load.decodes_roughly = loopFilter || frames;
}

void applyFileSettings(const FileSettingsRecord& record, ItemConfiguration& configuration) {
    load_record_t& load = configuration.load;
    configuration.fileSettings = record;
    configuration.subtitleEncoding = record[FileSettingsRecord::encodingMethod];
    if (record.isOn(FileSettingsRecord::maxVolume)) configuration.boostsSound = true;
    skipDecoding(load, record.isOn(FileSettingsRecord::skipsLoopFilter), record.isOn(FileSettingsRecord::skipsFrames));
    load.skips_for_width = record[FileSettingsRecord::imageWidth].toInt();
    load.skips_for_height = record[FileSettingsRecord::imageHeight].toInt();
    configuration.skipsDecoding = load.decodes_roughly;
    const QString cache = record[FileSettingsRecord::cacheSize];
    if (!cache.isEmpty() && cache.toInt() >= 0) load.stream_cache_size = cache.toInt() * kilobytes;
    if (!record[FileSettingsRecord::useMultipleThreads].isEmpty()) {
        load.has_fixed_threads = true;
        useThreads(load, record.wantsThreads());
    }
    load.is_mirrored = record.isOn(FileSettingsRecord::mirrorSet);
    load.is_flipped = record.isOn(FileSettingsRecord::flipSet);
}

// Probably. A large archive beside a film rather is the one that the film came in.
bool holdsSubtitles(const QString& archive) {
    return DiskNames::isSurely(DiskNames::Kind::file, archive) && DiskNames::sizeOf(archive).untilKnown(0) < 32 << 20;
}

void configureLocal(const QString& url, ItemConfiguration& configuration) {
    load_record_t& load = configuration.load;
    const QString path = Paths::fromUrl(url);
    const QList<FilmSubtitle>& subtitles = configuration.subtitles = subtitlesBeside(path);
    std::ranges::copy_if(subtitles, std::back_inserter(configuration.drawnSubtitles), isVobSub, &FilmSubtitle::file);
    if (const QString base = path.section('.', 0, -2); subtitles.isEmpty() && holdsSubtitles(base + ".rar"))
        load.vobsub_name = DiskNames::pathOnDisk(base + ".rar").chopped(qstrlen(".rar")).toStdString();
    const bool hasDrawn = !configuration.drawnSubtitles.isEmpty() || !load.vobsub_name.empty();
    configuration.hasOnlyDrawnSubtitles =
        hasDrawn && std::ranges::none_of(subtitles, isSurelyText, &FilmSubtitle::file);

    const auto recordKey = configuration.recordKey = std::make_shared<PresentKey>(LibraryFiles::recordKey(path));
    load.still_arrives = [recordKey] { return ArrivingFiles::hold(recordKey->get()); };
    load.lacks_rest = [recordKey] { return ArrivingFiles::lackRest(recordKey->get()); };
    load.file_size = DiskNames::sizeOf(path).untilKnown(0);
    configuration.file = load.lacks_rest() ? 0 : DiskNames::identityOf(path);
    const QString key = FileSettingsRecord::keyOf(path, load.file_size);
    load.settings_key = key.toStdString();
    useThreads(load, true);
    if (const auto record = FileSettingsRecord::load(key)) applyFileSettings(*record, configuration);
}

void configureRemote(ItemConfiguration& configuration) {
    using SettingsStore::isOn, SettingsStore::number, SettingsStore::text;  // rather than others in this room
    load_record_t& load = configuration.load;
    load.has_fixed_threads = true;
    load.stream_cache_size = number("CacheSizeKey") * kilobytes;
    useThreads(load, isOn("VideoMultiThread"));
    skipDecoding(load, isOn("VideoSkipLoopfilter"), isOn("VideoSkipFrame"));
    configuration.useFFmpeg = isOn("FFmpegPluginOn");
    configuration.rtspOverUdp = text("RtspProtocolKey") == "Use RTP over RTSP(UDP)";
    configuration.mmsOverHttp = text("MMSProtocolKey") == "Use HTTP";
    load.rtsp_over_tcp = !configuration.rtspOverUdp;
    load.mms_over_http = configuration.mmsOverHttp;
    if (!isOn("AutoDemuxerOnOffKey")) load.demuxer_name = "lavf";
    configuration.boostsSound = isOn("MaxVolumeKey");
    load.is_mirrored = isOn("FlipHorKey");
    load.is_flipped = isOn("FlipVerKey");
}

// A few seconds early, so that the thread is found again.
int startBefore(int seconds) {
    return seconds > 3 ? seconds - 3 : seconds;
}

// One that has got the name of a film that is gone. The same film may have been copied, or got a title or a cover.
bool isOfAnotherFilm(const ResumeRecord& record, const ItemConfiguration& configuration) {
    const bool isSameFile = !record.file || !configuration.file || record.file == configuration.file;
    const qint64 before = record.size, now = qint64(configuration.load.file_size);
    return !isSameFile && before > 0 && now > 0 && std::abs(now - before) > before / 500;
}

void configureStart(const QString& url, ItemConfiguration& configuration) {
    const auto record = ResumeRecords::find(url);
    if (record) {
        configuration.balance = record->balance;
        configuration.tracks = {record->sound, record->subtitles};
    }
    if (SettingsStore::isOn("VideoStartPlace")) return;
    const bool isSong = FileKinds::isMusicName(url);  // without leader and trailer
    if (record && !isOfAnotherFilm(*record, configuration)) {
        configuration.shownSubtitleDelay = record->shownSubtitleDelay;
        // Whoever has left it in its trailer has seen it.
        const double rest = record->end > 0 ? double(record->end - record->position) : INFINITY;
        if (rest > 0) configuration.left = double(record->position);
        if (record->position >= 4 && rest > longestTrailer(isSong)) {
            configuration.load.start = record->position - 3;
            return;
        }
    }
    configuration.skipsBeginning = !isSong && SettingsStore::isOn("VideoSkipBeginning");
    if (configuration.skipsBeginning)
        configuration.load.start = startBefore(std::max(0, SettingsStore::number("VideoSkipBeginningTime")));
}

}  // namespace

double skippedEnding() {
    return SettingsStore::isOn("VideoSkipEnding") ? std::max(0, SettingsStore::number("VideoSkipEndingTime")) : 0;
}

double longestTrailer(bool isSong) {
    return std::max(5.0, isSong ? 0 : skippedEnding());
}

ItemConfiguration configurationOf(const QString& url, bool local) {
    ItemConfiguration configuration;
    load_record_t& load = configuration.load;
    load.stream_cache_size = url.endsWith(".mp4", Qt::CaseInsensitive) ? 0 : 2 * kilobytes;
    load.stream_cache_min_percent = 50;
    for (const QByteArray& folder : FolderLocks().onDisk()) load.closed_folders.push_back(folder.toStdString());
    if (Paths::isLocal(url))
        configureLocal(url, configuration);
    else if (!local)
        configureRemote(configuration);

    configuration.subtitleColor = colourNamed(SettingsStore::text("SubtitleColor"));
    configuration.subtitleBorderColor = colourNamed(SettingsStore::text("SubtitleBorderColor"), Qt::black);
    configureStart(url, configuration);
    return configuration;
}

void ItemConfiguration::choose(const TrackChoice& wanted) {
    tracks = wanted;
    if (drawnSubtitles.isEmpty()) return;
    const QString& set = drawnSubtitles[wanted.fileAmong(drawnSubtitles)].file;
    load.vobsub_name = DiskNames::pathOnDisk(set).chopped(qstrlen(".sub")).toStdString();
}

void keepOnlySound(ItemConfiguration& configuration, bool hybrid) {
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
        return QString(url).replace("mms://", configuration.mmsOverHttp ? "ffmpeg://mmsh://" : "ffmpeg://mmst://");
    if (url.startsWith("rtp://") || url.startsWith("rtmp://"))
        return "ffmpeg://" + url + (configuration.rtspOverUdp ? "" : "?tcp");
    return url;
}
