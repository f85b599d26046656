#include "app/network/web/play_address.h"

#include "app/data/settings_store.h"
#include "app/player/playback_view_controller.h"
#include "app/player/system_player_view_controller.h"

namespace {

QString addressForEngine(QString address) {
    if (!address.startsWith(u"rtsp://") || address == u"rtsp://") return address;
    address.prepend("ffmpeg://");
    const bool overTcp = SettingsStore::text("RtspProtocolKey") == u"Use RTP over RTSP(TCP)";
    if (!overTcp || address.endsWith(u"?tcp", Qt::CaseInsensitive)) return address;
    return address + (address.endsWith(u'?') ? "tcp" : "?tcp");
}

}  // namespace

void playAddress(const QString& address, const QUrl& page, const QString& title) {
    if (SystemPlayerViewController::isWantedFor(address)) {
        SystemPlayerViewController::playBySystemPlayer(address, SystemPlayerViewController::Resume::no, {}, page);
        return;
    }
    PlaybackViewController::play(
        {.playlist = {addressForEngine(address)}, .remoteStreamType = otherAddress, .page = page, .title = title});
}
