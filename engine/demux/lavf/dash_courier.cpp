#include "engine/demux/lavf/dash_courier.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <utility>

#include "engine/base/text.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/stream/ffmpeg_io.h"
#include "engine/stream/web_address.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace lavf {

namespace {

constexpr size_t largest_request = 64 << 10, most_given = 50;
constexpr std::string_view refusal = "HTTP/1.1 502 Bad Gateway\r\n\r\n";

std::string random_key() {
    std::random_device random;
    std::string key;
    for (int i = 0; i < 4; i++) {
        char part[9];
        std::snprintf(part, sizeof part, "%08x", random());
        key += part;
    }
    return key;
}

bool send_all(int peer, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = send(peer, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent <= 0) return false;
        bytes.remove_prefix(size_t(sent));
    }
    return true;
}

void send_text(int peer, const std::string& text) {
    send_all(peer, "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(text.size()) +
                       "\r\n\r\n" + text);
}

void send_piece(int peer, AVIOContext* io, int64_t begin, int64_t last) {
    const int64_t size = avio_size(io), end = last && (size < 0 || last < size) ? last + 1 : size;
    std::string head = "HTTP/1.1 200 OK\r\n";
    if (io->seekable || begin)
        head = "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes " + std::to_string(begin) + "-" +
               (size > 0 ? std::to_string(end - 1) + "/" + std::to_string(size) : "") + "\r\n";
    head += "Connection: close\r\n";
    if (end > 0) head += "Content-Length: " + std::to_string(end - begin) + "\r\n";
    uint8_t bytes[32 << 10];
    int got = 0;
    for (bool goes_on = send_all(peer, head + "\r\n");
         goes_on && (got = avio_read_partial(io, bytes, sizeof bytes)) > 0;)
        goes_on = send_all(peer, {reinterpret_cast<const char*>(bytes), size_t(got)});
}

std::string between(const std::string& text, const std::string& start, const std::string& end) {
    const size_t found = text.find(start), begin = found + start.size();
    return found == text.npos ? "" : text.substr(begin, text.find(end, begin) - begin);
}

// When it looks at a list again, FFmpeg (7.1 still does) takes the number of a piece for its place on the timeline, and
// the place for the number. Where times name the pieces, it can do without numbers.
std::string without_numbers(const std::string& list) {
    std::string result;
    for (const std::string& tag : split(list, '>'))
        result += (tag.find("$Time") == tag.npos ? tag : replaced(tag, "startNumber=", "firstNumber=")) + '>';
    result.pop_back();
    return result;
}

// FFmpeg refuses a film with TTML that isn't in an MP4. It passes over texts that don't say they are some.
std::string without_ttml_files(const std::string& list) {
    std::string result;
    for (size_t done = 0; done < list.size();) {
        const size_t end = std::min(list.find("<AdaptationSet", done + 1), list.size());
        const std::string set = list.substr(done, end - done);
        const bool refused = set.find("application/ttml+xml") != set.npos;
        result += refused ? replaced(replaced(set, "contentType=\"text\"", ""), "contentType='text'", "") : set;
        done = end;
    }
    return result;
}

std::string timelines_of(const std::string& list) {
    return list.substr(std::min(list.find("SegmentTimeline"), list.size()));
}

// What FFmpeg can be given each time that it asks for the list. Of a live film it is one without timelines: FFmpeg then
// goes on along those that it has.
std::string lasting(const std::string& list) {
    if (list.find("</MPD>") == list.npos) return {};
    if (!is_live_dash(list)) return without_numbers(list);
    const bool names_each_piece = list.find("SegmentURL") != list.npos;
    return timelines_of(list).empty() || names_each_piece ? "" : replaced(list, "SegmentTimeline", "PastTimeline");
}

