#include "app/playback/play_session.h"

#include <QCoreApplication>
#include <QTimer>
#include <QUrl>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <span>

#include "app/convert/background_conversion.h"
#include "app/convert/conversion.h"
#include "app/data/arriving_files.h"
#include "app/data/device_songs.h"
#include "app/data/file_kinds.h"
#include "app/data/file_settings_record.h"
#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "app/playback/player_log.h"
#include "app/playback/preview_follower.h"
#include "app/playback/series_tracks.h"
#include "app/playback/ways/engine_needs.h"
#include "app/playback/ways/system_player_parts.h"
#include "app/shell/network_activity.h"
#include "app/shell/shared_state.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/freed_memory.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"
#include "platform/media/library/media_address.h"
#include "platform/net/network_changes.h"

Q_LOGGING_CATEGORY(playerLog, "vesmira.player", QtWarningMsg)

namespace {

constexpr int shortestRound = 2000;  // milliseconds between two attempts at an address
constexpr std::optional<std::chrono::milliseconds> diskRound(3000);
constexpr int provenConnection = 30'000;  // which has played for so long
constexpr int longestStep = 2000;         // between two notices that an item moves

constexpr char volumeKey[] = "SoundVolumeKey";

// Opening a film, and the screen's coming and going, use pictures as large as the window.
void giveBackMemory() {
    runInBackground(giveBackFreedMemory);
}

// Stations share hosts, not ports.
QString serverOf(const QString& url) {
    return QUrl(url).authority();
}

// Such a server is asked once for all of its files. Channels of one host are silent one by one.
bool isOnFileServer(const QString& url) {
    return url.startsWith("smb://") || url.startsWith("ftp://");
}

bool isOutOfReach(const Failure& failure) {
    using enum FailureCode;
    return failure.code == noNetwork || failure.code == noServer || failure.code == serverUnreachable ||
           failure.code == serverSilent;
}

bool isLocalSong(const QString& url) {
    return Paths::isLocal(url) && FileKinds::isMusicName(url);
}

}  // namespace

PlaySession::PlaySession() {
    MainThread::assertCurrent();
    renewOpening();
    setSoundVolume(uiState().value(volumeKey, 1.0).toFloat());
    new PreviewFollower(*this);
    connect(this, &PlaySession::opening, this, &PlaySession::playbackChanged);
    connect(qApp, &QCoreApplication::aboutToQuit, this, &PlaySession::keepPlace);
}

PlaySession::~PlaySession() {
    if (playback_) playback_->stop();
}

void PlaySession::renewOpening(double position, const PlayerTracks& tracksBefore) {
    opening_ = {.headingFor = position, .from = position, .tracksBefore = tracksBefore};
    opening_.age.start();
    pending_ = std::make_unique<Pending>();
    connect(&pending_->subtitles, &SubtitleLoader::found, this, &PlaySession::takeSubtitleFile);
    connect(&pending_->subtitles, &SubtitleLoader::failed, this, &PlaySession::takeNoSubtitleFile);
}

// For another way that goes on with the item.
PlayerTracks PlaySession::tracksToKeep() const {
    return opening_.isLoaded && capabilities().tracks ? opening_.tracks : opening_.tracksBefore;
}

// The list

QStringList PlaySession::List::open() const {
    QStringList open = request.playlist;
    open.removeIf([this](const QString& url) { return locked.contains(url); });
    return open;
}

std::optional<int> PlaySession::List::pastLocked(int index,
                                                 const std::function<std::optional<int>(int index)>& step) const {
    const qsizetype farthest = 2 * request.playlist.size();  // of two that are shuffled
    for (qsizetype i = 0; i < farthest; i++) {
        const std::optional<int> next = step(index);
        if (!next || !locked.contains(request.playlist[*next])) return next;
        index = *next;
    }
    return {};
}

std::optional<int> PlaySession::List::next(RepeatMode mode) {
    return pastLocked(request.index, [&](int index) { return order.next(mode, index); });
}

std::optional<int> PlaySession::List::previous(RepeatMode mode) {
    return pastLocked(request.index, [&](int index) { return order.previous(mode, index); });
}

// To who repeats one item or plays no other, a playlist that was opened as one still is one.
std::optional<int> PlaySession::List::afterEnd(RepeatMode mode) {
    const auto isListed = [&](int index) { return listed.contains(request.playlist.value(index)); };
    int index = request.index;
    if ((mode == RepeatMode::one || mode == RepeatMode::offOne) && isListed(index)) {
        if (isListed(index + 1)) return index + 1;
        while (isListed(index - 1)) index--;
    }
    return pastLocked(index, [&](int index) { return order.afterEnd(mode, index); });
}

