// The life of the screen, and how it follows its session. What the user does is in playback_view_controls.cpp
// and playback_view_gestures.cpp.
#include "app/player/playback_view_controller.h"

#include <QCoreApplication>
#include <QWindow>

#include "app/convert/background_conversion.h"
#include "app/data/settings_store.h"
#include "app/playback/media_player_service.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/player_log.h"
#include "app/playback/remote_file.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/film_caption.h"
#include "app/player/film_window.h"
#include "app/player/now_playing_bar.h"
#include "app/player/output/film_output.h"
#include "app/player/panels/aspect_view_controller.h"
#include "app/player/player_controls.h"
#include "app/player/system_player_view_controller.h"
#include "app/shell/password_question.h"
#include "app/shell/shared_state.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/rotation_lock.h"
#include "platform/foundation/screen_reader.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/app_window.h"

namespace {

constexpr int spinnerDelay = 300;  // most films open before anybody could read a sign of it
constexpr int longWait = 5000;

SharedState& delegate() {
    return *SharedState::shared();
}

void post(const char* notification) {
    NotificationCenter::defaultCenter().post(notification);
}

}  // namespace

PlaybackViewController* PlaybackViewController::play(const PlayRequest& request, const FolderPass& pass) {
    if (request.index < 0 || request.index >= request.playlist.size()) return nullptr;
    const QString& first = request.playlist[request.index];
    openWithPassword(first, remoteFileName(first), [=] {
        FolderDoor::openAll({first}, pass, [request](const FolderPass& pass) { begin(request, pass); });
    });
    return delegate().playbackScreen();
}

void PlaybackViewController::begin(const PlayRequest& request, const FolderPass& pass) {
    SystemPlayerViewController::closeIfShown();
    PlaybackViewController* screen = delegate().playbackScreen();
    if (!screen) {
        screen = new PlaybackViewController;
        delegate().setPlaybackScreen(screen);
    }
    screen->view();  // which listens to the session
    screen->comeBack();
    screen->session_.play(request, pass);
    // What follows is asked for at its turn.
    const auto shown = [screen] { return screen->session_.isNamed() ? QStringList{screen->url()} : QStringList(); };
    screen->lockWatch_ = std::make_unique<LockWatch>(pass, shown, [screen] { screen->closeScreen(); });
}

void PlaybackViewController::comeBack() {
    if (isVisible())
        viewWillAppear();
    else
        AppWindow::main()->root()->present(this);
}

// It outlives its presentation, since it may play in the background: it has a parent, and deletes itself when it
// closes.
PlaybackViewController::PlaybackViewController() : ViewController(SharedState::shared()) {}

PlaybackViewController::~PlaybackViewController() {
    session_.disconnect(this);
    output_.reset();
    if (isPictureLent()) lendPicture(nullptr);
}

View* PlaybackViewController::loadView() {
    auto* view = new View;
    view->setBackground(Qt::black);
    return view;
}

// Each time it appears: the settings may have changed while it played in the background.
void PlaybackViewController::readSettings() {
    allowPauseTouchGesture_ = SettingsStore::isOn("PauseOfGesture");
    const QString gesture = SettingsStore::text("SeekGestureSelect");
    allowSeekGesture_ = gesture != "Disabled";
    useAdvancedSeekGesture_ = allowSeekGesture_ && gesture != "Simple Seek";
    const QString interval = SettingsStore::text("SeekInterval");
    seekSeconds_ = interval == "5 SEC" ? 5 : interval == "30 SEC" ? 30 : interval == "1 MIN" ? 60 : 10;
    controls_->setSimple(SettingsStore::isOn("SimpleUI"));
    runInBackground(this, isScreenReaderOn, [this](bool on) {
        if (on) allowPauseTouchGesture_ = allowSeekGesture_ = useAdvancedSeekGesture_ = false;
    });
}

