// While it lives, the engine's time is the test's: it stands, goes at any pace, or jumps. So nobody waits for real
// seconds, and a busy machine makes no server silent and no picture late. There is one at a time.
//
//   turned_clock clock;
//   clock.turn(10s);
#pragma once
#include <mutex>

#include "engine/base/engine_time.h"

class turned_clock {
  public:
    explicit turned_clock(double pace = 0) {
        run(pace);
        engine_time_source = now;
    }
    ~turned_clock() { run(1); }  // its time goes on from there: none may ever go back
    turned_clock(const turned_clock&) = delete;

    void run(double pace) {
        const std::lock_guard lock(mutex_);
        reached_ = now_locked();
        since_ = engine_time::now();
        pace_ = pace;
    }
    void turn(engine_time::duration by) {
        const std::lock_guard lock(mutex_);
        reached_ += by;
    }

  private:
    static engine_time::time_point now() {
        const std::lock_guard lock(mutex_);
        return now_locked();
    }
    static engine_time::time_point now_locked() {
        const std::chrono::duration<double> real = engine_time::now() - since_;
        return reached_ + std::chrono::duration_cast<engine_time::duration>(real * pace_);
    }

    static inline std::mutex mutex_;
    static inline engine_time::time_point since_ = engine_time::now(), reached_ = since_;
    static inline double pace_ = 1;
};
