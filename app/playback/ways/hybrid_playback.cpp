/*
 * Shows the pictures of a film from slices that are converted while it plays; the base class adds
 * the sound. A seek lands in the visible slice, in the prepared one behind it, or in a new one
 * made for that place. Showing a slice starts the conversion of the next, whose hidden player
 * waits until the visible one ends or a seek gets there. One conversion runs at a time, as all of
 * them are held in conversion_.
 */
#include "app/playback/ways/hybrid_playback.h"

#include <cmath>

#include "engine/control/engine.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/ui/layers/alert.h"

namespace {

// The slice's times are in microseconds and the player's in seconds: 12'500'000 becomes 12.5. The
// player is silent because the engine plays the sound.
OwnedMoviePlayer playerFor(const Slice& slice, double position, double end) {
    OwnedMoviePlayer player(new MoviePlayer({.address = slice.path.toStdString(),
                                             .position = position,
                                             .sound = false,
                                             .pieceStart = double(slice.times.firstKeyFrameTime) / 1e6,
                                             .end = end}));
    player->setHidden(true);
    return player;
}

}  // namespace

double HybridPlayback::Stretch::end() const {
    // A slice without a joint is the last one. With an infinite end, holds() accepts any place
    // from its beginning on.
    return slice.times.joint ? double(*slice.times.joint) / 1e6 : INFINITY;
}

HybridPlayback::HybridPlayback(QObject* parent) : MixedPlayback(parent) {
    connect(this, &Playback::tracksChanged, this, [this] {
        const int id = tracks().selectedSubID;
        // Subtitles that the engine draws itself need its pictures, too. No selection (below 0)
        // and the ids from captions on don't count here.
        if (id >= 0 && id < PlayerTracks::captions && engine_draws_subtitles) emit handsOver(Way::engine);
    });
}

HybridPlayback::~HybridPlayback() {
    dropSlices();
}

void HybridPlayback::open(const PlayItem& item, double position, const Adjustments& adjustments) {
    // All this has to be cleared before the base opens the item, because that calls movePicture()
    // at once, which decides by these fields.
    conversion_.reset();
    mNextPlayer_.reset();
    visible_ = next_ = std::nullopt;
    beginsBeforeStart_ = false;
    ownsFolder_ = true;
    MixedPlayback::open(item, position, adjustments);
}

void HybridPlayback::stop() {
    dropSlices();
    MixedPlayback::stop();
}

// Before the players close: files that are still open are gone at once, and their room is freed in the background.
void HybridPlayback::dropSlices() {
    conversion_.reset();
    // The flag is taken back as it is read, so stop() followed by the destructor deletes once, and
    // an object that has opened nothing deletes nothing.
    if (std::exchange(ownsFolder_, false)) deleteSlices();
    mNextPlayer_.reset();
}

void HybridPlayback::seekTo(double position) {
    // A seek to the end or beyond starts the film over, where the base would stop just short of
    // the end. An unknown length of 0 leaves the position as it is.
    MixedPlayback::seekTo(length() > 0 && position >= length() ? 0 : position);
}

void HybridPlayback::movePicture(double position) {
    sliceHasEnded_ = false;
    // The slice that came with the item serves only the beginning, before another is visible or
    // being made.
    const bool hasFirst = !item().firstSlice.path.isEmpty() && !visible_ && !beginsBeforeStart_;
    if (const Stretch first{item().firstSlice}; hasFirst && first.holds(position))
        return showStretch(first, playerFor(first.slice, position, first.end()));
    // A seek during the making of a slice drops that one and starts again at the new place.
    if (beginsBeforeStart_ || !visible_) return makeSliceAt(position);
    if (visible_->holds(position)) return currentPlayer()->seek(position);
    if (!next_ || !next_->holds(position)) return makeSliceAt(position);
    mNextPlayer_->seek(position);
    showNextSlice();
}

void HybridPlayback::makeSliceAt(double position) {
    beginsBeforeStart_ = true;
    conversion_.reset();
    mNextPlayer_.reset();
    next_.reset();
    // What it had still to tell is about a place that has been left.
    if (currentPlayer()) currentPlayer()->blockSignals(true);
    // Cuts to whole seconds: 83.7 asks for 83'000'000 microseconds. sliceReady() rounds down
    // likewise, so the stretch begins at 83 and holds the wanted place.
    conversion_ = Conversion::sliceAt(Paths::fromUrl(item().url), true, int64_t(position) * 1'000'000);
    connect(conversion_.get(), &Conversion::finished, this,
            [this, position](ConversionOutcome outcome) { sliceReady(outcome, position); });
}

void HybridPlayback::sliceReady(ConversionOutcome outcome, double position) {
    beginsBeforeStart_ = false;
    const Stretch made{conversion_->slice(), std::floor(position)};
    conversion_.reset();
    if (outcome == ConversionOutcome::none) return showStretch(made, playerFor(made.slice, position, made.end()));
    // With no slice to go back to, the engine has to play the film.
    if (!visible_) return emit handsOver(Way::engine);

    // The old slice goes on where it was; its player has kept the file.
    showNotice(localized("Can't hardware decoding this file"), "close");
    currentPlayer()->blockSignals(false);
    // The sound has already been sent to the new place, so both go back together, and not beyond
    // the end of the old slice.
    const double back = std::min(currentPlayer()->position(), visible_->end());
    headFor(back);
    currentPlayer()->seek(back);
    // makeSliceAt() has dropped the one that was prepared.
    makeNextSlice();
}

void HybridPlayback::showStretch(const Stretch& stretch, OwnedMoviePlayer player) {
    visible_ = stretch;
    next_.reset();
    makeNextSlice();
    show(std::move(player));
}

void HybridPlayback::makeNextSlice() {
    if (!visible_->slice.times.joint) return;
    conversion_ = Conversion::sliceAfter(Paths::fromUrl(item().url), visible_->slice, item().sliceLength);
    connect(conversion_.get(), &Conversion::finished, this, [this](ConversionOutcome outcome) {
        const Slice slice = conversion_->slice();
        conversion_.reset();
        if (outcome == ConversionOutcome::none) return startNextPlayer(slice);
        showNotice(localized("Can't hardware decoding this file"), "close");
        emit handsOver(Way::engine);
    });
}

void HybridPlayback::startNextPlayer(const Slice& slice) {
    // The next stretch begins exactly where the visible one ends, so no place falls between them:
    // with a joint at 20'000'000 both meet at 20 seconds.
    next_ = Stretch{slice, visible_->end()};
    mNextPlayer_ = playerFor(slice, next_->from, next_->end());
    connect(mNextPlayer_.get(), &MoviePlayer::failed, this, [this] { emit handsOver(Way::engine); });
    // The visible slice ran out during the conversion, and picturesEnded() had no player to show.
    if (sliceHasEnded_) showNextSlice();
}

void HybridPlayback::picturesEnded() {
    if (!visible_->slice.times.joint) return MixedPlayback::picturesEnded();
    sliceHasEnded_ = true;
    // Holds the sound until the next picture is there. If there is no player yet either,
    // sliceHasEnded_ makes startNextPlayer() go on from here.
    if (!mNextPlayer_ || !mNextPlayer_->isReady()) awaitPicture();
    if (mNextPlayer_) showNextSlice();
}

void HybridPlayback::showNextSlice() {
    sliceHasEnded_ = false;
    // Removes the connection for failures from startNextPlayer(); show() makes its own, and with
    // both a failure would hand over twice.
    mNextPlayer_->disconnect(this);
    showStretch(Stretch(*next_), std::move(mNextPlayer_));
}