void PlaybackViewController::viewDidLoad() {
    playerView_ = new PlayerView(view());
    playerView_->setAspect(AspectViewController::stored());
    playerView_->setFullScreen(delegate().filmFillsScreen);
    musicImage_ = new ImageView(view());
    musicImage_->hide();
    subtitleLabel_ = new SubtitleLabel(view());
    spinner_ = new ActivityIndicator(ActivityIndicator::Size::Large, view());
    spinner_->setColor(Qt::white);
    statusLabel_ = new FilmCaption(TextStyle::Row, view());
    seekTimeLabel_ = new FilmCaption(TextStyle::Title, view());
    seekTimeLabel_->setTabular(true);
    convertInfoLabel_ = new FilmCaption(TextStyle::Detail, view());
    statusInfoLabel_ = new FilmCaption(TextStyle::Row, view());
    statusInfoLabel_->setLines(0);
    connect(&BackgroundConversion::shared(), &BackgroundConversion::began, this,
            &PlaybackViewController::showConversionNote);
    connect(&BackgroundConversion::shared(), &BackgroundConversion::changed, this,
            &PlaybackViewController::showConversionPercent);
    controls_ = new PlayerControls(view());
    connectControls();
    watchDesktopPinches();
    disableControls();
    runInBackground(this, canLockRotation, [this](bool turns) { controls_->setTurns(turns); });

    connectSession();
    filmWindow_ = std::make_unique<FilmWindow>(session_);
    output_ = std::make_unique<FilmOutput>(*this);
    service_ = std::make_unique<MediaPlayerService>(session_);
    connect(service_.get(), &MediaPlayerService::raiseRequested, this, &PlaybackViewController::comeBack);
    connect(service_.get(), &MediaPlayerService::openRequested, this,
            [](const QString& uri) { play({.playlist = {uri}}); });
    connect(&delegate(), &SharedState::enteredBackground, this, &PlaybackViewController::leaveFront);
    connect(&delegate(), &SharedState::enteredForeground, this, &PlaybackViewController::returnToFront);
    connect(qApp, &QCoreApplication::aboutToQuit, this, &PlaybackViewController::applicationWillTerminate);
}

void PlaybackViewController::connectSession() {
    const auto on = [this](auto signal, auto action) { connect(&session_, signal, this, action); };
    on(&PlaySession::itemWillGo, [this] { subtitlePlace_.save(session_.fileKey()); });
    on(&PlaySession::itemChanged, &PlaybackViewController::itemChanged);
    on(&PlaySession::itemMoved, &PlaybackViewController::showTitle);
    on(&PlaySession::listChanged, [this] {
        showNumber();
        enableSteps();
    });
    on(&PlaySession::opening, &PlaybackViewController::startSpinner);
    on(&PlaySession::filling, [this](double percent) {
        if (percent > 0 && !session_.isLoaded())
            statusLabel_->setText(QString::asprintf(session_.isLocal() ? "%.0f %%" : "%.2f %%", percent));
    });
    on(&PlaySession::repairQuestion, &PlaybackViewController::askForRepair);
    on(&PlaySession::loaded, &PlaybackViewController::itemLoaded);
    on(&PlaySession::failed, [this] {
        waitEnds();
        statusLabel_->setText(localized("Can't play this file"));
    });
    on(&PlaySession::stalled, [this](bool stands) { stands ? announceWait() : waitEnds(); });
    on(&PlaySession::serverWentAway, [this] {
        waitEnds();
        statusLabel_->setText(session_.absence());
        disableControls();
        if (hiddenControl_) toggleControls();
    });
    on(&PlaySession::skipped,
       [this](const QString& title, const QString& reason) { notify(title + '\n' + reason, "close"); });
    on(&PlaySession::gaveUp, [](const QString& title, const QString& reason) {
        (new Alert(localized("Can't play this file"), title + '\n' + reason, {localized("OK")}))->show();
    });
    on(&PlaySession::closed, &PlaybackViewController::close);

    on(&PlaySession::playbackChanged, &PlaybackViewController::playbackChanged);
    on(&PlaySession::positionChanged, &PlaybackViewController::positionChanged);
    on(&PlaySession::tracksChanged, &PlaybackViewController::refreshTrackButtonsImage);
    on(&PlaySession::musicInfoChanged, &PlaybackViewController::showMusicInfo);
    connect(&session_, &PlaySession::pictureReady, playerView_, &PlayerView::showPicture);
    on(&PlaySession::subtitleChanged, [this](const QString& text) {
        subtitleLabel_->setText(text);
        if (!text.isEmpty()) hasShownSubtitle_ = true;
        placeSubtitles();
    });
    on(&PlaySession::subtitleFileAdded, [this] {
        showSubtitleLabel();
        if (infoPanel_) infoPanel_->setState(infoState());
    });
}

