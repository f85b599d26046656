/*
 * Steers a movie pipeline from the main thread. Calls change the shared record under its mutex;
 * the pipeline's threads answer through tell, which posts look() back to the main thread. That
 * copies what it needs, lets go of the lock and then emits signals, because a receiver may call
 * the player again and the mutex can't be locked twice. While the clock runs, a timer brings
 * look() back for the next picture or the end. What is due once for each seek is remembered by the
 * number of that seek.
 */
#include "platform/media/movie_player.h"

#include "platform/foundation/background.h"
#include "platform/media/movie_pipeline.h"

using Lock = MoviePipeline::Lock;

namespace {

constexpr double longestWait = 0.1;  // the clock may be set meanwhile

}  // namespace

MoviePlayer::MoviePlayer(const MovieRequest& request, QObject* parent)
    : QObject(parent), pipeline_(std::make_shared<MoviePipeline>()) {
    timer_.setSingleShot(true);
    timer_.setTimerType(Qt::PreciseTimer);
    connect(&timer_, &QTimer::timeout, this, &MoviePlayer::look);
    connect(qApp, &QCoreApplication::aboutToQuit, this, &MoviePlayer::stop);
    pipeline_->request = request;
    // Holds a plain pointer: a shared one, kept inside the record itself, would never let it go.
    pipeline_->tell = [this, pipeline = pipeline_.get()] {
        // Told under the lock, so nothing is posted once stop() has had it.
        if (pipeline->hasListener) MainThread::post(this, [this] { look(); });
    };
    // Needs no lock, as no other thread exists yet. It makes the number of seeks 1, while the
    // player's own counters begin at 0, so the first picture counts as one after a seek.
    pipeline_->seek(request.position);
    // The thread shares the record, which therefore lives until the reading has ended, even when
    // the player is gone.
    reader_ = std::thread([pipeline = pipeline_] { pipeline->read(); });
}

MoviePlayer::~MoviePlayer() {
    stop();
}

void MoviePlayer::stop() {
    // Also reached from the destructor and after a failure, so a second call does nothing.
    if (std::exchange(isStopped_, true)) return;
    {
        const Lock lock(pipeline_->mutex);
        pipeline_->hasListener = false;
        pipeline_->stop();
    }
    MainThread::release(this);
    // The reader is then moved out and joined elsewhere, since joining here would hold up the main
    // thread. A thread object that is still joinable when destroyed would end the program.
    timer_.stop();
    // Decoders finish their pictures, and disks take their time.
    runInBackground([reader = std::make_shared<std::thread>(std::move(reader_))] { reader->join(); });
}

void MoviePlayer::setPaused(bool paused) {
    const Lock lock(pipeline_->mutex);
    if (std::exchange(pipeline_->paused, paused) == paused) return;
    pipeline_->settle();
    // look() has to run again: lookAt() sets no timer while the clock stands.
    pipeline_->tell();
}

void MoviePlayer::setSpeed(double speed) {
    const Lock lock(pipeline_->mutex);
    if (std::exchange(pipeline_->speed, speed) != speed) pipeline_->settle();
}

void MoviePlayer::setSoundDelay(double seconds) {
    const Lock lock(pipeline_->mutex);
    // Without leading sound the reader has to begin anew, because it works out its starting place
    // from the delay.
    const bool changed = std::exchange(pipeline_->soundDelay, seconds) != seconds;
    // While the sound plays, the pictures wait for it or catch up.
    if (changed && !pipeline_->soundLeads) pipeline_->seek(pipeline_->position());
}

void MoviePlayer::setHidden(bool hidden) {
    hidden_ = hidden;
    const Lock lock(pipeline_->mutex);
    // Brings out a due picture that was kept back while hidden.
    pipeline_->tell();
}

void MoviePlayer::seek(double position) {
    const Lock lock(pipeline_->mutex);
    pipeline_->seek(std::max(position, 0.0));
}

void MoviePlayer::follow(double position) {
    const Lock lock(pipeline_->mutex);
    // Before that the clock waits at the target of the last seek and must stay there.
    if (pipeline_->isReady()) pipeline_->clock.follow(position);
}

void MoviePlayer::setNext(MoviePlayer* next) {
    const Lock lock(pipeline_->mutex);
    pipeline_->next = next ? next->pipeline_ : nullptr;
}

int MoviePlayer::soundRate() const {
    const Lock lock(pipeline_->mutex);
    return pipeline_->soundRate;
}

bool MoviePlayer::hasPassedOn() const {
    const Lock lock(pipeline_->mutex);
    return pipeline_->hasPassedOn;
}

double MoviePlayer::position() const {
    const Lock lock(pipeline_->mutex);
    return pipeline_->position();
}

double MoviePlayer::length() const {
    return pipeline_->length;
}

