#pragma once

#include <chrono>
#include <optional>

// How long somebody waits for a server: later and later, so that neither the server nor a battery suffers while it
// stays away for a night, and for a day at most. A new one begins as soon as the server gives something.
class Patience {
  public:
    // After an attempt in vain: until the next one. Nothing when the day is over.
    std::optional<std::chrono::milliseconds> nextPause();
    void hurry() { pause_ = {}; }  // the server may be in reach again

  private:
    std::chrono::milliseconds pause_{}, waited_{};
};
