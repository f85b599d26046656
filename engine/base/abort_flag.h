// Ending every wait of the engine at once. Any thread.
#pragma once
#include <functional>
#include <memory>

#include "engine/base/cancel_token.h"

// The abort flag. While it is false every wait ends: reads, connects, prefill, searches, questions. Only a stop clears
// it, and the engine sets it again when it takes the next load.
bool may_wait();
void abort_engine_waits();                   // clears it and wakes everybody who waits through wait_unless_aborted()
void allow_engine_waits();                   // sets it again
bool wait_unless_aborted(int milliseconds);  // sleeps; false at once when the flag is or becomes false

// The flag as a token, for the streams of what the engine plays.
const std::shared_ptr<cancel_token>& engine_abort_token();

// For waits that sleep on something of their own: `wake` is called, on the clearing thread, when the flag is cleared.
struct abort_listener : cancel_token::listener {
    explicit abort_listener(std::function<void()> wake) : listener(*engine_abort_token(), std::move(wake)) {}
};
