// FFmpeg fetches the pieces of DASH films by itself. It would show their cookies to each server that it is sent on to,
// and believe whoever answers for one. So it asks for them here, on this device, and we ask their servers, as for
// everything else. Nor would it play live ones evenly: it gets each of their pieces once, and their end is the film's.
#pragma once
#include <atomic>
#include <deque>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "engine/stream/stream.h"

class avformat_input;
struct AVDictionary;
struct AVIOInterruptCB;

namespace lavf {

class dash_courier {
  public:
    // The input ends with the broadcast. The list came from that address.
    dash_courier(stream_t& stream, avformat_input& input, const std::string& url, const std::string& list);
    ~dash_courier();  // after FFmpeg has closed everything
    dash_courier(const dash_courier&) = delete;

    const std::string& address() const { return address_; }  // of the list, for FFmpeg
    void introduce(AVDictionary** options) const;            // nobody else is served
    int failure() const { return failure_; }                 // of a server, as FFmpeg's code; 0 when there was none

  private:
    struct door {
        std::string server;  // with its scheme
        int socket, port, waiting = 0;
    };

    std::string address_of(const std::string& server);
    std::string with_our_addresses(const std::string& list);
    void add_worker(door& at);
    void work(door& at);
    std::string request_of(int peer) const;
    std::string present_list(const AVIOInterruptCB& interrupt) const;
    bool refuses(const std::string& piece, const AVIOInterruptCB& interrupt);
    void serve(const door& at, int peer);

    stream_t& stream_;
    avformat_input& input_;
    const std::string url_, key_;
    const bool is_live_;
    const std::string list_;  // what FFmpeg gets when it asks again; else it is fetched each time
    std::string address_;
    std::atomic<int> failure_ = 0;
    std::atomic<bool> wants_pieces_;  // FFmpeg has to be told which there are in a live film
    std::atomic<bool> leaving_ = false;
    std::mutex mutex_;
    std::deque<std::string> given_;       // the last pieces of a live film
    std::optional<std::string> refused_;  // since the last of them; empty while a new list is on its way
    std::list<door> doors_;
    std::vector<std::thread> workers_;  // at each door one waits, while others serve
};

}  // namespace lavf
