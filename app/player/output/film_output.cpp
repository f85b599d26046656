#include "app/player/output/film_output.h"

#include "app/data/settings_store.h"
#include "app/playback/cast/cast_receivers.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/picture/video_surface.h"
#include "app/playback/ways/cast_playback.h"
#include "app/player/output/tv_out_image.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "platform/foundation/localization.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/second_screen.h"

namespace {

CastReceivers& castDeviceController() {
    return CastReceivers::shared();
}

// "0x0" leaves the screen as it is.
QSize storedScreenMode() {
    const QString entry = SettingsStore::text("kSettingsTVOutResKey");
    return {entry.section('x', 0, 0).toInt(), entry.section('x', 1).toInt()};
}

}  // namespace

FilmOutput::FilmOutput(PlaybackViewController& screen) : screen_(screen), tvOutImage_(new TvOutImage(screen.view())) {
    tvOutImage_->stackUnder(screen.controls());
    const auto place = [this] { tvOutImage_->setGeometry(screen_.controls()->freeArea()); };
    connect(screen.controls(), &PlayerControls::freeAreaChanged, this, place);

    SecondScreen* mirroring = &SecondScreen::shared();
    connect(mirroring, &SecondScreen::screenDidConnect, this, &FilmOutput::cableDidConnect);
    connect(mirroring, &SecondScreen::screenDidDisconnect, this, &FilmOutput::refresh);
    connect(mirroring, &SecondScreen::windowWillGo, this, [this] { setOnSecondScreen(false); });
    connect(&castDeviceController(), &CastReceivers::changed, this, &FilmOutput::refresh);
    connect(&screen.session(), &PlaySession::opening, this, &FilmOutput::refresh);
    connect(&screen.session(), &PlaySession::loaded, this, &FilmOutput::refresh);
    cableDidConnect();
}

FilmOutput::~FilmOutput() {
    blockSignals(true);
    setOnSecondScreen(false);
    CastReceivers& cast = castDeviceController();
    cast.disconnect(this);
    if (!cast.sendsFilms) return;
    screen_.session().close();  // or the film would come back to the device
    cast.leaveReceiver();
}

void FilmOutput::cableDidConnect() {
    const bool moves = SecondScreen::shared().hasTelevision() && SettingsStore::isOn("kSettingsTVOutKey");
    if (moves && !isCasting()) setOnSecondScreen(true);
    refresh();
}

void FilmOutput::setOnSecondScreen(bool on, QSize screenMode) {
    if (on == isOnSecondScreen_ && screenMode.isEmpty()) return;
    if (on != isOnSecondScreen_) movePicture(on);
    const QSize mode = screenMode.isEmpty() ? storedScreenMode() : screenMode;
    if (isOnSecondScreen_ && !mode.isEmpty()) SecondScreen::shared().setMode(mode);
    refresh();
}

void FilmOutput::movePicture(bool out) {
    SecondScreen& mirroring = SecondScreen::shared();
    View* window = out ? mirroring.openWindow(&VideoSurface::prepare) : nullptr;
    isOnSecondScreen_ = window != nullptr;
    screen_.lendPicture(window);
    if (window) {
        connect(window, &View::resized, this, [this, window] {
            if (window == SecondScreen::shared().secondWindow()) screen_.lendPicture(window);
        });
    } else {
        mirroring.closeWindow();
    }
}

bool FilmOutput::canCast() const {
    return CastPlayback::canPlay(screen_.session().item());
}

bool FilmOutput::isCasting() const {
    return screen_.session().way() == Way::cast;
}

void FilmOutput::setCasting(bool on) {
    CastReceivers& cast = castDeviceController();
    if (on && (!cast.isReceiverReady() || !canCast())) return showNotice(localized("No Connection"), "close");
    cast.sendsFilms = on;
    if (on) setOnSecondScreen(false);
    PlaySession& session = screen_.session();
    if (on != isCasting()) session.switchTo(chooseWay(session.item()), session.position());
}

void FilmOutput::refresh() {
    const auto& receiver = castDeviceController().selectedDevice();
    if (isCasting() && receiver)
        tvOutImage_->tell("cast", localized("Casting to %1").arg(CastReceivers::friendlyName(*receiver)));
    else
        tvOutImage_->tell("external-screen", localized("Playing on the second screen"));
    const bool elsewhere = isOnSecondScreen_ || isCasting();
    tvOutImage_->setVisible(elsewhere && screen_.session().isLoaded());  // until then the spinner stands there
    screen_.controls()->tvoutButton->setActive(elsewhere);
    screen_.controls()->volumeView->setEnabled(screen_.session().capabilities().volume);
    emit changed();
}
