#include "app/playback/engine_bridge.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>

#include "app/data/file_settings_record.h"
#include "engine/control/engine.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"
#include "platform/net/web_cookies.h"
#include "platform/ui/layers/alert.h"

namespace {

EngineListener* current = nullptr;  // main thread only
const char owner = 0;               // its address stands for the screen's calls

std::atomic<int> screenWidth = 1024, screenHeight = 768;

// The newest picture on its way to the screen. A busy screen misses pictures; it never holds the engine up.
struct {
    std::mutex mutex;
    std::shared_ptr<const shown_picture> picture;
    unsigned serial = 0;
    bool posted = false;
} mailbox;

// Everything reported belongs to the load that the engine works on at that moment.
void tell(unsigned serial, std::function<void(EngineListener&)> call) {
    MainThread::post(&owner, [serial, call = std::move(call)] {
        if (current && current->loadSerial() == serial) call(*current);
    });
}

void tell(std::function<void(EngineListener&)> call) {
    tell(engine_load, std::move(call));
}

QString text(const char* utf8) {
    return QString::fromUtf8(utf8);  // empty for null
}

void deliverPicture() {
    std::shared_ptr<const shown_picture> picture;
    unsigned serial;
    {
        const std::lock_guard lock(mailbox.mutex);
        picture = std::move(mailbox.picture);
        serial = mailbox.serial;
        mailbox.posted = false;
    }
    if (picture && current && current->loadSerial() == serial) current->showPicture(std::move(picture));
}

enum class RepairAnswer { none, repair, leave };
std::atomic<RepairAnswer> repairAnswer = RepairAnswer::none;

struct {
    std::mutex mutex;
    EngineBridge::Login login;
} server;

}  // namespace

void EngineBridge::setListener(EngineListener* listener) {
    MainThread::release(&owner);
    if (!listener) answerRepairQuestion(true);
    const std::lock_guard lock(mailbox.mutex);
    mailbox.picture = nullptr;
    mailbox.posted = false;
    current = listener;
}

EngineListener* EngineBridge::listener() {
    return current;
}

void EngineBridge::answerRepairQuestion(bool repair) {
    repairAnswer = repair ? RepairAnswer::repair : RepairAnswer::leave;
}

void EngineBridge::setScreenSize(QSize pixels) {
    screenWidth = pixels.width();
    screenHeight = pixels.height();
}

void EngineBridge::setLogin(const Login& login) {
    const std::lock_guard lock(server.mutex);
    server.login = login;
}

void tell_player(player_notice notice, unsigned serial, const Failure& failure) {
    tell(serial, [notice, failure](EngineListener& listener) {
        switch (notice) {
            case player_notice::MovieLoadedDone:
                return listener.engineLoaded();
            case player_notice::MoviePlayedDone:
                return listener.engineEnded();
            case player_notice::MoviePlayError:
                return listener.engineFailed(failure);
            case player_notice::SubLoadedSuccessful:
                return listener.engineAddedSubtitles();
        }
    });
}

bool takePlaylist(const std::vector<playlist_entry>& entries, const Failure& missing) {
    QList<ListedItem> items;
    for (const playlist_entry& entry : entries) {
        // A file's other names are guesses; the one that is there is known by its own.
        std::vector<std::string> places = entry.places;
        const auto there =
            std::ranges::find_if(places, [](const std::string& place) { return access(place.c_str(), F_OK) == 0; });
        if (there != places.end()) places = {*there};
        const QString url = Paths::isLocal(QString::fromStdString(places[0]))
                                ? DiskNames::pathAsText(QByteArray::fromStdString(places[0]))
                                : QString::fromStdString(places[0]);
        items.append({QString::fromStdString(entry.title), url, {places.begin() + 1, places.end()}});
    }
    tell([items, missing](EngineListener& listener) {
        listener.playlistFound(items);
        if (!missing.empty()) showNotice(localized(missing), "close");
    });
    return true;
}

void addVideoTrack(int id, const char* name) {
    tell([id, name = text(name)](EngineListener& listener) { listener.addVideoTrack(id, name); });
}

void addAudioTrack(int id, const char* name) {
    tell([id, name = text(name)](EngineListener& listener) { listener.addAudioTrack(id, name); });
}

void addSubTrack(int id, const char* name) {
    tell([id, name = text(name)](EngineListener& listener) { listener.addSubTrack(id, name); });
}

void addTextSubTrack(int id, const char* path) {
    tell([id, path = text(path)](EngineListener& listener) { listener.addTextSubTrack(id, path); });
}

void videoTrackSelected(int id) {
    tell([id](EngineListener& listener) { listener.videoTrackSelected(id); });
}

void audioTrackSelected(int id) {
    tell([id](EngineListener& listener) { listener.audioTrackSelected(id); });
}

void subtitleTrackSelected(int id) {
    tell([id](EngineListener& listener) { listener.subtitleTrackSelected(id); });
}

void show_film_picture(std::shared_ptr<const shown_picture> picture) {
    const std::lock_guard lock(mailbox.mutex);
    mailbox.picture = std::move(picture);
    mailbox.serial = engine_load;
    if (mailbox.posted) return;
    mailbox.posted = true;
    MainThread::post(&owner, deliverPicture);
}

void subtitles_changed() {
    tell([events = visible_subtitles()](EngineListener& listener) { listener.showSubtitles(events); });
}

void subtitles_gone() {
    tell([](EngineListener& listener) { listener.showSubtitles({}); });
}

int view_size(int which) {
    return which >= 1 ? screenWidth : screenHeight;
}

int GetDevcieLandscapeWidth() {
    return 1024;
}

void tell_prefill(double percent) {
    // Playback starts when the cache is half full, which is all of what the user waits for.
    tell([percent](EngineListener& listener) { listener.showCacheStatus(std::min(2 * percent, 100.0)); });
}

void position_moved() {
    tell([](EngineListener& listener) { listener.engineMoved(); });
}

bool ask_for_repair() {
    repairAnswer = RepairAnswer::none;
    const unsigned serial = engine_load;
    const bool asked = MainThread::callAndWait(&owner, [serial] {
        if (current && current->loadSerial() == serial)
            current->askForRepair();
        else
            repairAnswer = RepairAnswer::repair;
    });
    if (!asked) return true;
    while (repairAnswer == RepairAnswer::none && wait_unless_aborted(50)) {
    }
    return repairAnswer != RepairAnswer::leave;
}

void rememberFile(const std::string& key, const found_tracks& found) {
    FileSettingsRecord::remember(QString::fromStdString(key), QString::fromStdString(found.video),
                                 QString::fromStdString(found.audio), {found.width, found.height});
}

bool serverCredentials(const std::string& scheme, const std::string& host, std::string& user, std::string& password) {
    const std::lock_guard lock(server.mutex);
    const EngineBridge::Login& login = server.login;
    if (login.user.isEmpty() || login.scheme != QString::fromStdString(scheme) ||
        login.host.compare(QString::fromStdString(host), Qt::CaseInsensitive) != 0)
        return false;
    user = login.user.toStdString();
    password = login.password.toStdString();
    return true;
}

std::vector<std::string> cookiesFor(const std::string& url, const std::string& opener) {
    std::vector<std::string> cookies;
    const auto parsed = [](const std::string& address) { return QUrl(QString::fromStdString(address)); };
    for (const QByteArray& cookie : WebCookies::shownTo(parsed(url), parsed(opener)))
        cookies.push_back(cookie.toStdString());
    return cookies;
}