void PlaybackViewController::viewWillAppear() {
    readSettings();
    endNowPlaying();
    delegate().isPlaybackInFront = true;
    filmWindow_->enter();
    playerView_->startPictures();
    if (hiddenControl_) toggleControls();
    if (session_.isLoaded()) hideControlsAfter(controlsStay);
    playbackChanged();
}

void PlaybackViewController::viewDidAppear() {
    window_ = view()->window()->windowHandle();
    if (window_) window_->installEventFilter(this);
}

void PlaybackViewController::viewDidDisappear() {
    if (window_) window_->removeEventFilter(this);
    if (session_.isClosed()) return;  // another screen may be on top by now
    delegate().isPlaybackInFront = false;
}

void PlaybackViewController::viewDidLayout() {
    const QRect area = view()->rect();
    controls_->setGeometry(area);
    spinner_->setGeometry(QRect(area.center() - QPoint(20, 20), QSize(40, 40)));
    statusLabel_->placeBelowCentre(area);
    convertInfoLabel_->setGeometry(area.width() - 128, 80, 112, FilmCaption::usualHeight);
    statusInfoLabel_->setGeometry(measure::margin, 128, area.width() - 2 * measure::margin, 60);
    placePanels();
    placePicture();
    if (popController_ && popController_->isVisible() && popButton_) presentPopover();
}

// The picture

void PlaybackViewController::lendPicture(QWidget* borrower) {
    borrower_ = borrower;
    QWidget* parent = borrower ? borrower : view();
    for (QWidget* part : std::initializer_list<QWidget*>{subtitleLabel_, musicImage_, playerView_}) {
        if (part->parentWidget() == parent) continue;
        const bool hidden = part->isHidden();
        part->setParent(parent);
        part->lower();
        part->setHidden(hidden);
    }
    placePicture();
    if (!borrower && nowPlaying_) playerView_->stopPictures();
    if (!session_.isClosed()) playbackChanged();  // a borrower shows it, wherever this screen is
}

void PlaybackViewController::placePicture() {
    playerView_->setGeometry(playerView_->parentWidget()->rect());
    placeMusicImage();
    placeSubtitles();
    session_.setPictureSize(playerView_->size() * playerView_->devicePixelRatioF());
}

void PlaybackViewController::placeMusicImage() {
    const QSize area = playerView_->size();
    const int room = std::min(area.width() * 3 / 4, area.height() / 2);
    const int side = musicImage_->image().isNull() ? room / 3 : room;
    musicImage_->setGeometry((area.width() - side) / 2, area.height() * 2 / 5 - side / 2, side, side);
}

// Sound alone gets a picture: the album's, if the file has one.
void PlaybackViewController::showMusicInfo() {
    musicImage_->setVisible(session_.isAudioOnly());
    if (const QImage& artwork = session_.musicInfo().artwork; artwork.isNull())
        musicImage_->setIcon("music");
    else
        musicImage_->setImage(artwork);
    placeMusicImage();
}

// Opening and playing

void PlaybackViewController::showTitle() {
    setTitle(session_.title());
    controls_->movieTitleLabel->setText(title());
    post("CurrentPlayChanged");
}

void PlaybackViewController::showNumber() {
    controls_->itemNumberLabel->setText(QString("%1 / %2").arg(playlistIndex() + 1).arg(playlist().size()));
}

void PlaybackViewController::itemChanged() {
    showTitle();
    playerView_->clearPicture();
    musicImage_->hide();
    controls_->seekView->reset();
    ignoresFinger_ = true;
    seekTimeLabel_->setText({});
    showNumber();
}

// When only the way changes, the last picture and the bar stay until the new way has its own.
void PlaybackViewController::startSpinner() {
    if (popController_) popController_->dismiss();
    if (!session_.capabilities().picture) playerView_->clearPicture();
    subtitlePlace_.load(session_.item().configuration.fileSettings);
    subtitleLabel_->setTextColors(session_.subtitleColor(), session_.subtitleBorderColor());
    subtitleLabel_->setText({});
    showSubtitleLabel();
    statusLabel_->setText(session_.absence());
    disableControls();
    announceWait();
}

void PlaybackViewController::announceWait() {
    delayed_.after(spinnerDelay, "spinner", [this] { spinner_->start(); });
    if (session_.isLoaded() && session_.stillArrives())
        return statusLabel_->setText(localized("Waiting for the download."));
    if (session_.isLocal()) return;
    delayed_.after(longWait, "long wait", [this] {
        if (statusLabel_->text().isEmpty())
            statusLabel_->setText(localized("Waiting for the server, which may be waking up."));
    });
}

