#include "platform/net/curl_transfer.h"

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <utility>

namespace {

constexpr long connectSeconds = 20, silentSeconds = 45, bufferSize = 512 << 10;

// The library waits for some replies by itself, and asks here meanwhile.
int isStopped(const std::stop_token* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return stop->stop_requested();
}

using Address = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

Address addressOf(CURL* transfer, CURLINFO end) {
    const char* text = nullptr;
    addrinfo kind{}, *address = nullptr;
    kind.ai_flags = AI_NUMERICHOST;
    kind.ai_socktype = SOCK_DGRAM;
    const bool isKnown = CURL_CALL(easy_getinfo)(transfer, end, &text) == CURLE_OK && text && *text;
    if (isKnown && getaddrinfo(text, nullptr, &kind, &address) != 0) address = nullptr;
    return {address, freeaddrinfo};
}

// Whether the address that this connection begins at is gone, though there is a way to the server: the device is in
// another network now, and nothing will ever come by this connection. Sends nothing.
bool isCutOff(CURL* transfer) {
    const Address ours = addressOf(transfer, CURLINFO_LOCAL_IP), server = addressOf(transfer, CURLINFO_PRIMARY_IP);
    if (!ours || !server) return false;
    const int probe = socket(server->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isGone = bind(probe, ours->ai_addr, ours->ai_addrlen) != 0 && errno == EADDRNOTAVAIL;
    const bool isCut = isGone && connect(probe, server->ai_addr, server->ai_addrlen) == 0;
    if (probe >= 0) close(probe);
    return isCut;
}

// Looks from time to time, and twice: an address that has just come back can't be used at once.
class CutOffWatch {
  public:
    bool isOver(CURL* transfer) {
        const auto now = std::chrono::steady_clock::now();
        if (now < next_) return false;
        next_ = now + pause;
        return std::exchange(wasCutOff_, isCutOff(transfer)) && wasCutOff_;
    }

  private:
    static constexpr std::chrono::seconds pause{3};
    std::chrono::steady_clock::time_point next_ = std::chrono::steady_clock::now() + pause;
    bool wasCutOff_ = false;
};

}  // namespace

const LateLibrary* curlLibrary() {
    static const LateLibrary library("libcurl.so.4");
    static const bool isStarted = library && LATE_FUNCTION(library, curl_global_init)(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    return isStarted ? &library : nullptr;
}

CurlTransfer::CurlTransfer(std::stop_token stop)
    : stop_(std::move(stop)), transfer_(CURL_CALL(easy_init)(), CURL_CALL(easy_cleanup)) {
    set(CURLOPT_BUFFERSIZE, bufferSize);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // doesn't wait for a name that is being looked up
    set(CURLOPT_CONNECTTIMEOUT, connectSeconds);
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, silentSeconds);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, silentSeconds);
    set(CURLOPT_XFERINFOFUNCTION, isStopped);
    set(CURLOPT_XFERINFODATA, &stop_);
    set(CURLOPT_NOPROGRESS, 0L);
}

// As curl_easy_perform(), which would notice a stop only once a second.
CURLcode CurlTransfer::perform() {
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> loop(CURL_CALL(multi_init)(), CURL_CALL(multi_cleanup));
    const std::stop_callback onStop(stop_, [&] { CURL_CALL(multi_wakeup)(loop.get()); });
    const auto step = CURL_CALL(multi_perform);
    const auto wait = CURL_CALL(multi_poll);
    CURL_CALL(multi_add_handle)(loop.get(), transfer_.get());
    int running = 0;
    CutOffWatch watch;
    bool isLost = false;
    while (!isLost && !stop_.stop_requested() && step(loop.get(), &running) == CURLM_OK && running > 0) {
        wait(loop.get(), nullptr, 0, 200, nullptr);
        isLost = watch.isOver(transfer_.get());
    }
    const CURLMsg* message = CURL_CALL(multi_info_read)(loop.get(), &running);
    const CURLcode result = message ? message->data.result : isLost ? CURLE_RECV_ERROR : CURLE_ABORTED_BY_CALLBACK;
    CURL_CALL(multi_remove_handle)(loop.get(), transfer_.get());
    return result;
}