// A list in which nothing can be played comes to rest after one round. It steps over what is sure to fail.
std::optional<int> PlaySession::List::afterFailure(const std::function<bool(const QString& url)>& isMissing) {
    RepeatMode mode = PlayOrder::storedMode();
    if (mode == RepeatMode::one) mode = RepeatMode::all;  // it would only fail again
    const qsizetype count = open().size();
    while (++failuresInARow < count) {
        const std::optional<int> next = stepsBack ? previous(mode) : afterEnd(mode);
        if (!next) return {};
        const QString& url = request.playlist[*next];
        if (chances.value(serverOf(url), 1) > 0 && !(isMissing && isMissing(url))) return next;
        request.index = *next;
    }
    return {};
}

void PlaySession::play(const PlayRequest& request, const FolderPass& pass) {
    if (isClosing_) return;
    leaveItem();
    list_ = {.request = request, .order = PlayOrder(int(request.playlist.size())), .pass = pass};
    unlocked_ = std::make_unique<UnlockedFiles>([this] { lookForLocks(); }, pass);
    lookForLocks();
    openItem(request.index);
}

// The whole list is asked for beside what plays, so that it counts right. A slow disk may tell only after its turn.
void PlaySession::lookForLocks() {
    if (!FolderLocks::areAny() && list_.locked.isEmpty()) return;
    for (const QString& url : std::as_const(list_.request.playlist)) {
        if (unlocked_->has(url)) list_.locked.remove(url);
        if (unlocked_->lacks(url)) list_.locked.insert(url);
    }
    emit listChanged();
}

int PlaySession::playlistIndex() const {
    const auto before = std::span(list_.request.playlist).first(size_t(list_.request.index));
    return int(std::ranges::count_if(before, [this](const QString& url) { return !list_.locked.contains(url); }));
}

void PlaySession::playNext() {
    list_.stepsOn = true;
    list_.stepsBack = false;
    list_.failuresInARow = 0;
    if (const auto index = list_.next(PlayOrder::storedMode())) stepTo(*index);
}

void PlaySession::playPrev() {
    list_.stepsBack = true;
    list_.failuresInARow = 0;
    if (const auto index = list_.previous(PlayOrder::storedMode())) stepTo(*index);
}

void PlaySession::stepTo(int index, const std::optional<Known>& known) {
    if (isClosing_) return;
    leaveItem();
    openItem(index, item_.adjustments.paused, known);
}

// A song that was once left in its middle is heard whole, unless somebody goes back to it.
void PlaySession::goOnTo(int index, const std::optional<Known>& known) {
    if (FileKinds::isMusicName(itemAt(index).url)) list_.request.start = 0;
    stepTo(index, known);
}

void PlaySession::leaveItem() {
    keepPlace();
    if (conversionKind() == ConversionKind::hybrid && !item_.isConfigured) deleteSlices();  // nobody has taken them yet
    emit itemWillGo();
    renewOpening();
}

// Without what the disk knows of it.
PlayItem PlaySession::itemAt(int index) const {
    const PlayRequest& request = list_.request;
    const QString url = MediaAddress::resolve(request.playlist[index]);
    return {.url = url,
            .local = Paths::isLocal(url) || MediaAddress::isLibraryItem(request.playlist[index]),
            .remoteStreamType = request.remoteStreamType,
            .inMoviePlayer = request.inMoviePlayer,
            .conversionKind = request.conversionKind,
            .convertedFrom = request.convertedFrom,
            .sliceLength = request.sliceLength};
}

// What the disk knows of it, to be asked in the background.
std::function<PlaySession::Known()> PlaySession::lookUp(int index, bool mayBeLocked) const {
    const QString url = list_.request.playlist[index];
    const bool isNews = !list_.chosenFor.isEmpty() && SeriesTracks::areAlike(url, list_.chosenFor);
    const QUrl page = list_.request.page;
    // Lists may name what nobody would ever open, such as the switches of a router.
    const std::string opener = !page.isEmpty()              ? page.toEncoded().toStdString()
                               : list_.listed.contains(url) ? list_.listed[url].cookies
                                                            : url.toStdString();
    return [=, item = itemAt(index), listed = list_.request.subtitles, films = list_.request.playlist] {
        if (mayBeLocked && FolderLocks::guard(url)) return Known{.isLocked = true};
        Known known{.configuration = configurationOf(item.url, item.local)};
        ItemConfiguration& found = known.configuration;
        // Players take it along when they are sent to another site, which mustn't learn more.
        found.load.origin = {page.resolved(QUrl("/")).toEncoded().toStdString(), opener};
        const TrackChoice ofSeries = SeriesTracks::of(url);
        found.choose(isNews ? ofSeries.orElse(found.tracks) : found.tracks.orElse(ofSeries));
        if (!item.local) found.subtitles = subtitlesOf(item.url, films, listed);
        const QHash<QString, QString> encodings{{QString(), found.subtitleEncoding}};
        known.subtitles =
            SubtitleLoader::beginningOf({item.url, found.subtitles, QString::fromStdString(found.load.settings_key),
                                         encodings, found.tracks, found.load.origin});
        if (const QString& copy = known.subtitles.copy.path; !copy.isEmpty())
            found.load.subtitle_files = {DiskNames::pathOnDisk(copy).toStdString()};
        return known;
    };
}

