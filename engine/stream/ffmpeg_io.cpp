/*
 * Gives FFmpeg its network options and turns what comes back into answers for the player. The
 * options are filled in for opening an address; on an open AVIOContext, option_of and text_of
 * fetch what the server said, and says_web_page builds on the first. When something fails,
 * network_failure makes a Failure of FFmpeg's code and asks host_exists whether a vague I/O error
 * was really an unknown name. Nothing here is remembered between calls.
 */
#include "engine/stream/ffmpeg_io.h"

#include <netdb.h>

#include <cerrno>
#include <cstdlib>
#include <thread>

#include "engine/base/engine_time.h"
#include "engine/base/globals.h"
#include "engine/base/player_bridge.h"
#include "engine/base/text.h"
#include "engine/stream/address.h"
#include "platform/text/referrer.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

namespace {

constexpr const char* patience = "10000000";  // microseconds without an answer

// FFmpeg's TLS trusts everybody unless told whom.
const char* trusted_authorities() {
    // A variable that is set but empty counts as unset.
    const char* const chosen = getenv("SSL_CERT_FILE");
    return chosen && *chosen ? chosen : "/etc/ssl/certs/ca-certificates.crt";
}

}  // namespace

void add_network_options(const std::string& url, AVDictionary** options, const std::string& site) {
    const address_t address = address_t::parse(url.substr(url.starts_with("crypto+") ? 7 : 0));
    const std::string& scheme = address.scheme;
    av_dict_set(options, "tls_verify", "1", 0);
    av_dict_set(options, "ca_file", trusted_authorities(), 0);
    // These protocols read "timeout" as microseconds; elsewhere it means something else.
    const bool own_timeout = scheme == "ftp" || scheme == "rtsp" || scheme == "rtp" || scheme == "udp";
    av_dict_set(options, own_timeout ? "timeout" : "rw_timeout", patience, 0);
    if (scheme == "http" || scheme == "https") {
        const bool tablet = GetDevcieLandscapeWidth() == 1024;
        av_dict_set(options, "user_agent", tablet ? "Vesmira/1.0 (Quendar/iPad)" : "Vesmira/1.0 (Quendar/iPhone)", 0);
        const std::string referrer = referrerFor(site, address.text());
        // A null value removes the entry, so a referrer already in the dictionary doesn't go along
        // to an address that should get none.
        av_dict_set(options, "referer", referrer.empty() ? nullptr : referrer.c_str(), 0);
        av_dict_set(options, "reconnect", "1", 0);
        av_dict_set(options, "reconnect_delay_max", "16", 0);
    } else if (scheme == "udp") {
        av_dict_set(options, "overrun_nonfatal", "1", 0);
        av_dict_set(options, "reuse", "1", 0);  // the stream before may still be closing
    }
}

// The option usually belongs to the protocol below the AVIOContext, hence the search among its
// children. FFmpeg allocates the value, so it is copied and freed here. Empty when there is no
// such option.
std::string option_of(AVIOContext* io, const char* name) {
    uint8_t* value = nullptr;
    if (av_opt_get(io, name, AV_OPT_SEARCH_CHILDREN, &value) < 0) return {};
    const std::string text(reinterpret_cast<const char*>(value));
    av_free(value);
    return text;
}

bool says_web_page(AVIOContext* io) {
    return starts_ignoring_case(option_of(io, "mime_type"), "text/html");
}

// The limit is checked only before each block: with 5000 as `most`, a long answer gives 8192
// bytes, two whole blocks. An error ends the text just as its end does.
std::string text_of(AVIOContext* io, size_t most) {
    std::string text;
    uint8_t block[4096];
    for (int size; text.size() < most && (size = avio_read(io, block, sizeof block)) > 0;)
        text.append(block, block + size);
    return text;
}

// Sleeps in short steps and asks the callback before each, so that an interruption is noticed
// after about 50 ms instead of a whole second.
bool rest(const AVIOInterruptCB& interrupt) {
    using namespace std::chrono_literals;
    for (const auto start = engine_now(); engine_now() - start < 1s; std::this_thread::sleep_for(50ms))
        if (interrupt.callback(interrupt.opaque)) return false;
    return true;
}

bool host_exists(const std::string& host) {
    addrinfo* found = nullptr;
    const int result = getaddrinfo(host.c_str(), nullptr, nullptr, &found);
    if (result == 0) freeaddrinfo(found);
    // Lack of memory or a system error says nothing about the name, so the host then counts as
    // existing.
    return result == 0 || result == EAI_MEMORY || result == EAI_SYSTEM;
}

// The two cases that need more than the code come before the table: a refused login depends on
// whether the address names a user, and EIO on whether its host can be found.
Failure network_failure(int code, const address_t& address) {
    static constexpr struct {
        int code;
        FailureCode failure;
    } failures[] = {
        {AVERROR_HTTP_UNAUTHORIZED, FailureCode::wrongLogin},
        {AVERROR_HTTP_FORBIDDEN, FailureCode::serverForbids},
        {AVERROR_HTTP_NOT_FOUND, FailureCode::notOnServer},
        {AVERROR_HTTP_BAD_REQUEST, FailureCode::requestRefused},
        {AVERROR_HTTP_OTHER_4XX, FailureCode::requestRefused},
        {AVERROR_HTTP_SERVER_ERROR, FailureCode::serverFault},
        {AVERROR(ECONNREFUSED), FailureCode::connectionRefused},
        {AVERROR(ECONNRESET), FailureCode::connectionClosed},
        {AVERROR(EPIPE), FailureCode::connectionClosed},
        {AVERROR(ETIMEDOUT), FailureCode::serverSilent},
        {AVERROR(EHOSTUNREACH), FailureCode::serverUnreachable},
        {AVERROR(ENETUNREACH), FailureCode::noNetwork},
        {AVERROR(EACCES), FailureCode::wrongLogin},
        {AVERROR(EPERM), FailureCode::requestRefused},  // -1, which FFmpeg gives when it knows no better
        {AVERROR(ENOENT), FailureCode::notOnServer},
        {AVERROR(ENOSYS), FailureCode::notStreamable},  // where only everything can be had
        {AVERROR(EIO), FailureCode::serverLost},        // FFmpeg also says so when nobody has that name
        {AVERROR_EXIT, FailureCode::stopped},
        {AVERROR_INVALIDDATA, FailureCode::senselessAnswer},
        {AVERROR_PROTOCOL_NOT_FOUND, FailureCode::unplayableAddress},
    };
    const bool wrong_login = code == AVERROR_HTTP_UNAUTHORIZED || code == AVERROR(EACCES);
    if (wrong_login && !address.has_user) return FailureCode::loginNeeded;
    if (code == AVERROR(EIO) && !host_exists(address.host)) {
        return {FailureCode::noServer, address.host};
    }
    for (const auto& row : failures) {
        if (row.code == code) return row.failure;
    }
    // For a code without a row, FFmpeg's own description goes along as the detail.
    char text[AV_ERROR_MAX_STRING_SIZE];
    av_strerror(code, text, sizeof text);
    return {FailureCode::connectionFailed, text};
}
