#include "app/player/output/play_output.h"

#include "app/data/settings_store.h"
#include "app/playback/cast/chromecast_device_controller.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/ways/cast_playback.h"
#include "app/player/output/tv_out_image.h"
#include "app/player/play_view_controller.h"
#include "app/player/player_controls.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/screen_mirroring.h"

namespace {

ChromecastDeviceController& castDeviceController() {
    return ChromecastDeviceController::shared();
}

// "0x0" leaves the screen as it is.
QSize storedScreenMode() {
    const QString entry = SettingsStore::text("kSettingsTVOutResKey");
    return {entry.section('x', 0, 0).toInt(), entry.section('x', 1).toInt()};
}

}  // namespace

PlayOutput::PlayOutput(PlayViewController& screen) : screen_(screen), tvOutImage_(new TvOutImage(screen.view())) {
    tvOutImage_->stackUnder(screen.controls());
    const auto place = [this] { tvOutImage_->setGeometry(screen_.controls()->freeArea()); };
    connect(screen.controls(), &PlayerControls::freeAreaChanged, this, place);

    ScreenMirroring* mirroring = &ScreenMirroring::shared();
    connect(mirroring, &ScreenMirroring::screenDidConnect, this, &PlayOutput::cableDidConnect);
    connect(mirroring, &ScreenMirroring::screenDidDisconnect, this, &PlayOutput::refresh);
    connect(mirroring, &ScreenMirroring::windowWillGo, this, [this] { enableTvout(false); });
    connect(&castDeviceController(), &ChromecastDeviceController::changed, this, &PlayOutput::refresh);
    connect(&screen.session(), &PlaySession::opening, this, &PlayOutput::refresh);
    connect(&screen.session(), &PlaySession::loaded, this, &PlayOutput::refresh);
    cableDidConnect();
}

PlayOutput::~PlayOutput() {
    blockSignals(true);
    enableTvout(false);
    ChromecastDeviceController& cast = castDeviceController();
    cast.disconnect(this);
    if (!cast.chromecast_out) return;
    screen_.session().close();  // or the film would come back to the device
    cast.disconnectFromDevice();
}

void PlayOutput::cableDidConnect() {
    const bool moves = ScreenMirroring::shared().hasTelevision() && SettingsStore::isOn("kSettingsTVOutKey");
    if (moves && !isCasting()) enableTvout(true);
    refresh();
}

void PlayOutput::enableTvout(bool on, QSize screenMode) {
    if (on == inTvoutMode_ && screenMode.isEmpty()) return;
    if (on != inTvoutMode_) movePicture(on);
    const QSize mode = screenMode.isEmpty() ? storedScreenMode() : screenMode;
    if (inTvoutMode_ && !mode.isEmpty()) ScreenMirroring::shared().setupScreen(mode);
    refresh();
}

void PlayOutput::movePicture(bool out) {
    ScreenMirroring& mirroring = ScreenMirroring::shared();
    View* window = out ? mirroring.setupScreenMirroring() : nullptr;
    inTvoutMode_ = window != nullptr;
    screen_.lendPicture(window);
    if (window) {
        connect(window, &View::resized, this, [this, window] {
            if (window == ScreenMirroring::shared().currentMirroringWindow()) screen_.lendPicture(window);
        });
    } else {
        mirroring.disableScreenMirroring();
    }
}

bool PlayOutput::isCastType() const {
    return CastPlayback::canPlay(screen_.session().item());
}

bool PlayOutput::isCasting() const {
    return screen_.session().way() == Way::cast;
}

void PlayOutput::enableChromeCastout(bool on) {
    ChromecastDeviceController& cast = castDeviceController();
    if (on && (!cast.isMediaControlChannelOn() || !isCastType()))
        return showNotice(localized("No Connection"), "close");
    cast.chromecast_out = on;
    if (on) enableTvout(false);
    PlaySession& session = screen_.session();
    if (on != isCasting()) session.switchTo(chooseWay(session.item()), session.position());
}

void PlayOutput::refresh() {
    const auto& receiver = castDeviceController().selectedDevice();
    if (isCasting() && receiver)
        tvOutImage_->tell("cast", localized("Casting to %1").arg(ChromecastDeviceController::friendlyName(*receiver)));
    else
        tvOutImage_->tell("external-screen", localized("Playing on the second screen"));
    const bool elsewhere = inTvoutMode_ || isCasting();
    tvOutImage_->setVisible(elsewhere && screen_.session().isLoaded());  // until then the spinner stands there
    screen_.controls()->tvoutButton->setActive(elsewhere);
    screen_.controls()->volumeView->setEnabled(!isCasting());
    emit changed();
}
