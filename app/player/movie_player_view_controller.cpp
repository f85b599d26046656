/*
 * Plays a single item on a screen of its own. playMovieAtURL() closes what was playing and
 * presents the screen; viewDidLoad() builds the views and then opens the playback, whose signals
 * drive the rest: loading enables the lower bar, movement updates the seek view, and the end or a
 * failure closes the screen. isLoaded_ guards the steps that need a running item. For local files
 * that resume, the place is stored regularly, on pausing and on closing.
 */
#include "app/player/movie_player_view_controller.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QUrl>

#include "app/data/kavendor_utility.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/playback/ways/play_item.h"
#include "app/player/play_seek_view.h"
#include "app/player/play_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/media/library/media_address.h"
#include "platform/ui/alert.h"
#include "platform/ui/animation.h"
#include "platform/ui/app_window.h"
#include "platform/ui/button.h"
#include "platform/ui/controls.h"

namespace {

constexpr int barHeight = 56, buttonWidth = 52;
constexpr int controlsStay = 5000;
constexpr double step = 10;

// Turns null by itself when the screen is deleted, so closeIfShown() may be called at any time.
QPointer<MoviePlayerViewController> theMoviePlayer;

}  // namespace

bool MoviePlayerViewController::isWantedFor(const QString& url) {
    return SettingsStore::isOn("QuickTimePluginOn") && KavendorUtility::quickTimeSupport(url);
}

MoviePlayerViewController* MoviePlayerViewController::playMovieAtURL(const QString& address, Resume resume) {
    const QString url = MediaAddress::resolve(address);
    // Checked before anything is closed: a name that isn't supported returns null and leaves the
    // current playback alone.
    if (!KavendorUtility::quickTimeSupport(url)) return nullptr;
    if (PlayViewController* other = VesmiraAppDelegate::sharedAppDelegate()->globalPlayViewController())
        other->closeScreen();
    // Has to come before the next line, which overwrites the pointer to the old screen.
    closeIfShown();
    theMoviePlayer = new MoviePlayerViewController(url, resume);
    AppWindow::main()->root()->present(theMoviePlayer);
    return theMoviePlayer;
}

void MoviePlayerViewController::closeIfShown() {
    if (theMoviePlayer) theMoviePlayer->close();
}

// Only local files resume. An address starts at the beginning even with Resume::yes, and its place
// isn't stored.
MoviePlayerViewController::MoviePlayerViewController(const QString& url, Resume resume)
    : url_(url), resumes_(resume == Resume::yes && Paths::isLocal(url)) {
    setTitle(Paths::isLocal(url) ? Paths::fromUrl(url).section('/', -1) : QUrl(url).fileName());
}

View* MoviePlayerViewController::loadView() {
    auto* view = new View;
    view->setBackground(Qt::black);
    return view;
}

