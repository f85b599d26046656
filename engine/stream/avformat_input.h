// Packets from an FFmpeg demuxer that talks to its server by itself (HLS, DASH, RTSP). Left alone, it would wait for
// each piece of a film in turn; here it gives up for good when the server has been silent for too long.
//
// Such a stream has no bytes to cache, so a thread may read its packets ahead. Everything is called by the stream's own
// thread, which may touch the context only between hold() and the next read().
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "engine/base/av_owned.h"
#include "engine/base/engine_time.h"
#include "engine/stream/stream.h"

struct AVFormatContext;
struct AVStream;

class avformat_input {
  public:
    // Binds the context's waits to stream.cancel. It is stopped before the context is closed, and destroyed after.
    avformat_input(stream_t& stream, AVFormatContext& context);
    ~avformat_input();
    void attend();  // the stream asks this one from now on, after another one has gone
    void stop();
    void end() { over_ = true; }  // nothing follows, though FFmpeg would go on asking. Any thread

    void read_ahead(double seconds);  // from the next read() on
    bool reads_ahead() const { return wanted_ > 0; }

    bool read(AVPacket& packet);         // false at the end, with stream.error set when that came too early
    bool is_ready(double seconds);       // can that much be read without waiting for the server?
    void hold();                         // waits until the packet that is under way has come
    void forget();                       // holds, and drops what was read ahead: for a seek
    bool seek(int64_t time, int flags);  // forgets; in microseconds, with FFmpeg's flags

  private:
    using clock = engine_time;
    struct waiting_packet {
        av_owned<AVPacket> packet;
        double time;  // on a clock that never jumps
    };

    static int interrupted(void* opaque);
    bool is_overdue() const;
    bool read_from_server(AVPacket& packet);
    bool leave_ended_subtitles();
    void leave_out(AVStream& subtitles);
    bool take(AVPacket& packet);
    void run();
    void add(av_owned<AVPacket> packet);
    double seconds_waiting() const;
    bool is_filled_to(double share) const;

    stream_t& stream_;
    AVFormatContext& context_;
    double wanted_ = 0;

    // Of whoever reads from the server.
    std::optional<clock::time_point> read_began_;
    clock::time_point silent_since_, last_long_wait_;
    std::atomic<bool> lost_ = false, leaving_ = false, over_ = false;
    std::map<int, int64_t> reached_;  // by each stream since the last seek
    std::vector<int> left_out_;       // subtitles, likewise

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<waiting_packet> waiting_;
    int64_t bytes_ = 0;
    double time_ = 0, newest_stamp_ = 0;
    bool held_ = true, reading_ = false, ended_ = false;
    std::thread thread_;
};
