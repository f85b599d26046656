// The life of the screen and of its items. What the user does with them is in play_view_controls.cpp and
// play_view_gestures.cpp.
#include "app/player/play_view_controller.h"

#include <QCoreApplication>
#include <QFile>
#include <QUrl>
#include <QWindow>

#include "app/data/kavendor_utility.h"
#include "app/data/kv_player_helper.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/playback/engine_commands.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/playback/subtitles/subtitle_loader.h"
#include "app/player/media_player_service.h"
#include "app/player/now_playing_bar.h"
#include "app/player/panels/aspect_radio_view_controller.h"
#include "app/player/panels/loop_mode_view_controller.h"
#include "app/player/player_controls.h"
#include "app/shell/vesmira_app_delegate.h"
#include "engine/control/engine.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/rotation_lock.h"
#include "platform/foundation/screen_reader.h"
#include "platform/ui/alert.h"
#include "platform/ui/app_window.h"
#include "platform/ui/controls.h"
#include "platform/ui/popover.h"

namespace {

constexpr int spinnerDelay = 300;  // most films open before anybody could read a sign of it
constexpr char balanceKey[] = "Key_PlayingFile_Balance";

VesmiraAppDelegate& delegate() {
    return *VesmiraAppDelegate::sharedAppDelegate();
}

void post(const char* notification, const QVariantMap& userInfo = {}) {
    NotificationCenter::defaultCenter().post(notification, userInfo);
}

QString nameOf(const QString& url) {
    if (Paths::isLocal(url)) return Paths::fromUrl(url).section('/', -1);
    const QString name = url.startsWith("http") ? QUrl(url).fileName()  // without what follows a question mark
                                                : QUrl::fromPercentEncoding(url.section('/', -1).toUtf8());
    return name.isEmpty() ? QUrl(url).host() : name;
}

EngineBridge::Login loginOf(const QUrl& url) {
    const QString port = url.port() == -1 ? QString() : ':' + QString::number(url.port());
    return {url.scheme(), url.host() + port, url.userName(QUrl::FullyDecoded), url.password(QUrl::FullyDecoded)};
}

}  // namespace

PlayViewController* PlayViewController::play(const PlayRequest& request) {
    if (request.index < 0 || request.index >= request.playlist.size()) return nullptr;
    PlayViewController* screen = delegate().globalPlayViewController();
    if (!screen) {
        screen = new PlayViewController;
        delegate().setGlobalPlayViewController(screen);
    }
    screen->take(request);
    screen->comeBack();
    return screen;
}

void PlayViewController::take(const PlayRequest& request) {
    setUrl(request.playlist[request.index]);
    playlistArray_ = request.playlist;
    playlistIndex_ = request.index;
    order_.setCount(int(playlistArray_.size()));
    remoteStreamType_ = request.remoteStreamType;
    subtitleListArray_ = request.subtitles;
    isSmbFromPlaylist_ = request.isSmbFromPlaylist;
    newPlay_ = true;
    paused_ = false;
}

void PlayViewController::comeBack() {
    if (isVisible())
        viewWillAppear();
    else
        AppWindow::main()->root()->present(this);
}

// It outlives its presentation, since it may play in the background: it has a parent, and deletes itself when it
// closes.
PlayViewController::PlayViewController() : ViewController(VesmiraAppDelegate::sharedAppDelegate()) {}

PlayViewController::~PlayViewController() {
    if (EngineBridge::listener() == this) {
        CorePlayerStop();
        EngineBridge::setListener(nullptr);
    }
}

View* PlayViewController::loadView() {
    auto* view = new View;
    view->setBackground(Qt::black);
    return view;
}

void PlayViewController::initMembers() {
    allowPauseTouchGesture_ = SettingsStore::isOn("PauseOfGesture");
    const QString gesture = SettingsStore::text("SeekGestureSelect");
    allowSeekGesture_ = gesture != "Disabled";
    useAdvancedSeekGesture_ = allowSeekGesture_ && gesture != "Simple Seek";
    const QString interval = SettingsStore::text("SeekInterval");
    seekSeconds_ = interval == "5 SEC" ? 5 : interval == "30 SEC" ? 30 : interval == "1 MIN" ? 60 : 10;
    runInBackground(this, isScreenReaderOn, [this](bool on) {
        if (on) allowPauseTouchGesture_ = allowSeekGesture_ = useAdvancedSeekGesture_ = false;
    });
}