// Where a value begins that names an address: the text of "BaseURL" and some attributes.
bool names_address(std::string_view before) {
    constexpr std::string_view attributes[] = {"media=", "initialization=", "sourceURL=", "index="};
    if (before.ends_with('>'))
        return before.substr(std::min(before.rfind('<'), before.size())).find("BaseURL") != before.npos;
    if (!before.ends_with('"') && !before.ends_with('\'')) return false;
    before.remove_suffix(1);
    return std::ranges::any_of(attributes, [&](std::string_view one) { return before.ends_with(one); });
}

}  // namespace

dash_courier::dash_courier(stream_t& stream, avformat_input& input, const std::string& url, const std::string& list)
    : stream_(stream),
      input_(input),
      url_(url.substr(0, url.find('#'))),
      key_(random_key()),
      is_live_(is_live_dash(list)),
      list_(lasting(list)),
      wants_pieces_(is_live_) {
    const size_t path = std::min(url_.find_first_of("/?", url_.find("//") + 2), url_.size());
    address_ = address_of(url_.substr(0, path)) + url_.substr(path);
}

dash_courier::~dash_courier() {
    {
        const std::lock_guard lock(mutex_);
        leaving_ = true;
        for (const door& one : doors_) shutdown(one.socket, SHUT_RDWR);
    }
    for (std::thread& worker : workers_) worker.join();
    for (const door& one : doors_) close(one.socket);
}

void dash_courier::introduce(AVDictionary** options) const {
    av_dict_set(options, "user_agent", key_.c_str(), 0);
    av_dict_set(options, "http_proxy", "none", 0);  // nor that of the environment
    for (const char* of_servers : {"referer", "cookies", "rw_timeout"}) av_dict_set(options, of_servers, nullptr, 0);
}

// Each server gets a port, so that all references from one address to another hold.
std::string dash_courier::address_of(const std::string& server) {
    constexpr size_t most_servers = 100;
    const std::string here = "http://127.0.0.1:", nowhere = here + "0";
    const std::lock_guard lock(mutex_);
    auto found = std::ranges::find(doors_, server, &door::server);
    if (found == doors_.end()) {
        if (leaving_ || doors_.size() == most_servers) return nowhere;
        const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        auto* address = reinterpret_cast<sockaddr*>(&place);
        if (bind(made, address, size) || listen(made, 16) || getsockname(made, address, &size)) {
            close(made);
            return nowhere;
        }
        found = doors_.insert(found, {server, made, ntohs(place.sin_port)});
        add_worker(*found);
    }
    return here + std::to_string(found->port);
}

std::string dash_courier::with_our_addresses(const std::string& given) {
    const std::string list = without_ttml_files(given);
    std::string result;
    size_t done = 0;
    for (size_t at = 0; (at = list.find("//", at)) != list.npos; at += 2) {
        size_t start = at;
        for (const std::string_view scheme : {"https:", "http:"})
            if (std::string_view(list).substr(done, at - done).ends_with(scheme)) start = at - scheme.size();
        if (!names_address(std::string_view(list).substr(done, start - done))) continue;
        const std::string scheme = start < at ? list.substr(start, at - start) : url_.substr(0, url_.find("//"));
        const size_t end = std::min(list.find_first_of("/?#\"'<", at + 2), list.size());
        result += list.substr(done, start - done) + address_of(scheme + list.substr(at, end - at));
        done = end;
    }
    return result + list.substr(done);
}

// With the lock.
void dash_courier::add_worker(door& at) {
    at.waiting++;
    workers_.emplace_back([this, &at] { work(at); });
}

