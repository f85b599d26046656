// A stand-in for the application: keeps what the engine tells the screen. Its functions may be called on any thread.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/player_bridge.h"

struct engine_bridge {
    struct notice {
        player_notice kind;
        unsigned serial;
        std::string text;
    };
    struct track {
        char kind;  // 'v', 'a', 's', 't' (a text file)
        int id;
        std::string name;
    };
    std::vector<notice> notices;
    std::function<void()> when_loaded;  // for commands that must come before the film begins
    std::vector<track> tracks;
    int selected_video = -1, selected_audio = -1, selected_sub = -1;
    std::vector<std::shared_ptr<const shown_picture>> pictures;  // only while `keep_pictures`
    int pictures_shown = 0;
    double first_pts = -1, last_pts = -1;
    bool keep_pictures = false;
    std::vector<std::pair<double, std::string>> subtitles;  // the last picture's time, and all that is visible then
    int slider_updates = 0;
    double cache_percent = 0;
    bool repair = true;                         // the answer to ask_for_repair
    std::map<std::string, found_tracks> files;  // by per-file key
    std::string user, password;
    std::vector<std::string> cookies;  // for films that were opened somewhere
    std::string cookies_for;           // only addresses with this in them see those
    int connections = 0;               // for which it has been asked for cookies
};

// Called for every picture, on the thread that shows it, while nobody else touches the record.
extern std::function<void(const shown_picture& picture)> picture_listener;

// Runs `use` with the record while nobody else touches it, and returns what it returns.
engine_bridge& locked_bridge_record();
std::recursive_mutex& bridge_mutex();
template <class Use>
auto with_bridge(Use use) {
    std::lock_guard lock(bridge_mutex());
    return use(locked_bridge_record());
}
inline void reset_bridge() {
    with_bridge([](engine_bridge& bridge) { bridge = engine_bridge(); });
}
// Waits until `done` says so, at most that long. What it returned last.
bool wait_for_bridge(int milliseconds, const std::function<bool(const engine_bridge&)>& done);
