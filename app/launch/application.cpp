#include "app/launch/application.h"

#include <QRegularExpression>
#include <QShortcut>
#include <QTimer>
#include <algorithm>
#include <functional>
#include <iterator>
#include <sstream>

#include "app/convert/background_conversion.h"
#include "app/convert/preview.h"
#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "app/launch/menu_entries.h"
#include "app/library/files/path_records.h"
#include "app/library/library_folder_view_controller.h"
#include "app/library/photos/photo_view_controller.h"
#include "app/network/downloads/download_queue.h"
#include "app/playback/cast/cast_receivers.h"
#include "app/playback/picture/video_surface.h"
#include "app/player/playback_view_controller.h"
#include "app/player/system_player_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/store_notices.h"
#include "app/shell/theme_manager.h"
#include "app/transfer/transfer_servers.h"
#include "engine/control/engine.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/rotation_lock.h"
#include "platform/media/libav.h"
#include "platform/ui/controls/button.h"
#include "platform/ui/layers/card_layer.h"
#include "platform/ui/layers/presentation_layer.h"
#include "platform/ui/screens/app_window.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

// The screen draws the texts, finds the subtitle files and hands them over in UTF-8.
std::vector<std::string> engineArguments() {
    std::istringstream words(
        "-idle -ass -osdlevel 0 -noautosub -subcp UTF-8 -ass-color 0xFFFFFFFF -ass-border-color 0x000000FF "
        "-subfont-autoscale 1 -subfont-text-scale 8 -subfont-osd-scale 6 -nocombs");
    return {std::istream_iterator<std::string>(words), {}};
}

// They come with its first call, and bring so many others along that nobody should have to wait for them. Meanwhile the
// loader holds up whoever begins a thread or needs another library, as the window does while it is made.
void loadFfmpegInBackground() {
    runInBackground([] { avformat_version(); });
}

// Screens ask for these when they open, and the disk may sleep by then.
void readStoresAhead() {
    for (const char* store :
         {".AutoServerList.plist", ".Bookmarks.plist", ".BrowserBookmarks.plist", ".FileSettings.plist",
          ".NewPlaylistSettings.plist", ".PlayList.plist", ".RecentPlayed.plist"})
        PropertyList::at(LibraryFiles::storeFile(store)).state();
}

// "vesmira://" stands before the address of a stream, so that a web page can hand it to us. What isn't told to be on a
// server is looked for on one: no page may open our files.
QString streamOf(const QString& address) {
    for (const char* scheme : {"vesmira://", "vesmiralite://"}) {
        if (!address.startsWith(QLatin1StringView(scheme), Qt::CaseInsensitive)) continue;
        // Browsers take "http:" for a host without a port number, and drop its colon.
        static const QRegularExpression withoutColon("^([a-z][a-z0-9]*)//", QRegularExpression::CaseInsensitiveOption);
        static const QRegularExpression onServer("^(https?|ftp|smb|rtsp|rtp|rtmp[a-z]*|mms[ht]?|udp)://",
                                                 QRegularExpression::CaseInsensitiveOption);
        const QString stream = address.mid(qstrlen(scheme)).replace(withoutColon, "\\1://");
        return stream.contains(onServer) ? stream : "http://" + stream;
    }
    return address;
}

struct Sorted {
    PlayRequest request;
    QStringList pictures, folders;
};

// Only the disk knows files from folders.
Sorted sorted(const QStringList& addresses) {
    Sorted found;
    for (const QString& address : addresses) {
        const QString target = Paths::fromUrl(streamOf(address));
        if (target.isEmpty()) continue;
        const bool isLocal = Paths::isLocal(target);
        if (isLocal && DiskNames::isSurely(DiskNames::Kind::folder, target)) {
            found.folders.append(LibraryFiles::canonicalFolder(target));
        } else if (isLocal && FileKinds::isPictureName(target)) {
            found.pictures.append(target);
        } else {
            found.request.playlist.append(target);
            if (!isLocal) found.request.remoteStreamType = otherAddress;
        }
    }
    // Subtitles and texts that were marked together with films only play when there is nothing else.
    const auto plays = [](const QString& target) {
        return !Paths::isLocal(target) || FileKinds::playsWithItsFolder(target);
    };
    QStringList& playlist = found.request.playlist;
    if (std::ranges::any_of(playlist, plays)) playlist.removeIf(std::not_fn(plays));
    return found;
}

// What was told of earlier things lies above whatever opens now. Questions stay, and so does what runs.
void closeMessages(const QWidget* window) {
    for (OverlayLayer* layer : OverlayLayer::layersIn(window)) {
        auto* card = qobject_cast<CardLayer*>(layer);
        if (!card || card->isClosing() || card->level() != OverlayLayer::Level::Alert) continue;
        if (card->findChildren<Button*>().size() == 1) card->refused();
    }
}