// The screen shows at once what is to come, unless it may be locked, and nobody hears the item before any longer,
// however late the disk is.
void PlaySession::openItem(int index, bool paused, const std::optional<Known>& known) {
    MainThread::assertCurrent();
    list_.request.index = index;
    const QString url = list_.request.playlist[index];
    Adjustments kept = url == item_.url ? item_.adjustments : Adjustments();  // whoever repeats it has set it right
    kept.paused = paused;
    item_ = {.url = url,
             .played = itemAt(index),
             .adjustments = kept,
             .mayBeLocked = !std::exchange(list_.isAtDoor, false) && !unlocked_->has(url),
             .start = std::exchange(list_.request.start, {})};
    item_.played.firstSlice = std::exchange(list_.request.firstSlice, {});
    item_.isAudioOnly = FileKinds::isMusicName(item().url);
    setSoundIsMusic(item_.isAudioOnly);
    const bool isKnown = known && !item_.mayBeLocked;
    if (isKnown) item_.musicInfo = known->musicInfo;
    item_.awaitsMusicInfo = item_.musicInfo.title.isEmpty() && isLocalSong(item().url);
    if (isKnown) {
        begin(*known);
    } else {
        if (playback_) playback_->stop();
        runInBackground(pending_.get(), lookUp(index, item_.mayBeLocked), [this](const Known& known) {
            if (known.isLocked) return passOverLocked();
            if (std::exchange(item_.mayBeLocked, false)) emit itemMoved();
            begin(known);
            emit opening();
        });
    }
    emit itemChanged();
    emit opening();
}

// Whoever steps on or back goes on stepping.
void PlaySession::passOverLocked() {
    list_.locked.insert(url());
    const RepeatMode stored = PlayOrder::storedMode(), mode = stored == RepeatMode::one ? RepeatMode::all : stored;
    const std::optional<int> next = list_.stepsBack ? list_.previous(mode)
                                    : list_.stepsOn ? list_.next(mode)
                                                    : list_.afterEnd(mode);
    if (!next) return close();
    list_.stepsOn || list_.stepsBack ? stepTo(*next) : goOnTo(*next);
}

void PlaySession::begin(const Known& known) {
    const ItemConfiguration& configuration = known.configuration;
    PlayItem& item = item_.played;
    item.configuration = configuration;
    item.comingSubtitles = known.subtitles.coming;
    item_.subtitles = known.subtitles;
    item.configuration.load.other_places = list_.listed.value(url()).otherPlaces;
    if (item_.start) item.configuration.skipsBeginning = false;
    if (item_.adjustments.subtitleDelay == 0) item_.adjustments.subtitleDelay = configuration.shownSubtitleDelay;
    if (!item_.adjustments.balance && !MediaAddress::isLibraryItem(url()))
        item_.adjustments.balance = configuration.balance;
    item_.isConfigured = true;

    // Whoever has just had a preview made wants to see it whole.
    const bool isWhole = MediaAddress::isCameraVideo(url()) || isPreviewMode();
    const double usual = isWhole ? 0 : item.inMoviePlayer ? configuration.left : configuration.load.start;
    const Way way = chooseWay(item);
    if (conversionKind() == ConversionKind::hybrid && way != Way::hybrid) deleteSlices();
    openBy(way, item_.start.value_or(usual));
}

void PlaySession::close() {
    if (isClosing_) return;
    leaveItem();
    isClosing_ = true;
    if (playback_) playback_->stop();
    QTimer::singleShot(3000, qApp, giveBackMemory);
    emit closed();
}

void PlaySession::deleteItem(const std::function<void()>& stays) {
    close();
    const auto remove = [path = Paths::fromUrl(url())] {
        return std::remove(DiskNames::pathOnDisk(path).constData()) == 0 || errno == ENOENT;
    };
    runInBackground(qApp, remove, [url = url(), stays](bool isGone) { isGone ? ResumeRecords::forget(url) : stays(); });
}

void PlaySession::followFiles(const std::function<QString(const QString& url)>& now) {
    for (QString& url : list_.request.playlist) url = now(url);
    list_.request.convertedFrom = now(list_.request.convertedFrom);
    list_.chosenFor = now(list_.chosenFor);
    item_.played.convertedFrom = now(item_.played.convertedFrom);
    if (const QString url = now(item_.url); !isClosing_ && url != item_.url) followItem(url);
    item_.subtitles.follow(now, fileKey());
    pending_->subtitles.follow(now, fileKey());
}

