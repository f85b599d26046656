#include "app/playback/play_session.h"

#include <QCoreApplication>
#include <QTimer>
#include <QUrl>
#include <cerrno>
#include <cmath>
#include <cstdio>

#include "app/convert/background_conversion.h"
#include "app/data/device_songs.h"
#include "app/data/file_kinds.h"
#include "app/data/file_settings_record.h"
#include "app/data/playing_item_record.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "app/playback/player_log.h"
#include "app/playback/preview_follower.h"
#include "app/playback/ways/engine_needs.h"
#include "app/playback/ways/play_item.h"
#include "app/playback/ways/system_player_parts.h"
#include "app/shell/network_activity.h"
#include "engine/base/failure.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/freed_memory.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/media/library/media_address.h"
#include "platform/net/network_changes.h"

Q_LOGGING_CATEGORY(playerLog, "vesmira.player", QtWarningMsg)

namespace {

// Milliseconds between two attempts at an address, and at a disk.
constexpr int shortestRound = 2000, diskRound = 3000;
constexpr int provenConnection = 30'000;  // which has played for so long
constexpr int longestStep = 2000;         // between two notices that an item moves

constexpr char balanceKey[] = "Key_PlayingFile_Balance", volumeKey[] = "SoundVolumeKey";

// Opening a film, and the screen's coming and going, use pictures as large as the window.
void giveBackMemory() {
    runInBackground(giveBackFreedMemory);
}

using Listed = QHash<QString, ListedItem>;

// To who repeats one item or plays no other, a playlist that was opened as one still is one.
std::optional<int> afterEnd(PlayOrder& order, RepeatMode mode, int index, const QStringList& list,
                            const Listed& listed) {
    const auto isListed = [&](int index) { return listed.contains(list.value(index)); };
    if ((mode == RepeatMode::one || mode == RepeatMode::offOne) && isListed(index)) {
        if (isListed(index + 1)) return index + 1;
        while (isListed(index - 1)) index--;
    }
    return order.afterEnd(mode, index);
}

// A list in which nothing can be played comes to rest after one round.
std::optional<int> afterFailure(PlayOrder& order, int index, bool back, int& failuresInARow, const QStringList& list,
                                const Listed& listed) {
    RepeatMode mode = PlayOrder::storedMode();
    if (mode == RepeatMode::one) mode = RepeatMode::all;  // it would only fail again
    if (++failuresInARow >= list.size()) return {};
    return back ? order.previous(mode, index) : afterEnd(order, mode, index, list, listed);
}

}  // namespace

PlaySession::PlaySession() : item_(std::make_unique<PlayItem>()) {
    setSoundVolume(uiState().value(volumeKey, 1.0).toFloat());
    new PreviewFollower(*this);
    connect(qApp, &QCoreApplication::aboutToQuit, this, &PlaySession::keepPlace);
    connect(&subtitleLoader_, &SubtitleLoader::found, this, [this](const QString& path, bool isFurther) {
        if (!movieLoadedDone_ || !playback_->addSubtitleFile(path, wantsSubtitleFile_ && !isFurther)) return;
        item_->configuration.subtitleEncoding = subtitleLoader_.encoding();  // for a way that takes over
        takeTracks();
        emit subtitleFileAdded();
    });
    connect(&subtitleLoader_, &SubtitleLoader::failed, this, [this] {
        if (movieLoadedDone_) takeTracks();
    });
}

PlaySession::~PlaySession() {
    if (playback_) playback_->stop();
}

// The list

void PlaySession::play(const PlayRequest& request) {
    if (isClosing_) return;
    request_ = request;
    listed_.clear();
    order_.setCount(int(request_.playlist.size()));
    stepsBack_ = somethingPlayed_ = false;
    failuresInARow_ = 0;
    adjustments_.paused = false;
    upcoming_ = {};  // its number was one of the other list
    chosen_ = {};
    wanted_ = TrackChoice::lastIn(request_.playlist[request_.index]);
    openItem(request_.index);
}

