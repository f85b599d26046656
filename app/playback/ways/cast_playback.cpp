#include "app/playback/ways/cast_playback.h"

#include <QSysInfo>

#include "app/data/file_kinds.h"
#include "app/playback/cast/cast_log.h"
#include "app/playback/cast/cast_receivers.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/net/file_server.h"

namespace {

constexpr quint16 usualPort = 55555;

CastReceivers& controller() {
    return CastReceivers::shared();
}

}  // namespace

bool CastPlayback::canPlay(const PlayItem& item) {
    return FileKinds::canBeCast(item.url) && item.conversionKind != ConversionKind::hybrid;
}

bool CastPlayback::takes(const PlayItem& item) {
    return controller().sendsFilms && canPlay(item);
}

CastPlayback::CastPlayback(QObject* parent)
    : Playback(parent), channel_(controller().deviceManager().mediaControlChannel()) {
    connect(&channel_, &CastMediaChannel::statusChanged, this, &CastPlayback::statusChanged);
    connect(&channel_, &CastMediaChannel::ended, this, &CastPlayback::mediaEnded);
    connect(&controller(), &CastReceivers::didDisconnect, this, &CastPlayback::comeBack);
}

CastPlayback::~CastPlayback() {
    CastPlayback::stop();
}

void CastPlayback::open(const PlayItem& item, double position, const Adjustments& adjustments) {
    stop();
    item_ = item;
    isOpen_ = true;
    paused_ = adjustments.paused;
    const QString type = item.url.endsWith(".mp4", Qt::CaseInsensitive) ? "video/mp4" : "video/webm";
    const bool local = Paths::isLocal(item.url);
    if (!local) qCDebug(castLog, "http stream url cast.");
    const QUrl url = local ? serveFilm(type) : QUrl(item.url).adjusted(QUrl::RemoveUserInfo);
    if (url.isEmpty()) return delayed_.after(0, "failed", [this] { mediaEnded(CastMediaChannel::End::failed); });
    const QUrl logged = url.adjusted(QUrl::RemoveQuery);  // which may hold a token
    qCDebug(castLog, "[start_time:%f] [url_str:%s] [url:%s].", position, logged.toEncoded().constData(),
            qUtf8Printable(logged.toString()));
    channel_.load({.url = url, .mimeType = type, .startTime = position, .autoPlay = !paused_});
}

QUrl CastPlayback::serveFilm(const QString& mimeType) {
    const auto isReceiver = [receiver = controller().deviceManager().receiver()](const QHostAddress& peer) {
        return receiver.isAt(peer);
    };
    httpServer_ = std::make_unique<FileServer>(Paths::fromUrl(item_.url), mimeType.toLatin1(), usualPort, isReceiver);
    if (httpServer_->port() == 0) return {};
    awake_ = std::make_unique<KeepAwake>(localized("Playing a film"));
    const QHostAddress address = controller().deviceManager().ownAddress();
    qCDebug(castLog, "http server start.");
    qCDebug(castLog, "[local_ip:%s] [host_name:%s] [port:%d].", qPrintable(address.toString()),
            qUtf8Printable(QSysInfo::machineHostName()), httpServer_->port());
    return httpServer_->url(address);
}

void CastPlayback::stop() {
    if (!std::exchange(isOpen_, false)) return;
    controller().hasPlayed |= std::exchange(isLoaded_, false);
    delayed_.cancelAll();
    qCDebug(castLog, "play done stopCastMedia.");
    channel_.stop();
    httpServer_.reset();
    awake_.reset();
}

void CastPlayback::adjust(const Adjustments& adjustments) {
    if (isLoaded_ && adjustments.paused != paused_ && length() > 0)
        qCDebug(castLog, "PlayView SetPercent:%f.", position() / length());
    paused_ = adjustments.paused;
    if (isLoaded_) channel_.setPaused(paused_);
}

void CastPlayback::seekTo(double position) {
    channel_.seek(position);
}

void CastPlayback::statusChanged() {
    if (!isOpen_) return;
    if (!std::exchange(isLoaded_, true)) {
        channel_.setPaused(paused_);  // the user may have changed his mind meanwhile
        delayed_.every(500, "tick", [this] { emit positionMoved(); });
        emit loaded();
    } else if (channel_.isPaused() != paused_) {
        emit pausedByItself(channel_.isPaused());
    } else {
        emit positionMoved();
    }
}

void CastPlayback::mediaEnded(CastMediaChannel::End end) {
    using enum CastMediaChannel::End;
    if (!isOpen_) return;
    if (end == finished) {
        stop();
        return emit ended();
    }
    // The next one may suit a receiver that has played others. One that can't reach us would fail with each.
    const bool getsNext = end == failed && std::exchange(controller().hasPlayed, false);
    if (end == failed) {
        isLoaded_ = false;
        const QString name = CastReceivers::friendlyName(*controller().selectedDevice());
        CastReceivers::showError(localized("%1 can't play this film.").arg(name));
    }
    comeBack(end == takenAway);
    controller().sendsFilms = getsNext;
}

// Whoever stops a film at the television, or leaves the room, doesn't want to hear it go on in his pocket.
void CastPlayback::comeBack(bool paused) {
    if (!isOpen_) return;
    controller().sendsFilms = false;
    if (paused) emit pausedByItself(true);
    emit handsOver(chooseWay(item_));
}