void PlayViewController::viewDidLoad() {
    initMembers();
    playerView_ = new PlayerView(view());
    playerView_->setAspectRadio(AspectRadioViewController::stored());
    playerView_->setFullScreen(delegate().full_screen);
    musicImage_ = new ImageView(view());
    musicImage_->hide();
    subtitleImageView_ = new SubtitleLabel(view());
    subtitleLoader_ = new SubtitleLoader(this);
    connect(subtitleLoader_, &SubtitleLoader::loaded, this, [this] {
        tracks_.hasExternalTextSub = true;
        showSubtitleLabel();
        if (infoPanel_) infoPanel_->setState(infoState());
    });
    spinner_ = new ActivityIndicator(ActivityIndicator::Size::Large, view());
    spinner_->setColor(Qt::white);
    const auto addLabel = [this](TextStyle style) {
        auto* label = new Label(QString(), style, view());
        label->setAlignment(Qt::AlignCenter);
        label->setColor(Qt::white);
        label->setShadow(true);
        return label;
    };
    statusLabel_ = addLabel(TextStyle::Row);
    seekTimeLabel_ = addLabel(TextStyle::Title);
    seekTimeLabel_->setTabular(true);
    controls_ = new PlayerControls(SettingsStore::isOn("SimpleUI"), view());
    connectControls();
    disableControlButton();
    runInBackground(this, canLockRotation, [this](bool turns) { controls_->setTurns(turns); });

    EngineBridge::setListener(this);
    service_ = new MediaPlayerService(this);
    connect(&delegate(), &VesmiraAppDelegate::enteredBackground, this,
            &PlayViewController::applicationWillResignActive);
    connect(&delegate(), &VesmiraAppDelegate::enteredForeground, this, &PlayViewController::applicationDidBecomeActive);
    connect(this, &PlayViewController::playbackChanged, this, &PlayViewController::playbackHasChanged);
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] {
        updateMoviePosition();
        subtitlePlace_.save(fileKey());
    });
}

void PlayViewController::viewWillAppear() {
    endNowPlaying();
    delegate().isPlayingOnTop = true;
    playerView_->startUpdateSreen();
    if (hiddenControl_) hideControls();
    if (std::exchange(newPlay_, false)) startSpinner();
}

void PlayViewController::viewDidAppear() {
    // Widgets only hear of a mouse that moves without a button when all of them ask for it.
    window_ = view()->window()->windowHandle();
    if (window_) window_->installEventFilter(this);
}

void PlayViewController::viewDidDisappear() {
    if (window_) window_->removeEventFilter(this);
    if (isClosing_) return;  // another screen may be on top by now
    delegate().isPlayingOnTop = false;
}

void PlayViewController::viewDidLayout() {
    const QRect area = view()->rect();
    delegate().is_landscape = orientation() == Orientation::Landscape;
    playerView_->setGeometry(area);
    controls_->setGeometry(area);
    placeMusicImage();
    spinner_->setGeometry(QRect(area.center() - QPoint(20, 20), QSize(40, 40)));
    statusLabel_->setGeometry(0, area.center().y() + 28, area.width(), 32);
    seekTimeLabel_->setGeometry(0, area.height() / 4, area.width(), 32);
    placePanels();
    resizeSubtitleView();
    if (popController_ && popController_->isVisible() && popButton_) presentPopover();
    EngineBridge::setScreenSize(area.size() * view()->devicePixelRatioF());
}

// Opening

void PlayViewController::setUrl(const QString& url) {
    updateMoviePosition();  // the item before may still be playing
    movieLoadedDone_ = false;
    url_ = url;
    KVPlayerHelper& helper = KVPlayerHelper::getPlayingHelper();
    helper.setUrl(url_);
    local_ = helper.isLocalFile();
    setTitle(nameOf(url_));
    const float balance = Paths::isLocal(url_) ? helper.getPlayingSettingsValueForKey(balanceKey).toFloat() : 0;
    currentBalance_ = std::clamp(int(balance), -1, 1);
}

void PlayViewController::startSpinner() {
    for (const char* call : {"failed", "dropped"}) delayed_.cancel(call);
    openError_ = false;
    movieLoadedDone_ = false;
    isClosing_ = false;
    myAudioDelay_ = 0;
    playbackSpeed_ = 1;
    tracks_ = {};
    if (popController_) popController_->dismiss();

    playerView_->clearScreen();
    musicImage_->hide();
    subtitleImageView_->setText({});
    showSubtitleLabel();
    subtitleLoader_->forget();
    statusLabel_->setText({});
    controls_->seekView->reset();
    controls_->movieTitleLabel->setText(title());
    controls_->rightBarTopLabel->setText(QString("%1 / %2").arg(playlistIndex_ + 1).arg(playlistArray_.size()));
    controls_->setPaused(paused_);
    disableControlButton();
    delayed_.after(spinnerDelay, "spinner", [this] { spinner_->start(); });
    openStream();
    refreshPanels();
    emit playbackChanged();
}