// Work that keeps fingers off ends with the screen that it belongs to.
bool isWorking(const QWidget* window) {
    return std::ranges::any_of(OverlayLayer::layersIn(window), [](const OverlayLayer* layer) {
        return layer->level() == OverlayLayer::Level::Activity && !layer->isClosing();
    });
}

}  // namespace

Application::Application() = default;

Application::~Application() {
    if (window()) rememberWindow();
    SystemPlayerViewController::closeIfShown();
    delete playbackScreen();
    downloads_.reset();
    // Whoever waits for the main thread would wait for ever now.
    MainThread::shutDown();
    stop_engine();
}

void Application::launch(const QStringList& addresses) {
    StoreNotices::watch();
    SettingsStore::complete();
    start_engine(engineArguments());  // it reads its tables while the window is made
    ThemeManager::shared().applyStoredTheme();

    runInBackground([] {
        PathRecords::followAnnounced();
        Preview::removeLeftover();
        readStoresAhead();
    });
    downloads_ = std::make_unique<DownloadQueue>();
    makeWindow(new RootViewController(menuEntries()));
    isLocked_ = Passcodes::isSet(PasscodeOf::application);
    show(addresses);  // the disk tells what they are while the window comes up
    if (!addresses.isEmpty()) loadFfmpegInBackground();
    new QShortcut(
        Qt::CTRL | Qt::Key_Q, window(), [this] { window()->close(); }, Qt::ApplicationShortcut);
    window()->setFocus();  // the keyboard begins nowhere in particular
    // Before there is anything to be seen
    if (isLocked_) {
        rootController()->present(new PasscodeGateViewController([this] {
            isLocked_ = false;
            show(std::exchange(waiting_, {}));
        }));
    }
    VideoSurface::prepare(window());
    showWindow();

    // What films, conversions and uploads left behind when they were cut short.
    setRotationLocked(false, uiState());
    deleteSlices();
    TransferServers::removeLeftovers();
    connect(&BackgroundConversion::shared(), &BackgroundConversion::began, this,
            [this] { rootController()->menuViewController()->addEntry(convertEntry()); });
    constexpr int libraryIsThere = 1000;
    QTimer::singleShot(libraryIsThere, this, loadFfmpegInBackground);
    MainThread::post(this, [] { CastReceivers::shared().setSearching(true); });
}

void Application::open(const QStringList& addresses) {
    window()->setWindowState(window()->windowState() & ~Qt::WindowMinimized);  // show() leaves it there
    window()->show();
    window()->raise();
    window()->activateWindow();
    show(addresses);
}

void Application::show(const QStringList& addresses) {
    if (addresses.isEmpty()) return;
    if (isLocked_) {
        waiting_ = addresses;
        return;
    }
    // What is handed over next takes the place of what the disk hasn't told yet.
    asked_ = std::make_unique<QObject>();
    runInBackground(
        asked_.get(), [addresses] { return sorted(addresses); },
        [this](const Sorted& found) { show(found.request, found.pictures, found.folders); });
}

void Application::show(const PlayRequest& request, const QStringList& pictures, const QStringList& folders) {
    closeMessages(window());
    if (!request.playlist.isEmpty()) {
        FolderDoor::openAll(request.playlist, {},
                            [request](const FolderPass& pass) { PlaybackViewController::play(request, pass); });
    } else if (!pictures.isEmpty() || !folders.isEmpty()) {
        SystemPlayerViewController::closeIfShown();
        // Nobody sees a film behind them; music goes on.
        PlaybackViewController* player = playbackScreen();
        if (player && !player->session().isAudioOnly()) player->session().setPaused(true);
        const auto open = [this, pictures, folders](const FolderPass& pass) {
            pictures.isEmpty() ? openFolder(folders.first(), pass) : PhotoViewController::present(pictures, 0, pass);
        };
        FolderDoor::openAll(pictures.isEmpty() ? QStringList{folders.first()} : pictures, {}, open);
    }
}

void Application::openFolder(const QString& path, const FolderPass& pass) {
    if (playbackScreen() && isPlaybackInFront) playbackScreen()->showPlaylist();
    for (OverlayLayer* layer : OverlayLayer::layersIn(window())) {
        auto* above = qobject_cast<PresentationLayer*>(layer);
        if (above && above->isFullScreen()) above->dismiss({});  // a sheet may hold what somebody has typed
    }
    if (!isWorking(window())) rootController()->menuViewController()->open("Sources");
    if (path != LibraryFiles::libraryFolder())
        rootController()->panesController()->panes().last()->push(new LibraryFolderViewController(path, pass));
}
