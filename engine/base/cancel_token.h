// Ends the waits of whoever holds it: a stream's reads and connects, or all of the engine's. Any thread.
#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <set>

class cancel_token {
  public:
    bool cancelled() const { return cancelled_.load(std::memory_order_relaxed); }
    void cancel();
    void reset() { cancelled_ = false; }

    // For waits that sleep on something of their own: `wake` is called on the cancelling thread.
    class listener {
      public:
        listener(cancel_token& token, std::function<void()> wake);  // the token must outlive it
        ~listener();                                                // `wake` is not called any more
        listener(const listener&) = delete;

      private:
        friend cancel_token;
        cancel_token& token_;
        std::function<void()> wake_;
    };

  private:
    std::atomic<bool> cancelled_ = false;
    std::mutex mutex_;
    std::set<const listener*> listeners_;
};