void PlaySession::followItem(const QString& url) {
    ResumeRecords::forget(item_.url);  // what is just being kept goes by the old name
    item_.url = item_.played.url = url;
    load_record_t& load = item_.played.configuration.load;
    if (!load.settings_key.empty()) load.settings_key = FileSettingsRecord::keyOf(url, load.file_size).toStdString();
    if (const auto& key = item_.played.configuration.recordKey) key->set(LibraryFiles::recordKey(url));
    if (playback_) playback_->follow(url);
    emit itemMoved();
    emit playbackChanged();
}

// The item

// Songs and clips from the camera always start at their beginning.
bool PlaySession::keepsPlace() const {
    if (isAudioOnly() && length() < ResumeRecords::longestSong) return false;
    return list_.request.keepsPlace && !opening_.isPastFirstFile && Paths::isLocal(item().url) &&
           !MediaAddress::isCameraVideo(url());
}

// It is half a download, whose bytes tell so: many a film only knows the length of what is there.
bool PlaySession::lacksBytes() const {
    const ItemConfiguration& known = item().configuration;
    return known.load.lacks_rest() && known.load.file_size > 0 &&
           qint64(known.load.file_size) < ArrivingFiles::wholeSize(known.recordKey->get());
}

// It is a preview whose whole film isn't there yet.
bool PlaySession::isPart() const {
    return preview() && !preview()->holdsAll();
}

QString PlaySession::title() const {
    if (!isNamed()) return {};
    const QString title = list_.listed.value(url(), {.title = list_.request.title}).title;
    if (!title.isEmpty()) return title;
    if (MediaAddress::isLibraryItem(url())) return DeviceSongs::titleOfSong(url());
    if (Paths::isLocal(item().url)) return Paths::fromUrl(item().url).section('/', -1);
    const QString name = url().startsWith("http") ? QUrl(url()).fileName()  // without what follows a question mark
                                                  : QUrl::fromPercentEncoding(url().section('/', -1).toUtf8());
    return name.isEmpty() ? QUrl(url()).host() : name;
}

void PlaySession::readMusicInfo() {
    if (!item_.awaitsMusicInfo) return;
    runInBackground(
        pending_.get(), [path = Paths::fromUrl(item().url)] { return MusicInfo::fromPath(path); },
        [this](const MusicInfo& info) {
            item_.musicInfo = info;
            item_.awaitsMusicInfo = false;
            emit musicInfoChanged();
        });
}

PlaySession::Upcoming PlaySession::whatFollows() const {
    List after = list_;
    const RepeatMode mode = PlayOrder::storedMode();
    const std::optional<int> index = after.afterEnd(mode);
    return {mode, after.order, index};
}

// Nothing is silent between two songs when the second one is open before the first one ends.
void PlaySession::prepareNext() {
    const std::optional<int> index = opening_.upcoming.emplace(whatFollows()).index;
    if (!index || item().inMoviePlayer || conversionKind() != ConversionKind::none) return;
    const PlayItem next = itemAt(*index);
    if (!isLocalSong(next.url)) return;
    const bool mayBeLocked = !unlocked_->has(list_.request.playlist[*index]);
    const auto look = [lookUp = lookUp(*index, mayBeLocked), path = Paths::fromUrl(next.url)] {
        Known known = lookUp();
        if (known.isLocked) return known;
        known.musicInfo = MusicInfo::fromPath(path);
        return known;
    };
    runInBackground(pending_.get(), look, [this, next](const Known& known) {
        if (known.isLocked) return;
        opening_.upcoming->known = known;
        PlayItem prepared = next;
        prepared.configuration = known.configuration;
        if (chooseWay(prepared) == way_) playback_->prepare(prepared, 0);
    });
}

// The way

void PlaySession::switchTo(Way way, double position) {
    if (isClosing_ || !item_.isConfigured) return;
    keepPlace();  // the other way may never get there
    openBy(way, position);
    emit opening();
}

void PlaySession::openBy(Way way, double position) {
    renewOpening(position, tracksToKeep());
    if (!isLocal()) opening_.activity = std::make_unique<NetworkActivity>();
    qCDebug(playerLog, "start spinner url:%s.", loggedAddress(url()).constData());
    if (way == Way::system) qCDebug(playerLog, "self url:%s.", loggedAddress(url()).constData());
    useWay(way);
    playback_->open(item(), position, adjustments());
    item_.played.firstSlice = {};  // gone with who has it now
}

void PlaySession::useWay(Way way) {
    if (playback_ && way == way_) return;
    if (playback_) {
        playback_->disconnect(this);
        playback_->stop();
        playback_->deleteLater();  // its own signal may have brought us here
    }
    way_ = way;
    playback_ = makePlayback(way, this);
    if (pictureSize_.isValid()) playback_->setPictureSize(pictureSize_);
    connect(playback_, &Playback::filling, this, &PlaySession::filling);
    connect(playback_, &Playback::repairQuestion, this, &PlaySession::repairQuestion);
    connect(playback_, &Playback::loaded, this, &PlaySession::wayLoaded);
    connect(playback_, &Playback::listed, this, &PlaySession::wayListed);
    connect(playback_, &Playback::ended, this, &PlaySession::wayEnded);
    connect(playback_, &Playback::failed, this, &PlaySession::wayFailed);
    connect(playback_, &Playback::handsOver, this, [this](Way other) { switchTo(other, position()); });
    connect(playback_, &Playback::positionMoved, this, &PlaySession::wayMoved);
    connect(playback_, &Playback::pausedByItself, this, &PlaySession::setPaused);
    connect(playback_, &Playback::tracksChanged, this, &PlaySession::takeTracks);
    connect(playback_, &Playback::pictureReady, this, &PlaySession::pictureReady);
    connect(playback_, &Playback::subtitleChanged, this, &PlaySession::subtitleChanged);
}