void PlaySession::playNext() {
    stepsBack_ = false;
    failuresInARow_ = 0;
    if (const auto index = order_.next(PlayOrder::storedMode(), request_.index)) openItem(*index);
}

void PlaySession::playPrev() {
    stepsBack_ = true;
    failuresInARow_ = 0;
    if (const auto index = order_.previous(PlayOrder::storedMode(), request_.index)) openItem(*index);
}

void PlaySession::leaveItem() {
    if (!playback_) return;
    keepPlace();
    movieLoadedDone_ = false;
    opening_.reset();
    turn_++;
    emit itemWillGo();
}

void PlaySession::openItem(int index) {
    if (isClosing_) return;
    const bool isUpcoming = upcoming_.turn == turn_ && upcoming_.index == index;
    leaveItem();
    request_.index = index;
    url_ = request_.playlist[index];
    absence_.clear();
    attempts_ = 0;
    const QString url = MediaAddress::resolve(url_);
    PlayingItemRecord& helper = PlayingItemRecord::current();
    helper.setUrl(url_);
    const bool local = helper.isLocalFile() || Paths::isLocal(url);
    *item_ = {url, local, request_.remoteStreamType, configurationOf(url, local), request_.inMoviePlayer};
    // Whoever has just had a preview made wants to see it whole.
    if (MediaAddress::isCameraVideo(url_) || isPreviewMode()) item_->configuration.load.start = 0;
    if (request_.start) item_->configuration.skipsBeginning = false;
    item_->configuration.load.other_places = listed_.value(url_).otherPlaces;
    item_->conversionKind = request_.conversionKind;
    item_->convertedFrom = request_.convertedFrom;
    item_->firstSlice = std::exchange(request_.firstSlice, {});
    item_->sliceLength = request_.sliceLength;

    const float balance = Paths::isLocal(url) ? helper.storedValue(balanceKey).toFloat() : 0;
    adjustments_ = {.paused = adjustments_.paused,
                    .subtitleDelay = item_->configuration.shownSubtitleDelay,
                    .balance = std::clamp(int(balance), -1, 1)};
    musicInfo_ = isUpcoming ? upcoming_.info : MusicInfo();
    awaitsMusicInfo_ = musicInfo_.title.isEmpty() && hasMusicInfo();
    length_ = 0;
    tracksBefore_ = {};
    wanted_ = chosen_.meantFor(url_).orElse(item_->configuration.tracks).orElse(wanted_.meantFor(url_));
    subtitleLoader_.forget();
    wantsSubtitleFile_ = true;
    emit itemChanged();
    switchTo(chooseWay(*item_), std::exchange(request_.start, {}).value_or(item_->configuration.load.start));
}

void PlaySession::close() {
    if (isClosing_) return;
    leaveItem();
    isClosing_ = true;
    delayed_.cancelAll();
    subtitleLoader_.forget();
    if (playback_) playback_->stop();
    QTimer::singleShot(3000, qApp, giveBackMemory);
    emit closed();
}

bool PlaySession::deleteItem() {
    const bool deleted = std::remove(DiskNames::pathOnDisk(Paths::fromUrl(url())).constData()) == 0 || errno == ENOENT;
    close();
    if (deleted) forgetPlace(url());
    return deleted;
}

void PlaySession::followFiles(const std::function<QString(const QString& url)>& now) {
    for (QString& url : request_.playlist) url = now(url);
    request_.convertedFrom = now(request_.convertedFrom);
    item_->convertedFrom = now(item_->convertedFrom);
    const QString url = now(url_);
    if (isClosing_ || url == url_) return;
    url_ = item_->url = url;
    ++*latestPlace_;  // one that is just being kept would go by the old name
    PlayingItemRecord::current().setUrl(url_);
    if (std::string& key = item_->configuration.load.settings_key; !key.empty())
        key = FileSettingsRecord::keyOf(url, DiskNames::sizeOf(url)).toStdString();
    emit itemMoved();
    emit playbackChanged();
}

