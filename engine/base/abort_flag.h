// Ending every wait of the engine at once. Any thread.
#pragma once
#include <functional>

// The abort flag. While it is false every wait ends: reads, connects, prefill, searches, questions. Only a stop clears
// it, and the engine sets it again when it takes the next load.
bool ContinueCacheLoop();
void abort_engine_waits();                   // clears it and wakes everybody who waits through wait_unless_aborted()
void allow_engine_waits();                   // sets it again
bool wait_unless_aborted(int milliseconds);  // sleeps; false at once when the flag is or becomes false

// For waits that sleep on something of their own: `wake` is called, on the clearing thread, when the flag is cleared.
class abort_listener {
  public:
    explicit abort_listener(std::function<void()> wake);
    ~abort_listener();  // `wake` is not called any more
    abort_listener(const abort_listener&) = delete;

  private:
    std::function<void()> wake_;
    friend void abort_engine_waits();
};