PlaySession::DecoderSwitch PlaySession::decoderSwitch() const {
    if (way_ == Way::hybrid) return DecoderSwitch::stuck;
    if (FileKinds::isDeviceLibraryAddress(url())) return DecoderSwitch::none;
    if (way_ == Way::system || way_ == Way::mixed) return DecoderSwitch::toEngine;
    if (way_ != Way::engine || !systemPlayerTakes(item())) return DecoderSwitch::none;
    const bool needsEngine =
        engineNeedOf(adjustments()) != EngineNeed::none || engineNeedOf(tracks()) != EngineNeed::none;
    return needsEngine ? DecoderSwitch::none : DecoderSwitch::toSystemPlayer;
}

void PlaySession::switchDecoder() {
    if (decoderSwitch() == DecoderSwitch::toEngine)
        switchTo(Way::engine, position());
    else if (decoderSwitch() == DecoderSwitch::toSystemPlayer)
        switchTo(Way::system, position());
}

void PlaySession::setPictureSize(QSize pixels) {
    pictureSize_ = pixels;
    if (playback_) playback_->setPictureSize(pixels);
}

void PlaySession::answerRepairQuestion(bool repair) {
    if (playback_) playback_->answerRepairQuestion(repair);
}

void PlaySession::wayLoaded() {
    // The next file of an M3U list. A place in it would be looked for in the first one.
    if (isLoaded() && keepsPlace()) ResumeRecords::forget(item().url);
    opening_.isPastFirstFile = isLoaded();
    opening_.isLoaded = item_.hasOpened = list_.hasPlayed = true;
    opening_.activity.reset();
    item_.absence.clear();
    list_.stepsOn = list_.stepsBack = false;
    list_.listsInARow = 0;
    if (!isLocal()) list_.chances[serverOf(url())] = 2;  // the next one may be forbidden by itself
    item_.isAudioOnly = playback_->isAudioOnly();
    takeLength();
    keepShortItemWhole();
    if (const auto wanted = std::exchange(opening_.wantedMeanwhile, {})) absoluteSeek(*wanted);
    // What isn't kept for other films is as it was by the way before.
    if (const auto id = playback_->tracks().videoLike(opening_.tracksBefore))
        playback_->selectTrack(TrackKind::video, *id);
    if (opening_.tracksBefore.selectedSubID == PlayerTracks::captions)
        playback_->selectTrack(TrackKind::subtitles, PlayerTracks::captions);
    opening_.tracks = playback_->tracks();
    if (opening_.isPastFirstFile) opening_.looksForSubtitles = false;
    lookForSubtitles();
    readMusicInfo();
    if (isLocal()) {
        runInBackground(
            pending_.get(), [path = Paths::fromUrl(item().url)] { return Disks::folderOf(path); },
            [this](const QString& disk) { list_.disk = disk; });
    }
    // A password may go to the keyring, which may ask its user.
    if (!item().inMoviePlayer) runInBackground([title = title(), url = url()] { addToRecentPlayedList(title, url); });
    pending_->after(6000, "trim", giveBackMemory);
    watchForStall();
    emit positionChanged();
    emit loaded();
    emit playbackChanged();
}

// Its entries take its place, so that one can step through them: radio stations never end.
void PlaySession::wayListed(const QList<ListedItem>& items) {
    constexpr int mostListsInARow = 20;  // they may lead to themselves
    if (++list_.listsInARow > mostListsInARow) return passOver(localized(FailureCode::endlessPlaylist));
    const web_origin origin = item().configuration.load.origin;
    QStringList& playlist = list_.request.playlist;
    playlist.removeAt(list_.request.index);
    for (qsizetype i = 0; i < items.size(); i++) {
        playlist.insert(list_.request.index + i, items[i].url);
        list_.listed[items[i].url] = items[i];
        list_.listed[items[i].url].cookies = origin.cookies;
    }
    list_.order = PlayOrder(int(playlist.size()));
    lookForLocks();
    stepTo(list_.request.index);
}

