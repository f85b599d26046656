/*
 * Keeps the system player's pictures and the engine's sound together. Opening or seeking first
 * asks for a picture and holds the sound back until pictureArrived(); the first arrival opens the
 * sound. From then on a timer compares the engine's clock with the pictures, which are paused,
 * sped up or moved to follow it. Playback has ended when both parts have.
 */
#include "app/playback/ways/mixed_playback.h"

#include "engine/control/engine.h"
#include "platform/foundation/paths.h"

namespace {

constexpr int whileWaiting = 15, whilePlaying = 100;  // milliseconds between two looks at the sound
constexpr int longestSeek = 3000;                     // some files can't be entered where one wants
// In seconds. With a target of 60 the sound has arrived at 59.7, but not yet at 59.5.
constexpr double nearTarget = 0.4;
constexpr double farAway = 2;  // a seek is quicker than catching up

}  // namespace

MixedPlayback::MixedPlayback(QObject* parent) : Playback(parent) {
    connect(&follower_, &QTimer::timeout, this, &MixedPlayback::followSound);
    connect(&sound_, &Playback::loaded, this, &Playback::loaded);
    connect(&sound_, &Playback::ended, this, &MixedPlayback::soundEnded);
    connect(&sound_, &Playback::positionMoved, this, &Playback::positionMoved);
    connect(&sound_, &Playback::tracksChanged, this, &Playback::tracksChanged);
    connect(&sound_, &Playback::subtitleChanged, this, &Playback::subtitleChanged);
    // If the sound can't be played beside the system player, the engine gets the whole film.
    connect(&sound_, &Playback::failed, this, [this] { emit handsOver(Way::engine); });
    // The question isn't passed on to the user; the answer is yes.
    connect(&sound_, &Playback::repairQuestion, this, [this] { sound_.answerRepairQuestion(true); });
}

void MixedPlayback::open(const PlayItem& item, double position, const Adjustments& adjustments) {
    // Named with its class on purpose: the virtual call would reach HybridPlayback::stop(), which
    // deletes the slices just when that class is opening an item.
    MixedPlayback::stop();
    item_ = item;
    keepOnlySound(item_.configuration, item.conversionKind == ConversionKind::hybrid);
    adjustments_ = adjustments;
    target_ = position;
    awaitsPicture_ = true;
    movePicture(position);
}

void MixedPlayback::stop() {
    // The timer goes first, since followSound() uses the player without asking whether there is
    // one.
    follower_.stop();
    currentPlayer_.reset();
    sound_.stop();
    soundIsOpen_ = soundHasEnded_ = picturesHaveEnded_ = false;
    captions_ = {};
}

void MixedPlayback::movePicture(double position) {
    if (currentPlayer_) return currentPlayer_->seek(position);
    const QString address = item_.local ? Paths::fromUrl(item_.url) : item_.url;
    show(OwnedMoviePlayer(new MoviePlayer(
        {.address = address.toStdString(), .position = position, .sound = false, .referrer = item_.referrer()})));
}

void MixedPlayback::show(OwnedMoviePlayer player) {
    currentPlayer_ = std::move(player);
    const auto on = [this](auto signal, auto action) { connect(currentPlayer_.get(), signal, this, action); };
    on(&MoviePlayer::ready, &MixedPlayback::pictureArrived);
    on(&MoviePlayer::arrived, &MixedPlayback::pictureArrived);
    on(&MoviePlayer::failed, [this] { emit handsOver(Way::engine); });
    on(&MoviePlayer::ended, &MixedPlayback::picturesEnded);
    on(&MoviePlayer::pictureDue, [this](const MoviePicture& picture) {
        emit pictureReady(shownPicture(picture));
        if (captions_.appearIn(picture)) emit tracksChanged();
    });
    currentPlayer_->setHidden(false);
    // A player that takes over in the middle of playing gets its speed and pause state now, not at
    // the timer's next turn.
    if (!awaitsPicture_) followSound();
}

void MixedPlayback::awaitPicture() {
    awaitsPicture_ = true;
    applyAdjustments();
}

void MixedPlayback::pictureArrived() {
    awaitsPicture_ = false;
    // Only the first picture of an item opens the sound, at the place last wanted. Later ones let
    // it go on.
    if (!std::exchange(soundIsOpen_, true)) {
        seeking_.start();
        sound_.open(item_, target_, adjustments_);
        rememberMovie(item_, currentPlayer_->info(), false);
    }
    applyAdjustments();
}

