#include "app/player/system_player_view_controller.h"

#include <QKeyEvent>
#include <QWindow>

#include "app/data/file_kinds.h"
#include "app/data/settings_store.h"
#include "app/playback/media_player_service.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/film_caption.h"
#include "app/player/film_keys.h"
#include "app/player/film_window.h"
#include "app/player/playback_view_controller.h"
#include "app/player/seek_bar.h"
#include "app/shell/shared_state.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/media/library/media_address.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/button.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr int panelHeight = 56, panelButton = 52;
constexpr int controlsStay = 5000;
constexpr double step = 10, volumeStep = 0.05;

QPointer<SystemPlayerViewController> theMoviePlayer;

}  // namespace

bool SystemPlayerViewController::isWantedFor(const QString& url) {
    return SettingsStore::isOn("QuickTimePluginOn") && FileKinds::isFilmForSystemPlayer(url);
}

bool SystemPlayerViewController::takes(const QString& address) {
    return FileKinds::isForSystemPlayer(MediaAddress::resolve(address));
}

SystemPlayerViewController* SystemPlayerViewController::playBySystemPlayer(const QString& address, Resume resume,
                                                                           const FolderPass& pass, const QUrl& page) {
    const QString url = MediaAddress::resolve(address);
    if (!FileKinds::isForSystemPlayer(url)) return nullptr;
    FolderDoor::openAll({url}, pass, [=](const FolderPass& pass) { begin(url, resume, page, pass); });
    return theMoviePlayer;
}

void SystemPlayerViewController::begin(const QString& url, Resume resume, const QUrl& page, const FolderPass& pass) {
    if (PlaybackViewController* other = SharedState::shared()->playbackScreen()) other->closeScreen();
    closeIfShown();
    theMoviePlayer = new SystemPlayerViewController;
    theMoviePlayer->view();  // which listens to the session
    AppWindow::main()->root()->present(theMoviePlayer);
    const bool local = Paths::isLocal(url), resumes = local && resume == Resume::yes;
    theMoviePlayer->session_.play({.playlist = {url},
                                   .remoteStreamType = local ? localItem : otherAddress,
                                   .page = page,
                                   .start = resumes ? std::nullopt : std::optional(0.0),
                                   .keepsPlace = resumes,
                                   .inMoviePlayer = true},
                                  pass);
}

void SystemPlayerViewController::closeIfShown() {
    if (theMoviePlayer) theMoviePlayer->session_.close();
}

SystemPlayerViewController::SystemPlayerViewController() = default;

SystemPlayerViewController::~SystemPlayerViewController() {
    session_.disconnect(this);
}

View* SystemPlayerViewController::loadView() {
    auto* view = new View;
    view->setBackground(Qt::black);
    return view;
}

void SystemPlayerViewController::viewDidLoad() {
    playerView_ = new PlayerView(view());
    musicImage_ = new ImageView(view());
    musicImage_->setIcon("music");
    musicImage_->hide();
    subtitleLabel_ = new SubtitleLabel(view());
    spinner_ = new ActivityIndicator(ActivityIndicator::Size::Large, view());
    spinner_->setColor(Qt::white);
    statusLabel_ = new FilmCaption(TextStyle::Row, view());
    makeControls();
    connectSession();
    filmWindow_ = std::make_unique<FilmWindow>(session_);

    service_ = std::make_unique<MediaPlayerService>(session_);
    connect(service_.get(), &MediaPlayerService::raiseRequested, this, [] { AppWindow::main()->activateWindow(); });
    // Queued, since that closes this screen and its service.
    connect(
        service_.get(), &MediaPlayerService::openRequested, this,
        [](const QString& uri) { PlaybackViewController::play({.playlist = {uri}}); }, Qt::QueuedConnection);
    SharedState* app = SharedState::shared();
    connect(app, &SharedState::enteredBackground, this, [this] {
        session_.pauseInBackground();
        session_.keepPlace();
        keepAwake();
    });
    connect(app, &SharedState::enteredForeground, this, &SystemPlayerViewController::keepAwake);
}

void SystemPlayerViewController::viewWillAppear() {
    filmWindow_->enter();
}

void SystemPlayerViewController::viewDidAppear() {
    if (QWindow* window = view()->window()->windowHandle()) window->installEventFilter(this);
}