void PlaySession::wayEnded() {
    // A paused download ends where its file does, and is to go on from there.
    const bool isHalf =
        keepsPlace() && item().configuration.load.lacks_rest() && (position() < length() - 1 || lacksBytes());
    if (keepsPlace()) isHalf || isPart() ? keepPlace() : forgetPlace();
    // Unless it was sent behind that end: then it is opened further and further in front, until something plays.
    const bool isAtEndOfHalf = isHalf && !stillArrives() && (opening_.from <= 0 || position() > opening_.from + 1);
    list_.failuresInARow = 0;
    const Upcoming next =
        opening_.upcoming && opening_.upcoming->mode == PlayOrder::storedMode() ? *opening_.upcoming : whatFollows();
    list_.order = next.order;
    const bool wasShort = opening_.age.elapsed() < shortestRound;
    const bool repeats = next.index && list_.request.playlist[*next.index] == url();
    renewOpening();
    if (!next.index || conversionKind() == ConversionKind::hybrid || item().inMoviePlayer || isPart()) return close();
    if (repeats && isAtEndOfHalf) return close();  // nobody wants its last seconds again and again
    // Not even the shortest jingle has its server asked without end.
    if (repeats && !isLocal() && wasShort)
        pending_->after(shortestRound, "open", [this, next] { goOnTo(*next.index); });
    else
        goOnTo(*next.index, next.known);
}

void PlaySession::wayFailed(const Failure& failure) {
    const QString reason = localized(failure);
    const bool mayBeWrong = playlist().size() == 1 && !list_.hasPlayed;  // it would be waited for without end
    if (failure.isOfDisk()) keepPlace();
    if (failure.isLoginRefusal()) noteRefusedPassword(url(), failure.code == FailureCode::wrongLogin);
    if (!isLocal() && failure.isLoginRefusal())
        list_.chances[serverOf(url())] = list_.chances.value(serverOf(url()), 1) - 1;
    if (!item_.hasOpened && hasOtherServers() && isOnFileServer(url()) && isOutOfReach(failure))
        list_.chances[serverOf(url())] = 0;
    renewOpening(position(), tracksToKeep());
    if (failure.isOfDisk() && isLocal()) return passOverMissing(reason, failure.code == FailureCode::readingFailed);
    if (isLocal() || !failure.mayPass(item_.hasOpened) || mayBeWrong || (!item_.hasOpened && hasOtherServers()))
        return passOver(reason);
    awaitServer(reason);
}

void PlaySession::passOver(const QString& reason) {
    List after = list_;
    const std::optional<int> next = after.afterFailure();
    giveWay(reason, after, next);
}

// One song of a stick that was pulled out is like all others: it waits for the stick. Where files were deleted, there
// may be thousands, so the next ones are looked for before one is opened.
void PlaySession::passOverMissing(const QString& reason, bool brokeOff) {
    struct Found {
        bool diskIsAway, diskIsBack;
        List list;
        std::optional<int> next;
    };
    // What was open while its disk was away for a moment, or on a share while the device slept, can't be read any more.
    // A damaged file breaks off in the same place again.
    const bool mayGoOn = brokeOff && item_.hasOpened && (!item_.brokeOffAt || position() > *item_.brokeOffAt + 1);
    const auto look = [path = Paths::fromUrl(item().url), list = list_, mayGoOn] {
        const bool canGo = Disks::holds(list.disk, path), isAway = canGo && Disks::isAway(list.disk);
        Found found{isAway, canGo && !isAway && mayGoOn, list, {}};
        const auto isMissing = [](const QString& url) {
            const QString path = MediaAddress::resolve(url);
            return Paths::isLocal(path) && !DiskNames::exists(Paths::fromUrl(path)).untilKnown(true);
        };
        if (!found.diskIsAway && !found.diskIsBack) found.next = found.list.afterFailure(isMissing);
        return found;
    };
    runInBackground(pending_.get(), look, [this, reason](const Found& found) {
        if (found.diskIsAway) return awaitServer(localized("The disk with this file isn't connected."));
        if (found.diskIsBack) {
            item_.brokeOffAt = position();
            return switchTo(way_, position());
        }
        giveWay(reason, found.list, found.next);
    });
}

void PlaySession::giveWay(const QString& reason, const List& after, std::optional<int> next) {
    list_.order = after.order;
    list_.failuresInARow = after.failuresInARow;
    emit failed();
    const QString title = this->title();
    if (next) {
        goOnTo(*next);
        emit skipped(title, reason);
    } else {
        close();
        emit gaveUp(title, reason);
    }
}

bool PlaySession::hasOtherServers() const {
    return std::ranges::any_of(playlist(), [&](const QString& url) { return serverOf(url) != serverOf(this->url()); });
}

void PlaySession::awaitServer(const QString& reason) {
    const auto pause = isLocal() ? diskRound : item_.patience.nextPause();
    if (!pause) return passOver(reason);
    item_.absence = reason;
    const auto tryAgain = [this] { switchTo(way_, position()); };
    pending_->after(int(pause->count()), "open", tryAgain);
    if (!item_.networkChanges && !isLocal()) {
        item_.networkChanges = std::make_unique<NetworkChanges>();
        connect(item_.networkChanges.get(), &NetworkChanges::changed, this, [this, tryAgain] {
            item_.patience.hurry();
            if (awaitsServer() && pending_->isPending("open")) tryAgain();
        });
    }
    emit serverWentAway();
    emit playbackChanged();
}

