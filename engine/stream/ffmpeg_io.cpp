#include "engine/stream/ffmpeg_io.h"

#include <netdb.h>

#include <cerrno>
#include <cstdlib>
#include <iterator>

#include "engine/base/abort_flag.h"
#include "engine/base/globals.h"
#include "engine/base/player_bridge.h"
#include "engine/stream/address.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

constexpr const char* patience = "10000000";  // microseconds without an answer

// FFmpeg's TLS trusts everybody unless told whom.
const char* trusted_authorities() {
    const char* const chosen = getenv("SSL_CERT_FILE");
    return chosen && *chosen ? chosen : "/etc/ssl/certs/ca-certificates.crt";
}

}  // namespace

void add_network_options(const std::string& url, AVDictionary** options) {
    std::string scheme = address_t::parse(url).scheme;
    scheme.erase(0, scheme.find('+') + 1);  // "crypto+http"
    av_dict_set(options, "tls_verify", "1", 0);
    av_dict_set(options, "ca_file", trusted_authorities(), 0);
    // These protocols read "timeout" as microseconds; elsewhere it means something else.
    const bool own_timeout = scheme == "ftp" || scheme == "rtsp" || scheme == "rtp" || scheme == "udp";
    av_dict_set(options, own_timeout ? "timeout" : "rw_timeout", patience, 0);
    if (scheme == "http" || scheme == "https") {
        const bool tablet = GetDevcieLandscapeWidth() == 1024;
        av_dict_set(options, "user_agent", tablet ? "Vesmira/1.0 (Quendar/iPad)" : "Vesmira/1.0 (Quendar/iPhone)", 0);
        av_dict_set(options, "reconnect", "1", 0);
        av_dict_set(options, "reconnect_delay_max", "16", 0);
    } else if (scheme == "rtsp" && rtsp_over_tcp) {
        av_dict_set(options, "rtsp_transport", "tcp", 0);
    } else if (scheme == "udp") {
        av_dict_set(options, "overrun_nonfatal", "1", 0);
        av_dict_set(options, "reuse", "1", 0);  // the stream before may still be closing
    }
}

void prepare_avformat_input(const stream_t& stream, AVFormatContext& context, AVDictionary** options) {
    context.interrupt_callback = {[](void*) { return int(!ContinueCacheLoop()); }, nullptr};
    av_dict_set(options, "protocol_whitelist", remote_protocols, 0);
    add_network_options(stream.avformat_url, options);
}

bool host_exists(const std::string& host) {
    addrinfo* found = nullptr;
    const int result = getaddrinfo(host.c_str(), nullptr, nullptr, &found);
    if (result == 0) freeaddrinfo(found);
    return result == 0 || result == EAI_MEMORY || result == EAI_SYSTEM;
}

std::string network_error_text(int code, const address_t& address) {
    static constexpr struct {
        int code;
        const char* text;
    } texts[] = {
        {AVERROR_HTTP_UNAUTHORIZED, "The user name or the password is wrong."},
        {AVERROR_HTTP_FORBIDDEN, "The server doesn't allow this file to be read."},
        {AVERROR_HTTP_NOT_FOUND, "There is no such file on the server."},
        {AVERROR_HTTP_BAD_REQUEST, "The server refused the request."},
        {AVERROR_HTTP_OTHER_4XX, "The server refused the request."},
        {AVERROR_HTTP_SERVER_ERROR, "The server has a problem of its own."},
        {AVERROR(ECONNREFUSED), "The server refused the connection."},
        {AVERROR(ECONNRESET), "The server closed the connection."},
        {AVERROR(EPIPE), "The server closed the connection."},
        {AVERROR(ETIMEDOUT), "The server doesn't answer."},
        {AVERROR(EHOSTUNREACH), "The server can't be reached."},
        {AVERROR(ENETUNREACH), "The network can't be reached."},
        {AVERROR(EACCES), "The user name or the password is wrong."},
        {AVERROR(EPERM), "The server refused the request."},  // -1, which FFmpeg gives when it knows no better
        {AVERROR(ENOENT), "There is no such file on the server."},
        {AVERROR(EIO), "The connection to the server was lost."},  // FFmpeg also says so when nobody has that name
        {AVERROR_EXIT, "Stopped."},
        {AVERROR_INVALIDDATA, "The server's answer makes no sense."},
        {AVERROR_PROTOCOL_NOT_FOUND, "Addresses of this kind can't be played."},
    };
    const bool wrong_login = code == AVERROR_HTTP_UNAUTHORIZED || code == AVERROR(EACCES);
    if (wrong_login && !address.has_user) return "The server asks for a user name and a password.";
    if (code == AVERROR(EIO) && !host_exists(address.host)) {
        return "There is no server called \"" + address.host + "\".";
    }
    for (const auto& row : texts) {
        if (row.code == code) return row.text;
    }
    char text[AV_ERROR_MAX_STRING_SIZE];
    av_strerror(code, text, sizeof text);
    return std::string("The connection failed: ") + text + ".";
}