void SystemPlayerViewController::makeControls() {
    controls_ = new View(view());
    controls_->setTouchThrough(true);
    controls_->setColors(Theme::current().palette().overFilm());
    topBar_ = new FilmPanel(controls_);
    bottomBar_ = new FilmPanel(controls_);
    const auto addButton = [this](const char* icon, const char* name, View* bar, auto action) {
        auto* button = new Button(icon, localized(name), ButtonStyle::Plain, bar);
        connect(button, &Button::tapped, this, action);
        return button;
    };
    doneButton_ = addButton("close", "Done", topBar_, [this] { session_.close(); });
    audioTrackButton_ = addButton("audio-track", "Audio Track", topBar_,
                                  [this] { chooseTrack(TracksPanelPart::audio, audioTrackButton_); });
    subtitleButton_ = addButton("subtitles", "Subtitle", topBar_,
                                [this] { chooseTrack(TracksPanelPart::subtitles, subtitleButton_); });
    audioTrackButton_->hide();
    subtitleButton_->hide();
    backButton_ = addButton("rewind", "Play backward", bottomBar_, [this] { session_.relativeSeek(-step); });
    playPauseButton_ = addButton("pause", "Pause", bottomBar_, [this] { session_.togglePause(); });
    forwardButton_ = addButton("forward", "Play forward", bottomBar_, [this] { session_.relativeSeek(step); });
    playPauseButton_->setIconSize(36);
    for (Button* button : {backButton_, forwardButton_}) button->setRepeats(true);
    titleLabel_ = new Label({}, TextStyle::Detail, topBar_);
    titleLabel_->setAlignment(Qt::AlignCenter);
    titleLabel_->setColor(ColorRole::Text);
    seekView_ = new SeekBar(bottomBar_);
    connect(seekView_, &SeekBar::seekRequested, &session_, &PlaySession::absoluteSeek);
    volumeView_ = new Slider(bottomBar_);
    volumeView_->setAccessibleName(localized("Volume"));
    volumeView_->setTrackColor(ColorRole::Text);
    connect(volumeView_, &Slider::moved, this, [](double volume) { setSoundVolume(float(volume)); });
    connect(volumeView_, &Slider::released, this, [this] { session_.setVolume(soundVolume()); });
    bottomBar_->setEnabled(false);
}

void SystemPlayerViewController::viewDidLayout() {
    const QRect area = view()->rect();
    playerView_->setGeometry(area);
    controls_->setGeometry(area);
    spinner_->setGeometry(QRect(area.center() - QPoint(20, 20), QSize(40, 40)));
    statusLabel_->placeBelowCentre(area);
    musicImage_->setGeometry(QRect(area.center() - QPoint(48, 96), QSize(96, 96)));

    const int margin = measure::margin, width = std::min(area.width() - 2 * margin, 720);
    const int left = (area.width() - width) / 2, bottomHeight = measure::touch + panelHeight + 8;
    topBar_->setGeometry(left, margin, width, panelHeight);
    doneButton_->setGeometry(4, 0, panelButton, panelHeight);
    int titleEnd = width - 4;
    for (Button* button : {subtitleButton_, audioTrackButton_})
        if (!button->isHidden()) button->setGeometry(titleEnd -= panelButton, 0, panelButton, panelHeight);
    titleEnd = std::min(titleEnd, width - panelButton - 4);
    titleLabel_->setGeometry(panelButton + 4, 0, titleEnd - panelButton - 4, panelHeight);
    bottomBar_->setGeometry(left, area.height() - margin - bottomHeight, width, bottomHeight);
    seekView_->setGeometry(8, 4, width - 16, measure::touch);

    // In the middle, where that leaves room for the volume beside them.
    const int top = measure::touch + 4, centred = (width - 3 * panelButton) / 2;
    int x = centred >= 160 ? centred : 8;
    for (Button* button : {backButton_, playPauseButton_, forwardButton_}) {
        button->setGeometry(x, top, panelButton, panelHeight);
        x += panelButton;
    }
    const int volumeWidth = std::min(width - x - 2 * margin, 160);
    volumeView_->setGeometry(width - margin - volumeWidth, top, volumeWidth, panelHeight);
    volumeView_->setVisible(volumeWidth >= 60);  // in less, a finger would set all or nothing
    placeSubtitle();
    session_.setPictureSize(area.size() * view()->devicePixelRatioF());
}

void SystemPlayerViewController::placeSubtitle() {
    subtitleLabel_->setFontSize(std::clamp(view()->width() / 34.0, 16.0, 56.0));
    const int width = view()->width() - 2 * measure::margin, height = subtitleLabel_->heightForWidth(width);
    const int bottom = (showsControls_ ? bottomBar_->y() : view()->height()) - measure::margin;
    subtitleLabel_->setGeometry(measure::margin, bottom - height, width, height);
}

// Playing

void SystemPlayerViewController::connectSession() {
    const auto on = [this](auto signal, auto action) { connect(&session_, signal, this, action); };
    on(&PlaySession::itemChanged, [this] {
        setTitle(session_.title());
        titleLabel_->setText(title());
    });
    on(&PlaySession::repairQuestion, [this] { session_.answerRepairQuestion(true); });
    on(&PlaySession::opening, [this] {
        statusLabel_->setText(session_.absence());
        subtitleLabel_->setTextColors(session_.subtitleColor(), session_.subtitleBorderColor());
        delayed_.after(300, "spinner", [this] { spinner_->start(); });
    });
    on(&PlaySession::loaded, &SystemPlayerViewController::itemLoaded);
    on(&PlaySession::stalled, [this](bool stands) { stands ? spinner_->start() : spinner_->stop(); });
    on(&PlaySession::serverWentAway, [this] {
        openingEnds();
        bottomBar_->setEnabled(true);  // its button tries again at once
    });
    on(&PlaySession::playbackChanged, &SystemPlayerViewController::playbackChanged);
    on(&PlaySession::tracksChanged, &SystemPlayerViewController::tracksChanged);
    on(&PlaySession::seeked, [this] { showControls(true); });
    on(&PlaySession::positionChanged, [this] {
        seekView_->setLength(session_.length());
        seekView_->setPlace(session_.position());
    });
    on(&PlaySession::subtitleChanged, [this](const QString& text) {
        subtitleLabel_->setText(text);
        placeSubtitle();
    });
    on(&PlaySession::closed, &SystemPlayerViewController::leaveWhenClosed);
    on(&PlaySession::gaveUp, [](const QString& title, const QString& reason) {
        (new Alert(localized("Can't play this file"), title + '\n' + reason, {localized("OK")}))->show();
    });
    connect(&session_, &PlaySession::pictureReady, playerView_, &PlayerView::showPicture);
}

