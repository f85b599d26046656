#include "app/playback/ways/system_playback.h"

#include <algorithm>

#include "app/playback/subtitles/subtitle_label.h"
#include "app/playback/ways/engine_needs.h"
#include "engine/control/commands.h"
#include "engine/control/system_player_subtitles.h"
#include "engine/subtitles/markup.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/paths.h"

namespace {

QString nameOf(const MovieTrack& track) {
    const QString title = QString::fromStdString(track.title);
    const QString language = track.language == "und" ? QString() : QString::fromStdString(track.language);
    return title.isEmpty() || language.isEmpty() ? title + language : title + " [" + language + ']';
}

}  // namespace

SystemPlayback::SystemPlayback(QObject* parent) : Playback(parent) {
    timeObserver_.setInterval(200);
    connect(&timeObserver_, &QTimer::timeout, this, [this] {
        if (const double now = position(); std::exchange(observed_, now) != now) moved();
    });
}

SystemPlayback::~SystemPlayback() {
    SystemPlayback::stop();
}

// The prepared one may be heard already.
OwnedMoviePlayer SystemPlayback::playerFor(const MovieRequest& request) {
    OwnedMoviePlayer next = std::move(next_);
    stop();
    if (!next || nextRequest_.address != request.address || nextRequest_.position != request.position)
        return OwnedMoviePlayer(new MoviePlayer(request));
    next->disconnect(this);
    next->setHidden(false);
    QTimer::singleShot(0, this, [this, serial = serial_] {
        if (serial == serial_ && currentPlayer_ && currentPlayer_->isReady() && !isLoaded_) playerIsReady();
    });
    return next;
}

void SystemPlayback::prepare(const PlayItem& item, double position) {
    if (!currentPlayer_ || !isAudioOnly()) return;
    nextRequest_ = {.address = Paths::fromUrl(item.url).toStdString(),
                    .position = position,
                    .soundRate = currentPlayer_->soundRate()};
    next_.reset(new MoviePlayer(nextRequest_));
    next_->setHidden(true);
    connect(next_.get(), &MoviePlayer::failed, this, [this] { next_.reset(); });
    currentPlayer_->setNext(next_.get());
}

void SystemPlayback::open(const PlayItem& item, double position, const Adjustments& adjustments) {
    const QString address = item.local ? Paths::fromUrl(item.url) : item.url;
    const auto chooseSound = [item](const std::vector<MovieTrack>& tracks, int preferred) {
        PlayerTracks sounds;
        for (const MovieTrack& track : tracks)
            if (track.kind == MovieTrack::audio) sounds.addAudioTrack(track.id, nameOf(track));
        sounds.select(TrackKind::audio, preferred);
        return item.firstSound(sounds);
    };
    currentPlayer_ = playerFor({.address = address.toStdString(),
                                .position = position,
                                .chooseSound = chooseSound,
                                .referrer = item.referrer()});
    item_ = item;
    awaitsSubtitles_ = !item.configuration.load.subtitle_files.empty();
    currentPlayer_->setHidden(awaitsSubtitles_);
    tracks_ = {};
    subtitle_.reset();
    const auto on = [this](auto signal, auto action) { connect(currentPlayer_.get(), signal, this, action); };
    on(&MoviePlayer::ready, &SystemPlayback::playerIsReady);
    on(&MoviePlayer::failed, [this] { emit handsOver(Way::engine); });
    on(&MoviePlayer::arrived, &SystemPlayback::moved);
    on(&MoviePlayer::textsCame, [this] { showDueSubtitle(this->position()); });
    on(&MoviePlayer::ended, [this, position] {
        // The engine can say why there was nothing to see or hear.
        const bool hasPlayed = hasShown_ || this->position() > position + 0.05;
        if (!hasPlayed) return emit handsOver(Way::engine);
        if (!item_.local || isAudioOnly() || this->position() >= length() - 1) return emit ended();
        // Or it waits for whoever still writes this file. In others, some track goes on after the pictures.
        const auto isBeingWritten = [path = Paths::fromUrl(item_.url)] {
            return DiskNames::isBeingWritten(path).untilKnown(false);
        };
        runInBackground(this, isBeingWritten, [this, serial = serial_, end = this->position()](bool isCut) {
            if (serial != serial_ || this->position() < end) return;  // somebody has gone back meanwhile
            isCut ? emit handsOver(Way::engine) : emit ended();
        });
    });
    on(&MoviePlayer::pictureDue, [this](const MoviePicture& picture) {
        hasShown_ = true;
        emit pictureReady(shownPicture(picture));
        if (isLoaded_ && captions_.appearIn(picture)) emit tracksChanged();
        showDueSubtitle(std::max(picture.time, this->position()));
    });
    adjust(adjustments);
}

void SystemPlayback::stop() {
    if (!currentPlayer_) return;
    currentPlayer_.reset();
    next_.reset();
    timeObserver_.stop();
    isLoaded_ = hasShown_ = false;
    captions_ = {};
    clear_system_player_subtitles(serial_ = next_load_serial());
}

void SystemPlayback::handOver(Way way) {
    QTimer::singleShot(0, this, [this, way, serial = serial_] {
        if (serial == serial_) emit handsOver(way);
    });
}

void SystemPlayback::playerIsReady() {
    const MovieInfo& info = currentPlayer_->info();
    if (!info.enabled(MovieTrack::audio) && std::ranges::count(info.tracks, MovieTrack::audio, &MovieTrack::kind))
        return emit handsOver(Way::mixed);
    listTracks();
    if (!awaitsSubtitles_) return begin();
    const QString file = QString::fromStdString(item_.configuration.load.subtitle_files[0]);
    readSubtitles(file, [this](std::optional<int>) {
        awaitsSubtitles_ = false;
        currentPlayer_->setHidden(false);
        begin();
    });
}