void PlayViewController::openStream() {
    configuration_ = LoadConfiguration(url_, local_);
    configuration_.load.serial = next_load_serial();
    subtitlePlace_.load(fileKey());
    subtitleImageView_->setTextColors(configuration_.subtitleColor, configuration_.subtitleBorderColor);
    if (local_) return load(Paths::fromUrl(url_));

    // The keyring may ask its user first.
    runInBackground(
        this, [url = url_] { return withStoredPassword(url); },
        [this, serial = loadSerial()](const QString& address) {
            if (serial == loadSerial() && !isClosing_) load(address);
        });
}

void PlayViewController::load(const QString& address) {
    EngineBridge::setLogin(local_ ? EngineBridge::Login() : loginOf(QUrl(address)));
    const bool isList = address.endsWith("asx", Qt::CaseInsensitive) || address.endsWith("m3u", Qt::CaseInsensitive);
    const QString sent = isList || local_ ? address : engineAddress(address, configuration_);
    std::optional<mp_cmd_t> command = mp_input_make_cmd(isList ? "loadlist" : "loadfile", {sent.toStdString()});
    command->load = std::make_shared<const load_record_t>(configuration_.load);
    if (!mp_input_queue_cmd(std::move(*command)))
        delayed_.after(0, "dropped", [this] { moviePlayErrorNotify(localized("The player is busy. Try again.")); });
}

QString PlayViewController::fileKey() const {
    return QString::fromStdString(configuration_.load.my_file_name_as_key);
}

void PlayViewController::openingEnds() {
    delayed_.cancel("spinner");
    spinner_->stop();
    statusLabel_->setText({});
}

void PlayViewController::movieLoadedDoneNotify() {
    sendToEngine("sub_delay", {-configuration_.mySubDelay}, PAUSING_KEEP);
    movieLoadedDone_ = true;
    couldCheckSkipEnding_ = true;
    failuresInARow_ = 0;
    openingEnds();
    sendToEngine(configuration_.maxmizeVolume ? "af_add" : "af_del", {"volnorm"});
    controls_->seekView->setSeekViewMaxValue(CorePlayerFileLength);
    controls_->seekView->updateSeekViewValue(configuration_.load.seek_to_sec);
    enableControlButton();
    subtitleLoader_->load({url_, subtitleListArray_, fileKey(), configuration_.subtitleEncoding});
    if (!hiddenControl_) hideControlsAfter(controlsStay);
    showMusicInfo();

    if (local_)
        addToRecentPlayedList(title(), url_);
    else  // a password may go to the keyring, which may ask its user
        runInBackground([title = title(), url = url_] { addToRecentPlayedList(title, url); });
    if (playlistArray_.size() > 1) {
        delegate().currentPlaylistDetailIndex = playlistIndex_;
        post("CurrentPlayChanged");
    }
    if (!delegate().isPlayingOnTop) post("PlayInBackgroundKey", {{"CurrentPlayTypeKey", int(CorePlayerAudioOnly)}});
    if (paused_) sendToEngine("pause");
    if (currentBalance_ != 0) sendToEngine("balance", {currentBalance_ - CorePlayerBalance}, PAUSING_KEEP);
    emit playbackChanged();
}

void PlayViewController::placeMusicImage() {
    const QSize area = view()->size();
    const int room = std::min(area.width(), area.height()) / 2;
    const int side = musicImage_->image().isNull() ? room / 3 : room;
    musicImage_->setGeometry((area.width() - side) / 2, area.height() * 2 / 5 - side / 2, side, side);
}

// Sound alone gets a picture: the album's, if the file has one.
void PlayViewController::showMusicInfo() {
    musicImage_->setVisible(CorePlayerAudioOnly);
    musicImage_->setIcon("music");
    placeMusicImage();
    service_->setInfo({});
    if (!Paths::isLocal(url_) || !KavendorUtility::isMusicType(url_)) return;
    runInBackground(
        this, [path = Paths::fromUrl(url_)] { return KVMusicMetaInfo::fromPath(path); },
        [this, serial = loadSerial()](const KVMusicMetaInfo& info) {
            if (serial == loadSerial() && !isClosing_) setMusicInfo(info);
        });
}