void SystemPlayerViewController::openingEnds() {
    delayed_.cancel("spinner");
    spinner_->stop();
    statusLabel_->setText(session_.absence());
}

void SystemPlayerViewController::itemLoaded() {
    openingEnds();
    bottomBar_->setEnabled(true);
    musicImage_->setVisible(session_.isAudioOnly());
    tracksChanged();
}

void SystemPlayerViewController::playbackChanged() {
    const bool paused = session_.isPaused();
    playPauseButton_->setIcon(paused ? "play" : "pause");
    playPauseButton_->setAccessibleName(localized(paused ? "Play" : "Pause"));
    if (!volumeView_->isHeld()) volumeView_->setValue(soundVolume());
    keepAwake();
    showControls(true);
}

void SystemPlayerViewController::keepAwake() {
    filmWindow_->keepAwake(!SharedState::shared()->inBackground);
}

void SystemPlayerViewController::tracksChanged() {
    const PlayerTracks& tracks = session_.tracks();
    audioTrackButton_->setVisible(tracks.hasAudioChoice());
    subtitleButton_->setVisible(tracks.hasSubtitles());
    subtitleButton_->setActive(tracks.selectedSubID >= 0);
    viewDidLayout();
}

void SystemPlayerViewController::chooseTrack(TracksPanelPart category, Button* sender) {
    auto* list = new TracksViewController(session_.tracks(), {.onlyTracks = true}, category);
    connect(list, &TracksViewController::trackChosen, &session_, &PlaySession::selectTrack);
    connect(&session_, &PlaySession::tracksChanged, list, &TracksViewController::tracksChanged);
    trackPopover_ = new Popover(new NavigationController(list), this);
    connect(trackPopover_, &Popover::closed, trackPopover_, &QObject::deleteLater);
    connect(trackPopover_, &Popover::closed, this, [this] { showControls(true); });
    connect(&session_, &PlaySession::opening, trackPopover_, &Popover::dismiss);
    trackPopover_->present(sender, {}, Arrow::Up);
}

void SystemPlayerViewController::leaveWhenClosed() {
    if (trackPopover_) trackPopover_->dismiss();
    delayed_.cancelAll();
    service_.reset();
    filmWindow_->leave();
    dismiss();
}

// Fingers and keys

void SystemPlayerViewController::showControls(bool shown) {
    if (std::exchange(showsControls_, shown) != shown) {
        shown ? animation::fadeIn(controls_) : animation::fadeOut(controls_);
        mouse_.show(shown);
        placeSubtitle();
    }
    if (!shown) return;
    delayed_.after(controlsStay, "autohide", [this] {
        const bool isWatched = session_.isLoaded() && !session_.isPaused() && !session_.isAudioOnly();
        const bool isUsed =
            trackPopover_ || seekView_->isSeeking() || volumeView_->isHeld() || mouse_.restsOn(controls_);
        showControls(!isWatched || isUsed);
    });
}

void SystemPlayerViewController::touchesEnded(const TouchEvent&) {
    if (session_.isLoaded() && !mouse_.clicksFirst()) showControls(!showsControls_);
}

bool SystemPlayerViewController::eventFilter(QObject* object, QEvent* event) {
    if (mouse_.moves(event)) showControls(true);
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        if (showsControls_ || key == Qt::Key_Tab || key == Qt::Key_Backtab) showControls(true);
    }
    return ViewController::eventFilter(object, event);
}

// It shows a single item, so there is no next one.
bool SystemPlayerViewController::keyPressed(QKeyEvent* event) {
    const bool isFull = view()->window()->isFullScreen();
    switch (filmKeyOf(event)) {
        case FilmKey::pause:
            playPauseButton_->click();
            break;
        case FilmKey::back:
            backButton_->click();
            break;
        case FilmKey::forward:
            forwardButton_->click();
            break;
        case FilmKey::louder:
            session_.setVolume(soundVolume() + volumeStep);
            break;
        case FilmKey::quieter:
            session_.setVolume(soundVolume() - volumeStep);
            break;
        case FilmKey::fullScreen:
            filmWindow_->setFullScreen(!isFull);
            break;
        case FilmKey::escape:
            isFull && event->key() == Qt::Key_Escape ? filmWindow_->setFullScreen(false) : session_.close();
            break;
        case FilmKey::close:
            session_.close();
            break;
        case FilmKey::done:
            break;
        default:
            return false;
    }
    return true;
}
