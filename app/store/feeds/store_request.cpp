#include "app/store/feeds/store_request.h"

#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QSslConfiguration>
#include <QTimer>

#include "app/store/feeds/store_configuration.h"
#include "platform/foundation/background.h"

namespace {

constexpr qint64 mostBytes = 16 << 20;
constexpr std::chrono::minutes longestTransfer(2);  // for a peer that trickles
constexpr int ok = 200, notModified = 304;

QNetworkAccessManager& network() {
    static auto* manager = new QNetworkAccessManager(qApp);
    return *manager;
}

struct Lookup {
    StoreRequest::Answer answer;
    std::optional<CachedResponse> oldCopy;
};

Lookup lookUp(const QUrl& url, CachePolicy policy, const StoreRequest::Reader& read) {
    std::optional<CachedResponse> copy;
    if (policy == CachePolicy::freshCopy) copy = response_cache::find(url);
    if (copy && copy->isFresh()) {
        if (std::any content = read(copy->body); content.has_value()) return {.answer = {content, copy->time}};
        copy.reset();
    }
    // The first call loads the TLS library and the certificates, which the main thread would otherwise wait for.
    std::ignore = QSslConfiguration::defaultConfiguration();
    return {.oldCopy = copy};
}

StoreRequest::Answer readAndKeep(const QUrl& url, const CachedResponse& response, const StoreRequest::Reader& read) {
    const std::any content = read(response.body);
    if (content.has_value()) response_cache::keep(url, response);
    return {content, QDateTime::currentDateTime()};
}

}  // namespace

StoreRequest::StoreRequest(const QString& address, CachePolicy policy, Reader read, Done done)
    : url_(address), read_(std::move(read)), done_(std::move(done)) {
    if (url_.scheme() != "http" && url_.scheme() != "https") {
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

StoreRequest::~StoreRequest() {
    if (!reply_) return;
    reply_->disconnect(this);
    reply_->abort();
    reply_->deleteLater();
}

void StoreRequest::send() {
    QNetworkRequest request(url_);
    request.setTransferTimeout(int(StoreConfiguration::current().longestSilence.count()));
    if (oldCopy_ && !oldCopy_->entityTag.isEmpty()) request.setRawHeader("If-None-Match", oldCopy_->entityTag);
    reply_ = network().get(request);
    connect(reply_, &QNetworkReply::readyRead, this, &StoreRequest::receive);
    connect(reply_, &QNetworkReply::finished, this, &StoreRequest::replyFinished);
    QTimer::singleShot(longestTransfer, reply_.data(), &QNetworkReply::abort);
}

void StoreRequest::receive() {
    body_ += reply_->read(std::min(reply_->bytesAvailable(), mostBytes + 1 - body_.size()));
    const qint64 announced = reply_->header(QNetworkRequest::ContentLengthHeader).toLongLong();
    if (body_.size() > mostBytes || announced > mostBytes) reply_->abort();
}

void StoreRequest::replyFinished() {
    QNetworkReply* reply = std::exchange(reply_, nullptr);
    reply->disconnect(this);
    reply->deleteLater();
    const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    const bool copyHolds = status == notModified && oldCopy_;
    if (reply->error() || body_.size() > mostBytes || (status != ok && !copyHolds)) return finish({});
    const CachedResponse response = copyHolds ? *oldCopy_ : CachedResponse{std::move(body_), reply->rawHeader("ETag")};
    runInBackground(
        this, [url = url_, response, read = read_] { return readAndKeep(url, response, read); },
        [this](const Answer& answer) { finish(answer); });
}

void StoreRequest::finish(const Answer& answer) {
    std::exchange(done_, {})(answer);
}
