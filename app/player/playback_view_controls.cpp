// The playback screen's buttons, panels and keys.
#include <QKeyEvent>
#include <algorithm>

#include "app/convert/background_conversion.h"
#include "app/data/ui_state.h"
#include "app/playback/picture/player_view.h"
#include "app/player/film_keys.h"
#include "app/player/film_window.h"
#include "app/player/output/output_view_controller.h"
#include "app/player/panels/aspect_view_controller.h"
#include "app/player/panels/repeat_mode_view_controller.h"
#include "app/player/panels/step_panel.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "app/shell/shared_state.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/decimal_text.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/rotation_lock.h"
#include "platform/media/library/media_address.h"
#include "platform/ui/animation.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr QSize panelSize(336, 50);

}  // namespace

void PlaybackViewController::connectControls() {
    const auto on = [this](Button* button, auto action) { connect(button, &Button::tapped, this, action); };
    PlayerControls& c = *controls_;
    on(c.closeButton, &PlaybackViewController::closeScreen);
    on(c.playPauseButton, [this] { session_.togglePause(); });
    on(c.backButton, &PlaybackViewController::playBack);
    on(c.forwardButton, &PlaybackViewController::playForward);
    on(c.prevButton, [this] { session_.playPrev(); });
    on(c.nextButton, [this] { session_.playNext(); });
    on(c.playlistButton, &PlaybackViewController::showPlaylist);
    on(c.deleteButton, &PlaybackViewController::askToDelete);
    on(c.rotationLockButton, &PlaybackViewController::lockScreen);
    on(c.hardwareButton, &PlaybackViewController::switchDecoder);
    on(c.moreInfoButton, [this] { controls_->setHidesExtraControls(!controls_->hidesExtraControls()); });
    on(c.subtitleTrackButton, [this] { showTracksPanel(TracksPanelPart::subtitles, controls_->subtitleTrackButton); });
    on(c.audioTrackButton, [this] { showTracksPanel(TracksPanelPart::audio, controls_->audioTrackButton); });
    on(c.videoTrackButton, [this] {
        if (session_.tracks().hasVideoChoice())
            showTracksPanel(TracksPanelPart::video, controls_->videoTrackButton);
        else
            showPanel(NudgePanel::speed,
                      !panels_[int(NudgePanel::speed)] || panels_[int(NudgePanel::speed)]->isHidden());
    });
    on(c.ratioButton, [this] {
        const auto change = [this](PictureAspect aspect) { playerView_->setAspect(aspect); };
        showPopover(new AspectViewController(change), controls_->ratioButton);
    });
    on(c.tvoutButton, [this] {
        if (output_) showPopover(new OutputViewController(*output_), controls_->tvoutButton);
    });
    on(c.shareButton, &PlaybackViewController::sharePhoto);
    on(c.repeatModeButton, [this] { showPopover(new RepeatModeViewController, controls_->repeatModeButton); });

    for (Button* button : c.buttons()) on(button, &PlaybackViewController::keepControls);
    connect(c.volumeView, &Slider::released, this, &PlaybackViewController::keepControls);
    connect(c.seekView, &SeekBar::scrubbingEnded, this, &PlaybackViewController::keepControls);
    connect(&c, &PlayerControls::freeAreaChanged, this, [this] {
        placePanels();
        placeSubtitles();
    });

    c.volumeView->setValue(soundVolume());
    connect(c.volumeView, &Slider::moved, this, [](double volume) { setSoundVolume(float(volume)); });
    connect(c.volumeView, &Slider::released, this, [this] { session_.setVolume(soundVolume()); });
    connect(c.seekView, &SeekBar::seekRequested, &session_, &PlaySession::absoluteSeek);
    connect(c.seekView, &SeekBar::scrubbingBegan, &c, &PlayerControls::showScrubbingSpeed);
    connect(c.seekView, &SeekBar::scrubbingRateChanged, &c, &PlayerControls::setScrubbingSpeed);
    connect(c.seekView, &SeekBar::scrubbingEnded, &c, &PlayerControls::hideScrubbingSpeed);
}

void PlaybackViewController::disableControls() {
    for (Button* button : controls_->buttons()) button->setEnabled(false);
    // Whoever waits for a film can always give up, or take another one.
    for (Button* button : {controls_->closeButton, controls_->moreInfoButton, controls_->tvoutButton})
        button->setEnabled(true);
    controls_->playPauseButton->setEnabled(session_.awaitsServer());
    enableSteps();
}

