#include "app/playback/preview_follower.h"

#include "app/convert/background_conversion.h"
#include "app/playback/play_session.h"
#include "app/playback/ways/play_item.h"

PreviewFollower::PreviewFollower(PlaySession& session) : QObject(&session), session_(session) {
    connect(&session, &PlaySession::loaded, this, &PreviewFollower::itemLoaded);
    connect(&BackgroundConversion::shared(), &BackgroundConversion::completed, this,
            &PreviewFollower::continueFromPreview);
}

void PreviewFollower::itemLoaded() {
    const std::shared_ptr<const Preview>& preview = session_.preview();
    if (!preview || std::exchange(converted_, preview).lock() == preview) return;
    BackgroundConversion::shared().startConversion(session_.item().convertedFrom, preview);
}

void PreviewFollower::continueFromPreview(const QString& wholeFile) {
    if (session_.isClosed() || !session_.isPreviewMode() ||
        BackgroundConversion::wholeFileOf(session_.url()) != wholeFile)
        return;
    const bool paused = session_.isPaused();
    session_.play({.playlist = {wholeFile}, .start = session_.position(), .conversionKind = ConversionKind::wholeFile},
                  session_.pass());
    session_.setPaused(paused);
}
