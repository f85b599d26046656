#include "app/player/smb_turns.h"

#include "app/data/smb_state.h"
#include "app/playback/ways/play_item.h"
#include "app/player/playback_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"

using namespace SmbState;

namespace {

bool isPlaying() {
    PlaybackViewController* screen = SharedState::shared()->playbackScreen();
    return screen && screen->session().item().remoteStreamType == smbShare;
}

bool unless(bool refused, const QString& message = localized("Not support parallel transmission now.")) {
    if (refused) (new Alert({}, message, {localized("OK")}))->show();
    return !refused;
}

}  // namespace

namespace SmbTurns {

bool mayOpenSavedServer() {
    return unless(isPlaying() || isFetchingSubtitle || isLoading);
}

bool mayOpenDiscoveredHost() {
    return unless(isPlaying() || isFetchingSubtitle);
}

bool canDiscover() {
    return !isPlaying() && !isTransferring;
}

bool mayDiscover() {
    return unless(!canDiscover());
}

bool mayPlayFromBrowser() {
    return unless(bool(isTransferring),
                  localized("Samba is under download status now, please play the video after downloading"));
}

bool mayPlayFromList() {
    return unless(bool(isLoading)) && mayPlayFromBrowser();
}

}  // namespace SmbTurns
