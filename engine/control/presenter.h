// Shows decoded pictures and subtitles when their time has come, on a thread of its own: neither the sound nor a
// picture that takes long to decode makes the next one late. It keeps the clock of what plays, which follows the sound.
//
// The engine thread fills it; the screen gets the pictures through show_film_picture().
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>

#include "engine/base/engine_time.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/osd/osd_planes.h"

class presenter {
  public:
    // A lone presenter shows what it gets at once, without a clock and without a thread.
    void start(bool at_once, double position, double speed);
    void stop();  // when it returns, no picture of the file will be shown any more
    ~presenter() { stop(); }

    // Forgets the waiting pictures (after a seek). The clock stands at `position`, and the next picture is shown as
    // soon as it comes.
    void restart(double position);
    // The clock goes, but not beyond `end`, or stands. It stands after a restart.
    void run(bool running, double end = never);
    void set_speed(double speed);                // of a clock that follows nothing
    void follow(double position, double speed);  // what is heard now: drifts there, jumps when it is far away
    double position() const;

    bool has_room() const;
    bool empty() const;  // and nothing is being shown
    // Null: a picture that went elsewhere. `layer` is drawn into a copy of it when it is shown.
    void add(std::shared_ptr<const shown_picture> picture, double position, osd_layer layer = nullptr);
    // At once, without a clock: after a restart, while the first one is on its way.
    void show_meanwhile(std::shared_ptr<const shown_picture> picture);
    // Others are there, or their delay has changed. Asks anew for the layers of the picture on the screen, which is
    // shown again in a pause, and of those that wait.
    void refresh_subtitles(const std::function<osd_layer(const shown_picture&)>& layer_for);

  private:
    static constexpr double never = std::numeric_limits<double>::infinity();
    struct waiting_picture {
        std::shared_ptr<const shown_picture> picture;
        double position = 0;
        osd_layer layer;
    };

    void set_clock(double position, double speed);  // jumps there
    void show_pictures(std::stop_token stop);
    double position_at(engine_time::time_point time) const;
    engine_time::time_point due(double position) const;
    double subtitle_position(engine_time::time_point time);

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<waiting_picture> waiting_;
    waiting_picture shown_;
    bool show_again_ = false;
    bool at_once_ = false, running_ = false, first_ = true, showing_ = false;
    double base_ = 0, speed_ = 1;  // position at base_time_
    double end_ = never;
    engine_time::time_point base_time_, run_since_;
    double subtitles_at_ = 0;  // the position that they were last looked up for
    unsigned changes_ = 0;     // whatever may alter what is due next
    std::jthread thread_;
};
