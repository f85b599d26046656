#include "engine/stream/cache.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/stream/avformat_input.h"
#include "engine/stream/backends.h"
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
constexpr auto old_loss = 10s;          // after which a server may have come back
constexpr auto longest_leap = 5s;       // between two pieces of a recording
constexpr int ahead_of_start = 3;       // seconds of film
constexpr int glances_in_patience = 8;  // a glance and the silence after it still make less than half a minute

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
    if (open) {
        cache->supply_ = supply::opening;
        cache->asked_at_ = engine_now();
    }
    running_threads::instance().add(1);
    std::thread([cache]() mutable {
        cache->run();
        cache.reset();
        running_threads::instance().add(-1);
    }).detach();
    return cache;
}

void stream_cache::stop_keeping() {
    backend_->source->stop_keeping();
}

void stream_cache::change_supply(supply state) {
    supply_ = state;
    since_ = engine_now();
    if (state == supply::lost && error_.empty()) error_ = FailureCode::serverSilent;
    for_reader_.notify_all();
}

// Of the two stretches that are known, the longer one stays when the reader goes to a third place. The thread sees for
// itself where it has to read on.
void stream_cache::go_to(int64_t position) {
    const bool knows = elsewhere_.holds(position);
    if (knows || here_.length() > elsewhere_.length()) std::swap(here_, elsewhere_);
    if (!here_.ring) here_.ring.reset(new uint8_t[size_t(size_)]);
    if (!knows) here_.begin = here_.end = position;
    position_ = position;
    if (supply_ == supply::ended) change_supply(supply::flowing);
}

// The thread.

void stream_cache::run() {
    lock_t lock(mutex_);
    if (supply_ == supply::opening) open_backend(lock);
    while (backend_) {
        if (const auto question = std::exchange(request_, nullptr)) {
            backend_->interrupted = false;
            for_reader_.notify_all();  // it has been heard
            question->result = question->answer(lock);
            question->done = true;
            for_reader_.notify_all();
        } else if (supply_ != supply::flowing || room() < chunk()) {
            for_reader_.notify_all();
            for_thread_.wait(lock);
        } else {
            read_ahead(lock);
        }
    }
}

void stream_cache::open_backend(lock_t& lock) {
    lock.unlock();
    const bool good = backend_->info->open(*backend_, file_format_);
    lock.lock();
    start_stream(*backend_);
    here_.begin = here_.end = position_ = backend_->start_pos;
    end_pos_ = backend_->end_pos;
    asked_at_.reset();
    if (!good) error_ = backend_->error.empty() ? FailureCode::cannotOpen : backend_->error;
    change_supply(good && backend_->fill_buffer ? supply::flowing : supply::ended);
}

int64_t stream_cache::room() const {
    return size_ - (here_.end - std::clamp(position_ - size_ / 4, here_.begin, here_.end));
}

int64_t stream_cache::chunk() const {
    return std::min<int64_t>(size_ / 8, 256 << 10);
}

void stream_cache::read_ahead(lock_t& lock) {
    uint8_t* const ring = here_.ring.get();
    const int64_t from = here_.end, offset = from % size_, count = std::min(chunk(), size_ - offset);
    if (const int64_t replaced = from + count - size_; replaced > here_.begin) {
        here_.begin = replaced;  // the reader is well past it
        elsewhere_ = {};         // whoever plays on doesn't come back to that
    }
    const auto rest = [&](clock::duration pause) { for_thread_.wait_for(lock, pause, [&] { return bool(request_); }); };
    const auto start = engine_now();
    const bool asks = !backend_->source->is_at_hand(from);
    if (asks && !asked_at_) asked_at_ = start;
    lock.unlock();
    backend_->error.clear();
    const int got = backend_->source->seek(from) ? backend_->source->read(ring + offset, int(count)) : 0;
    lock.lock();
    const Failure& error = backend_->error;
    const auto now = engine_now();
    if (!got && request_) return;  // interrupted
    // Sessions are dropped while a film pauses, and servers start anew: both are over in a moment.
    if (!got && is_remote() && backend_->seek && error.mayPass(lately_.bytes > 0)) {
        error_ = error;
        if (silence() >= longest_silence) return change_supply(supply::lost);
        return rest(std::min<clock::duration>(silence(), 1s));
    }
    if (asks) asked_at_.reset();
    if (here_.ring.get() != ring || here_.end != from) return;  // the reader has gone elsewhere meanwhile
    // A recording grows in leaps. Who has caught up with it waits for the next one.
    if (!got && error.empty() && now - grown_at_ < longest_leap) return rest(200ms);
    here_.end += got;
    if (got && end_pos_ && here_.end > end_pos_) {
        grown_at_ = now;
        backend_->end_pos = std::max(backend_->end_pos, here_.end);
    }
    end_pos_ = backend_->end_pos;
    error_ = error;
    if (!got) return change_supply(supply::ended);
    supply_ = supply::flowing;
    if (asks) measure(got, now - start);
    // A fast source would wake the reader for every piece, which costs more than the piece.
    if (got == count && now - last_notice_ < notice_interval) return;
    last_notice_ = now;
    for_reader_.notify_all();
}

