// The engine's thread and what everybody may know of it.
#pragma once
#include <atomic>
#include <functional>
#include <string>
#include <vector>

// Starts the engine thread for the life of the process. It waits idle for commands.
void start_engine(std::vector<std::string> arguments);
// Ends it: stops what plays and waits for the thread, at most `milliseconds`. False when it didn't make it.
bool stop_engine(int milliseconds = 2000);

// The body of the engine: parses the arguments, plays the files among them and, with "-idle", waits for commands.
int tovarin_main(const std::vector<std::string>& arguments);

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

// Stops what plays, from any thread: clears the abort flag and queues "stop".
void CorePlayerStop();
void CorePlayerSetSpeed(float speed);

// Published by the engine while it plays.
extern std::atomic<bool> CorePlayerAudioOnly;
extern std::atomic<bool> CorePlayerSeekable;
extern std::atomic<double> CorePlayerFileLength;    // seconds, 0 when not known
extern std::atomic<double> CorePlayerPlayingTime;   // seconds
extern std::atomic<unsigned> CorePlayerLoadSerial;  // the load record the engine works on
extern std::atomic<float> CorePlayerBalance;        // -1 left to 1 right
