#include "engine/stream/cache.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/stream/avformat_input.h"
#include "engine/stream/backends.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/source.h"

namespace {

using namespace std::chrono_literals;

constexpr int64_t min_size = 256 << 10;
constexpr int64_t max_size = int64_t(1) << 30;
constexpr auto live_prefill = 1500ms;
constexpr auto stalled_prefill = 1500ms;
constexpr auto notice_interval = 500us;
constexpr int64_t enough_to_tell = 1 << 20;
constexpr auto old_end = 500ms;         // after which a file may have grown
constexpr auto longest_leap = 5s;       // between two pieces of a recording
constexpr int ahead_of_start = 3;       // seconds of film
constexpr int glances_in_patience = 8;  // a glance and the silence after it still make less than half a minute
constexpr auto from_memory = 200ms;     // enough for what the thread has at hand
constexpr auto loss_holds = 1s;         // once it was told

// A thread may still be stuck in a library when its reader has long gone. At the end of the process such threads get a
// moment to leave, because the libraries clean up after themselves then.
class running_threads {
  public:
    static running_threads& instance() {
        static auto* const threads = new running_threads;
        return *threads;
    }
    void add(int count) {
        std::lock_guard lock(mutex_);
        count_ += count;
        none_.notify_all();
    }

  private:
    running_threads() {
        std::atexit([] {
            auto& all = instance();
            std::unique_lock lock(all.mutex_);
            all.none_.wait_for(lock, 300ms, [&] { return all.count_ == 0; });
        });
    }
    std::mutex mutex_;
    std::condition_variable none_;
    int count_ = 0;
};

size_t argument_size(int command) {
    switch (command) {
        case STREAM_CTRL_RESET:
            return 0;
        case STREAM_CTRL_GET_TIME_LENGTH:
        case STREAM_CTRL_GET_CURRENT_TIME:
        case STREAM_CTRL_SEEK_TO_TIME:
            return sizeof(double);
        case STREAM_CTRL_GET_LANG:
            return sizeof(stream_lang_req);
        default:
            return sizeof(int);
    }
}

}  // namespace

stream_cache::stream_cache(stream_ptr backend, int64_t size)
    : backend_(std::move(backend)),
      cancel_(backend_->cancel),
      remote_(backend_->info && backend_->info->remote),
      size_(std::clamp(size, min_size, max_size)),
      here_{std::unique_ptr<uint8_t[]>(new uint8_t[size_t(size_)])},
      cancel_listener_(*cancel_, [this] {
          std::lock_guard lock(mutex_);
          for_reader_.notify_all();
      }) {
    if (backend_->source) here_.begin = here_.end = position_ = backend_->source->position();
    end_pos_ = backend_->end_pos;
}

std::shared_ptr<stream_cache> stream_cache::start(stream_ptr backend, int64_t size, bool open) {
    auto cache = std::make_shared<stream_cache>(std::move(backend), size);
    if (open)
        cache->asked_at_ = engine_now();
    else
        cache->state_ = opened;
    running_threads::instance().add(1);
    std::thread([cache, open]() mutable {
        cache->run(open);
        cache.reset();
        running_threads::instance().add(-1);
    }).detach();
    return cache;
}

void stream_cache::stop_keeping() {
    backend_->source->stop_keeping();
}

void stream_cache::leave() {
    std::unique_lock lock(mutex_);
    leaving_ = true;
    backend_->interrupted = true;
    for_thread_.notify_all();
    for_reader_.wait_for(lock, 10ms, [&] { return finished_; });  // mostly it ends at once: tidy, and memory is back
}

// The thread.

void stream_cache::run(bool open) {
    const bool good = !open || backend_->info->open(*backend_, file_format_);
    std::unique_lock lock(mutex_);
    if (open) {
        asked_at_.reset();
        start_stream(*backend_);
        state_ = good ? opened : failed;
        error_ = backend_->error;
        here_.begin = here_.end = position_ = backend_->start_pos;
        end_pos_ = backend_->end_pos;
        for_reader_.notify_all();
    }
    while (!leaving_) {
        if (request_) {
            serve(lock);
        } else if (!good || !backend_->fill_buffer || ended_ || room() < chunk()) {
            for_reader_.notify_all();
            for_thread_.wait(lock);
        } else {
            read_ahead(lock);
        }
    }
    lock.unlock();
    backend_.reset();
    lock.lock();
    finished_ = true;
    for_reader_.notify_all();
}