void SystemPlayback::begin() {
    isLoaded_ = true;
    selectTrack(TrackKind::subtitles, item_.firstSubtitles(tracks_));
    rememberMovie(item_, currentPlayer_->info(), true);
    adjust(adjustments_);
    emit loaded();
}

void SystemPlayback::listTracks() {
    const MovieInfo& info = currentPlayer_->info();
    for (const MovieTrack& track : info.tracks) {
        if (track.kind == MovieTrack::video) tracks_.addVideoTrack(track.id, QString::fromStdString(track.title));
        if (track.kind == MovieTrack::audio) tracks_.addAudioTrack(track.id, nameOf(track));
        if (track.kind == MovieTrack::text) tracks_.addSubTrack(track.id, nameOf(track));
    }
    if (const MovieTrack* track = info.enabled(MovieTrack::video)) tracks_.select(TrackKind::video, track->id);
    if (const MovieTrack* track = info.enabled(MovieTrack::audio)) tracks_.select(TrackKind::audio, track->id);
    if (const MovieTrack* track = info.enabled(MovieTrack::text)) tracks_.select(TrackKind::subtitles, track->id);
}

void SystemPlayback::adjust(const Adjustments& adjustments) {
    adjustments_ = adjustments;
    if (!currentPlayer_) return;
    if (engineNeedOf(adjustments) != EngineNeed::none) return handOver(Way::engine);
    // What is left of this song is heard when the next one goes on.
    if (adjustments.paused && currentPlayer_->hasPassedOn()) {
        QTimer::singleShot(0, this, [this, serial = serial_] {
            if (serial == serial_ && currentPlayer_) emit ended();
        });
        return;
    }
    currentPlayer_->setSpeed(adjustments.speed);
    currentPlayer_->setSoundDelay(adjustments.audioDelay);
    currentPlayer_->setPaused(adjustments.paused || awaitsSubtitles_);
    if (!isLoaded_) return;
    if (adjustments.paused)
        timeObserver_.stop();
    else
        timeObserver_.start();
    showDueSubtitle(position());
}

void SystemPlayback::seekTo(double position) {
    subtitle_.reset();  // the session has taken it away
    if (currentPlayer_->hasPassedOn()) next_.reset();
    currentPlayer_->seek(length() > 0 && position >= length() ? length() - 0.5 : position);
}

void SystemPlayback::selectTrack(TrackKind kind, int id) {
    if (captions_.choose(*this, kind, id)) return;
    if (kind == TrackKind::subtitles) {
        tracks_.select(kind, id);
        subtitle_.reset();  // it may have been taken away
        return showDueSubtitle(position());
    }
    const std::vector<MovieTrack>& all = currentPlayer_->info().tracks;
    const auto track = std::ranges::find(all, id, &MovieTrack::id);
    if (track == all.end() || track->kind != (kind == TrackKind::video ? MovieTrack::video : MovieTrack::audio)) return;
    tracks_.select(kind, id);
    if (track->playable)
        currentPlayer_->enableTrack(*track);
    else
        handOver(isAudioOnly() ? Way::engine : Way::mixed);
}

void SystemPlayback::readSubtitles(const QString& path, std::function<void(std::optional<int> id)> take) {
    const double rate = currentPlayer_->info().frameRate;
    const auto read = [file = path.toStdString(), rate = rate > 0 ? float(rate) : assumed_film_rate] {
        return add_system_player_subtitles(file, rate, true);
    };
    runInBackground(this, read, [this, path, take, serial = serial_](std::optional<int> index) {
        if (serial != serial_) return;
        const auto id = index ? std::optional(PlayerTracks::firstFile + *index) : std::nullopt;
        if (id) tracks_.addTextSubTrack(*id, path.section('/', -1));
        take(id);
    });
}

bool SystemPlayback::addSubtitleFile(const QString& path, bool selected) {
    readSubtitles(path, [this, selected](std::optional<int> id) {
        if (!id) return;
        if (selected) selectTrack(TrackKind::subtitles, *id);
        emit tracksChanged();
    });
    return true;
}

void SystemPlayback::showDueSubtitle(double position) {
    if (!isLoaded_) return;  // nobody has said yet which ones are wanted
    const int id = tracks_.selectedSubID;
    const double time = position - adjustments_.subtitleDelay;
    QString text;
    if (id >= PlayerTracks::firstFile) {
        text = subtitleText(system_player_subtitles_at(id - PlayerTracks::firstFile, time));
    } else if (id >= 0 && currentPlayer_) {
        text = subtitleText({{.Text = subassconvert_plain(currentPlayer_->textAt(id, time))}});
    }
    if (std::exchange(subtitle_, text) != text) emit subtitleChanged(text);
}

void SystemPlayback::moved() {
    showDueSubtitle(position());
    emit positionMoved();
}

PlayerTracks SystemPlayback::tracks() const {
    PlayerTracks tracks = tracks_;
    captions_.addTo(tracks);
    return tracks;
}

double SystemPlayback::position() const {
    return currentPlayer_ ? currentPlayer_->position() : 0;
}

double SystemPlayback::length() const {
    return currentPlayer_ ? currentPlayer_->length() : 0;
}

bool SystemPlayback::isAudioOnly() const {
    return currentPlayer_ && !currentPlayer_->info().enabled(MovieTrack::video);
}
