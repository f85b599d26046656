#include "app/player/film_window.h"

#include <QEvent>
#include <QGuiApplication>
#include <QWindow>

#include "app/playback/play_session.h"
#include "platform/ui/screens/app_window.h"

FilmWindow::FilmWindow(PlaySession& session) : window_(AppWindow::main()) {
    const auto follow = [this, &session] { window_->setWindowTitle(session.title()); };
    connect(&session, &PlaySession::itemChanged, this, follow);
    connect(&session, &PlaySession::itemMoved, this, follow);
    connect(&session, &PlaySession::closed, this,
            [this] { window_->setWindowTitle(QGuiApplication::applicationDisplayName()); });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &FilmWindow::leave);  // before its state is remembered
}

void FilmWindow::enter() {
    if (std::exchange(isInside_, true)) return;
    awaitsMaximum_ = true;
    window_->installEventFilter(this);
    if (window_->isMaximized() && !window_->isFullScreen()) setFullScreen(true);
}

void FilmWindow::leave() {
    if (madeFullScreen_) setFullScreen(false);
    isInside_ = false;
    window_->removeEventFilter(this);
}

void FilmWindow::setFullScreen(bool full) {
    if (!isInside_) return;
    awaitsMaximum_ = false;  // a window that leaves the full screen passes through other states
    Qt::WindowStates state = window_->windowState();
    if (full) wasMaximized_ = state & Qt::WindowMaximized;
    if (!full && wasMaximized_) state |= Qt::WindowMaximized;  // which not every desktop remembers
    madeFullScreen_ = full;
    window_->setWindowState(state.setFlag(Qt::WindowFullScreen, full));
}

// Phones maximise a window only after it has opened, perhaps with a film on it.
bool FilmWindow::eventFilter(QObject* object, QEvent* event) {
    const bool changes = event->type() == QEvent::WindowStateChange;
    if (awaitsMaximum_ && changes && window_->isMaximized() && !window_->isFullScreen()) setFullScreen(true);
    return QObject::eventFilter(object, event);
}

void showPointer(QWidget* screen, bool shown) {
    const Qt::CursorShape shape = shown ? Qt::ArrowCursor : Qt::BlankCursor;
    screen->setCursor(shape);
    if (QWindow* window = screen->window()->windowHandle()) window->setCursor(shape);
}
