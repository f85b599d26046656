#include "app/player/film_window.h"

#include <QEvent>
#include <QGuiApplication>
#include <QPointer>
#include <QWindow>

#include "app/playback/play_session.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/phone_shell.h"

namespace {

// A film that fails at once leaves a full screen that Wayland hasn't granted yet. It comes all the same, and without
// this it would stay.
class LateFullScreen : public QObject {
  public:
    explicit LateFullScreen(QWidget* window) : QObject(window), window_(window) {
        constexpr std::chrono::seconds longest(3);
        window->installEventFilter(this);
        QTimer::singleShot(longest, this, &QObject::deleteLater);
    }

  protected:
    bool eventFilter(QObject* object, QEvent* event) override {
        if (event->type() == QEvent::WindowStateChange && window_->isFullScreen()) {
            const auto leave = [this] { window_->setWindowState(window_->windowState() & ~Qt::WindowFullScreen); };
            QMetaObject::invokeMethod(this, leave, Qt::QueuedConnection);
        }
        return QObject::eventFilter(object, event);
    }

  private:
    QWidget* const window_;
};

QPointer<LateFullScreen> late;  // the next film may want it

}  // namespace

FilmWindow::FilmWindow(PlaySession& session) : session_(session), window_(AppWindow::main()) {
    const auto follow = [this, &session] { window_->setWindowTitle(session.title()); };
    connect(&session, &PlaySession::itemChanged, this, follow);
    connect(&session, &PlaySession::itemMoved, this, follow);
    connect(&session, &PlaySession::closed, this, [this] {
        window_->setWindowTitle(QGuiApplication::applicationDisplayName());
        awake_.reset();
    });
    connect(qApp, &QCoreApplication::aboutToQuit, this, &FilmWindow::leave);  // before its state is remembered
    constexpr std::chrono::minutes longAbsence(5);
    absence_.setSingleShot(true);
    absence_.setInterval(longAbsence);
    connect(&absence_, &QTimer::timeout, this, [this] { awake_.reset(); });
}

FilmWindow::~FilmWindow() = default;

void FilmWindow::enter() {
    if (std::exchange(isInside_, true)) return;
    delete late;
    awaitsMaximum_ = true;
    window_->installEventFilter(this);
    if (QWindow* touched = window_->windowHandle()) touched->installEventFilter(this);
    if (window_->isMaximized() && !window_->isFullScreen()) setFullScreen(true);
}

void FilmWindow::leave() {
    if (madeFullScreen_) {
        setFullScreen(false);
        late = new LateFullScreen(window_);
    }
    isInside_ = false;
    window_->removeEventFilter(this);
    if (QWindow* touched = window_->windowHandle()) touched->removeEventFilter(this);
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

// What is only heard lets the screen go dark. Between two items nothing changes: after a long time without a touch, the
// device would fall asleep at once. But a server may stay away all night.
void FilmWindow::keepAwake(bool isPictureSeen) {
    if (session_.adjustments().paused) return awake_.reset();
    if (!session_.isLoaded()) {
        if (!absence_.isActive()) absence_.start();
        return;
    }
    absence_.stop();
    const bool isWatched = isPictureSeen && !session_.isAudioOnly() && session_.capabilities().picture;
    const KeepAwake::What what = isWatched ? KeepAwake::What::screen : KeepAwake::What::device;
    if (!awake_ || awake_->what() != what)
        awake_ = std::make_unique<KeepAwake>(localized(isWatched ? "Playing a film" : "Playing"), what);
}

// Phones maximise a window only after it has opened, perhaps with a film on it.
bool FilmWindow::eventFilter(QObject* object, QEvent* event) {
    const bool changes = event->type() == QEvent::WindowStateChange;
    if (awaitsMaximum_ && changes && window_->isMaximized() && !window_->isFullScreen()) setFullScreen(true);
    // And they take the screen away from it when another program comes to the front. Not all say when that has gone.
    const QEvent::Type type = event->type();
    const bool isInFront =
        type == QEvent::WindowActivate || type == QEvent::TouchEnd || type == QEvent::MouseButtonRelease;
    if (isInFront && madeFullScreen_ && !window_->isFullScreen() && isInPhoneShell())
        QMetaObject::invokeMethod(
            this, [this] { setFullScreen(true); }, Qt::QueuedConnection);
    return QObject::eventFilter(object, event);
}