void PlaybackViewController::enableSteps() {
    for (Button* button : {controls_->prevButton, controls_->nextButton}) button->setEnabled(playlist().size() > 1);
}

void PlaybackViewController::enableControls() {
    for (Button* button : controls_->buttons()) button->setEnabled(true);
    enableSteps();
    const Capabilities can = session_.capabilities();
    controls_->ratioButton->setEnabled(can.picture && !session_.isAudioOnly());
    controls_->shareButton->setEnabled(can.picture && !session_.isAudioOnly());
    controls_->audioTrackButton->setEnabled(can.tracks);
    controls_->videoTrackButton->setEnabled(can.tracks || can.speed);
    controls_->deleteButton->setEnabled(Paths::isLocal(url()));
    updateDecoderButton();
    refreshTrackButtonsImage();
}

void PlaybackViewController::refreshTrackButtonsImage() {
    const bool choice = session_.tracks().hasVideoChoice();
    controls_->videoTrackButton->setIcon(choice ? "video" : "speed");
    controls_->videoTrackButton->setAccessibleName(localized(choice ? "Video Track" : "Speed"));
    controls_->subtitleTrackButton->setEnabled(session_.isLoaded() && session_.tracks().hasSubtitles());
    controls_->subtitleTrackButton->setActive(session_.tracks().selectedSubID >= 0 && !isSubtitleHidden_);
    if (infoPanel_) infoPanel_->tracksChanged();
}

// Showing and hiding

void PlaybackViewController::toggleControls(bool automatic) {
    if (automatic && hiddenControl_) return;
    hiddenControl_ = !hiddenControl_;
    delayed_.cancel("autohide");
    if (hiddenControl_) {
        controls_->setHidesExtraControls(true);
        animation::fadeOut(controls_);
        if (allowPauseTouchGesture_) showPauseArea();
    } else {
        animation::fadeIn(controls_);
    }
    mouse_.show(!hiddenControl_);
    placeSubtitles();
}

// Not while somebody uses them, or looks at them in a pause. They cover nothing while a television shows the film.
void PlaybackViewController::hideControlsAfter(int milliseconds) {
    delayed_.after(milliseconds, "autohide", [this, milliseconds] {
        const bool held = controls_->seekView->isSeeking() || controls_->volumeView->isHeld() ||
                          std::ranges::any_of(controls_->buttons(), &Button::isPressed);
        const bool asks = question_ || (popController_ && popController_->isVisible());
        const bool isRemoteControl = !session_.capabilities().picture || isPictureLent();
        if (held || asks || mouse_.restsOn(controls_) || isRemoteControl || session_.isPaused() || !session_.isLoaded())
            hideControlsAfter(milliseconds);
        else
            toggleControls(true);
    });
}

// Nobody wants them to go in the middle of what he does.
void PlaybackViewController::keepControls() {
    if (delayed_.isPending("autohide")) hideControlsAfter(controlsStay);
}

void PlaybackViewController::notify(const QString& text, const Icon& icon) {
    showNotice(text, icon, nullptr, isVisible() ? view()->height() - controls_->freeArea().bottom() : 0);
}

void PlaybackViewController::lockScreen() {
    setLocked(!SharedState::shared()->locked);
}

void PlaybackViewController::setLocked(bool locked) {
    bool& isLocked = SharedState::shared()->locked;
    if (std::exchange(isLocked, locked) == locked) return;
    setRotationLocked(locked, uiState());
    controls_->rotationLockButton->setActive(locked);
}

// The system player

void PlaybackViewController::updateDecoderButton() {
    using enum PlaySession::DecoderSwitch;
    const PlaySession::DecoderSwitch choice = session_.decoderSwitch();
    controls_->setOffersHardware(choice != none);
    controls_->hardwareButton->setActive(choice == toEngine || choice == stuck);
    controls_->hardwareButton->setEnabled(choice != stuck);
}

void PlaybackViewController::switchDecoder() {
    const bool toEngine = session_.decoderSwitch() == PlaySession::DecoderSwitch::toEngine;
    if (toEngine && BackgroundConversion::shared().isConverting())
        return notify(localized("Can't software decoding while converting"), "close");
    notify(localized(toEngine ? "Software Decoding" : "Hardware Decoding"), "hardware");
    session_.switchDecoder();
}

void PlaybackViewController::showConversionNote() {
    statusInfoLabel_->setText(localized("Hardware decoding for whole movie is in background."));
    delayed_.after(8000, "removeInfoLabel", [this] { statusInfoLabel_->setText({}); });
}

