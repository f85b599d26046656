/*
 * Takes the calls that the engine makes to its application and keeps them in one shared record,
 * guarded by one mutex. What changes the record goes through record(), which also wakes whoever
 * sleeps in wait_for_bridge(). Questions from the engine are answered with values that were put in
 * the same record beforehand.
 */
#include "tests/support/engine_bridge.h"

#include <chrono>
#include <condition_variable>

#include "engine/subtitles/markup.h"
#include "engine/subtitles/subtitles.h"

std::function<void(const shown_picture& picture)> picture_listener;

namespace {

// The plain std::condition_variable works only with std::mutex, and this mutex is recursive.
std::condition_variable_any changed;

template <class Use>
void record(Use use) {
    with_bridge(use);
    // By now the lock is released, so a woken waiter can take it at once.
    changed.notify_all();
}

void add_track(char kind, int id, const char* name) {
    record([&](engine_bridge& bridge) { bridge.tracks.push_back({kind, id, name ? name : ""}); });
}

}  // namespace

std::recursive_mutex& bridge_mutex() {
    // Recursive, because `when_loaded` and `picture_listener` run with the lock held and may use
    // the bridge again on that thread.
    static std::recursive_mutex mutex;
    return mutex;
}

// Takes no lock itself: the caller must hold bridge_mutex() for as long as it uses the reference.
engine_bridge& locked_bridge_record() {
    static engine_bridge bridge;
    return bridge;
}

bool wait_for_bridge(int milliseconds, const std::function<bool(const engine_bridge&)>& done) {
    std::unique_lock lock(bridge_mutex());
    // `done` is checked under the lock before any sleep, so a condition that already holds returns
    // at once. Sleeping gives up one level of the lock only; a caller inside with_bridge() would
    // keep other threads from recording.
    return changed.wait_for(lock, std::chrono::milliseconds(milliseconds),
                            [&] { return done(locked_bridge_record()); });
}

void tell_player(player_notice notice, unsigned serial, const Failure& failure) {
    record([&](engine_bridge& bridge) {
        bridge.notices.push_back({notice, serial, failure.text()});
        // The notice is already in the record when this runs, and the engine's call doesn't return
        // until it has finished.
        if (notice == player_notice::MovieLoadedDone && bridge.when_loaded) bridge.when_loaded();
    });
}

bool takePlaylist(const std::vector<playlist_entry>&, const Failure&) {
    return false;
}

void addVideoTrack(int id, const char* name) {
    add_track('v', id, name);
}
void addAudioTrack(int id, const char* name) {
    add_track('a', id, name);
}
void addSubTrack(int id, const char* name) {
    add_track('s', id, name);
}
void addTextSubTrack(int id, const char* path) {
    add_track('t', id, path);
}
void videoTrackSelected(int id) {
    record([&](engine_bridge& bridge) { bridge.selected_video = id; });
}
void audioTrackSelected(int id) {
    record([&](engine_bridge& bridge) { bridge.selected_audio = id; });
}
void subtitleTrackSelected(int id) {
    record([&](engine_bridge& bridge) { bridge.selected_sub = id; });
}

void show_film_picture(std::shared_ptr<const shown_picture> picture) {
    record([&](engine_bridge& bridge) {
        if (picture_listener) picture_listener(*picture);
        // Only the first picture finds the count at 0 and sets `first_pts`.
        if (!bridge.pictures_shown++) bridge.first_pts = picture->pts;
        bridge.last_pts = picture->pts;
        // The move comes last, since it empties the pointer that the lines above read.
        if (bridge.keep_pictures) bridge.pictures.push_back(std::move(picture));
    });
}
void subtitles_changed() {
    std::string text;
    // Texts "A" and "B" become "A|B".
    for (const ass_event_t& event : visible_subtitles()) text += (text.empty() ? "" : "|") + ass_plain_text(event.Text);
    record([&](engine_bridge& bridge) { bridge.subtitles.emplace_back(bridge.last_pts, text); });
}
void subtitles_gone() {
    record([](engine_bridge& bridge) { bridge.subtitles.emplace_back(bridge.last_pts, ""); });
}
int view_size(int which) {
    return which ? 1024 : 768;
}
int GetDevcieLandscapeWidth() {
    return 1024;
}

void tell_prefill(double percent) {
    record([&](engine_bridge& bridge) { bridge.cache_percent = percent; });
}
void position_moved() {
    record([](engine_bridge& bridge) { bridge.slider_updates++; });
}

bool ask_for_repair() {
    // Nothing changes here, so no waiter needs waking.
    return with_bridge([](engine_bridge& bridge) { return bridge.repair; });
}

void rememberFile(const std::string& key, const found_tracks& found) {
    record([&](engine_bridge& bridge) { bridge.files[key] = found; });
}

bool serverCredentials(const std::string&, const std::string&, std::string& user, std::string& password) {
    return with_bridge([&](engine_bridge& bridge) {
        user = bridge.user;
        password = bridge.password;
        // The user name alone decides; an empty password still counts as an answer.
        return !user.empty();
    });
}

std::vector<std::string> cookiesFor(const std::string& url, const std::string& opener) {
    std::vector<std::string> cookies;
    record([&](engine_bridge& bridge) {
        // Counted before the check, so requests that get no cookies count too.
        bridge.connections++;
        if (!opener.empty() && url.find(bridge.cookies_for) != url.npos) cookies = bridge.cookies;
    });
    return cookies;
}