int64_t stream_cache::room() const {
    return size_ - (here_.end - std::clamp(position_ - size_ / 4, here_.begin, here_.end));
}

int64_t stream_cache::chunk() const {
    return std::min<int64_t>(size_ / 8, 256 << 10);
}

void stream_cache::read_ahead(std::unique_lock<std::mutex>& lock) {
    const int64_t offset = here_.end % size_;
    const int64_t count = std::min(chunk(), size_ - offset);
    if (const int64_t replaced = here_.end + count - size_; replaced > here_.begin) {
        here_.begin = replaced;  // the reader is well past it
        elsewhere_ = {};         // whoever plays on doesn't come back to that
    }
    const auto start = engine_now();
    const bool is_at_hand = backend_->source->is_at_hand();
    if (!asked_at_) asked_at_ = start - waited_;  // another place gets no patience of its own
    lock.unlock();
    backend_->error.clear();
    const int got = backend_->source->read(here_.ring.get() + offset, int(count));
    lock.lock();
    if (got <= 0 && request_) return;  // interrupted
    if (got <= 0 && may_come_back()) {
        error_ = backend_->error;
        for_thread_.wait_for(lock, std::min<clock::duration>(silence(), 1s), [&] { return request_ || leaving_; });
        return;
    }
    if (got > 0 || backend_->error.empty()) asked_at_.reset();
    if (got > 0 && !is_at_hand) {
        heard_at_ = engine_now();
        waited_ = {};
    }
    // A recording grows in leaps. Who has caught up with it waits for the next one.
    if (got > 0 && std::exchange(has_met_end_, false)) grown_at_ = engine_now();
    if (got <= 0 && backend_->error.empty()) {
        has_met_end_ = true;
        if (grown_at_ && engine_now() - *grown_at_ < longest_leap) {
            for_thread_.wait_for(lock, 200ms, [&] { return request_ || leaving_; });
            return;
        }
    }
    here_.end += got;
    received_ += got;
    receiving_ += engine_now() - start;
    if (received_ > 2 * enough_to_tell && receiving_ > 4s) {  // what came lately tells more
        received_ /= 2;
        receiving_ /= 2;
    }
    if (remote_ && received_ > enough_to_tell)
        link_speed = int64_t(double(received_) / std::chrono::duration<double>(receiving_).count());
    ended_ = got <= 0;
    end_told_ = false;
    error_ = ended_ ? backend_->error : failure_t();
    ended_at_ = engine_now();
    const bool passes_end = got > 0 && here_.end - got <= backend_->end_pos && here_.end > backend_->end_pos;
    if (backend_->end_pos && passes_end) backend_->end_pos = here_.end;  // it grows
    end_pos_ = backend_->end_pos;
    // A fast source would wake the reader for every piece, which costs more than the piece.
    const auto now = engine_now();
    if (got == count && now - last_notice_ < notice_interval) return;
    last_notice_ = now;
    for_reader_.notify_all();
}

// Sessions are dropped while a film pauses, and servers start anew: both are over in a moment.
bool stream_cache::may_come_back() const {
    return remote_ && backend_->seek && is_server_away(backend_->error) && !is_lost();
}

void stream_cache::serve(std::unique_lock<std::mutex>& lock) {
    const auto question = request_;
    question->begun = true;
    backend_->interrupted = leaving_;
    if (question->kind == request::resize) {
        change_size(question->value);
    } else {
        bool has_moved;
        if (question->kind == request::seek) {
            question->result = has_moved = move_source(lock, question->value);
        } else {
            lock.unlock();
            question->result = stream_control(backend_.get(), question->command, question->argument);
            lock.lock();
            has_moved = question->result == 1 && stream_control_jumps(question->command);
            if (has_moved) here_.begin = here_.end = position_ = backend_->source->position();
            if (has_moved) elsewhere_ = {};
        }
        if (has_moved) {
            ended_ = has_met_end_ = false;
            asked_at_.reset();
        }
        end_pos_ = backend_->end_pos;
    }
    question->done = true;
    if (request_ == question) request_.reset();
    for_reader_.notify_all();
}

