#pragma once

#include <curl/curl.h>

#include <memory>
#include <stop_token>

#include "platform/foundation/late_library.h"

// libcurl, which is loaded for the first transfer. Null when it can't be used.
const LateLibrary* curlLibrary();

// Its functions are called as CURL_CALL(easy_init)().
#define CURL_CALL(function) LATE_FUNCTION(*curlLibrary(), curl_##function)

// What FTP and HTTP clients share: one transfer that blocks, gives up on silent servers and when the network has
// changed, and ends at once when a stop is requested. It takes bytes only as quickly as they are stored. Needs the
// library.
class CurlTransfer {
  public:
    explicit CurlTransfer(std::stop_token stop);

    template <class Value>
    void set(CURLoption option, Value value) {
        CURL_CALL(easy_setopt)(transfer_.get(), option, value);
    }
    CURLcode perform();  // CURLE_ABORTED_BY_CALLBACK after a stop

  private:
    const std::stop_token stop_;
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> transfer_;
};
