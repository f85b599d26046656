#include "app/shell/shared_state.h"

#include <QCoreApplication>
#include <QEvent>
#include <QScreen>
#include <QWindow>

#include "app/data/ui_state.h"
#include "app/shell/menu_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/phone_shell.h"

namespace {

std::atomic<SharedState*> sharedState = nullptr;

// The frame that Qt draws would take a phone's room for nothing. On a monitor beside it, windows need one.
void chooseFrame(QWindow* window) {
    if (isInPhoneShell()) window->setFlag(Qt::FramelessWindowHint, window->windowStates() != Qt::WindowNoState);
}

}  // namespace

SharedState::SharedState() {
    sharedState = this;
    // Wayland also hides a window that draws nothing for a moment, because it turns or the device works hard.
    disappearance_.setSingleShot(true);
    disappearance_.setInterval(1000);
    connect(&disappearance_, &QTimer::timeout, this, [this] {
        inBackground = true;
        emit enteredBackground();
    });
}

SharedState::~SharedState() {
    window_.reset();
    sharedState = nullptr;
    MainThread::release(this);
}

SharedState* SharedState::shared() {
    return sharedState;
}

void SharedState::makeWindow(RootViewController* root) {
    rootController_ = root;
    window_ = std::make_unique<AppWindow>();
    window_->setWindowTitle("Vesmira");
    placeWindow();
    // Before a film leaves the full screen, after which the window gets its own size back too late for us.
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { lastSize_ = window_->normalGeometry().size(); });
    window_->setRoot(rootController_);
    connect(this, &SharedState::networkActivityChanged, root->menuViewController(),
            &MenuViewController::showNetworkActivity);
}

void SharedState::showWindow() {
    window_->show();
    window_->windowHandle()->installEventFilter(this);
    chooseFrame(window_->windowHandle());
}

// As large as the last time, else as a tablet, and never larger than the screen: where there is no room for that and
// the frame that the desktop draws around it, it fills the screen. Where it goes is the desktop's choice.
void SharedState::placeWindow() {
    const QVariantMap last = uiState().map();
    const QSize size(last.value("WindowWidth", 1024).toInt(), last.value("WindowHeight", 768).toInt());
    const QSize screen = window_->screen()->availableSize(), frame(16, 48), most = screen * 3 / 4;
    // Beside another window, it was as high or as wide as the screen.
    const bool wasBeside = last.contains("WindowWidth") && size.boundedTo(screen) == size &&
                           (size.width() <= most.width() || size.height() <= most.height());
    isScreenSmall_ = !wasBeside && size.boundedTo(screen - frame) != size;
    window_->resize(size.boundedTo(screen));
    placedSize_ = window_->size();
    if (isScreenSmall_ || last.value("WindowMaximized").toBool()) window_->setWindowState(Qt::WindowMaximized);
}

void SharedState::rememberWindow() {
    QVariantMap now;
    if (!isScreenSmall_) now.insert("WindowMaximized", window_->isMaximized());
    // Else it is still what the user chose, or as much of it as this screen shows.
    if (lastSize_.isValid() && lastSize_ != placedSize_) {
        now.insert("WindowWidth", lastSize_.width());
        now.insert("WindowHeight", lastSize_.height());
    }
    uiState().setValues(now);
}

void SharedState::beginTransfer() {
    countTransfers(1);
}

void SharedState::endTransfer() {
    countTransfers(-1);
}

void SharedState::countTransfers(int change) {
    MainThread::post(this, [this, change] {
        const bool were = transfers_ > 0;
        transfers_ = std::max(0, transfers_ + change);
        const bool are = transfers_ > 0;
        if (are == were) return;
        awake_ = are ? std::make_unique<KeepAwake>(localized("Transferring files")) : nullptr;
        emit networkActivityChanged(are);
    });
}

bool SharedState::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::Expose) {
        const bool isSeen = static_cast<QWindow*>(object)->isExposed();
        if (!isSeen && !inBackground && !disappearance_.isActive()) disappearance_.start();
        if (isSeen) disappearance_.stop();
        if (isSeen && inBackground.exchange(false)) emit enteredForeground();
    }
    if (event->type() == QEvent::WindowStateChange) chooseFrame(static_cast<QWindow*>(object));
    return QObject::eventFilter(object, event);
}