// Of the two stretches that are known, the longer one stays when the reader goes to a third place.
bool stream_cache::move_source(std::unique_lock<std::mutex>& lock, int64_t position) {
    const bool knows = was_at(position);
    const int64_t from = knows ? elsewhere_.end : position;
    lock.unlock();
    const bool moved = backend_->source->seek(from);
    lock.lock();
    if (!moved) return false;
    if (knows || here_.length() > elsewhere_.length()) std::swap(here_, elsewhere_);
    if (!here_.ring) here_.ring.reset(new uint8_t[size_t(size_)]);
    if (!knows) here_.begin = here_.end = position;
    position_ = position;
    return true;
}

void stream_cache::change_size(int64_t size) {
    std::unique_ptr<uint8_t[]> ring(new uint8_t[size_t(size)]);
    const int64_t keep_from = std::max(here_.begin, here_.end - size);
    if (position_ < keep_from) return;  // more is read ahead than the smaller one could hold
    for (int64_t at = keep_from; at < here_.end;) {
        const int64_t count = std::min({here_.end - at, size_ - at % size_, size - at % size});
        memcpy(ring.get() + at % size, here_.ring.get() + at % size_, size_t(count));
        at += count;
    }
    here_.begin = keep_from;
    here_.ring = std::move(ring);
    elsewhere_ = {};
    size_ = size;
}

// The reader.

template <class Done>
bool stream_cache::wait(std::unique_lock<std::mutex>& lock, Done done) {
    for_reader_.wait(lock, [&] { return done() || cancel_->cancelled(); });
    return done();
}

template <class Done>
bool stream_cache::wait_for_source(std::unique_lock<std::mutex>& lock, Done done) {
    if (!remote_) return wait(lock, done);
    while (!done() && !cancel_->cancelled() && !is_lost())
        for_reader_.wait_for(lock, engine_sleep(patience() - silence()));
    return done();
}

stream_cache::clock::duration stream_cache::silence() const {
    return asked_at_ ? engine_now() - *asked_at_ : clock::duration::zero();
}

int stream_cache::ask(std::unique_lock<std::mutex>& lock, const std::shared_ptr<request>& question) {
    request_ = question;
    for_thread_.notify_one();
    // Mostly the thread is done with its read in a moment. When the source has stalled, that read is given up.
    for_reader_.wait_for(lock, 200ms, [&] { return question->begun || cancel_->cancelled(); });
    if (!question->begun) backend_->interrupted = true;
    return wait(lock, [&] { return question->done; }) ? question->result : 0;
}

bool stream_cache::wait_until_open(stream_t& reader, int& file_format) {
    std::unique_lock lock(mutex_);
    if (!wait_for_source(lock, [&] { return state_ != opening; })) {
        reader.error = cancel_->cancelled() ? failure_code::stopped : failure_code::server_silent;
        return false;
    }
    reader.type = backend_->type;
    reader.flags = backend_->flags;
    reader.keeps_head = backend_->keeps_head;
    reader.control = backend_->control;
    reader.start_pos = backend_->start_pos;
    reader.end_pos = end_pos_;
    reader.avformat_url = backend_->avformat_url;
    reader.error = error_;
    file_format = file_format_;
    return state_ == opened;
}

