#include "app/shell/vesmira_app_delegate.h"

#include <QDir>
#include <QEvent>
#include <QRegularExpression>
#include <QScreen>
#include <QThreadPool>
#include <QWindow>
#include <iterator>
#include <sstream>

#include "app/player/play_view_controller.h"
#include "app/player/video_surface.h"
#include "app/shell/kavendor_utility.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/settings_store.h"
#include "app/shell/theme_manager.h"
#include "app/shell/unlock_view_controller.h"
#include "engine/control/engine.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/app_window.h"

namespace {

VesmiraAppDelegate* shared = nullptr;

// The screen draws the texts, finds the subtitle files and hands them over in UTF-8.
std::vector<std::string> engineArguments() {
    std::istringstream words(
        "-idle -ass -osdlevel 0 -noautosub -subcp UTF-8 -ass-color 0xFFFFFFFF -ass-border-color 0x000000FF "
        "-subfont-text-scale 8 -subfont-osd-scale 6");
    return {std::istream_iterator<std::string>(words), {}};
}

// "vesmira://" stands before the address of a stream, so that a web page can hand it to us.
QString streamOf(const QString& address) {
    for (const char* scheme : {"vesmira://", "vesmiralite://"}) {
        if (!address.startsWith(QLatin1StringView(scheme), Qt::CaseInsensitive)) continue;
        // Browsers take "http:" for a host without a port number, and drop its colon.
        static const QRegularExpression withoutColon("^([a-z][a-z0-9]*)//", QRegularExpression::CaseInsensitiveOption);
        return address.mid(qstrlen(scheme)).replace(withoutColon, "\\1://");
    }
    return address;
}

PropertyList& screenState() {
    return PropertyList::at(KavendorUtility::newMergedConfigFilePath());
}

}  // namespace

VesmiraAppDelegate::VesmiraAppDelegate() {
    shared = this;
}

VesmiraAppDelegate::~VesmiraAppDelegate() {
    if (window_) rememberWindow();
    delete globalPlayViewController_;
    // Whoever waits for the main thread would wait for ever now.
    MainThread::shutDown();
    stop_engine();
    window_.reset();
    shared = nullptr;
}

VesmiraAppDelegate* VesmiraAppDelegate::sharedAppDelegate() {
    return shared;
}

void VesmiraAppDelegate::launch(const QStringList& addresses) {
    SettingsStore::complete();
    ThemeManager::sharedInstance().initCurrentTheme();

    // Tasks for other threads mostly wait, for disks, servers and keyrings; none should hold up all others.
    QThreadPool::globalInstance()->setMaxThreadCount(std::max(8, QThread::idealThreadCount()));

    rootController_ = new RootViewController;
    window_ = std::make_unique<AppWindow>();
    window_->setWindowTitle("Vesmira");
    window_->setMinimumSize(320, 320);
    placeWindow();
    window_->setRoot(rootController_);
    VideoSurface::prepare(window_.get());
    window_->setFocus();  // the keyboard begins nowhere in particular
    isLocked_ = Passcodes::isSet(PasscodeOf::application);
    if (isLocked_) {  // before there is anything to be seen
        rootController_->present(new UnlockViewController([this] {
            isLocked_ = false;
            play(std::exchange(waiting_, {}));
        }));
    }
    window_->show();
    window_->windowHandle()->installEventFilter(this);

    // What a conversion left behind when it was cut short.
    QDir(KavendorUtility::newRootDocPath() + "/.TempMP4Mov").removeRecursively();
    start_engine(engineArguments());
    play(addresses);
}

// As large as the last time, else as a tablet, and never larger than the screen. Where it goes is the desktop's choice.
void VesmiraAppDelegate::placeWindow() {
    const QVariantMap last = screenState().map();
    const QSize size(last.value("WindowWidth", 1024).toInt(), last.value("WindowHeight", 768).toInt());
    window_->resize(size.boundedTo(window_->screen()->availableSize()));
    placedSize_ = window_->size();
    if (last.value("WindowMaximized").toBool()) window_->setWindowState(Qt::WindowMaximized);
}

void VesmiraAppDelegate::rememberWindow() {
    QVariantMap now{{"WindowMaximized", window_->isMaximized()}};
    const QSize size = window_->normalGeometry().size();
    if (size != placedSize_) {  // else it is still what the user chose, or as much of it as this screen shows
        now.insert("WindowWidth", size.width());
        now.insert("WindowHeight", size.height());
    }
    screenState().setValues(now);
}

void VesmiraAppDelegate::open(const QStringList& addresses) {
    window_->show();
    window_->raise();
    window_->activateWindow();
    play(addresses);
}

void VesmiraAppDelegate::didStartNetworking() {
    countTransfers(1);
}

void VesmiraAppDelegate::didStopNetworking() {
    countTransfers(-1);
}

void VesmiraAppDelegate::countTransfers(int change) {
    MainThread::post(this, [this, change] {
        const bool were = transfers_ > 0;
        transfers_ = std::max(0, transfers_ + change);
        const bool are = transfers_ > 0;
        if (are == were) return;
        awake_ = are ? std::make_unique<KeepAwake>(localized("Transferring files")) : nullptr;
        emit networkActivityChanged(are);
    });
}

bool VesmiraAppDelegate::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::Expose) {
        const bool hidden = !static_cast<QWindow*>(object)->isExposed();
        if (inBackground.exchange(hidden) != hidden) hidden ? emit enteredBackground() : emit enteredForeground();
    }
    return QObject::eventFilter(object, event);
}

void VesmiraAppDelegate::play(const QStringList& addresses) {
    if (addresses.isEmpty()) return;
    if (isLocked_) {
        waiting_ = addresses;
        return;
    }
    PlayRequest request;
    for (const QString& address : addresses) {
        const QString target = streamOf(address);
        if (target.isEmpty()) continue;
        if (!Paths::isLocal(target)) request.remoteStreamType = otherAddress;
        request.playlist.append(Paths::fromUrl(target));
    }
    if (request.playlist.isEmpty()) return;
    isFromOpenIn = true;
    currentPlaylistIndex = currentPlaylistDetailIndex = -1;
    PlayViewController::play(request);
}