void PlaybackViewController::waitEnds() {
    delayed_.cancel("spinner");
    delayed_.cancel("long wait");
    spinner_->stop();
    statusLabel_->setText({});
}

void PlaybackViewController::itemLoaded() {
    waitEnds();
    enableControls();
    if (!hiddenControl_) hideControlsAfter(controlsStay);
    showMusicInfo();
    post("CurrentPlayChanged");
}

void PlaybackViewController::positionChanged() {
    SeekBar& seekView = *controls_->seekView;
    seekView.setLength(session_.length());
    seekView.setPlace(session_.position());
}

void PlaybackViewController::playbackChanged() {
    controls_->setPaused(session_.isPaused());
    if (!controls_->volumeView->isHeld()) controls_->volumeView->setValue(soundVolume());
    refreshPanels();
    if (isPictureSeen()) playerView_->startPictures();
    filmWindow_->keepAwake(isPictureSeen());
}

bool PlaybackViewController::isPictureSeen() const {
    return isPictureLent() || (!nowPlaying_ && !delegate().inBackground);
}

void PlaybackViewController::askForRepair() {
    if (!delegate().isPlaybackInFront) return session_.answerRepairQuestion(true);
    question_ =
        new Alert(localized("Incomplete AVI file"),
                  localized("Seeking will not work correctly. Do you want to fix it? This might take a few seconds."),
                  {localized("Cancel"), localized("OK")});
    connect(question_, &Alert::answered, this, [this](int button) { session_.answerRepairQuestion(button == 1); });
    connect(&session_, &PlaySession::opening, question_, &Alert::dismiss);  // nobody waits for the answer any more
    question_->show(view());
}

// Leaving

void PlaybackViewController::close() {
    disconnect(&session_, &PlaySession::playbackChanged, this, nullptr);
    delayed_.cancelAll();
    playerView_->stopPictures();
    output_.reset();
    if (isPictureLent()) lendPicture(nullptr);
    if (question_) question_->dismiss();
    service_.reset();
    endNowPlaying();

    SharedState& app = delegate();
    disconnect(&app, nullptr, this, nullptr);
    app.setPlaybackScreen(nullptr);
    app.isPlaybackInFront = false;
    leaveScreen([this] { deleteLater(); });
    post("PlayClosed");
}

// The lists have no way to undo what the user has done to the window here.
void PlaybackViewController::leaveScreen(const std::function<void()>& gone) {
    if (popController_) popController_->dismiss();
    setLocked(false);
    filmWindow_->leave();
    if (isInPresentation())
        dismiss(gone);
    else if (gone)
        gone();
}

void PlaybackViewController::showPlaylist() {
    if (nowPlaying_) return;  // a second tap while the screen slides away
    if (!isPictureLent()) playerView_->stopPictures();
    nowPlaying_ = new NowPlayingBar(session_, AppWindow::main());
    connect(nowPlaying_, &NowPlayingBar::tapped, this, &PlaybackViewController::comeBack);
    nowPlaying_->show();
    playbackChanged();
    leaveScreen();
}

void PlaybackViewController::endNowPlaying() {
    if (!nowPlaying_) return;
    nowPlaying_->hide();
    nowPlaying_->deleteLater();  // its own tap may have brought us here
    nowPlaying_ = nullptr;
}

void PlaybackViewController::leaveFront() {
    if (!session_.isAudioOnly() && !session_.isPaused() && session_.capabilities().picture && !isPictureLent()) {
        session_.pauseInBackground();
        playerView_->stopPictures();
    }
    if (session_.isPaused()) session_.keepPlace();
    subtitlePlace_.save(session_.fileKey());  // phones end without a word what nobody sees
    if (hiddenControl_) toggleControls();
    filmWindow_->keepAwake(isPictureSeen());
}

void PlaybackViewController::returnToFront() {
    controls_->hideScrubbingSpeed();
    if (delegate().isPlaybackInFront) {
        playerView_->startPictures();
        if (!hiddenControl_) hideControlsAfter(controlsStay);
    }
    filmWindow_->keepAwake(isPictureSeen());
}

void PlaybackViewController::applicationWillTerminate() {
    qCDebug(playerLog, "applicationWillTerminate");
    subtitlePlace_.save(session_.fileKey());
    setLocked(false);  // the desktop would keep it
}
