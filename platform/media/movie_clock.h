#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>

// The place in a movie, in seconds. It runs by itself, and is set right by what is heard.
class MovieClock {
  public:
    double position() const { return std::min(base_ + (running_ ? elapsed() * speed_ : 0), limit_); }
    double speed() const { return speed_; }
    bool isRunning() const { return running_; }

    void set(double position) {
        base_ = position;
        since_ = Clock::now();
    }
    void run(bool running, double speed) {
        set(position());
        running_ = running;
        speed_ = speed;
    }
    // Small differences are closed gently, or pictures would come unevenly.
    void follow(double heard) {
        const double own = position();
        set(std::abs(heard - own) > 0.02 ? heard : own + (heard - own) / 4);
    }
    // It stands still there, when the sound runs dry.
    void setLimit(double limit = INFINITY) {
        set(position());
        limit_ = limit;
    }

  private:
    using Clock = std::chrono::steady_clock;
    double elapsed() const { return std::chrono::duration<double>(Clock::now() - since_).count(); }

    double base_ = 0, speed_ = 1, limit_ = INFINITY;
    Clock::time_point since_;
    bool running_ = false;
};