void dash_courier::work(door& at) {
    for (int peer; (peer = accept4(at.socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        {
            const std::lock_guard lock(mutex_);
            if (--at.waiting == 0 && !leaving_) add_worker(at);
        }
        serve(at, peer);
        close(peer);
        const std::lock_guard lock(mutex_);
        at.waiting++;
    }
}

std::string dash_courier::request_of(int peer) const {
    constexpr timeval moment{.tv_sec = 0, .tv_usec = 100'000};
    constexpr int at_once = 1;
    setsockopt(peer, SOL_SOCKET, SO_RCVTIMEO, &moment, sizeof moment);
    setsockopt(peer, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
    std::string request;
    char bytes[4096];
    while (!leaving_ && request.find("\r\n\r\n") == request.npos && request.size() < largest_request) {
        const ssize_t size = recv(peer, bytes, sizeof bytes, 0);
        if (size == 0) return {};
        if (size > 0) request.append(bytes, size_t(size));
    }
    return request;
}

std::string dash_courier::present_list(const AVIOInterruptCB& interrupt) const {
    AVIOContext* io = nullptr;
    if (open_web_file(&io, stream_.avformat_url, stream_, interrupt) < 0) return {};
    const std::string list = text_of(io);
    avio_closep(&io);
    return list;
}

// At the end of its timelines, FFmpeg goes on with a piece that it has had, as it may with any new list. Those are
// refused until it comes to the next one.
bool dash_courier::refuses(const std::string& piece, const AVIOInterruptCB& interrupt) {
    std::unique_lock lock(mutex_);
    if (std::ranges::find(given_, piece) == given_.end()) return false;
    const bool is_stuck = refused_ == piece, wants_list = is_stuck || !refused_;
    refused_ = wants_list ? "" : piece;
    lock.unlock();
    if (is_stuck) rest(interrupt);  // the list hasn't grown yet
    wants_pieces_ = wants_list;
    return true;
}

void dash_courier::serve(const door& at, int peer) {
    const std::string request = request_of(peer);
    if (between(request, "\r\nUser-Agent: ", "\r\n") != key_) return;
    const std::string url = at.server + between(request, "GET ", " HTTP/");
    const bool is_list = url == url_;
    if (is_list && !list_.empty() && !wants_pieces_.exchange(false)) return send_text(peer, with_our_addresses(list_));

    struct visit {
        const dash_courier& courier;
        int peer;
    } here{*this, peer};
    const auto is_over = [](void* opaque) {
        const auto& [courier, peer] = *static_cast<visit*>(opaque);
        char next;
        return int(courier.leaving_ || recv(peer, &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0);
    };
    const std::string range = between(request, "\r\nRange: bytes=", "\r\n");
    const int64_t begin = std::atoll(range.c_str()), last = std::atoll(range.c_str() + range.find('-') + 1);
    const AVIOInterruptCB interrupt = {is_over, &here};
    const bool is_live_piece = is_live_ && !is_list && !begin;
    if (is_live_piece && refuses(url, interrupt)) return void(send_all(peer, refusal));
    AVIOContext* io = nullptr;
    // Where a live film's list has led to may be open for a while only.
    const std::string& place = is_list ? stream_.avformat_url : url;
    const auto open = [&] { return open_web_file(&io, place, stream_, interrupt, begin, last ? last + 1 : 0); };
    int result = open();
    // Of a live film the next piece may not be there yet. FFmpeg would ask for the one after it, without a pause.
    const auto may_come = [&] {
        return is_live_ && !is_list && result < 0 && result != AVERROR_HTTP_UNAUTHORIZED &&
               result != AVERROR_HTTP_FORBIDDEN;
    };
    std::optional<std::string> before;
    for (int pauses = 0; may_come() && pauses <= LIVE_PAUSES && (!before || rest(interrupt));) {
        const std::string list = present_list(interrupt), timelines = timelines_of(list);
        result = open();
        if (!before) before = timelines;
        pauses += timelines.empty() || timelines != before;  // else the broadcast itself pauses
        if (may_come() && is_dash(list) && !is_live_dash(list)) return input_.end();
    }
    if (result < 0) {
        failure_ = result;
        wants_pieces_ = is_live_;
        send_all(peer, refusal);
    } else if (is_list) {
        send_text(peer, with_our_addresses(without_numbers(text_of(io))));
    } else {
        if (is_live_piece) {
            const std::lock_guard lock(mutex_);
            given_.push_back(url);
            if (given_.size() > most_given) given_.pop_front();
            refused_.reset();
        }
        send_piece(peer, io, begin, last);
    }
    avio_closep(&io);
}

}  // namespace lavf
