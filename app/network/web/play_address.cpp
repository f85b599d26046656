#include "app/network/web/play_address.h"

#include "app/data/settings_store.h"
#include "app/player/movie_player_view_controller.h"
#include "app/player/play_view_controller.h"
#include "app/shell/unlock_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"

namespace {

QString addressForEngine(QString address) {
    if (!address.startsWith(u"rtsp://") || address == u"rtsp://") return address;
    address.prepend("ffmpeg://");
    const bool overTcp = SettingsStore::text("RtspProtocolKey") == u"Use RTP over RTSP(TCP)";
    if (!overTcp || address.endsWith(u"?tcp", Qt::CaseInsensitive)) return address;
    return address + (address.endsWith(u'?') ? "tcp" : "?tcp");
}

void play(const QString& address) {
    if (MoviePlayerViewController::isWantedFor(address)) {
        MoviePlayerViewController::playMovieAtURL(address);
        return;
    }
    VesmiraAppDelegate* application = VesmiraAppDelegate::sharedAppDelegate();
    application->currentPlaylistIndex = application->currentPlaylistDetailIndex = -1;
    PlayViewController::play({.playlist = {addressForEngine(address)}, .remoteStreamType = otherAddress});
}

}  // namespace

void playAddress(const QString& address) {
    openWithPasscode(Passcodes::guardsFile(address), [address] { play(address); });
}