void MixedPlayback::adjust(const Adjustments& adjustments) {
    adjustments_ = adjustments;
    applyAdjustments();
}

void MixedPlayback::applyAdjustments() {
    Adjustments forSound = adjustments_;
    // The sound also pauses while a picture is awaited, though the user hasn't paused;
    // adjustments_ keeps what the user wants.
    forSound.paused = forSound.paused || awaitsPicture_;
    if (soundIsOpen_) sound_.adjust(forSound);
    if (!forSound.paused) return follower_.start(whileWaiting);
    follower_.stop();
    if (currentPlayer_) currentPlayer_->setPaused(true);
}

void MixedPlayback::seekTo(double position) {
    // In a film of 100 seconds, 120 becomes 99.5, and a place before the beginning becomes 0.
    // While the length is unknown, only the second holds.
    position = std::max(length() > 0 && position >= length() ? length() - 0.5 : position, 0.0);
    if (soundHasEnded_)  // the engine has closed the file
        return emit handsOver(item_.conversionKind == ConversionKind::hybrid ? Way::hybrid : Way::mixed);
    picturesHaveEnded_ = false;
    // Comes before movePicture(), which may show a player at once and looks at this state in
    // show().
    awaitPicture();
    headFor(position);
    movePicture(position);
    // A seek ends the user's pause; the signal tells so.
    if (adjustments_.paused) emit pausedByItself(false);
}

void MixedPlayback::headFor(double position) {
    target_ = position;
    seeking_.start();
    sound_.seekTo(position);
}

void MixedPlayback::soundEnded() {
    if (picturesHaveEnded_) return emit ended();
    soundHasEnded_ = true;
    // Starts the timer, through which the pictures now go on alone.
    applyAdjustments();
}

void MixedPlayback::picturesEnded() {
    picturesHaveEnded_ = true;
    if (soundHasEnded_) emit ended();
}

void MixedPlayback::followSound() {
    if (soundHasEnded_) {
        follower_.setInterval(whilePlaying);
        currentPlayer_->setSpeed(adjustments_.speed);
        currentPlayer_->setPaused(adjustments_.paused);
        // The sound no longer reports any movement, so this does.
        return emit positionMoved();
    }
    const engine_clock sound = current_clock();
    // A clock that stands still proves nothing, so the seek stays open while the sound is paused.
    // After longestSeek it is taken as done wherever the sound has landed.
    if (seeking_.isValid() && sound.speed > 0 &&
        (std::abs(sound.position - target_) < nearTarget || seeking_.hasExpired(longestSeek)))
        seeking_.invalidate();
    const bool runs = sound.speed > 0 && !seeking_.isValid() && !adjustments_.paused;
    if (follower_.isActive()) follower_.setInterval(runs ? whilePlaying : whileWaiting);
    currentPlayer_->setPaused(!runs);
    if (!runs) return;
    // With the sound at 50, pictures at 47.5 are 2.5 seconds off and are moved there while the
    // sound waits; at 48.5 they only catch up. A player that isn't ready is left to get there
    // first.
    if (std::abs(sound.position - currentPlayer_->position()) > farAway && currentPlayer_->isReady()) {
        awaitPicture();
        return movePicture(sound.position);
    }
    currentPlayer_->setSpeed(sound.speed);
    currentPlayer_->follow(sound.position);
}

void MixedPlayback::selectTrack(TrackKind kind, int id) {
    // Captions come from the pictures, so they get the first say; what they don't take goes to the
    // engine.
    if (!captions_.choose(*this, kind, id)) sound_.selectTrack(kind, id);
}

double MixedPlayback::position() const {
    if (soundHasEnded_) return currentPlayer_->position();
    // During a seek the engine's clock may still show the old place, so the target is given
    // instead.
    return soundIsOpen_ && !seeking_.isValid() ? current_clock().position : target_;
}

PlayerTracks MixedPlayback::tracks() const {
    PlayerTracks tracks = sound_.tracks();
    // The engine's video tracks mean nothing here, as the system player shows the pictures.
    tracks.videoTracks.clear();
    captions_.addTo(tracks);
    return tracks;
}
