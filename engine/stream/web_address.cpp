#include "engine/stream/web_address.h"

#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/stream/ffmpeg_io.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/base64.h>
}

namespace {

std::string login_of(const address_t& address) {
    const std::string login = address.user + ":" + address.password;
    std::string text(AV_BASE64_SIZE(login.size()), 0);
    av_base64_encode(text.data(), int(text.size()), reinterpret_cast<const uint8_t*>(login.data()), int(login.size()));
    return text.c_str();
}

int port_of(const address_t& address) {
    return address.port >= 0 ? address.port : address.scheme == "https" ? 443 : 80;
}

bool are_one_server(const address_t& one, const address_t& other) {
    return one.scheme == other.scheme && equals_ignoring_case(one.host, other.host) && port_of(one) == port_of(other);
}

// The head of the answer to the same request that FFmpeg has just made.
std::string ask(const address_t& address, const std::string& cookies, const std::string& site,
                const AVIOInterruptCB& interrupt, bool shows_login = false) {
    AVDictionary* options = nullptr;
    add_network_options(address.text(), &options, site);
    const size_t fragment = address.path.find('#');
    std::string request = "GET " + (address.path.starts_with('/') ? "" : std::string("/")) +
                          address.path.substr(0, fragment) + " HTTP/1.1\r\nHost: " + address.server() +
                          "\r\nAccept: */*\r\nRange: bytes=0-\r\nConnection: close\r\n";
    for (const auto& [name, option] : {std::pair("User-Agent", "user_agent"), {"Referer", "referer"}})
        if (const auto* entry = av_dict_get(options, option, nullptr, 0))
            request += std::string(name) + ": " + entry->value + "\r\n";
    if (shows_login) request += "Authorization: Basic " + login_of(address) + "\r\n";
    std::string shown;
    for (const std::string& line : split(cookies, '\n'))
        if (!line.empty()) shown += (shown.empty() ? "" : "; ") + line.substr(0, line.find(';'));
    if (!shown.empty()) request += "Cookie: " + shown + "\r\n";
    request += "\r\n";

    const std::string transport = address.scheme == "https" ? "tls://" : "tcp://";
    const std::string host = address_t{.host = address.host, .port = port_of(address)}.server();
    AVIOContext* io = nullptr;
    avio_open2(&io, (transport + host).c_str(), AVIO_FLAG_READ_WRITE, &interrupt, &options);
    av_dict_free(&options);
    if (!io) return {};
    avio_write(io, reinterpret_cast<const uint8_t*>(request.data()), int(request.size()));
    avio_flush(io);
    std::string head;
    uint8_t bytes[4096];
    while (head.find("\r\n\r\n") == head.npos && head.size() < 65536) {
        const int size = avio_read_partial(io, bytes, sizeof bytes);
        if (size <= 0) break;
        head.append(bytes, bytes + size);
    }
    avio_closep(&io);
    head.resize(std::min(head.find("\r\n\r\n"), head.size()));
    if (!address.has_user || shows_login) return head;
    // It travels in the clear, so only a server that knows no other way gets it.
    const auto offers = [&](const std::string& way) {
        return lower_case(head).find("\nwww-authenticate: " + way) != head.npos;
    };
    return offers("basic") && !offers("digest") ? ask(address, cookies, site, interrupt, true) : head;
}

bool is_of_web(const address_t& address) {
    return address.scheme == "http" || address.scheme == "https";
}

std::string browser_cookies(const address_t& address, const stream_t& stream) {
    std::string lines;
    if (!is_of_web(address)) return lines;
    for (const std::string& cookie : cookiesFor(address.text(), stream.origin.cookies))
        lines += film_cookies::line(cookie, address);
    return lines;
}

}  // namespace

int open_web_address(std::string url, stream_t& stream, const AVIOInterruptCB& interrupt,
                     const std::function<int(const std::string& url, AVDictionary** options)>& open) {
    constexpr int most_redirections = 8;
    const std::string decryption = url.starts_with("crypto+") ? "crypto+" : "";
    bool can_ask = true;  // not through a proxy
    for (int i = 0;; i++) {
        const address_t address = address_t::parse(url.substr(decryption.size()));
        if (i && !is_of_web(address)) return AVERROR(EINVAL);
        AVDictionary* options = nullptr;
        add_network_options(url, &options, stream.origin.site);
        const std::string logins = can_ask ? browser_cookies(address, stream) : "";
        const std::string cookies = logins + stream.cookies.shown_to(address);
        if (!cookies.empty()) av_dict_set(&options, "cookies", cookies.c_str(), 0);
        const bool goes_alone = !logins.empty() || (can_ask && is_of_web(address) && address.has_user);
        if (goes_alone) av_dict_set(&options, "max_redirects", "0", 0);
        const int result = open(url, &options);
        av_dict_free(&options);
        if (result != AVERROR(EIO) || !goes_alone || i == most_redirections) return result;

        std::string next, given;
        for (const std::string& line : split(ask(address, cookies, stream.origin.site, interrupt), '\n')) {
            const std::string value(trimmed(line.substr(std::min(line.find(':'), line.size() - 1) + 1)));
            if (starts_ignoring_case(line, "location:")) next = value;
            if (starts_ignoring_case(line, "set-cookie:")) given += value + '\n';
        }
        stream.cookies.take(address, given);
        can_ask = !next.empty();
        if (!can_ask) continue;
        if (!has_scheme(next)) next = address_beside(address.text(), next);
        address_t there = address_t::parse(next);
        if (address.has_user && !there.has_user && are_one_server(address, there)) {
            there.user = address.user, there.password = address.password;
            there.has_user = true, there.has_password = address.has_password;
            next = there.text();
        }
        url = decryption + next;
    }
}

int open_web_file(AVIOContext** io, const std::string& url, stream_t& stream, const AVIOInterruptCB& interrupt,
                  int64_t begin, int64_t end) {
    const auto open = [&](const std::string& address, AVDictionary** options) {
        av_dict_set(options, "protocol_whitelist", remote_protocols, 0);
        if (begin) av_dict_set_int(options, "offset", begin, 0);
        if (end) av_dict_set_int(options, "end_offset", end, 0);
        return avio_open2(io, address.c_str(), AVIO_FLAG_READ, &interrupt, options);
    };
    const int result = open_web_address(url, stream, interrupt, open);
    if (result >= 0) stream.cookies.take(address_t::parse(option_of(*io, "location")), option_of(*io, "cookies"));
    return result;
}