void stream_cache::measure(int64_t bytes, clock::duration time) {
    lately_.bytes += bytes;
    lately_.time += time;
    if (lately_.bytes > 2 * enough_to_tell && lately_.time > 4s) {  // what came lately tells more
        lately_.bytes /= 2;
        lately_.time /= 2;
    }
    if (is_remote() && lately_.bytes > enough_to_tell)
        link_speed = int64_t(double(lately_.bytes) / std::chrono::duration<double>(lately_.time).count());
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

// Mostly the thread is done with its read in a moment. When the source has stalled, that read is given up.
std::shared_ptr<stream_cache::request> stream_cache::call_thread(lock_t& lock, decltype(request::answer) answer) {
    const auto question = request_ = std::make_shared<request>(request{std::move(answer)});
    for_thread_.notify_one();
    for_reader_.wait_for(lock, 200ms, [&] { return !request_ || cancel_->cancelled(); });
    if (request_) backend_->interrupted = true;
    return question;
}

int stream_cache::ask(lock_t& lock, decltype(request::answer) answer) {
    const auto question = call_thread(lock, std::move(answer));
    for_reader_.wait(lock, [&] { return question->done || cancel_->cancelled(); });
    return question->done ? question->result : 0;
}

void stream_cache::leave() {
    lock_t lock(mutex_);
    const auto farewell = request_ = std::make_shared<request>(request{[this](lock_t& lock) {
        stream_ptr backend = std::move(backend_);
        lock.unlock();
        backend.reset();
        lock.lock();
        return 1;
    }});
    backend_->interrupted = true;
    for_thread_.notify_one();
    for_reader_.wait_for(lock, 10ms, [&] { return farewell->done; });  // mostly at once: tidy, and memory is back
}

stream_cache::clock::duration stream_cache::patience() const {
    if (!is_remote()) return clock::duration::max();  // a pipe may be silent for as long as it likes
    if (supply_ == supply::opening) return longest_opening;
    return glance_ && position_ >= glance_->from_ ? longest_silence / glances_in_patience : longest_silence;
}

template <class Done>
bool stream_cache::wait_for_source(lock_t& lock, Done done) {
    while (!done() && !cancel_->cancelled() && silence() < patience())
        for_reader_.wait_for(lock, engine_sleep(std::min<clock::duration>(patience() - silence(), 1s)));
    return done();
}

bool stream_cache::wait_until_open(stream_t& reader, int& file_format) {
    lock_t lock(mutex_);
    if (!wait_for_source(lock, [&] { return supply_ != supply::opening; })) {
        reader.error = cancel_->cancelled() ? FailureCode::stopped : FailureCode::serverSilent;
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
    return !has_ended() || error_.empty() || here_.length() > 0;
}

// Files grow, and servers come back.
void stream_cache::look_again() {
    const bool is_lost = supply_ == supply::lost;
    if (!has_ended() || engine_now() - since_ < (is_lost ? old_loss : old_end)) return;
    if (!is_lost && position_ < here_.end) return;
    asked_at_.reset();
    change_supply(supply::flowing);
    for_thread_.notify_one();
}

int stream_cache::read(stream_t& reader, uint8_t* destination, int size) {
    lock_t lock(mutex_);
    if (position_ == stream_source::nowhere) move_to(lock, reader, reader.source->position());
    if (position_ == stream_source::nowhere) return 0;
    look_again();
    const auto there = [&] { return here_.end > position_ || has_ended(); };
    for_reader_.wait_for(lock, 2 * notice_interval, there);  // finds what came without a notice
    if (!wait_for_source(lock, there)) {
        if (cancel_->cancelled()) return 0;
        if (patience() < longest_silence) {
            glance_->is_unanswered_ = true;
            return 0;
        }
        change_supply(supply::lost);
    }
    reader.end_pos = end_pos_;
    if (here_.end <= position_) {
        reader.error = error_;
        return 0;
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

// Whoever looks for a moment of a film tries many places, and would wait a little at each. And no glance is worth the
// jump when the source has stalled already.
bool stream_cache::is_out_of_reach(int64_t position) {
    if (glance_ && glance_->from_ == INT64_MAX && position > here_.end) {
        glance_->from_ = here_.end;
        glance_->is_unanswered_ = silence() >= stalled_prefill || (has_ended() && !error_.empty());
    }
    return supply_ == supply::lost || (glance_ && glance_->is_unanswered_ && position >= glance_->from_);
}

bool stream_cache::move_to(lock_t& lock, stream_t& reader, int64_t position) {
    const bool soon = !has_ended() && position <= here_.end + seek_limit_ && (!end_pos_ || position <= end_pos_);
    if (position >= here_.begin && (position <= here_.end || soon)) {
        position_ = position;
        for_thread_.notify_one();
        return true;
    }
    look_again();
    if (!elsewhere_.holds(position) && is_out_of_reach(position)) {
        position_ = stream_source::nowhere;
        reader.error = error_;  // something kept may have been read since
        return true;
    }
    if (backend_->seek && position <= end_pos_) {
        go_to(position);
        call_thread(lock, [](lock_t&) { return 1; });
        return true;
    }
    // Linear sources can't go everywhere, and behind the end a file may have grown.
    const int moved = ask(lock, [this, position](lock_t& lock) {
        const int64_t from = elsewhere_.holds(position) ? elsewhere_.end : position;
        lock.unlock();
        const bool can_go = backend_->source->seek(from);
        lock.lock();
        if (can_go) go_to(position);
        end_pos_ = backend_->end_pos;
        return can_go;
    });
    reader.end_pos = end_pos_;
    return moved;
}

bool stream_cache::seek(stream_t& reader, int64_t position) {
    lock_t lock(mutex_);
    return move_to(lock, reader, position);
}

int stream_cache::control(int command, void* argument) {
    struct alignas(8) copy {
        char bytes[sizeof(stream_lang_req)] = {};
    };
    const auto answer = std::make_shared<copy>();
    if (argument) memcpy(answer->bytes, argument, argument_size(command));
    lock_t lock(mutex_);
    const int result = ask(lock, [this, command, answer](lock_t& lock) {
        lock.unlock();
        const int result = stream_control(backend_.get(), command, answer->bytes);
        lock.lock();
        end_pos_ = backend_->end_pos;
        if (result != 1 || !stream_control_jumps(command)) return result;
        here_.begin = here_.end = position_ = backend_->source->position();
        elsewhere_ = {};
        asked_at_.reset();
        change_supply(supply::flowing);
        return result;
    });
    if (argument && result > 0) memcpy(argument, answer->bytes, argument_size(command));
    return result;
}

bool stream_cache::begins_anew() {
    lock_t lock(mutex_);
    return ask(lock, [this](lock_t& lock) {
        lock.unlock();
        const bool result = ::begins_anew(*backend_);
        lock.lock();
        return int(result);
    });
}

void stream_cache::resize(int64_t size, int64_t seek_limit) {
    size = std::clamp(size, min_size, max_size);
    lock_t lock(mutex_);
    seek_limit_ = seek_limit;
    if (size == size_) return;
    ask(lock, [this, size](lock_t&) {
        change_size(size);
        return 1;
    });
}

bool stream_cache::is_ready(int64_t bytes) {
    lock_t lock(mutex_);
    return has_ended() || silence() >= patience() || here_.end - position_ >= std::min(bytes, size_ / 2);
}

int64_t stream_cache::position() {
    lock_t lock(mutex_);
    return position_;
}

bool stream_cache::prefill(int64_t min, int64_t rate) {
    lock_t lock(mutex_);
    min = std::min(min, size_ - size_ / 4 - chunk());  // the rest holds what was read already
    const int64_t step = std::max<int64_t>(size_ / 200, 1);
    // A live source sends as fast as it is played: with low rates a full cache would take minutes.
    const auto live_end = engine_now() + live_prefill;
    auto enough = [&] {
        const int64_t filled = here_.end - position_;
        if (filled > 0 && silence() >= stalled_prefill) return true;  // what has come may be minutes of film
        const double played = double(rate) * std::chrono::duration<double>(lately_.time).count();
        if (rate > 0 && filled >= rate * ahead_of_start && double(lately_.bytes) > played) return true;
        return has_ended() || filled >= min || (!end_pos_ && filled > 0 && engine_now() >= live_end);
    };
    for (int64_t reported = -step;;) {
        const int64_t filled = here_.end - position_;
        const bool has_failed = silence() >= patience() || (has_ended() && !error_.empty());
        if (cancel_->cancelled() || (filled <= 0 && has_failed)) return false;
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
    backend->origin = stream.origin;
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
        backend->origin = stream->origin;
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

bool stream_is_ready(const stream_t* stream, int64_t bytes, double seconds) {
    if (!stream->avformat_url.empty() && stream->priv) return stream->priv.get<avformat_input>().is_ready(seconds);
    bytes -= stream->buf_len - stream->buf_pos;
    return !stream->cache || !stream->fill_buffer || bytes <= 0 || stream->cache->is_ready(bytes);
}
