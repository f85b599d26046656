#include "app/launch/application.h"

#include <QRegularExpression>
#include <iterator>
#include <sstream>

#include "app/convert/background_conversion.h"
#include "app/data/kavendor_utility.h"
#include "app/data/settings_store.h"
#include "app/launch/menu_entries.h"
#include "app/network/downloads/download_queue.h"
#include "app/playback/cast/chromecast_device_controller.h"
#include "app/playback/picture/video_surface.h"
#include "app/player/movie_player_view_controller.h"
#include "app/player/play_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/store_notices.h"
#include "app/shell/theme_manager.h"
#include "app/shell/unlock_view_controller.h"
#include "app/transfer/transfer_servers.h"
#include "engine/control/engine.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"
#include "platform/ui/app_window.h"

namespace {

// The screen draws the texts, finds the subtitle files and hands them over in UTF-8.
std::vector<std::string> engineArguments() {
    std::istringstream words(
        "-idle -ass -osdlevel 0 -noautosub -subcp UTF-8 -ass-color 0xFFFFFFFF -ass-border-color 0x000000FF "
        "-subfont-autoscale 1 -subfont-text-scale 8 -subfont-osd-scale 6");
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

}  // namespace

Application::Application() = default;

Application::~Application() {
    if (window()) rememberWindow();
    MoviePlayerViewController::closeIfShown();
    delete globalPlayViewController();
    downloads_.reset();
    // Whoever waits for the main thread would wait for ever now.
    MainThread::shutDown();
    stop_engine();
}

void Application::launch(const QStringList& addresses) {
    StoreNotices::watch();
    SettingsStore::complete();
    start_engine(engineArguments());  // it reads its tables while the window is made
    ThemeManager::sharedInstance().initCurrentTheme();

    downloads_ = std::make_unique<DownloadQueue>();
    makeWindow(new RootViewController(menuEntries()));
    VideoSurface::prepare(window());
    window()->setFocus();  // the keyboard begins nowhere in particular
    isLocked_ = Passcodes::isSet(PasscodeOf::application);
    if (isLocked_) {  // before there is anything to be seen
        rootController()->present(new UnlockViewController([this] {
            isLocked_ = false;
            play(std::exchange(waiting_, {}));
        }));
    }
    showWindow();

    // What conversions and uploads left behind when they were cut short.
    deleteConvertFolder();
    TransferServers::removeLeftovers();
    connect(&BackgroundConversion::shared(), &BackgroundConversion::began, this,
            [this] { rootController()->menuViewController()->addEntry(convertEntry()); });
    play(addresses);
    MainThread::post(this, [] { ChromecastDeviceController::shared().performScan(true); });
}

void Application::open(const QStringList& addresses) {
    window()->setWindowState(window()->windowState() & ~Qt::WindowMinimized);  // show() leaves it there
    window()->show();
    window()->raise();
    window()->activateWindow();
    play(addresses);
}

void Application::play(const QStringList& addresses) {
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
    currentPlaylistIndex = currentPlaylistDetailIndex = -1;
    PlayViewController::play(request);
}
