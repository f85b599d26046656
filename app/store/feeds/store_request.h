#pragma once

#include <QObject>
#include <any>
#include <functional>
#include <memory>

#include "app/store/feeds/response_cache.h"
#include "platform/net/http_client.h"

enum class CachePolicy {
    freshCopy,  // a copy younger than a day will do; the store is asked whether an older one still holds
    network,
};

// Fetches one list or picture, over HTTP or HTTPS only, and has it read in the background. Deleting it cancels it.
// Main thread.
class StoreRequest : public QObject {
  public:
    struct Answer {
        std::any content;  // none after a failure: no network, an error, silence, too many bytes or unreadable ones
        QDateTime time;
    };
    // On another thread. What it makes nothing of isn't cached.
    using Reader = std::function<std::any(const QByteArray& body)>;
    // Called once, later. It may delete the request.
    using Done = std::function<void(const Answer& answer)>;

    StoreRequest(const QString& address, CachePolicy policy, Reader read, Done done);

  private:
    void send();
    void answered(const HttpClient::Answer& reply);
    void finish(const Answer& answer);

    const QUrl url_;
    const Reader read_;
    Done done_;
    std::optional<CachedResponse> oldCopy_;
    std::unique_ptr<HttpClient::SharedGet> transfer_;
};
