/*
 * Shows what the session plays in a bar at the bottom of the window, with buttons to pause and
 * close it. The buttons act on the session directly, and its playbackChanged signal brings the
 * result back through follow(), so the bar keeps no state of its own. While it is visible it is
 * docked to the root controller.
 */
#include "app/player/now_playing_bar.h"

#include "app/playback/play_session.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/localization.h"
#include "platform/ui/controls/controls.h"
#include "platform/ui/screens/app_window.h"

namespace {

constexpr int nowPlayingHeight = 56;

}  // namespace

NowPlayingBar::NowPlayingBar(PlaySession& session, AppWindow* window)
    : View(window),
      line_(new Separator(this)),
      icon_(new ImageView(this)),
      title_(new Label(QString(), TextStyle::Row, this)),
      pause_(new Button("pause", localized("Pause"), ButtonStyle::Plain, this)),
      close_(new Button("close", localized("Close"), ButtonStyle::Plain, this)) {
    setBackground(ColorRole::Raised);
    setAbsorbsTouches(true);
    setAccessibleName(localized("Now Playing"));
    close_->setIconSize(18);
    connect(pause_, &Button::tapped, &session, &PlaySession::togglePause);
    connect(close_, &Button::tapped, &session, &PlaySession::close);
    connect(&session, &PlaySession::playbackChanged, this, [this, &session] { follow(session); });
    // The signal only tells of later changes, so the first state is fetched here.
    follow(session);
    setGeometry(0, window->height() - nowPlayingHeight, window->width(), nowPlayingHeight);
}

void NowPlayingBar::follow(const PlaySession& session) {
    static_cast<ImageView*>(icon_)->setIcon(session.isAudioOnly() ? "music" : "video", ColorRole::Accent);
    title_->setText(session.title());
    pause_->setIcon(session.isPaused() ? "play" : "pause");
    // The button shows what a tap will do, and its spoken name has to change along with the icon.
    pause_->setAccessibleName(localized(session.isPaused() ? "Play" : "Pause"));
}

// Lists end above it, or their last rows couldn't be reached.
void NowPlayingBar::showEvent(QShowEvent* event) {
    View::showEvent(event);
    if (auto* root = SharedState::shared()->rootController()) root->dock(this);
}

void NowPlayingBar::hideEvent(QHideEvent* event) {
    View::hideEvent(event);
    // Gives the lists their full height back. The root may be missing, hence the check.
    if (auto* root = SharedState::shared()->rootController()) root->dock(nullptr);
}

void NowPlayingBar::layoutChildren() {
    line_->setGeometry(0, 0, width(), 1);
    icon_->setGeometry(20, 16, 24, 24);  // in line with the rows above
    // Placed from right to left: the pause button takes its place from this one, and the title its
    // width from the pause button.
    close_->setGeometry(width() - measure::touch - 4, 0, measure::touch, nowPlayingHeight);
    pause_->setGeometry(close_->x() - measure::touch, 0, measure::touch, nowPlayingHeight);
    // The title ends 4 before the button: with that at 300 it is 234 wide, from 62 to 296.
    title_->setGeometry(62, 0, pause_->x() - 66, nowPlayingHeight);
}

void NowPlayingBar::touchesEnded(const TouchEvent& event) {
    // A touch that isn't counted as a tap does nothing.
    if (event.touches[0].tapCount > 0) emit tapped();
}
