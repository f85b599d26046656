#include "app/player/now_playing_bar.h"

#include <QEvent>

#include "app/playback/play_session.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/ui/app_window.h"
#include "platform/ui/controls.h"

namespace {

constexpr int barHeight = 56, widest = 400;
constexpr int tabs = 68;  // the row of tabs at the bottom of small windows

}  // namespace

NowPlayingBar::NowPlayingBar(PlaySession& session, AppWindow* window)
    : View(window),
      icon_(new ImageView(this)),
      title_(new Label(QString(), TextStyle::Row, this)),
      pause_(new Button("pause", localized("Pause"), ButtonStyle::Plain, this)),
      close_(new Button("close", localized("Close"), ButtonStyle::Plain, this)) {
    setBackground(ColorRole::Raised);
    setBorder(ColorRole::Line);
    setCornerRadius(measure::radius);
    setAbsorbsTouches(true);
    setAccessibleName(localized("Now Playing"));
    close_->setIconSize(18);
    connect(pause_, &Button::tapped, &session, &PlaySession::pauseStream);
    connect(close_, &Button::tapped, &session, &PlaySession::close);
    connect(&session, &PlaySession::playbackChanged, this, [this, &session] { follow(session); });
    follow(session);
    window->installEventFilter(this);
    place();
}

void NowPlayingBar::follow(const PlaySession& session) {
    static_cast<ImageView*>(icon_)->setIcon(session.isAudioOnly() ? "music" : "video", ColorRole::Accent);
    title_->setText(session.title());
    pause_->setIcon(session.isPaused() ? "play" : "pause");
    pause_->setAccessibleName(localized(session.isPaused() ? "Play" : "Pause"));
}

void NowPlayingBar::place() {
    const QRect window = parentWidget()->rect();
    const int width = std::min(widest, window.width() - 2 * measure::margin);
    const int below = window.width() < measure::narrow ? tabs : 0;
    setGeometry(window.right() + 1 - measure::margin - width, window.bottom() + 1 - measure::margin - below - barHeight,
                width, barHeight);
}

// Lists end above it, or their last rows couldn't be reached.
void NowPlayingBar::showEvent(QShowEvent* event) {
    View::showEvent(event);
    if (auto* root = VesmiraAppDelegate::sharedAppDelegate()->rootController())
        root->keepFree(barHeight + measure::margin + 8);
}

void NowPlayingBar::hideEvent(QHideEvent* event) {
    View::hideEvent(event);
    if (auto* root = VesmiraAppDelegate::sharedAppDelegate()->rootController()) root->keepFree(0);
}

void NowPlayingBar::layoutChildren() {
    icon_->setGeometry(measure::margin, 16, 24, 24);
    close_->setGeometry(width() - measure::touch - 4, 0, measure::touch, barHeight);
    pause_->setGeometry(close_->x() - measure::touch, 0, measure::touch, barHeight);
    title_->setGeometry(52, 0, pause_->x() - 56, barHeight);
}

void NowPlayingBar::touchesEnded(const TouchEvent& event) {
    if (event.touches[0].tapCount > 0) emit tapped();
}

bool NowPlayingBar::eventFilter(QObject* object, QEvent* event) {
    if (object == parentWidget() && event->type() == QEvent::Resize) place();
    return View::eventFilter(object, event);
}