void PlaybackViewController::showConversionPercent() {
    const BackgroundConversion& conversion = BackgroundConversion::shared();
    if (!conversion.isConverting()) statusInfoLabel_->setText({});
    const double percentage = conversion.percentDone();
    const QString text = percentage >= 100 ? "100%" : decimalText(percentage, 1) + '%';
    convertInfoLabel_->setText(session_.isPreviewMode() && conversion.isConverting() ? text : QString());
}

// Seeking

void PlaybackViewController::skip(double seconds) {
    if (!session_.isLoaded() && session_.length() <= 0) return;
    session_.relativeSeek(seconds);
    if (hiddenControl_) flash(timeText(controls_->seekView->value()));
}

void PlaybackViewController::playBack() {
    skip(-seekSeconds_);
}

void PlaybackViewController::playForward() {
    skip(seekSeconds_);
}

// Popovers

void PlaybackViewController::showPopover(ViewController* content, QWidget* sender) {
    if (popController_) popController_->dismiss();
    popButton_ = sender;
    popController_ = new Popover(new NavigationController(content), this);
    connect(popController_, &Popover::closed, popController_, &QObject::deleteLater);
    connect(popController_, &Popover::closed, this, &PlaybackViewController::keepControls);
    presentPopover();
}

// Beside the panels that stand beside the film, else above the button.
void PlaybackViewController::presentPopover() {
    const QWidget* panel = popButton_;
    const int centre = panel->geometry().center().x(), width = view()->width();
    const bool isBeside = controls_->isAtSide(panel);
    popController_->present(popButton_, {}, !isBeside ? Arrow::Down : centre < width / 2 ? Arrow::Left : Arrow::Right);
}

InfoState PlaybackViewController::infoState() {
    // An item of the device's music library has no channels to choose.
    const bool canBalance = session_.capabilities().balance && !MediaAddress::isLibraryItem(url());
    return {session_.adjustments().balance, canBalance, SharedState::shared()->areSubtitlesLocked,
            session_.subtitleLoader().encodingText()};
}

void PlaybackViewController::showTracksPanel(TracksPanelPart category, QWidget* sender) {
    infoPanel_ = new TracksViewController(session_.tracks(), infoState(), category);
    for (int i = 0; i < nudgePanels; ++i)
        infoPanel_->setPanelShown(NudgePanel(i), panels_[i] && !panels_[i]->isHidden());
    connect(infoPanel_, &TracksViewController::balanceChosen, &session_, &PlaySession::setBalance);
    connect(infoPanel_, &TracksViewController::panelSwitched, this, &PlaybackViewController::showPanel);
    connect(infoPanel_, &TracksViewController::subtitlesLocked, this,
            [](bool locked) { SharedState::shared()->areSubtitlesLocked = locked; });
    connect(infoPanel_, &TracksViewController::trackChosen, this, [this](TrackKind kind, int id) {
        session_.selectTrack(kind, id);
        if (kind != TrackKind::subtitles) return;
        showSubtitleLabel(id >= 0);
        if (infoPanel_) infoPanel_->setState(infoState());  // each file has its own encoding
    });
    connect(infoPanel_, &TracksViewController::encodingTapped, this, &PlaybackViewController::chooseSubtitleEncoding);
    showPopover(infoPanel_, sender);
}

void PlaybackViewController::askToDelete() {
    question_ = new Alert({}, localized("Delete this file?"), {localized("Cancel"), localized("OK")});
    question_->setDangerButton(1);
    connect(question_, &Alert::answered, this, [this](int button) {
        if (button != 1) return;
        session_.deleteItem([text = localized("%1 couldn't be deleted.").arg(title())] {
            (new Alert({}, text, {localized("OK")}))->show();
        });
    });
    connect(question_, &Alert::closed, this, &PlaybackViewController::keepControls);
    if (!session_.isPaused()) {  // or a short clip ends before it is answered
        session_.setPaused(true);
        const auto goOn = [this] {
            if (isVisible() || session_.isAudioOnly()) session_.setPaused(false);  // no photo lies over the film
        };
        connect(question_, &Alert::closed, this, goOn, Qt::QueuedConnection);
    }
    // A headset still steps on behind it, and "OK" would delete a file that wasn't meant.
    connect(&session_, &PlaySession::itemChanged, question_, [this, question = question_, meant = url()] {
        if (url() != meant) question->dismiss();
    });
    question_->show(view());
}

// Delays and speed

