// Reads ahead on a thread of its own, into a ring that also keeps some of what was read for short jumps back. Whoever
// looks at another place and comes back, as for an index at the end, finds what was there before.
//
// The thread owns the backend's stream, its reader never touches it. So a reader that is told to stop goes at once,
// whatever the backend is waiting for; the thread ends when the backend lets it. Likewise a server that has gone
// silent: the thread keeps trying while the reader has something left, and only a reader with nothing gives up.
#pragma once
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

#include "engine/base/cancel_token.h"
#include "engine/base/engine_time.h"
#include "engine/stream/stream.h"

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
    void resize(int64_t size, int64_t seek_limit);
    bool is_ready(int64_t bytes);
    int64_t position();
    void stop_keeping();
    void leave();

    // See stream_glance.
    enum class glance { none, begun, away, unanswered };
    void set_glance(glance state);
    glance glance_state();

  private:
    using clock = engine_time;

    // What the reader asks of the thread. Both hold it, as either may go first.
    struct request {
        enum request_kind { seek, resize, control } kind;
        int64_t value = 0;  // position or size
        int command = 0;
        alignas(8) char argument[sizeof(stream_lang_req)] = {};
        bool begun = false, done = false;
        int result = 0;
    };

    void run(bool open);
    void serve(std::unique_lock<std::mutex>& lock);
    bool may_come_back() const;
    void read_ahead(std::unique_lock<std::mutex>& lock);
    int64_t room() const;   // bytes that may be read ahead now
    int64_t chunk() const;  // worth reading at once
    void change_size(int64_t size);
    bool move_source(std::unique_lock<std::mutex>& lock, int64_t position);
    bool comes_faster_than(int64_t rate) const;
    int ask(std::unique_lock<std::mutex>& lock, const std::shared_ptr<request>& question);
    template <class Done>
    bool wait(std::unique_lock<std::mutex>& lock, Done done);  // false when aborted
    template <class Done>
    bool wait_for_source(std::unique_lock<std::mutex>& lock, Done done);  // also false after too long a silence
    bool may_jump_to(int64_t position);
    bool was_at(int64_t position) const {  // and has kept what it found there
        return elsewhere_.ring && position >= elsewhere_.begin && position <= elsewhere_.end;
    }
    clock::duration silence() const;
    clock::duration patience() const { return state_ == opening ? longest_opening : longest_silence; }
    bool is_lost() const { return remote_ && silence() >= patience(); }
    failure_t loss() const { return error_.empty() ? failure_code::server_silent : error_; }

    std::mutex mutex_;
    std::condition_variable for_reader_, for_thread_;
    stream_ptr backend_;
    const std::shared_ptr<cancel_token> cancel_;
    const bool remote_;                          // a pipe may be silent for as long as it likes
    std::optional<clock::time_point> asked_at_;  // since then the backend owes an answer
    clock::time_point heard_at_;                 // when it last gave something
    clock::duration waited_{};                   // by the reader since then, wherever it went
    clock::time_point loss_told_at_;
    glance glance_ = glance::none;
    int64_t glance_from_ = 0;  // so far the source had come when the reader jumped ahead
    bool refused_ = false;     // the reader believes to be where nobody has gone

    int64_t size_;
    struct stretch {
        std::unique_ptr<uint8_t[]> ring;  // byte n of the stream is at n modulo size_; takes memory as it fills
        int64_t begin = 0, end = 0;
        int64_t length() const { return end - begin; }
    };
    stretch here_, elsewhere_;
    int64_t position_ = 0;
    int64_t received_ = 0;
    clock::duration receiving_{};
    int64_t seek_limit_ = 0;
    bool ended_ = false, end_told_ = false;  // nothing came behind that; the reader knows
    clock::time_point ended_at_;
    bool has_met_end_ = false;  // of the source; more has come since if it has grown
    std::optional<clock::time_point> grown_at_;
    failure_t error_;
    clock::time_point last_notice_;
    int64_t end_pos_ = 0;
    std::shared_ptr<request> request_;
    enum { opening, opened, failed } state_ = opening;
    int file_format_ = 0;
    bool leaving_ = false, finished_ = false;

    cancel_token::listener cancel_listener_;
};

// While it lives, whatever the reader jumps ahead for is nice to have, like a film's length, and not worth keeping the
// film waiting: when a server doesn't answer within a few seconds, there seems to be nothing there.
class stream_glance {
  public:
    explicit stream_glance(const stream_t& stream) : cache_(stream.cache.get()) {
        if (cache_) cache_->set_glance(stream_cache::glance::begun);
    }
    ~stream_glance() {
        if (cache_) cache_->set_glance(stream_cache::glance::none);
    }
    stream_glance(const stream_glance&) = delete;
    bool went_unanswered() const { return cache_ && cache_->glance_state() == stream_cache::glance::unanswered; }

  private:
    stream_cache* const cache_;
};