int stream_cache::read(stream_t& reader, uint8_t* destination, int size) {
    std::unique_lock lock(mutex_);
    if (refused_) return 0;
    // Files grow, and servers come back: who asks again means it, and who comes long after has to look again.
    const bool arrives_late = here_.end <= position_ && engine_now() - ended_at_ > old_end;
    if (ended_ && (end_told_ || arrives_late)) {
        ended_ = false;
        for_thread_.notify_one();
    }
    const auto there = [&] { return !request_ && (here_.end > position_ || ended_); };
    for_reader_.wait_for(lock, 2 * notice_interval, there);  // finds what came without a notice
    if (glance_ >= glance::away) {
        const clock::duration limit =
            glance_ == glance::away ? longest_silence / glances_in_patience - silence() : from_memory;
        const clock::time_point end = engine_now() + limit;
        while (!there() && !cancel_->cancelled() && engine_now() < end)
            for_reader_.wait_for(lock, engine_sleep(end - engine_now()));
        if (!there() || (here_.end <= position_ && !error_.empty())) {
            glance_ = glance::unanswered;
            return 0;
        }
    }
    const auto start = engine_now();
    const bool came = wait_for_source(lock, there);
    waited_ += engine_now() - std::max(start, heard_at_);
    const auto tell = [&](const failure_t& failure) {
        reader.error = failure;
        if (is_lost()) loss_told_at_ = engine_now();
        return 0;
    };
    if (!came) return is_lost() ? tell(loss()) : 0;
    reader.end_pos = end_pos_;
    if (here_.end <= position_) {
        end_told_ = true;
        return tell(error_);
    }
    const int64_t offset = position_ % size_;
    const int64_t count = std::min({int64_t(size), here_.end - position_, size_ - offset});
    lock.unlock();  // the thread never writes between position_ and here_.end
    memcpy(destination, here_.ring.get() + offset, size_t(count));
    lock.lock();
    position_ += count;
    // Waking somebody costs more than reading a piece, so the thread sleeps until a quarter is free.
    if (room() >= size_ / 4) for_thread_.notify_one();
    return int(count);
}

void stream_cache::set_glance(glance state) {
    std::lock_guard lock(mutex_);
    glance_ = remote_ ? state : glance::none;
}

stream_cache::glance stream_cache::glance_state() {
    std::lock_guard lock(mutex_);
    return glance_;
}

// A jump costs what has been read ahead, and that may be all that a stalled server will ever give.
bool stream_cache::may_jump_to(int64_t position) {
    if (glance_ == glance::begun && position > position_) {
        const bool stalled = silence() >= stalled_prefill || (ended_ && !error_.empty());
        glance_ = stalled && position >= here_.end ? glance::unanswered : glance::away;
        glance_from_ = here_.end;
    }
    return glance_ != glance::unanswered || position < glance_from_;
}

bool stream_cache::seek(stream_t& reader, int64_t position) {
    std::unique_lock lock(mutex_);
    refused_ = !may_jump_to(position);
    if (refused_) return true;
    const bool soon = !ended_ && position <= here_.end + seek_limit_ && (!end_pos_ || position <= end_pos_);
    if (position >= here_.begin && (position <= here_.end || soon)) {
        position_ = position;
        for_thread_.notify_one();
        return true;
    }
    // Whoever looks for a moment of a film tries many places, and would wait a little at each.
    refused_ = is_lost() && !was_at(position) && engine_now() - loss_told_at_ < loss_holds;
    if (refused_) {
        reader.error = loss();  // something kept may have been read since
        return true;
    }
    auto question = std::make_shared<request>();
    question->kind = request::seek;
    question->value = position;
    const int result = ask(lock, question);
    reader.end_pos = end_pos_;
    return result;
}

int stream_cache::control(int command, void* argument) {
    auto question = std::make_shared<request>();
    question->kind = request::control;
    question->command = command;
    if (argument) memcpy(question->argument, argument, argument_size(command));
    std::unique_lock lock(mutex_);
    const int result = ask(lock, question);
    if (argument && result > 0) memcpy(argument, question->argument, argument_size(command));
    return result;
}

void stream_cache::resize(int64_t size, int64_t seek_limit) {
    auto question = std::make_shared<request>();
    question->kind = request::resize;
    question->value = std::clamp(size, min_size, max_size);
    std::unique_lock lock(mutex_);
    seek_limit_ = seek_limit;
    if (question->value != size_) ask(lock, question);
}

bool stream_cache::is_ready(int64_t bytes) {
    std::lock_guard lock(mutex_);
    return ended_ || is_lost() || here_.end - position_ >= std::min(bytes, size_ / 2);
}

int64_t stream_cache::position() {
    std::lock_guard lock(mutex_);
    return position_;
}

bool stream_cache::comes_faster_than(int64_t rate) const {
    return double(received_) > double(rate) * std::chrono::duration<double>(receiving_).count();
}