QString PlaybackViewController::panelText(NudgePanel panel) const {
    const Adjustments& now = session_.adjustments();
    const double value = panel == NudgePanel::subtitleDelay ? now.subtitleDelay : now.audioDelay;
    if (panel == NudgePanel::speed) return decimalText(now.speed, 2);
    return localized("%1 s").arg(decimalText(std::abs(value) < 0.05 ? 0 : value, 1));
}

void PlaybackViewController::refreshPanels() {
    for (int i = 0; i < nudgePanels; ++i)
        if (panels_[i]) panels_[i]->setValueText(panelText(NudgePanel(i)));
}

void PlaybackViewController::showPanel(NudgePanel panel, bool shown) {
    StepPanel*& view = panels_[int(panel)];
    if (!view && shown) {
        const bool speed = panel == NudgePanel::speed;
        constexpr const char* names[] = {"Subtitle Delay", "Audio Delay", "Speed"};
        static_assert(std::size(names) == nudgePanels);
        view = new StepPanel(localized(names[int(panel)]), speed ? 0.01 : 0.1, this->view());
        connect(view, &StepPanel::stepped, this, [this, panel](double step) { nudge(panel, step); });
        connect(view, &StepPanel::stepped, this, &PlaybackViewController::keepControls);
        connect(view, &StepPanel::closed, this, [this, panel] { showPanel(panel, false); });
    }
    if (!view) return;
    refreshPanels();
    view->setVisible(shown);
    placePanels();
}

// One below the other under the top bar.
void PlaybackViewController::placePanels() {
    int top = controls_->freeArea().top() + 48;  // below the bar even when it grows for scrubbing
    const QSize size = panelSize.boundedTo(view()->size());
    for (StepPanel* panel : panels_) {
        if (!panel || panel->isHidden()) continue;
        panel->setGeometry(QRect(QPoint((view()->width() - size.width()) / 2, top), size));
        panel->raise();
        top += size.height() + 8;
    }
}

void PlaybackViewController::nudge(NudgePanel panel, double step) {
    const Adjustments& now = session_.adjustments();
    switch (panel) {
        case NudgePanel::speed:
            return session_.setSpeed(now.speed + step);
        case NudgePanel::subtitleDelay:
            return session_.setSubtitleDelay(now.subtitleDelay + step);
        case NudgePanel::audioDelay:
            return session_.setAudioDelay(now.audioDelay + step);
        case NudgePanel::count:
            break;
    }
}

// Keys

// Keys and taps work without the controls, and then need a sign of their own.
void PlaybackViewController::flash(const QString& text) {
    seekTimeLabel_->setText(text);
    delayed_.after(1000, "seekLabel", [this] { seekTimeLabel_->setText({}); });
}

void PlaybackViewController::togglePause() {
    session_.togglePause();
    if (hiddenControl_) flash(session_.isPaused() ? localized("Pause") : localized("Playing"));
}

void PlaybackViewController::changeVolume(double step) {
    if (!session_.capabilities().volume) return;
    session_.setVolume(soundVolume() + step);
    if (hiddenControl_ || controls_->volumeView->isHidden())
        flash(localized("Volume") + QString(" %1 %").arg(qRound(soundVolume() * 100)));
}

// The innermost thing goes first. But the "Back" key of a remote control leads from the full screen to the list.
void PlaybackViewController::escape(int key) {
    for (int i = nudgePanels - 1; i >= 0; --i)
        if (panels_[i] && !panels_[i]->isHidden()) return showPanel(NudgePanel(i), false);
    if (key == Qt::Key_Escape && view()->window()->isFullScreen())
        filmWindow_->setFullScreen(false);
    else
        closeScreen();
}

bool PlaybackViewController::keyPressed(QKeyEvent* event) {
    constexpr double volumeStep = 0.05;
    switch (filmKeyOf(event)) {
        case FilmKey::pause:
            togglePause();
            break;
        case FilmKey::back:
            playBack();
            break;
        case FilmKey::forward:
            playForward();
            break;
        case FilmKey::louder:
            changeVolume(volumeStep);
            break;
        case FilmKey::quieter:
            changeVolume(-volumeStep);
            break;
        case FilmKey::next:
            if (controls_->nextButton->isEnabled()) session_.playNext();
            break;
        case FilmKey::previous:
            if (controls_->prevButton->isEnabled()) session_.playPrev();
            break;
        case FilmKey::fullScreen:
            filmWindow_->setFullScreen(!view()->window()->isFullScreen());
            break;
        case FilmKey::escape:
            escape(event->key());
            break;
        case FilmKey::close:
            closeScreen();
            break;
        case FilmKey::done:
            break;
        case FilmKey::none:
            return false;
    }
    return true;
}
