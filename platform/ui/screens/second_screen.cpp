#include "platform/ui/screens/second_screen.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/screen_modes.h"

namespace {

bool isBuiltIn(const QString& screen) {
    return screen.startsWith("eDP") || screen.startsWith("DSI") || screen.startsWith("LVDS");
}

QScreen* ownScreen() {
    return AppWindow::main() ? AppWindow::main()->screen() : QGuiApplication::primaryScreen();
}

// On such a screen, a window of its own would cover the controls.
bool repeatsOurs(const QScreen* other) {
    const QScreen* own = ownScreen();
    return other != own && other->geometry().intersects(own->geometry());
}

bool canSwitchModes() {
    return QGuiApplication::platformName() == "xcb";
}

}  // namespace

SecondScreen& SecondScreen::shared() {
    static auto* mirroring = new SecondScreen;
    return *mirroring;
}

SecondScreen::SecondScreen() : QObject(qApp) {
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, [this](QScreen* screen) {
        if (screen == screen_ || QGuiApplication::screens().size() < 2) loseWindow();
    });
    // Queued, since only then a new screen has its place, and our window has left one that is gone.
    connect(qGuiApp, &QGuiApplication::screenAdded, this, &SecondScreen::screenDidConnect, Qt::QueuedConnection);
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, &SecondScreen::screenDidDisconnect, Qt::QueuedConnection);
    connect(qApp, &QCoreApplication::aboutToQuit, this, [this] { modes_.reset(); });

    constexpr int untilAllHaveChanged = 300;  // screens change one after the other
    settling_.setSingleShot(true);
    settling_.setInterval(untilAllHaveChanged);
    connect(&settling_, &QTimer::timeout, this, &SecondScreen::placesChanged);
    const auto watch = [this](QScreen* screen) {
        connect(screen, &QScreen::geometryChanged, &settling_, qOverload<>(&QTimer::start));
        settling_.start();
    };
    for (QScreen* screen : QGuiApplication::screens()) watch(screen);
    connect(qGuiApp, &QGuiApplication::screenAdded, this, watch);
}

// One that no longer repeats ours is as good as new.
void SecondScreen::placesChanged() {
    if (window_ && screen_ && repeatsOurs(screen_)) loseWindow();
    const bool repeats = std::ranges::any_of(QGuiApplication::screens(), repeatsOurs);
    if (std::exchange(repeats_, repeats) && !repeats) emit screenDidConnect();
}

SecondScreen::~SecondScreen() = default;

bool SecondScreen::leadsToTelevision(const QString& ownScreen, const QString& otherScreen) {
    return isBuiltIn(ownScreen) && !isBuiltIn(otherScreen);
}

QScreen* SecondScreen::otherScreen() const {
    if (window_) return screen_;
    const QScreen* own = ownScreen();
    QList<QScreen*> others = QGuiApplication::screens();
    others.removeIf([own](QScreen* other) { return other == own || repeatsOurs(other); });
    std::stable_partition(others.begin(), others.end(), [](QScreen* other) { return !isBuiltIn(other->name()); });
    return others.value(0);
}

bool SecondScreen::hasTelevision() const {
    const QScreen* other = otherScreen();
    return other && leadsToTelevision(ownScreen()->name(), other->name());
}

QList<QSize> SecondScreen::availableModes() const {
    const QScreen* other = otherScreen();
    if (!other) return {};
    QList<QSize> sizes;
    if (canSwitchModes()) sizes = modes_ ? modes_->sizes() : ScreenModes(other->name()).sizes();
    return sizes.isEmpty() ? QList<QSize>{other->size() * other->devicePixelRatio()} : sizes;
}

bool SecondScreen::setMode(QSize mode) {
    if (!window_ || !screen_) return false;
    if (mode == mode_) return true;
    if (!modes_ && canSwitchModes()) modes_ = std::make_unique<ScreenModes>(screen_->name());
    if (!modes_ || !modes_->switchTo(mode)) return false;
    mode_ = mode;
    return true;
}

View* SecondScreen::openWindow(void (*prepare)(QWidget* window)) {
    if (window_) return window_.get();
    screen_ = otherScreen();
    if (!screen_) return nullptr;
    mode_ = availableModes().last();
    window_ = std::make_unique<View>();
    View* window = window_.get();
    window->setBackground(Qt::black);
    window->setCursor(Qt::BlankCursor);
    window->setWindowFlags(Qt::Window | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus);  // keys stay with us
    window->setAttribute(Qt::WA_ShowWithoutActivating);
    window->setAttribute(Qt::WA_QuitOnClose, false);
    window->setScreen(screen_);
    window->setGeometry(screen_->geometry());
    window->installEventFilter(this);
    window->setWindowState(Qt::WindowFullScreen);
    prepare(window);
    window->show();

    connect(screen_, &QScreen::geometryChanged, window, qOverload<const QRect&>(&QWidget::setGeometry));
    if (QWindow* main = AppWindow::main() ? AppWindow::main()->windowHandle() : nullptr) {
        const auto makeRoom = [this] {
            if (ownScreen() == screen_) loseWindow();
        };
        connect(main, &QWindow::screenChanged, window, makeRoom, Qt::QueuedConnection);
    }
    return window;
}

void SecondScreen::closeWindow() {
    if (!window_) return;
    window_->hide();
    window_.release()->deleteLater();  // its own event may have brought us here
    screen_ = nullptr;
    modes_.reset();
}

void SecondScreen::loseWindow() {
    if (!window_) return;
    emit windowWillGo();
    closeWindow();
}

bool SecondScreen::eventFilter(QObject* object, QEvent* event) {
    if (object != window_.get()) return false;
    if (event->type() == QEvent::Close) loseWindow();
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    QWindow* main = AppWindow::main() ? AppWindow::main()->windowHandle() : nullptr;
    if (!isKey || !main) return false;
    // Wayland gives a new window the keyboard, whatever that says.
    QCoreApplication::sendEvent(main, event);
    return true;
}