void PlayViewController::setMusicInfo(const KVMusicMetaInfo& info) {
    if (!info.artwork.isNull()) musicImage_->setImage(info.artwork);
    placeMusicImage();
    service_->setInfo(info);
}

// Ending

void PlayViewController::moviePlayDoneNotify() {
    movieLoadedDone_ = false;
    if (Paths::isLocal(url_)) ResumeRecords::remove(url_);
    playDone(Ending::itemEnded);
}

void PlayViewController::moviePlayErrorNotify(const QString& reason) {
    openError_ = true;
    movieLoadedDone_ = false;
    openingEnds();
    const auto goOn = [this, text = title() + "\n" + reason] {
        playDone(Ending::itemEnded);
        if (isClosing_) (new Alert(localized("Can't play this file"), text, {localized("OK")}))->show();
    };
    // A list in which nothing can be played goes round slowly enough to be read, and to be closed.
    if (playlistArray_.size() > 1 && ++failuresInARow_ >= playlistArray_.size()) {
        statusLabel_->setText(localized("Can't play this file"));
        delayed_.after(1500, "failed", goOn);
    } else {
        goOn();
    }
}

void PlayViewController::checkSkipEnding() {
    if (!couldCheckSkipEnding_ || !SettingsStore::isOn("VideoSkipEnding")) return;
    const double length = CorePlayerFileLength, ending = SettingsStore::number("VideoSkipEndingTime");
    if (length <= ending || length - CorePlayerPlayingTime > ending) return;
    couldCheckSkipEnding_ = false;
    moviePlayDoneNotify();
}

void PlayViewController::updateMoviePosition() {
    if (!movieLoadedDone_ || !Paths::isLocal(url_) || KavendorUtility::isSubtitleType(url_)) return;
    const PlaySeekView& seekView = *controls_->seekView;
    if (seekView.maximum() <= 0) return;
    ResumeRecords::save(url_, {qint64(seekView.value()), qint64(seekView.maximum()), -configuration_.mySubDelay,
                               configuration_.mySubDelay});
}

void PlayViewController::playDone(Ending ending) {
    subtitlePlace_.save(fileKey());
    if (ending == Ending::itemEnded && (playlistArray_.size() > 1 || !openError_)) {
        const RepeatMode mode = LoopModeViewController::getRepeatMode();
        if (const std::optional<int> next = order_.afterEnd(mode, playlistIndex_)) return openItem(*next);
    }
    if (ending == Ending::closed) updateMoviePosition();
    const bool deletes = ending == Ending::deleted, deleted = deletes && QFile::remove(Paths::fromUrl(url_));
    if (deleted) ResumeRecords::remove(url_);
    close();
    if (deletes && !deleted)
        (new Alert({}, localized("%1 couldn't be deleted.").arg(title()), {localized("OK")}))->show();
}

void PlayViewController::openItem(int index) {
    playlistIndex_ = index;
    setUrl(playlistArray_[index]);
    startSpinner();
}

void PlayViewController::stepTo(std::optional<int> index) {
    if (!index) return;
    subtitlePlace_.save(fileKey());
    openItem(*index);
}

void PlayViewController::playNext() {
    stepTo(order_.next(LoopModeViewController::getRepeatMode(), playlistIndex_));
}

void PlayViewController::playPrev() {
    stepTo(order_.previous(LoopModeViewController::getRepeatMode(), playlistIndex_));
}

void PlayViewController::closeScreen() {
    playDone(Ending::closed);
}

void PlayViewController::close() {
    if (std::exchange(isClosing_, true)) return;
    CorePlayerStop();
    EngineBridge::setListener(nullptr);
    EngineBridge::setLogin({});
    delayed_.cancelAll();
    awake_.reset();
    playerView_->stopUpdateSreen();
    if (popController_) popController_->dismiss();
    if (question_) question_->dismiss();
    delete std::exchange(service_, nullptr);
    endNowPlaying();
    post("PlayViewControllerClose");

    VesmiraAppDelegate& app = delegate();
    disconnect(&app, nullptr, this, nullptr);
    app.setGlobalPlayViewController(nullptr);
    app.currentPlaylistIndex = app.currentPlaylistDetailIndex = -1;
    if (app.locked) setRotationLocked(false);
    app.isPlayingOnTop = app.locked = app.is_landscape = false;
    if (isInPresentation())
        dismiss([this] { deleteLater(); });
    else
        deleteLater();
    post("PlayClosed");
}