// The item

const QString& PlaySession::url() const {
    return url_;
}

// Clips from the camera always start at their beginning.
bool PlaySession::keepsPlace() const {
    return request_.keepsPlace && !isPastFirstFile_ && Paths::isLocal(item_->url) && !MediaAddress::isCameraVideo(url_);
}

QString PlaySession::title() const {
    if (const QString title = listed_.value(url_).title; !title.isEmpty()) return title;
    if (MediaAddress::isLibraryItem(url())) return DeviceSongs::titleOfSong(url());
    if (Paths::isLocal(item_->url)) return Paths::fromUrl(item_->url).section('/', -1);
    const QString name = url().startsWith("http") ? QUrl(url()).fileName()  // without what follows a question mark
                                                  : QUrl::fromPercentEncoding(url().section('/', -1).toUtf8());
    return name.isEmpty() ? QUrl(url()).host() : name;
}

QString PlaySession::fileKey() const {
    return QString::fromStdString(item_->configuration.load.settings_key);
}

bool PlaySession::isLocal() const {
    return item_->local;
}

QColor PlaySession::subtitleColor() const {
    return item_->configuration.subtitleColor;
}

QColor PlaySession::subtitleBorderColor() const {
    return item_->configuration.subtitleBorderColor;
}

bool PlaySession::hasMusicInfo() const {
    return Paths::isLocal(item_->url) && FileKinds::isMusicName(item_->url);
}

void PlaySession::readMusicInfo() {
    if (!hasMusicInfo() || !musicInfo_.title.isEmpty()) return;
    runInBackground(
        this, [path = Paths::fromUrl(item_->url)] { return MusicInfo::fromPath(path); },
        [this, turn = turn_](const MusicInfo& info) {
            if (turn != turn_) return;
            musicInfo_ = info;
            awaitsMusicInfo_ = false;
            emit musicInfoChanged();
        });
}

// Nothing is silent between two songs when the second one is open before the first one ends.
void PlaySession::prepareNext() {
    const RepeatMode mode = PlayOrder::storedMode();
    upcoming_ = {turn_, mode, order_, {}, {}};
    upcoming_.index = afterEnd(upcoming_.order, mode, request_.index, request_.playlist, listed_);
    if (!upcoming_.index || request_.inMoviePlayer || conversionKind() != ConversionKind::none) return;
    const QString url = MediaAddress::resolve(request_.playlist[*upcoming_.index]);
    if (!Paths::isLocal(url) || !FileKinds::isMusicName(url)) return;
    const auto look = [url] { return std::pair(configurationOf(url, true), MusicInfo::fromPath(Paths::fromUrl(url))); };
    runInBackground(this, look, [this, url, turn = turn_](const std::pair<ItemConfiguration, MusicInfo>& found) {
        if (turn != turn_ || !movieLoadedDone_) return;
        upcoming_.info = found.second;
        const PlayItem next{url, true, request_.remoteStreamType, found.first};
        const bool isAgain = url == item_->url;  // its place will be forgotten by then
        if (chooseWay(next) == way_) playback_->prepare(next, isAgain ? 0 : next.configuration.load.start);
    });
}

// The way

