// Reads ahead on a thread of its own, into a ring that also keeps some of what was read for short jumps back. Whoever
// looks at another place and comes back, as for an index at the end, finds what was there before.
//
// The thread owns the backend's stream, its reader never touches it. So a reader that is told to stop goes at once,
// whatever the backend is waiting for; the thread ends when the backend lets it. Likewise a server that has gone
// silent: only a reader with nothing left gives up.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "engine/base/cancel_token.h"
#include "engine/base/engine_time.h"
#include "engine/stream/stream.h"

class stream_glance;

class stream_cache {
  public:
    // That a server is allowed, and one whose disks may have to wake up first.
    static constexpr std::chrono::milliseconds longest_silence{25'000}, longest_opening{50'000};

    // Bytes a second, as seen of servers lately; 0 before there was much.
    static inline std::atomic<int64_t> link_speed = 0;

    // With `open`, the backend's open operation runs first, on the new thread.
    static std::shared_ptr<stream_cache> start(stream_ptr backend, int64_t size, bool open);
    explicit stream_cache(stream_ptr backend, int64_t size);

    // For the reader's thread.
    bool wait_until_open(stream_t& reader, int& file_format);  // describes the backend in `reader`
    // Waits until so many bytes are there, or enough of a film that needs `rate` bytes a second, when they come faster
    // than that. False when it failed or was aborted.
    bool prefill(int64_t min, int64_t rate = 0);
    int read(stream_t& reader, uint8_t* destination, int size);
    bool seek(stream_t& reader, int64_t position);
    int control(int command, void* argument);
    bool begins_anew();  // as in backends.h
    void resize(int64_t size, int64_t seek_limit);
    bool is_ready(int64_t bytes);
    int64_t position();
    void stop_keeping();
    void leave();

  private:
    friend stream_glance;
    using clock = engine_time;
    using lock_t = std::unique_lock<std::mutex>;

    // What there is behind the bytes that have come.
    enum class supply {
        opening,  // nobody knows yet
        flowing,  // more, as far as anybody knows
        ended,    // nothing, and error_ says why unless it is the file's end
        lost      // a server that has owed an answer for 25 s, wherever the reader went meanwhile
    };
    // What has ended flows again when the reader goes elsewhere, or still wants more half a second later, since files
    // grow. What is lost does so when an answer comes after all, or when the reader still wants something ten seconds
    // later: then the server has another 25.

    // What the reader asks of the thread. Both hold it, as either may go first.
    struct request {
        std::function<int(lock_t& lock)> answer;
        int result = 0;
        bool done = false;
    };

    struct stretch {
        std::unique_ptr<uint8_t[]> ring;  // byte n of the stream is at n modulo size_; takes memory as it fills
        int64_t begin = 0, end = 0;
        int64_t length() const { return end - begin; }
        bool holds(int64_t position) const { return ring && position >= begin && position <= end; }
    };

    void change_supply(supply state);
    void go_to(int64_t position);
    bool has_ended() const { return supply_ == supply::ended || supply_ == supply::lost; }
    bool is_remote() const { return backend_->info && backend_->info->remote; }
    clock::duration silence() const { return asked_at_ ? engine_now() - *asked_at_ : clock::duration::zero(); }

    // The thread's.
    void run();
    void open_backend(lock_t& lock);
    void read_ahead(lock_t& lock);
    void measure(int64_t bytes, clock::duration time);
    int64_t room() const;   // bytes that may be read ahead now
    int64_t chunk() const;  // worth reading at once
    void change_size(int64_t size);

    // The reader's.
    std::shared_ptr<request> call_thread(lock_t& lock, decltype(request::answer) answer);
    int ask(lock_t& lock, decltype(request::answer) answer);
    template <class Done>
    bool wait_for_source(lock_t& lock, Done done);  // false when aborted, or out of patience
    clock::duration patience() const;
    bool move_to(lock_t& lock, stream_t& reader, int64_t position);
    void look_again();
    bool is_out_of_reach(int64_t position);

    std::mutex mutex_;
    std::condition_variable for_reader_, for_thread_;
    stream_ptr backend_;
    const std::shared_ptr<cancel_token> cancel_;
    std::shared_ptr<request> request_;  // until the thread takes it

    int64_t size_;
    stretch here_, elsewhere_;  // where the reader is, and where it was before
    int64_t position_ = 0;      // the reader's; nowhere when it believes to be where nobody has gone
    int64_t seek_limit_ = 0;
    stream_glance* glance_ = nullptr;

    supply supply_ = supply::flowing;
    clock::time_point since_;  // it is in that state
    Failure error_;
    std::optional<clock::time_point> asked_at_;  // since then the backend owes an answer
    int64_t end_pos_ = 0;
    clock::time_point grown_at_, last_notice_;
    int file_format_ = 0;
    struct {
        int64_t bytes = 0;
        clock::duration time{};
    } lately_;  // received

    cancel_token::listener cancel_listener_;
};

// While it lives, whatever the reader jumps ahead for is nice to have, like a film's length, and not worth keeping the
// film waiting: when a server doesn't answer within a few seconds, there seems to be nothing there.
class stream_glance {
  public:
    explicit stream_glance(const stream_t& stream) : cache_(stream.cache.get()) {
        if (cache_ && cache_->is_remote()) cache_->glance_ = this;
    }
    ~stream_glance() {
        if (cache_) cache_->glance_ = nullptr;
    }
    stream_glance(const stream_glance&) = delete;
    bool went_unanswered() const { return is_unanswered_; }

  private:
    friend stream_cache;
    stream_cache* const cache_;
    int64_t from_ = INT64_MAX;  // so far the source had come when the reader jumped ahead
    bool is_unanswered_ = false;
};
