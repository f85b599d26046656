/*
 * Maps the sound given to the device onto positions in the file through a queue of linear pieces:
 * writing adds a piece or nudges the last, and asking what is heard drops those already played.
 */
#include "engine/control/sound_clock.h"

#include <cmath>

void sound_clock::write(double seconds, double position, double speed) {
    // Time stamps are coarse in many files: small differences aren't gaps, and only their mean counts.
    const double difference = position - written();
    if (pieces_.empty() || speed != pieces_.back().speed || std::abs(difference) > 0.08)
        pieces_.push_back({written_, position, speed});
    else
        pieces_.back().position += 0.02 * difference;
    written_ += seconds;
}

double sound_clock::written() const {
    if (pieces_.empty()) return 0;
    const piece& last = pieces_.back();
    return last.position + (written_ - last.start) * last.speed;
}

double sound_clock::heard(double delay) {
    if (pieces_.empty()) return 0;
    const double now = written_ - delay;
    while (pieces_.size() > 1 && pieces_[1].start <= now) pieces_.pop_front();
    return pieces_[0].position + (now - pieces_[0].start) * pieces_[0].speed;
}

// Works on a copy, so nothing is lost by asking: with one piece from position 0 at speed 2 and 10
// seconds written, taking back 3 gives 14.
double sound_clock::before(double seconds) const {
    sound_clock shorter = *this;
    shorter.take_back(seconds);
    return shorter.written();
}

void sound_clock::take_back(double seconds) {
    written_ -= seconds;
    while (pieces_.size() > 1 && pieces_.back().start >= written_) pieces_.pop_back();
}
