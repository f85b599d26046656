#include "platform/net/curl_transfer.h"

namespace {

constexpr long connectSeconds = 20, silentSeconds = 45, bufferSize = 512 << 10;

// The library waits for some replies by itself, and asks here meanwhile.
int isStopped(const std::stop_token* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return stop->stop_requested();
}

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
    while (!stop_.stop_requested() && step(loop.get(), &running) == CURLM_OK && running > 0)
        wait(loop.get(), nullptr, 0, 200, nullptr);
    const CURLMsg* message = CURL_CALL(multi_info_read)(loop.get(), &running);
    const CURLcode result = message ? message->data.result : CURLE_ABORTED_BY_CALLBACK;
    CURL_CALL(multi_remove_handle)(loop.get(), transfer_.get());
    return result;
}