void PlayViewController::showPlaylist() {
    playerView_->stopUpdateSreen();
    post("PlayInBackgroundKey", {{"CurrentPlayTypeKey", int(CorePlayerAudioOnly)}});
    nowPlaying_ = new NowPlayingBar(AppWindow::main());
    connect(nowPlaying_, &NowPlayingBar::tapped, this, &PlayViewController::comeBack);
    connect(nowPlaying_, &NowPlayingBar::pauseTapped, this, &PlayViewController::pauseStream);
    connect(nowPlaying_, &NowPlayingBar::closeTapped, this, &PlayViewController::closeScreen);
    nowPlaying_->show();
    playbackHasChanged();
    dismiss();
}

void PlayViewController::endNowPlaying() {
    if (!nowPlaying_) return;
    nowPlaying_->hide();
    nowPlaying_->deleteLater();  // its own tap may have brought us here
    nowPlaying_ = nullptr;
}

void PlayViewController::playbackHasChanged() {
    if (nowPlaying_) {
        nowPlaying_->setItem(title(), CorePlayerAudioOnly);
        nowPlaying_->setPaused(paused_);
    }
    const bool watched = movieLoadedDone_ && !paused_ && !CorePlayerAudioOnly && !nowPlaying_;
    if (!watched)
        awake_.reset();
    else if (!awake_)
        awake_ = std::make_unique<KeepAwake>(localized("Playing a film"));
}

void PlayViewController::applicationWillResignActive() {
    if (!CorePlayerAudioOnly && !paused_) {
        if (SettingsStore::isOn("PauseBackground") && movieLoadedDone_) pauseStream();
        playerView_->stopUpdateSreen();
    }
    if (paused_) updateMoviePosition();
    if (hiddenControl_) hideControls();
}

void PlayViewController::applicationDidBecomeActive() {
    controls_->removeScrubbingTip();
    if (delegate().isPlayingOnTop) playerView_->startUpdateSreen();
}

// What the engine tells

void PlayViewController::subLoadedSuccessfulNotify() {
    controls_->ccSubtitleButton->setActive(true);
}

void PlayViewController::addVideoTrack(int id, const QString& name) {
    tracks_.addVideoTrack(id, name);
    refreshTrackButtonsImage();
}

void PlayViewController::addAudioTrack(int id, const QString& name) {
    tracks_.addAudioTrack(id, name);
    refreshTrackButtonsImage();
}

void PlayViewController::addSubTrack(int id, const QString& name) {
    tracks_.addSubTrack(id, name);
    refreshTrackButtonsImage();
}

void PlayViewController::addTextSubTrack(int id, const QString& path) {
    tracks_.addTextSubTrack(id, path);
    refreshTrackButtonsImage();
}

void PlayViewController::getSelectedVideo(int id) {
    tracks_.selectedVideoID = id;
    refreshTrackButtonsImage();
}

void PlayViewController::getSelectedAudio(int id) {
    tracks_.selectedAudioID = id;
    refreshTrackButtonsImage();
}

void PlayViewController::getSelectedSub(int id) {
    tracks_.selectedSubID = id;
    refreshTrackButtonsImage();
}

void PlayViewController::showPicture(std::shared_ptr<const shown_picture> picture) {
    playerView_->showPicture(std::move(picture));
}

void PlayViewController::showCacheStatus(double percent) {
    if (percent > 0 && !movieLoadedDone_)
        statusLabel_->setText(QString::asprintf(local_ ? "%.0f %%" : "%.2f %%", percent));
}

void PlayViewController::positionMoved() {
    // Some files only tell their length after a while.
    if (controls_->seekView->maximum() != CorePlayerFileLength)
        controls_->seekView->setSeekViewMaxValue(CorePlayerFileLength);
    controls_->seekView->updateSeekViewValue(CorePlayerPlayingTime);
    // Batteries run out in the middle of films.
    if (!delayed_.isPending("keepPosition")) delayed_.after(30'000, "keepPosition", [this] { updateMoviePosition(); });
    checkSkipEnding();
}

void PlayViewController::show_alert_repair() {
    if (!delegate().isPlayingOnTop) return EngineBridge::answerRepairQuestion(true);
    question_ =
        new Alert(localized("Incomplete AVI file"),
                  localized("Seeking will not work correctly. Do you want to fix it? This might take a few seconds."),
                  {localized("Cancel"), localized("OK")});
    connect(question_, &Alert::answered, this, [](int button) { EngineBridge::answerRepairQuestion(button == 1); });
    question_->show(view());
}
