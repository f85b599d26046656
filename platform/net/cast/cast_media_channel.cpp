/*
 * Steers playback on a receiver by JSON requests and keeps a local idea of its state, which the
 * receiver's reports correct. The answer to a load brings the session that later commands name;
 * receive() matches answers by requestId and hands their content to takeStatus(). Commands change
 * the local state at once, and reports may not override it until the latest request is answered.
 * The position is stored with a clock started beside it, so that it can run on between polls.
 */
#include "platform/net/cast/cast_media_channel.h"

#include <QJsonArray>
#include <algorithm>

namespace {

constexpr int pollInterval = 3000;
constexpr double longestFilm = 1e7;

QJsonObject metadataOf(const CastMedia& media) {
    QJsonObject metadata{{"metadataType", 0}};
    if (!media.title.isEmpty()) metadata["title"] = media.title;
    if (!media.subtitle.isEmpty()) metadata["subtitle"] = media.subtitle;
    if (!media.thumbnailURL.isEmpty()) {
        const QString url = media.thumbnailURL.toString(QUrl::FullyEncoded);
        metadata["images"] = QJsonArray{QJsonObject{{"url", url}, {"width", 200}, {"height", 100}}};
    }
    return metadata;
}

double secondsIn(const QJsonValue& value, double otherwise) {
    return std::clamp(value.toDouble(otherwise), 0.0, longestFilm);
}

}  // namespace

CastMediaChannel::CastMediaChannel(int patience, QObject* parent) : QObject(parent) {
    loadLimit_.setInterval(patience);
    connect(&loadLimit_, &QTimer::timeout, this, [this] { end(End::failed); });
    poll_.setInterval(pollInterval);
    connect(&poll_, &QTimer::timeout, this, [this] { request("GET_STATUS"); });
}

void CastMediaChannel::load(const CastMedia& media) {
    forget();
    // Has to follow forget(), which sets it when another load is still unanswered.
    abandoned_ = 0;  // this one takes its place
    streamDuration_ = 0;
    standAt(media.startTime);
    const QJsonObject information{{"contentId", media.url.toString(QUrl::FullyEncoded)},
                                  {"streamType", "NONE"},
                                  {"contentType", media.mimeType},
                                  {"metadata", metadataOf(media)}};
    request("LOAD", {{"media", information}, {"autoplay", media.autoPlay}, {"currentTime", media.startTime}});
    loading_ = lastRequest_;
    loadLimit_.start();
}

// A load without a session can't be stopped yet. forget() marks it as abandoned, and receive()
// sends the STOP once the answer names its session.
void CastMediaChannel::stop() {
    if (session_) request("STOP");
    forget();
}

void CastMediaChannel::setPaused(bool paused) {
    if (!session_ || paused == isPaused()) return;
    // Fixes the position before the state changes, since it only runs on in PLAYING. After a
    // resume it stands still until the receiver reports that it plays.
    standAt(streamPosition());
    playerState_ = paused ? "PAUSED" : "BUFFERING";
    request(paused ? "PAUSE" : "PLAY");
}

void CastMediaChannel::seek(double position) {
    if (!session_) return;
    standAt(std::clamp(position, 0.0, streamDuration_ > 0 ? streamDuration_ : longestFilm));
    request("SEEK", {{"currentTime", position_}});
}

// A receiver that has fallen silent isn't believed to play on.
double CastMediaChannel::streamPosition() const {
    if (playerState_ != "PLAYING") return position_;
    // Runs on for one poll interval and a second at most: from a reported 100 it reaches 104 and
    // stays there if no report comes.
    return position_ + std::min<qint64>(sincePosition_.elapsed(), pollInterval + 1000) / 1000.0;
}

void CastMediaChannel::request(const char* type, QJsonObject message) {
    message["type"] = type;
    // Only the latest request is awaited; answers to earlier ones no longer count as current.
    message["requestId"] = awaited_ = ++lastRequest_;
    if (session_) message["mediaSessionId"] = *session_;
    emit sends(message);
}

void CastMediaChannel::receive(const QJsonObject& message) {
    const int answers = message["requestId"].toInt();
    // A message without a requestId reads as 0, which also stands for no request here, so two
    // zeros must not match.
    const auto isAnswerTo = [answers](int request) { return request != 0 && request == answers; };
    const bool isStatus = message["type"] == "MEDIA_STATUS", wasAwaited = isAnswerTo(awaited_);
    const QJsonObject status = message["status"][0].toObject();
    const int session = status["mediaSessionId"].toInt();
    if (wasAwaited) awaited_ = 0;

    if (isAnswerTo(abandoned_) && !status.isEmpty()) {
        // Sent without request(), which would name the present session and change what is awaited.
        emit sends({{"type", "STOP"}, {"requestId", ++lastRequest_}, {"mediaSessionId", session}});
    } else if (isAnswerTo(loading_)) {
        if (status.isEmpty()) return end(End::failed);
        loading_ = 0;
        loadLimit_.stop();
        session_ = session;
        poll_.start();
        takeStatus(status, true);
    } else if (session_ && !status.isEmpty() && session == session_) {
        // While a request is unanswered, a report still updates duration and title, but one that
        // says PLAYING can't undo a pause just asked for.
        takeStatus(status, awaited_ == 0);
    } else if (session_ && wasAwaited && (isStatus || message["reason"] == "INVALID_MEDIA_SESSION_ID")) {
        // The awaited answer shows no status of our session, so it no longer exists. Unasked
        // messages about other sessions don't lead here.
        end(End::takenAway);
    }
}

void CastMediaChannel::takeStatus(const QJsonObject& status, bool isCurrent) {
    // An end counts even in a report that isn't current. IDLE without a reason is no end.
    if (const QString reason = status["idleReason"].toString(); status["playerState"] == "IDLE" && !reason.isEmpty())
        return end(reason == "FINISHED" ? End::finished : reason == "ERROR" ? End::failed : End::takenAway);
    streamDuration_ = secondsIn(status["media"]["duration"], streamDuration_);
    title_ = status["media"]["metadata"]["title"].toString(title_);
    if (!isCurrent) return;
    standAt(secondsIn(status["currentTime"], streamPosition()));
    // One that fills its buffer in a pause is still paused.
    if (const QString state = status["playerState"].toString(); state != "BUFFERING" || !isPaused())
        playerState_ = state;
    emit statusChanged();
}

void CastMediaChannel::standAt(double position) {
    position_ = position;
    sincePosition_.start();
}

void CastMediaChannel::forget() {
    // Before the state is cleared, so that streamPosition() still tells where the film stood after
    // it has ended.
    standAt(streamPosition());
    if (loading_) abandoned_ = std::exchange(loading_, 0);
    session_.reset();
    playerState_.clear();
    title_.clear();
    loadLimit_.stop();
    poll_.stop();
}

void CastMediaChannel::end(End end) {
    // Everything is reset before the signal, so a slot may load the next film right away.
    forget();
    emit ended(end);
}
