// Tells which moment of the file is being heard. Samples wait in the sound device for a while, and meanwhile speed,
// gaps and seeks change how its time and the file's belong together; so each change is remembered until it has been
// heard.
#pragma once
#include <deque>

class sound_clock {
  public:
    void reset() { *this = {}; }
    // `seconds` of sound go to the device. They begin at `position` in the file and run at `speed`.
    void write(double seconds, double position, double speed);
    bool started() const { return !pieces_.empty(); }
    double written() const;  // position behind everything written
    // Position and speed of what is heard while `delay` seconds still wait in the device.
    double heard(double delay);
    // Position behind which `seconds` of what was written follow.
    double before(double seconds) const;
    void take_back(double seconds);  // the last ones won't be heard after all
    double speed() const { return pieces_.empty() ? 1 : pieces_.front().speed; }

  private:
    struct piece {
        double start;  // in seconds of sound written
        double position, speed;
    };
    std::deque<piece> pieces_;
    double written_ = 0;
};
