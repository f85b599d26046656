#pragma once

#include <QtGlobal>
#include <functional>

// Calls from other threads to the main thread. They run in the order in which they were made.
//
// An owner stands for whoever the calls are meant for, usually a screen; any address will do. When it closes, it
// releases its calls: those that haven't begun are dropped, and whoever waits for one goes on at once. All calls are
// released when the application quits, so no thread ever waits for a main thread that is gone.
namespace MainThread {

bool isCurrent();

// For what only the main thread may do, such as touching a screen: another one ends a test build at once.
inline void assertCurrent() {
    Q_ASSERT_X(isCurrent(), "MainThread", "called by another thread");
}

// Whether this thread may wait for a disk or a server. The main thread may not: the screen would stand still.
bool mayWait();
// What a test calls itself is forgiven, unlike what comes of its taps.
inline bool isForgiven = false;

// For whoever waits, with its name: on the main thread, that ends a test build at once.
inline void assertMayWait(const char* who) {
    Q_ASSERT_X(mayWait(), who, "the main thread waits for a disk or a server");
}

// Runs the call later, also when already on the main thread.
void post(const void* owner, std::function<void()> call);

// Returns when the call has run, or false when it was released instead. Runs it at once on the main thread itself.
bool callAndWait(const void* owner, std::function<void()> call);

// Main thread only.
void release(const void* owner);

// From now on all calls are dropped. The application calls it once, after its event loop has ended.
void shutDown();

// Runs what is waiting now; for a main thread that itself has to wait for another thread.
void runPending();

}  // namespace MainThread