void PlaySession::switchTo(Way way, double position) {
    if (isClosing_ || request_.playlist.isEmpty()) return;
    keepPlace();  // the other way may never get there
    delayed_.cancel("open");
    if (movieLoadedDone_ && capabilities().tracks) tracksBefore_ = tracks_;
    movieLoadedDone_ = false;
    wantedMeanwhile_.reset();
    opening_ = item_->local ? nullptr : std::make_unique<NetworkActivity>();
    headingFor_ = position;
    opened_.start();
    tracks_ = {};
    qCDebug(playerLog, "start spinner url:%s.", loggedAddress(url_).constData());
    if (way == Way::system) qCDebug(playerLog, "self url:%s.", loggedAddress(url_).constData());
    useWay(way);
    playback_->open(*item_, position, adjustments_);
    emit opening();
    emit playbackChanged();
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

Capabilities PlaySession::capabilities() const {
    return playback_ ? playback_->capabilities() : Capabilities();
}

PlaySession::DecoderSwitch PlaySession::decoderSwitch() const {
    if (way_ == Way::hybrid) return DecoderSwitch::stuck;
    if (FileKinds::isDeviceLibraryAddress(url())) return DecoderSwitch::none;
    if (way_ == Way::system || way_ == Way::mixed) return DecoderSwitch::toEngine;
    if (way_ != Way::engine || !systemPlayerTakes(*item_)) return DecoderSwitch::none;
    const bool needsEngine =
        engineNeedOf(adjustments_) != EngineNeed::none || engineNeedOf(tracks_) != EngineNeed::none;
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
    if (movieLoadedDone_ && keepsPlace()) forgetPlace(item_->url);
    isPastFirstFile_ = movieLoadedDone_;
    movieLoadedDone_ = somethingPlayed_ = true;
    opening_.reset();
    absence_.clear();
    stepsBack_ = false;
    listsInARow_ = 0;
    audioOnly_ = playback_->isAudioOnly();
    takeLength();
    keepShortItemWhole();
    if (const auto wanted = std::exchange(wantedMeanwhile_, {})) absoluteSeek(*wanted);
    chooseTracks();
    tracks_ = playback_->tracks();
    subtitleLoader_.load({item_->url, request_.subtitles, fileKey(), item_->configuration.subtitleEncoding});
    readMusicInfo();
    if (isLocal()) {
        runInBackground(
            this, [path = Paths::fromUrl(item_->url)] { return Disks::folderOf(path); },
            [this](const QString& disk) { disk_ = disk; });
    }
    // A password may go to the keyring, which may ask its user.
    if (!request_.inMoviePlayer) runInBackground([title = title(), url = url()] { addToRecentPlayedList(title, url); });
    delayed_.after(6000, "trim", giveBackMemory);
    watchForStall();
    emit positionChanged();
    emit loaded();
    emit playbackChanged();
}

// Its entries take its place, so that one can step through them: radio stations never end.
void PlaySession::wayListed(const QList<ListedItem>& items) {
    constexpr int mostListsInARow = 20;  // they may lead to themselves
    if (++listsInARow_ > mostListsInARow)
        return passOver(localized(failure_t(failure_code::endless_playlist).sentence()));
    request_.playlist.removeAt(request_.index);
    for (qsizetype i = 0; i < items.size(); i++) {
        request_.playlist.insert(request_.index + i, items[i].url);
        listed_[items[i].url] = items[i];
    }
    order_.setCount(int(request_.playlist.size()));
    openItem(request_.index);
}

void PlaySession::wayEnded() {
    movieLoadedDone_ = false;
    failuresInARow_ = 0;
    if (keepsPlace()) forgetPlace(item_->url);
    const RepeatMode mode = PlayOrder::storedMode();
    const bool isKnown = upcoming_.turn == turn_ && upcoming_.mode == mode;
    if (isKnown) order_ = upcoming_.order;
    const auto next = isKnown ? upcoming_.index : afterEnd(order_, mode, request_.index, request_.playlist, listed_);
    if (!next || conversionKind() == ConversionKind::hybrid || request_.inMoviePlayer) return close();
    // Not even the shortest jingle has its server asked without end.
    if (request_.playlist[*next] == url_ && !isLocal() && opened_.elapsed() < shortestRound)
        delayed_.after(shortestRound, "open", [this, next] { openItem(*next); });
    else
        openItem(*next);
}

void PlaySession::wayFailed(const QString& reason, bool serverIsAway, bool fileIsAway) {
    const bool hasPlayed = movieLoadedDone_ || awaitsServer();
    const bool mayBeWrong = request_.playlist.size() == 1 && !somethingPlayed_;  // it would be waited for without end
    if (fileIsAway) keepPlaceMeanwhile();
    if (movieLoadedDone_ && capabilities().tracks) tracksBefore_ = tracks_;
    const double place = position();
    movieLoadedDone_ = false;
    opening_.reset();
    if (fileIsAway && isLocal()) {
        headingFor_ = place;
        return passOverMissing(reason);
    }
    if (!serverIsAway || isLocal() || mayBeWrong || (!hasPlayed && hasOtherServers())) return passOver(reason);
    headingFor_ = place;
    awaitServer(reason);
}

void PlaySession::passOver(const QString& reason) {
    giveWay(reason, afterFailure(order_, request_.index, stepsBack_, failuresInARow_, request_.playlist, listed_));
}

// One song of a stick that was pulled out is like all others: it waits for the stick. Where files were deleted, there
// may be thousands, so the next ones are looked for before one is opened.
void PlaySession::passOverMissing(const QString& reason) {
    struct Found {
        bool diskIsAway;
        PlayOrder order;
        int failures;
        std::optional<int> next;
    };
    const auto look = [=, path = Paths::fromUrl(item_->url), disk = disk_, order = order_, index = request_.index,
                       back = stepsBack_, failures = failuresInARow_, list = request_.playlist, listed = listed_] {
        Found found{Disks::holds(disk, path) && Disks::isAway(disk), order, failures, index};
        const auto isMissing = [&](const QString& url) {
            const QString path = MediaAddress::resolve(url);
            return Paths::isLocal(path) && !DiskNames::exists(Paths::fromUrl(path));
        };
        if (found.diskIsAway) return found;
        do {
            found.next = afterFailure(found.order, *found.next, back, found.failures, list, listed);
        } while (found.next && isMissing(list[*found.next]));
        return found;
    };
    runInBackground(this, look, [this, reason, turn = turn_](const Found& found) {
        if (turn != turn_ || isClosing_) return;
        if (found.diskIsAway) return awaitServer(localized("The disk with this file isn't connected."));
        order_ = found.order;
        failuresInARow_ = found.failures;
        giveWay(reason, found.next);
    });
}

void PlaySession::giveWay(const QString& reason, std::optional<int> next) {
    emit failed();
    const QString title = this->title();
    if (next) {
        openItem(*next);
        emit skipped(title, reason);
    } else {
        close();
        emit gaveUp(title, reason);
    }
}

bool PlaySession::hasOtherServers() const {
    const auto serverOf = [](const QString& url) { return QUrl(url).authority(); };  // stations share hosts, not ports
    return std::ranges::any_of(request_.playlist, [&](const QString& url) { return serverOf(url) != serverOf(url_); });
}

void PlaySession::awaitServer(const QString& reason) {
    absence_ = reason;
    const auto pause = isLocal() ? std::chrono::milliseconds(diskRound) : NetworkChanges::pauseAfter(++attempts_);
    delayed_.after(int(pause.count()), "open", [this] { switchTo(way_, position()); });
    if (!networkChanges_ && !isLocal()) {
        networkChanges_ = std::make_unique<NetworkChanges>();
        connect(networkChanges_.get(), &NetworkChanges::changed, this, [this] {
            attempts_ = 0;
            if (awaitsServer() && delayed_.isPending("open")) switchTo(way_, position());
        });
    }
    emit serverWentAway();
    emit playbackChanged();
}

// The place

double PlaySession::position() const {
    return headingFor_ ? *headingFor_ : playback_->position();
}

void PlaySession::watchForStall() {
    if (!movieLoadedDone_) return;
    if (std::exchange(isStalled_, false)) emit stalled(false);
    delayed_.cancel("stall");
    if (isLocal() || isPaused()) return;
    delayed_.after(int(longestStep / std::min(adjustments_.speed, 1.f)), "stall", [this] {
        if (movieLoadedDone_) emit stalled(isStalled_ = true);
    });
}

// Some files only tell their length after a while.
void PlaySession::takeLength() {
    if (const double length = playback_->length(); length > 0 && std::isfinite(length)) length_ = length;
}

void PlaySession::wayMoved() {
    if (!movieLoadedDone_) return;
    watchForStall();
    if (!headingFor_) failuresInARow_ = 0;  // it has got further than where it began
    if (opened_.elapsed() > provenConnection) attempts_ = 0;
    headingFor_.reset();
    audioOnly_ = playback_->isAudioOnly();
    takeLength();
    constexpr double early = 10;
    if (audioOnly_ && isLocal() && upcoming_.turn != turn_ && length_ > 0 && length_ - position() < early)
        prepareNext();
    emit positionChanged();
    // Batteries run out in the middle of films.
    if (!delayed_.isPending("keepPosition")) delayed_.after(30'000, "keepPosition", [this] { keepPlaceMeanwhile(); });
    checkSkipEnding();
}

// Nothing would be left of it without its beginning, and a list that repeats would go round without showing anything.
void PlaySession::keepShortItemWhole() {
    if (!std::exchange(item_->configuration.skipsBeginning, false) || length_ <= 0) return;
    const double end = length_ > skippedEnding() ? length_ - skippedEnding() : length_;
    if (position() >= end) absoluteSeek(0);
}

void PlaySession::checkSkipEnding() {
    const double ending = request_.inMoviePlayer ? 0 : skippedEnding();
    if (ending > 0 && length_ > ending && length_ - position() <= ending) wayEnded();
}

void PlaySession::relativeSeek(double seconds) {
    if (!movieLoadedDone_) return absoluteSeek(position() + seconds);
    headFor(position() + seconds);
    playback_->seekBy(seconds);
}

void PlaySession::absoluteSeek(double seconds) {
    if (!movieLoadedDone_ && (isClosing_ || length_ <= 0)) return;
    headFor(seconds);
    if (movieLoadedDone_)
        playback_->seekTo(seconds);
    else
        wantedMeanwhile_ = headingFor_;
}

void PlaySession::headFor(double position) {
    if (length_ > 0) headingFor_ = std::clamp(position, 0.0, length_);
    if (isPaused()) delayed_.after(1000, "keepPosition", [this] { keepPlaceMeanwhile(); });
    emit subtitleChanged({});
    emit positionChanged();
    emit seeked(this->position());
}

void PlaySession::keepPlace() {
    if (const auto keep = keepingOfPlace()) keep();
}

// Neither the film nor a finger waits for the disk.
void PlaySession::keepPlaceMeanwhile() {
    if (const auto keep = keepingOfPlace()) runInBackground(keep);
}

// Null when there is nothing to remember. It does nothing once a later place has been kept or forgotten.
std::function<void()> PlaySession::keepingOfPlace() {
    if (!movieLoadedDone_ || length_ <= 0 || !keepsPlace() || FileKinds::isSubtitleName(url())) return {};
    const float delay = adjustments_.subtitleDelay;
    const ResumeRecord record{.position = qint64(std::clamp(position(), 0.0, length_)),
                              .end = qint64(length_),
                              .subDelay = -delay,
                              .shownSubtitleDelay = delay,
                              .sound = wanted_.sound,
                              .subtitles = wanted_.subtitles};
    QList<std::pair<QString, ResumeRecord>> files{{item_->url, record}};
    if (item_->conversionKind == ConversionKind::preview) {
        files.append({BackgroundConversion::wholeFileOf(url()), record});
        files.last().second.end = 0;  // not where the preview ends
    }
    return [files, latest = latestPlace_, place = ++*latestPlace_] {
        for (const auto& [file, record] : files) ResumeRecords::save(file, record, [&] { return *latest == place; });
    };
}

void PlaySession::forgetPlace(const QString& url) {
    ++*latestPlace_;
    ResumeRecords::forget(url);
}

// How it plays

void PlaySession::adjust() {
    if (playback_ && !isClosing_) playback_->adjust(adjustments_);
    emit playbackChanged();
}

void PlaySession::setPaused(bool paused) {
    if (awaitsServer() && !paused) {
        adjustments_.paused = false;
        attempts_ = 0;
        return switchTo(way_, position());
    }
    if (std::exchange(adjustments_.paused, paused) == paused) return;
    adjust();
    watchForStall();
    if (paused) keepPlaceMeanwhile();  // nobody may ever come back to it
}

void PlaySession::setSpeed(double speed) {
    if (!capabilities().speed) return;
    adjustments_.speed =
        float(std::round(std::clamp(speed, slowest, fastest) * 100) / 100);  // so that steps lead back to 1
    adjust();
    watchForStall();
}

void PlaySession::setSubtitleDelay(double seconds) {
    adjustments_.subtitleDelay = float(seconds);
    adjust();
}

void PlaySession::setAudioDelay(double seconds) {
    adjustments_.audioDelay = float(seconds);
    adjust();
}

void PlaySession::setBalance(int balance) {
    if (std::exchange(adjustments_.balance, balance) == balance) return;
    PlayingItemRecord::current().storeValue(double(balance), balanceKey);
    adjust();
}

void PlaySession::setVolume(double volume) {
    setSoundVolume(float(volume));
    uiState().setValue(volumeKey, double(soundVolume()));
    emit playbackChanged();
}

void PlaySession::selectTrack(TrackKind kind, int id) {
    if (!movieLoadedDone_) return;
    if (kind == TrackKind::subtitles) {
        wantsSubtitleFile_ = id >= PlayerTracks::firstFile || id == PlayerTracks::unreadable;
        emit subtitleChanged({});
    }
    playback_->selectTrack(kind, id == PlayerTracks::unreadable ? -1 : id);
    takeTracks();
    // Captions are only met on the way, and would take the next film to the engine.
    if (kind == TrackKind::video || id == PlayerTracks::unreadable || id == PlayerTracks::captions) return;
    chosen_.take(kind, tracks_, url_);
    wanted_ = chosen_.orElse(wanted_);
    wanted_.keepAsLast(url_);
    if (id >= PlayerTracks::firstFile) subtitleLoader_.use(tracks_.nameOf(kind, id));
}

// Those of the way before, or else what the user has chosen for other items.
void PlaySession::chooseTracks() {
    const bool isNew = tracksBefore_.soundTracks.isEmpty() && tracksBefore_.subtitleTracks.isEmpty();
    for (const TrackKind kind : {TrackKind::video, TrackKind::audio, TrackKind::subtitles}) {
        const PlayerTracks tracks = playback_->tracks();
        const auto id = isNew ? wanted_.trackIn(kind, tracks) : tracks.counterpart(kind, tracksBefore_);
        if (!id) continue;
        if (isNew && kind == TrackKind::subtitles) wantsSubtitleFile_ = wanted_.wantsSubtitleFile();
        // Captions can be chosen before the next way has met them.
        if (!isNew || (*id != tracks.selected(kind) && !tracks.of(kind).isEmpty())) playback_->selectTrack(kind, *id);
    }
}

void PlaySession::readSubtitlesIn(const QString& encoding) {
    wantsSubtitleFile_ = true;
    subtitleLoader_.readSubtitlesIn(encoding);
}

void PlaySession::takeTracks() {
    tracks_ = playback_->tracks();
    if (const QString& file = subtitleLoader_.unreadable(); !file.isEmpty())
        tracks_.addTextSubTrack(PlayerTracks::unreadable, file);
    emit tracksChanged();
}