void MoviePlayerViewController::viewDidLoad() {
    playerView_ = new PlayerView(view());
    musicImage_ = new ImageView(view());
    musicImage_->setIcon("music");
    musicImage_->hide();
    subtitleLabel_ = new SubtitleLabel(view());
    spinner_ = new ActivityIndicator(ActivityIndicator::Size::Large, view());
    spinner_->setColor(Qt::white);
    makeControls();

    // Shared by the timer, quitting and going to the background, so that little is lost if the
    // screen never gets to close(). It does nothing until the item has loaded.
    const auto keepPlace = [this] { storePlayedTime(position()); };
    connect(qApp, &QCoreApplication::aboutToQuit, this, keepPlace);
    connect(VesmiraAppDelegate::sharedAppDelegate(), &VesmiraAppDelegate::enteredBackground, this, keepPlace);
    delayed_.every(30'000, "keepPlace", keepPlace);
    // Delayed, so that an item that opens quickly shows no spinner: itemLoaded() cancels the call.
    delayed_.after(300, "spinner", [this] { spinner_->start(); });
    PlaySession::restoreVolume();
    // Read after restoreVolume(), or the slider would show the volume from before it.
    volumeView_->setValue(soundVolume());
    // Comes last, because the handlers of the playback's signals use the views made above.
    open(Way::system, playedTime());
}

void MoviePlayerViewController::makeControls() {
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
    doneButton_ = addButton("close", "Done", topBar_, [this] { close(); });
    backButton_ = addButton("rewind", "Play backward", bottomBar_, [this] { seekTo(position() - step); });
    playPauseButton_ = addButton("pause", "Pause", bottomBar_, [this] { setPaused(!adjustments_.paused); });
    forwardButton_ = addButton("forward", "Play forward", bottomBar_, [this] { seekTo(position() + step); });
    playPauseButton_->setIconSize(36);
    titleLabel_ = new Label(title(), TextStyle::Detail, topBar_);
    titleLabel_->setAlignment(Qt::AlignCenter);
    titleLabel_->setColor(ColorRole::Text);
    seekView_ = new PlaySeekView(bottomBar_);
    connect(seekView_, &PlaySeekView::seekRequested, this, &MoviePlayerViewController::seekTo);
    volumeView_ = new Slider(bottomBar_);
    volumeView_->setAccessibleName(localized("Volume"));
    volumeView_->setTrackColor(ColorRole::Text);
    // Moving the slider changes the sound at once; the volume is stored only when it is let go.
    connect(volumeView_, &Slider::moved, this, [](double volume) { setSoundVolume(float(volume)); });
    connect(volumeView_, &Slider::released, this, [] { PlaySession::storeVolume(); });
    // Nothing in this bar works without a loaded item, so itemLoaded() enables it. The upper bar
    // stays usable, which lets the user leave while the item is still opening.
    bottomBar_->setEnabled(false);
}

void MoviePlayerViewController::viewDidLayout() {
    const QRect area = view()->rect();
    playerView_->setGeometry(area);
    controls_->setGeometry(area);
    spinner_->setGeometry(QRect(area.center() - QPoint(20, 20), QSize(40, 40)));
    musicImage_->setGeometry(QRect(area.center() - QPoint(48, 96), QSize(96, 96)));

    // The bars take the width of the screen less its margins, but at most 720, and are centred.
    const int margin = measure::margin, width = std::min(area.width() - 2 * margin, 720);
    const int left = (area.width() - width) / 2, bottomHeight = measure::touch + barHeight + 8;
    topBar_->setGeometry(left, margin, width, barHeight);
    doneButton_->setGeometry(4, 0, buttonWidth, barHeight);
    titleLabel_->setGeometry(buttonWidth + 4, 0, width - 2 * (buttonWidth + 4), barHeight);
    bottomBar_->setGeometry(left, area.height() - margin - bottomHeight, width, bottomHeight);
    seekView_->setGeometry(8, 4, width - 16, measure::touch);

    // In the middle, where that leaves room for the volume beside them.
    const int top = measure::touch + 4, centred = (width - 3 * buttonWidth) / 2;
    // Centred buttons need 160 on each side. A bar of 720 leaves (720 - 156) / 2 = 282, so they
    // start there; one of 360 leaves 102, so they move to the left edge at 8 and the volume gets
    // the space after them.
    int x = centred >= 160 ? centred : 8;
    for (Button* button : {backButton_, playPauseButton_, forwardButton_}) {
        button->setGeometry(x, top, buttonWidth, barHeight);
        x += buttonWidth;
    }
    const int volumeWidth = std::min(width - x - 2 * margin, 160);
    volumeView_->setGeometry(width - margin - volumeWidth, top, volumeWidth, barHeight);
    // Only now, since the subtitle stands on the lower bar and needs its new place.
    placeSubtitle();
}

void MoviePlayerViewController::placeSubtitle() {
    // The size follows the width: 1020 gives 30. Below 544 it stays at 16, above 1904 at 56.
    subtitleLabel_->setFontSize(std::clamp(view()->width() / 34.0, 16.0, 56.0));
    const int width = view()->width() - 2 * measure::margin, height = subtitleLabel_->heightForWidth(width);
    // Above the lower bar while the controls are seen, else near the bottom edge. The bar's y can
    // be used as it is, because controls_ covers the whole view.
    const int bottom = (showsControls_ ? bottomBar_->y() : view()->height()) - measure::margin;
    subtitleLabel_->setGeometry(measure::margin, bottom - height, width, height);
}

// Playing

void MoviePlayerViewController::open(Way way, double position) {
    dropPlayback();
    // position() answers with this until the item has loaded, so a playback that hands over before
    // that passes the same starting place on.
    openedAt_ = position;
    playback_ = makePlayback(way, this);
    const auto on = [this](auto signal, auto action) { connect(playback_, signal, this, action); };
    on(&Playback::loaded, &MoviePlayerViewController::itemLoaded);
    on(&Playback::failed, &MoviePlayerViewController::itemFailed);
    // The position is read before open() runs, while the old playback is still there to give it.
    on(&Playback::handsOver, [this](Way other) { open(other, this->position()); });
    // This screen doesn't ask the user; the answer is always yes.
    on(&Playback::repairQuestion, [this] { playback_->answerRepairQuestion(true); });
    on(&Playback::pausedByItself, &MoviePlayerViewController::setPaused);
    on(&Playback::ended, [this] {
        // A film seen to its end starts from the beginning next time. Clearing isLoaded_ keeps
        // close() from storing the place again.
        if (resumes_) ResumeRecords::remove(url_);
        isLoaded_ = false;
        close();
    });
    on(&Playback::positionMoved, [this] {
        seekView_->setSeekViewMaxValue(playback_->length());
        seekView_->updateSeekViewValue(this->position());
    });
    on(&Playback::subtitleChanged, [this](const QString& text) {
        subtitleLabel_->setText(text);
        placeSubtitle();
    });
    connect(playback_, &Playback::pictureReady, playerView_, &PlayerView::showPicture);
    const bool local = Paths::isLocal(url_);
    playback_->open({url_, local, local ? localItem : otherAddress, LoadConfiguration(url_, local)}, position,
                    adjustments_);
}

void MoviePlayerViewController::dropPlayback() {
    isLoaded_ = false;
    if (!playback_) return;
    // Disconnected before it is stopped, so that nothing it still signals reaches this object. It
    // is deleted later because this may run inside one of its own signals, as when it fails or
    // hands over.
    playback_->disconnect(this);
    playback_->stop();
    std::exchange(playback_, nullptr)->deleteLater();
}

void MoviePlayerViewController::itemLoaded() {
    isLoaded_ = true;
    delayed_.cancel("spinner");
    spinner_->stop();
    bottomBar_->setEnabled(true);
    musicImage_->setVisible(playback_->isAudioOnly());
    seekView_->setSeekViewMaxValue(playback_->length());
    seekView_->updateSeekViewValue(openedAt_);
    // Not a change, but it passes the state on to the new playback, sets the button, keeps the
    // device awake and starts the time after which the controls hide.
    setPaused(adjustments_.paused);
}

void MoviePlayerViewController::itemFailed(const QString& reason) {
    const QString message = title() + '\n' + reason;
    close();
    (new Alert(localized("Can't play this file"), message, {localized("OK")}))->show();
}

double MoviePlayerViewController::position() const {
    return isLoaded_ ? playback_->position() : openedAt_;
}

void MoviePlayerViewController::setPaused(bool paused) {
    if (!isLoaded_) return;
    adjustments_.paused = paused;
    playback_->adjust(adjustments_);
    playPauseButton_->setIcon(paused ? "play" : "pause");
    playPauseButton_->setAccessibleName(localized(paused ? "Play" : "Pause"));
    // Sound alone doesn't keep the screen awake. showControls() also reads awake_ to decide
    // whether the controls may hide.
    const bool isWatched = !paused && !playback_->isAudioOnly();
    awake_ = isWatched ? std::make_unique<KeepAwake>(localized("Playing a film")) : nullptr;
    if (paused) storePlayedTime(position());
    showControls(true);
}

void MoviePlayerViewController::seekTo(double position) {
    if (!isLoaded_) return;
    // The line on the screen belongs to the place that is being left.
    subtitleLabel_->setText({});
    seekView_->updateSeekViewValue(std::max(position, 0.0));
    // Going back 10 from 4 gives -6, which becomes 0. There is no upper limit here.
    playback_->seekTo(std::max(position, 0.0));
    showControls(true);
}

void MoviePlayerViewController::close() {
    // Without a playback there is nothing to close, so a second call does no harm.
    if (!playback_) return;
    // Before dropPlayback(), which clears isLoaded_ and the playback that gives the length.
    storePlayedTime(position());
    dropPlayback();
    delayed_.cancelAll();
    awake_.reset();
    dismiss();
}

// The place

double MoviePlayerViewController::playedTime() const {
    // With VideoStartPlace on, a stored place is ignored and the film starts at 0.
    const auto record = resumes_ && !SettingsStore::isOn("VideoStartPlace") ? ResumeRecords::find(url_) : std::nullopt;
    return record ? double(record->position) : 0;
}

void MoviePlayerViewController::storePlayedTime(double position) {
    if (!resumes_ || !isLoaded_) return;
    // Starts from the existing record, so that whatever else it holds is kept.
    ResumeRecord record = ResumeRecords::find(url_).value_or(ResumeRecord());
    record.position = qint64(position);
    record.end = qint64(playback_->length());
    // Both are cut to whole numbers first: 100.2 of 100.7 becomes 100 of 100, which counts as
    // finished and removes the record. So does an unknown length of 0.
    if (record.position < record.end)
        ResumeRecords::save(url_, record);
    else
        ResumeRecords::remove(url_);
}

// Fingers and keys

void MoviePlayerViewController::showControls(bool shown) {
    // Fades only on a change, but each call that shows the controls starts their time anew.
    if (std::exchange(showsControls_, shown) != shown) {
        shown ? animation::fadeIn(controls_) : animation::fadeOut(controls_);
        view()->setCursor(shown ? Qt::ArrowCursor : Qt::BlankCursor);
        placeSubtitle();
    }
    if (!shown) return;
    // When the time is up they stay if nothing is being watched or a slider is held. That calls
    // this method with true and so sets the timer again.
    delayed_.after(controlsStay, "autohide",
                   [this] { showControls(!awake_ || seekView_->isSeeking() || volumeView_->isHeld()); });
}

void MoviePlayerViewController::touchesEnded(const TouchEvent&) {
    // Until the item has loaded, a touch can't hide the controls.
    if (isLoaded_) showControls(!showsControls_);
}

bool MoviePlayerViewController::keyPressed(QKeyEvent* event) {
    // The keys press the buttons, so both take the same path. Keys not listed return false, as not
    // handled.
    switch (event->key()) {
        case Qt::Key_Space:
        case Qt::Key_MediaTogglePlayPause:
            playPauseButton_->click();
            return true;
        case Qt::Key_Left:
            backButton_->click();
            return true;
        case Qt::Key_Right:
            forwardButton_->click();
            return true;
        case Qt::Key_Escape:
            close();
            return true;
        default:
            return false;
    }
}
