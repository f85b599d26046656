#include "engine/stream/avformat_input.h"

#include <cstring>
#include <span>
#include <utility>

#include "engine/base/cancel_token.h"
#include "engine/stream/cache.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

using namespace std::chrono_literals;

// However little time the packets claim to cover. A queue of the demuxer must be able to take them all.
constexpr double most_packets = 2000, most_bytes = 24 << 20;
constexpr double longest_step = 1;  // between time stamps; more is the beginning of another recording

constexpr AVRational dash_time = {1, 90000};  // by which FFmpeg compares tracks

}  // namespace

avformat_input::avformat_input(stream_t& stream, AVFormatContext& context) : stream_(stream), context_(context) {
    context.interrupt_callback = {interrupted, this};
    attend();
}

void avformat_input::attend() {
    stream_.priv.lend(*this);
}

avformat_input::~avformat_input() {
    stop();
    stream_.priv.reset();
}

void avformat_input::stop() {
    if (!thread_.joinable()) return;
    {
        const std::lock_guard lock(mutex_);
        leaving_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

int avformat_input::interrupted(void* opaque) {
    const auto& input = *static_cast<avformat_input*>(opaque);
    return input.leaving_ || input.over_ || input.stream_.cancel->cancelled() || input.is_overdue();
}

bool avformat_input::is_overdue() const {
    return read_began_ && engine_now() - silent_since_ >= stream_cache::longest_silence;
}

// While a demuxer waits in vain it may hand out a few packets now and then, so long waits that follow each other
// closely count as one.
bool avformat_input::read_from_server(AVPacket& packet) {
    if (lost_) return false;
    read_began_ = engine_now();
    if (*read_began_ - last_long_wait_ > 5s) silent_since_ = *read_began_;
    bool read;
    do read = av_read_frame(&context_, &packet) >= 0;
    while (!read && leave_ended_subtitles());
    if (read && packet.pts != AV_NOPTS_VALUE)
        reached_[packet.stream_index] =
            av_rescale_q(packet.pts, context_.streams[packet.stream_index]->time_base, dash_time);
    lost_ = is_overdue();
    if (const auto now = engine_now(); now - *read_began_ > 9s) last_long_wait_ = now;
    read_began_.reset();
    return read;
}

// FFmpeg's DASH reader takes the end of any track for that of the film, and subtitles end with their last line. It
// reads the track that is furthest behind.
bool avformat_input::leave_ended_subtitles() {
    if (strcmp(context_.iformat->name, "dash") != 0) return false;
    AVStream* ended = nullptr;
    for (AVStream* stream : std::span(context_.streams, context_.nb_streams))
        if (stream->discard < AVDISCARD_ALL && (!ended || reached_[stream->index] < reached_[ended->index]))
            ended = stream;
    if (!ended || ended->codecpar->codec_type != AVMEDIA_TYPE_SUBTITLE) return false;
    leave_out(*ended);
    return true;
}

void avformat_input::leave_out(AVStream& subtitles) {
    subtitles.discard = AVDISCARD_ALL;
    left_out_.push_back(subtitles.index);
}

void avformat_input::read_ahead(double seconds) {
    wanted_ = seconds;
    thread_ = std::thread([this] { run(); });
}

void avformat_input::run() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [&] { return leaving_ || (!held_ && !ended_ && !is_filled_to(1)); });
        if (leaving_) return;
        reading_ = true;
        lock.unlock();
        av_owned<AVPacket> packet(av_packet_alloc());
        const bool read = packet && read_from_server(*packet);
        lock.lock();
        reading_ = false;
        ended_ = !read;
        if (read) add(std::move(packet));
        changed_.notify_all();
    }
}

void avformat_input::add(av_owned<AVPacket> packet) {
    if (packet->dts != AV_NOPTS_VALUE) {
        const double stamp = double(packet->dts) * av_q2d(context_.streams[packet->stream_index]->time_base);
        const double step = stamp - newest_stamp_;
        if (step > 0 && step < longest_step) time_ += step;
        if (step > 0 || step < -longest_step) newest_stamp_ = stamp;
    }
    bytes_ += packet->size;
    waiting_.push_back({std::move(packet), time_});
}

double avformat_input::seconds_waiting() const {
    return waiting_.empty() ? 0 : time_ - waiting_.front().time;
}

bool avformat_input::is_filled_to(double share) const {
    return seconds_waiting() >= wanted_ * share || double(waiting_.size()) >= most_packets * share ||
           double(bytes_) >= most_bytes * share;
}

bool avformat_input::read(AVPacket& packet) {
    const bool read = reads_ahead() ? take(packet) : read_from_server(packet);
    if (!read && lost_) stream_.error = FailureCode::serverSilent;
    return read;
}

bool avformat_input::take(AVPacket& packet) {
    std::unique_lock lock(mutex_);
    held_ = false;
    if (!is_filled_to(0.9)) changed_.notify_all();  // not for every packet
    changed_.wait(lock, [&] { return !waiting_.empty() || ended_; });
    if (waiting_.empty()) return false;
    av_packet_move_ref(&packet, waiting_.front().packet.get());
    bytes_ -= packet.size;
    waiting_.pop_front();
    return true;
}

bool avformat_input::is_ready(double seconds) {
    const std::lock_guard lock(mutex_);
    return held_ || ended_ || seconds_waiting() >= seconds || is_filled_to(0.5);
}

void avformat_input::hold() {
    std::unique_lock lock(mutex_);
    held_ = true;
    changed_.wait(lock, [&] { return !reading_; });
}

void avformat_input::forget() {
    hold();
    const std::lock_guard lock(mutex_);
    waiting_.clear();
    bytes_ = 0;
    ended_ = false;
    reached_.clear();
    for (const int index : std::exchange(left_out_, {})) context_.streams[index]->discard = AVDISCARD_DEFAULT;
}

// FFmpeg's DASH reader fails when one of the subtitles says nothing up to there. Those that are left out it closes with
// its next packet, and opens anew behind the seek.
bool avformat_input::seek(int64_t time, int flags) {
    forget();
    if (av_seek_frame(&context_, -1, time, flags) >= 0) return true;
    if (strcmp(context_.iformat->name, "dash") != 0) return false;
    for (AVStream* stream : std::span(context_.streams, context_.nb_streams))
        if (stream->discard < AVDISCARD_ALL && stream->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE)
            leave_out(*stream);
    if (left_out_.empty()) return false;
    const av_owned<AVPacket> packet(av_packet_alloc());
    if (packet) read_from_server(*packet);
    const bool found = av_seek_frame(&context_, -1, time, flags) >= 0;
    forget();
    return found;
}