// The place

double PlaySession::position() const {
    return opening_.headingFor ? *opening_.headingFor : playback_->position();
}

bool PlaySession::stillArrives() const {
    return item().configuration.load.still_arrives();
}

void PlaySession::watchForStall() {
    if (!isLoaded()) return;
    if (std::exchange(opening_.isStalled, false)) emit stalled(false);
    pending_->cancel("stall");
    if (isPaused()) return;
    pending_->after(int(longestStep / std::min(adjustments().speed, 1.f)), "stall",
                    [this] { emit stalled(opening_.isStalled = true); });
}

// Some files only tell their length after a while.
void PlaySession::takeLength() {
    if (const double length = playback_->length(); length > 0 && std::isfinite(length)) item_.length = length;
}

void PlaySession::wayMoved() {
    if (!isLoaded()) return;
    watchForStall();
    if (!opening_.headingFor) list_.failuresInARow = 0;  // it has got further than where it began
    if (opening_.age.elapsed() > provenConnection) item_.patience = {};
    opening_.headingFor.reset();
    item_.isAudioOnly = playback_->isAudioOnly();
    takeLength();
    constexpr double early = 10;
    if (isAudioOnly() && isLocal() && !opening_.upcoming && length() > 0 && length() - position() < early)
        prepareNext();
    emit positionChanged();
    // Batteries run out in the middle of films.
    if (!pending_->isPending("keepPosition")) pending_->after(30'000, "keepPosition", [this] { keepPlace(); });
    checkSkipEnding();
}

// Nothing would be left of it without its beginning, and a list that repeats would go round without showing anything.
// What turns out to be a song has no leader.
void PlaySession::keepShortItemWhole() {
    if (!std::exchange(item_.played.configuration.skipsBeginning, false) || length() <= 0) return;
    const double end = length() > skippedEnding() ? length() - skippedEnding() : length();
    if (position() >= end || isAudioOnly()) absoluteSeek(0);
}

void PlaySession::checkSkipEnding() {
    const double ending = item().inMoviePlayer || isAudioOnly() || isPart() || lacksBytes() ? 0 : skippedEnding();
    if (ending > 0 && length() > ending && length() - position() <= ending) wayEnded();
}

void PlaySession::relativeSeek(double seconds) {
    if (!isLoaded()) return absoluteSeek(position() + seconds);
    headFor(position() + seconds);
    playback_->seekBy(seconds);
}

void PlaySession::absoluteSeek(double seconds) {
    if (!isLoaded() && (isClosing_ || length() <= 0)) return;
    headFor(seconds);
    if (isLoaded())
        playback_->seekTo(seconds);
    else
        opening_.wantedMeanwhile = opening_.headingFor;
}

void PlaySession::headFor(double position) {
    if (length() > 0) opening_.headingFor = opening_.from = std::clamp(position, 0.0, length());
    item_.brokeOffAt.reset();
    pending_->after(1000, "keepPosition", [this] { keepPlace(); });
    emit subtitleChanged({});
    emit positionChanged();
    emit seeked(this->position());
}

void PlaySession::forgetPlace() {
    ResumeRecords::forget(item().url);
    if (isPreviewMode()) ResumeRecords::forget(BackgroundConversion::wholeFileOf(url()));
}

void PlaySession::keepPlace() {
    if (!isLoaded() || length() <= 0 || !keepsPlace() || FileKinds::isSubtitleName(url())) return;
    const float delay = adjustments().subtitleDelay;
    ResumeRecord record{.position = qint64(std::clamp(position(), 0.0, length())),
                        .end = qint64(length()),
                        .subDelay = -delay,
                        .shownSubtitleDelay = delay,
                        .sound = item().configuration.tracks.sound,
                        .subtitles = item().configuration.tracks.subtitles,
                        .balance = adjustments().balance,
                        .file = item().configuration.file,
                        .size = qint64(item().configuration.load.file_size)};
    if (lacksBytes() && length() - position() <= longestTrailer(isAudioOnly()))
        record.end = 0;  // the film goes on there
    ResumeRecords::keep(item().url, record);
    if (!isPreviewMode()) return;
    record.end = record.file = 0;  // the preview's
    ResumeRecords::keep(BackgroundConversion::wholeFileOf(url()), record);
}

// How it plays

void PlaySession::adjust() {
    MainThread::assertCurrent();
    if (item_.isConfigured && !isClosing_) playback_->adjust(adjustments());
    emit playbackChanged();
}

void PlaySession::setPaused(bool paused) {
    if (awaitsServer() && !paused) {
        item_.adjustments.paused = false;
        item_.patience = {};
        return switchTo(way_, position());
    }
    if (std::exchange(item_.adjustments.paused, paused) == paused) return;
    adjust();
    watchForStall();
    if (paused) keepPlace();  // nobody may ever come back to it
}

void PlaySession::pauseInBackground() {
    if (!SettingsStore::isOn("PauseBackground")) return;
    if (isLoaded()) {
        if (!isAudioOnly() && capabilities().picture) setPaused(true);
        return;
    }
    const auto askAgain = [this] {
        if (SharedState::shared()->inBackground) pauseInBackground();
    };
    connect(this, &PlaySession::loaded, this, askAgain, Qt::SingleShotConnection);
}

void PlaySession::setSpeed(double speed) {
    if (!capabilities().speed) return;
    item_.adjustments.speed =
        float(std::round(std::clamp(speed, slowest, fastest) * 100) / 100);  // so that steps lead back to 1
    adjust();
    watchForStall();
}

void PlaySession::setSubtitleDelay(double seconds) {
    item_.adjustments.subtitleDelay = float(seconds);
    adjust();
}

void PlaySession::setAudioDelay(double seconds) {
    item_.adjustments.audioDelay = float(seconds);
    adjust();
}

void PlaySession::setBalance(int balance) {
    if (std::exchange(item_.adjustments.balance, balance) == balance) return;
    if (isLocal()) ResumeRecords::keepBalance(item().url, balance);
    adjust();
}

void PlaySession::setVolume(double volume) {
    if (!capabilities().volume) return;
    setSoundVolume(float(volume));
    uiState().setValue(volumeKey, double(soundVolume()));
    emit playbackChanged();
}

void PlaySession::selectTrack(TrackKind kind, int id) {
    if (!isLoaded()) return;
    if (kind == TrackKind::subtitles) {
        item_.takesSubtitles = id != PlayerTracks::captions && id != PlayerTracks::unreadable;
        item_.played.comingSubtitles = id >= PlayerTracks::firstFile ? tracks().nameOf(kind, id) : QString();
        emit subtitleChanged({});
    }
    playback_->selectTrack(kind, id == PlayerTracks::unreadable ? -1 : id);
    takeTracks();
    // Captions are only met on the way, and would take the next film to the engine.
    if (kind == TrackKind::video || id == PlayerTracks::unreadable || id == PlayerTracks::captions) return;
    TrackChoice& chosen = item_.played.configuration.tracks;
    chosen.take(kind, tracks(), item().url);
    SeriesTracks::keep(list_.chosenFor = url(), chosen);
    if (kind == TrackKind::subtitles) pending_->subtitles.keepEncodingFor(chosen);
}

void PlaySession::readSubtitlesIn(const QString& encoding) {
    item_.takesSubtitles = true;
    pending_->subtitles.readSubtitlesIn(encoding);
}

void PlaySession::lookForSubtitles() {
    if (!std::exchange(opening_.looksForSubtitles, true)) pending_->subtitles.load(item_.subtitles);
}

void PlaySession::takeSubtitleFile(const QString& path, bool isWanted) {
    const QString name = path.section('/', -1);
    PlayerTracks all = playback_->tracks();
    int id = PlayerTracks::firstFile + int(all.subtitleTracks.size());
    for (const QString& file : std::as_const(opening_.subtitleFiles))
        if (!all.subtitleTracks.contains(file)) all.addTextSubTrack(id++, file);
    isWanted |= item_.takesSubtitles && item().configuration.tracks.wantsFile(name, all, item().url);
    if (!playback_->addSubtitleFile(path, isWanted)) return;
    opening_.subtitleFiles << name;
    item_.subtitles.item = subtitleLoader().item();  // for a way that takes over
    takeTracks();
    emit subtitleFileAdded();
}

// The film goes on with its own, if it has had to wait for a file.
void PlaySession::takeNoSubtitleFile() {
    takeTracks();
    if (item().comingSubtitles.isEmpty()) return;
    const auto select = [this] {
        item_.played.comingSubtitles.clear();
        const int id = item().firstSubtitles(playback_->tracks());
        if (item_.takesSubtitles && id != tracks().selectedSubID) playback_->selectTrack(TrackKind::subtitles, id);
        takeTracks();
    };
    isLoaded() ? select() : void(connect(this, &PlaySession::loaded, pending_.get(), select, Qt::SingleShotConnection));
}

void PlaySession::takeTracks() {
    opening_.tracks = playback_->tracks();
    if (const int id = opening_.tracks.selectedSubID; id >= PlayerTracks::firstFile)
        pending_->subtitles.use(opening_.tracks.nameOf(TrackKind::subtitles, id));
    if (const QString& file = pending_->subtitles.unreadable(); !file.isEmpty())
        opening_.tracks.addTextSubTrack(PlayerTracks::unreadable, file);
    emit tracksChanged();
    if (!isLocal()) lookForSubtitles();  // the server knows us by now, and the film may take a while
}