void MoviePlayer::enableTrack(const MovieTrack& track) {
    const Lock lock(pipeline_->mutex);
    MoviePipeline::Lane& lane = track.kind == MovieTrack::video ? pipeline_->video : pipeline_->audio;
    // A kind of track that the movie began without has no decoding thread, so there is nothing to
    // switch.
    if (!lane.isUsed() || std::exchange(lane.track, track.id) == track.id) return;
    pipeline_->seek(pipeline_->position());
}

std::string MoviePlayer::textAt(int track, double position) const {
    const Lock lock(pipeline_->mutex);
    const auto& texts = pipeline_->texts[track];
    // Finds the first text that starts after the position; the one before it is the candidate.
    // With texts from 2 to 4 and from 5 to 7, position 4.5 steps back to the first, which is over,
    // and gives nothing.
    auto text = texts.upper_bound(position);
    if (text == texts.begin()) return {};
    --text;
    return position < text->second.end ? text->second.words : std::string();
}

// Whoever gets a signal may stop the player, or seek.
void MoviePlayer::look() {
    Lock lock(pipeline_->mutex);
    const bool hasFailed = pipeline_->hasFailed, isReady = pipeline_->isReady(), hasAllTexts = pipeline_->hasAllTexts;
    const unsigned seeks = pipeline_->seeks;
    const std::optional<MoviePicture> wayThere = std::exchange(pipeline_->wayThere, {});
    lock.unlock();
    if (hasFailed) {
        stop();
        return emit failed();
    }
    // Only on the way to a new place: the player has been ready before, but the pipeline isn't
    // now.
    if (wayThere && isReady_ && !isReady && !hidden_) emit pictureDue(*wayThere);
    if (!isReady) return;
    if (!std::exchange(isReady_, true)) {
        info_ = pipeline_->file.info();
        // The beginning is told by ready() alone, so it mustn't count as an arrival below.
        arrivedAfter_ = seeks;
        emit ready();
    }
    // A receiver may have stopped the player, hence the question before each further signal.
    while (!isStopped_ && !hidden_ && showDuePicture()) {
    }
    if (!isStopped_ && std::exchange(arrivedAfter_, seeks) != seeks) emit arrived();
    if (!isStopped_ && std::exchange(hasAllTexts_, hasAllTexts) != hasAllTexts) emit textsCame();
    if (!isStopped_ && !hidden_) checkEnd();
}

bool MoviePlayer::showDuePicture() {
    Lock lock(pipeline_->mutex);
    if (pipeline_->pictures.empty()) return false;
    // The first picture after a seek is shown whatever the clock says, so a paused movie shows its
    // new place too. Later ones wait for their time, give or take a millisecond.
    const bool isFirst = std::exchange(shownAfter_, pipeline_->seeks) != pipeline_->seeks;
    if (const double time = pipeline_->pictures.front().time; !isFirst && time > pipeline_->clock.position() + 0.001) {
        lookAt(time);
        return false;
    }
    const MoviePicture picture = std::move(pipeline_->pictures.front());
    pipeline_->pictures.pop_front();
    // There is room for another picture now.
    pipeline_->video.wake.notify_one();
    lock.unlock();
    lastShown_ = picture.time;
    emit pictureDue(picture);
    return true;
}

void MoviePlayer::checkEnd() {
    Lock lock(pipeline_->mutex);
    const MoviePipeline::Lane &video = pipeline_->video, &audio = pipeline_->audio;
    if (!pipeline_->clock.isRunning() || !pipeline_->pictures.empty()) return;
    if ((video.isUsed() && !video.hasEnded) || (audio.isUsed() && !audio.hasEnded)) return;
    // The last picture has its time too.
    double end = video.isUsed() ? std::max(lastShown_ + 1 / std::max(info_.frameRate, 1.0), pipeline_->picturesEnd) : 0;
    // At 25 pictures a second, a last one at 9.96 ends at 10, or later if picturesEnd says so.
    // Music alone has 0 here and ends with its sound. An end that was asked for replaces all that.
    if (std::isfinite(pipeline_->request.end)) end = pipeline_->request.end;
    if (end > pipeline_->position() + 0.001) return lookAt(end);
    // Later looks at the same end find the number already noted and stay silent.
    if (std::exchange(endedAfter_, pipeline_->seeks) == pipeline_->seeks) return;
    lock.unlock();
    emit ended();
}

// With the lock held.
void MoviePlayer::lookAt(double position) {
    const MovieClock& clock = pipeline_->clock;
    // A picture 0.05 seconds ahead at double speed is due in 25 milliseconds. Rounding up keeps
    // the timer from firing too early, and the minimum of 1 from firing without a pause.
    const double wait = std::min((position - clock.position()) / clock.speed(), longestWait);
    if (clock.isRunning()) timer_.start(std::max(int(std::ceil(wait * 1000)), 1));
}