bool stream_cache::prefill(int64_t min, int64_t rate) {
    std::unique_lock lock(mutex_);
    min = std::min(min, size_ - size_ / 4 - chunk());  // the rest holds what was read already
    const int64_t step = std::max<int64_t>(size_ / 200, 1);
    // A live source sends as fast as it is played: with low rates a full cache would take minutes.
    const auto patience = engine_now() + live_prefill;
    auto enough = [&] {
        const int64_t filled = here_.end - position_;
        if (filled > 0 && silence() >= stalled_prefill) return true;  // what has come may be minutes of film
        if (rate > 0 && filled >= rate * ahead_of_start && comes_faster_than(rate)) return true;
        return ended_ || filled >= min || (!end_pos_ && filled > 0 && engine_now() >= patience);
    };
    for (int64_t reported = -step;;) {
        const int64_t filled = here_.end - position_;
        if (cancel_->cancelled() || (filled <= 0 && (is_lost() || (ended_ && !error_.empty())))) return false;
        if (enough() || filled >= reported + step) {
            lock.unlock();
            const double percent = 100.0 * double(filled) / double(size_);
            mp_msg(MSGT_CACHE, MSGL_V, "\rCache fill: %5.2f%% (%lld bytes)   ", percent, (long long)(filled));
            tell_prefill(percent);
            lock.lock();
            reported = filled;
        }
        if (enough()) break;
        for_reader_.wait_for(lock, 100ms);
    }
    mp_msg(MSGT_CACHE, MSGL_V, "\n");
    return true;
}

// A stream whose backend belongs to a cache.

namespace {

int cached_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    return stream.cache->read(stream, buffer, size);
}

bool cached_seek(stream_t& stream, int64_t position) {
    return stream.cache->seek(stream, position);
}

int cached_control(stream_t& stream, int command, void* argument) {
    if (command == STREAM_CTRL_RESET) return -1;  // a backend that reads ahead has nothing to reset
    return stream.cache->control(command, argument);
}

void read_through_cache(stream_t& stream) {
    stream.fill_buffer = cached_fill_buffer;
    stream.seek = cached_seek;
    if (stream.control) stream.control = cached_control;
}

}  // namespace

bool open_on_thread(stream_t& stream, int& file_format) {
    stream_ptr backend(new stream_t);
    backend->info = stream.info;
    backend->url = stream.url;
    backend->mms_over_http = stream.mms_over_http;
    backend->cancel = stream.cancel;
    stream.cache = stream_cache::start(std::move(backend), 0, true);
    if (!stream.cache->wait_until_open(stream, file_format)) return false;
    if (stream.avformat_url.empty()) read_through_cache(stream);
    return true;
}

bool stream_enable_cache(stream_t* stream, int64_t size, int64_t min, int64_t seek_limit) {
    if (!stream->fill_buffer || stream->type == STREAMTYPE_MEMORY || stream->type == STREAMTYPE_DS) return true;
    if (!stream->cache) {
        stream_ptr backend(new stream_t);
        backend->info = stream->info;
        backend->fill_buffer = stream->fill_buffer;
        backend->seek = stream->seek;
        backend->control = stream->control;
        backend->type = stream->type;
        backend->flags = stream->flags;
        backend->keeps_head = stream->keeps_head;
        backend->start_pos = stream->start_pos;
        backend->end_pos = stream->end_pos;
        backend->url = stream->url;
        backend->cancel = stream->cancel;
        backend->priv = std::move(stream->priv);
        backend->source = std::move(stream->source);
        backend->source->move_to(*backend);
        stream->cache = stream_cache::start(std::move(backend), size, false);
        read_through_cache(*stream);
        stream->source = std::make_unique<stream_source>(*stream, stream->pos);
    }
    stream->cache->resize(size, seek_limit);
    return stream->cache->prefill(min);
}

bool stream_is_ready(const stream_t* stream, int64_t bytes) {
    if (!stream->avformat_url.empty() && stream->priv) return stream->priv.get<avformat_input>().is_ready();
    bytes -= stream->buf_len - stream->buf_pos;
    return !stream->cache || !stream->fill_buffer || bytes <= 0 || stream->cache->is_ready(bytes);
}
