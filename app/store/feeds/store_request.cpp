/*
 * Looks for a copy on the disk, makes a transfer unless a fresh copy could be read, then reads and
 * keeps what came. Disk work and the reader run in the background, and the steps between them on
 * the request itself. finish() reports the end, with empty content for a failure.
 */
#include "app/store/feeds/store_request.h"

#include <QTimer>

#include "app/store/feeds/store_configuration.h"
#include "platform/foundation/background.h"

namespace {

constexpr qint64 mostBytes = 16 << 20;
constexpr std::chrono::minutes longestTransfer(2);  // for a peer that trickles
constexpr int ok = 200, notModified = 304;

struct Lookup {
    StoreRequest::Answer answer;
    std::optional<CachedResponse> oldCopy;
};

Lookup lookUp(const QUrl& url, CachePolicy policy, const StoreRequest::Reader& read) {
    std::optional<CachedResponse> copy;
    // With another policy there is no copy, so no tag is sent and the store has to give the whole
    // body.
    if (policy == CachePolicy::freshCopy) copy = response_cache::find(url);
    if (copy && copy->isFresh()) {
        if (std::any content = read(copy->body); content.has_value()) return {.answer = {content, copy->time}};
        // Drops a copy that can't be read, tag and all; otherwise the store could confirm it with
        // a 304 and the same bytes would fail again.
        copy.reset();
    }
    HttpClient::SharedGet::prepare();
    return {.oldCopy = copy};
}

StoreRequest::Answer readAndKeep(const QUrl& url, const CachedResponse& response, const StoreRequest::Reader& read) {
    const std::any content = read(response.body);
    // Unreadable answers aren't kept. After a 304 this writes the old body again, which renews its
    // time.
    if (content.has_value()) response_cache::keep(url, response);
    return {content, QDateTime::currentDateTime()};
}

}  // namespace

StoreRequest::StoreRequest(const QString& address, CachePolicy policy, Reader read, Done done)
    : url_(address), read_(std::move(read)), done_(std::move(done)) {
    if (url_.scheme() != "http" && url_.scheme() != "https") {
        // Deferred, so that the callback doesn't run before the caller holds the new request.
        QTimer::singleShot(0, this, [this] { finish({}); });
        return;
    }
    runInBackground(
        this, [url = url_, policy, read = read_] { return lookUp(url, policy, read); },
        [this](const Lookup& found) {
            if (found.answer.content.has_value()) return finish(found.answer);
            oldCopy_ = found.oldCopy;
            send();
        });
}

void StoreRequest::send() {
    QHash<QByteArray, QByteArray> headers;
    if (oldCopy_ && !oldCopy_->entityTag.isEmpty()) headers["If-None-Match"] = oldCopy_->entityTag;
    const HttpClient::SharedGet::Limits limits{mostBytes, StoreConfiguration::current().longestSilence,
                                               longestTransfer};
    transfer_ = std::make_unique<HttpClient::SharedGet>(url_, headers, limits,
                                                        [this](const HttpClient::Answer& reply) { answered(reply); });
}

void StoreRequest::answered(const HttpClient::Answer& reply) {
    const bool copyHolds = reply.head.status == notModified && oldCopy_;
    // A 304 without a copy fails too, and a stale copy doesn't stand in for a failed transfer.
    if (!copyHolds && (!reply.error.empty() || reply.head.status != ok)) return finish({});
    const CachedResponse response = copyHolds ? *oldCopy_ : CachedResponse{reply.body, reply.head.headers["etag"]};
    runInBackground(
        this, [url = url_, response, read = read_] { return readAndKeep(url, response, read); },
        [this](const Answer& answer) { finish(answer); });
}

void StoreRequest::finish(const Answer& answer) {
    // The callback may destroy this request, as StoreModel's does, so it is moved out of done_
    // first and no member may be used after it.
    std::exchange(done_, {})(answer);
}
