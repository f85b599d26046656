/*
 * Runs one GET and hands over its outcome once. The constructor starts the request, receive()
 * gathers the body piece by piece, and finish() makes an Answer of the reply and calls done_.
 * reply_ is set only while the transfer runs, which tells the destructor whether there is anything
 * to call off; done_ isn't called then.
 */
#include <QCoreApplication>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QSslConfiguration>
#include <QTimer>

#include "platform/net/http_client.h"

namespace HttpClient {
namespace {

Head headOf(const QNetworkReply& reply) {
    Head head{reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt()};
    for (const auto& [name, value] : reply.rawHeaderPairs()) head.headers.insert(name.toLower(), value);
    return head;
}

Failure errorOf(const QNetworkReply& reply) {
    switch (reply.error()) {
        case QNetworkReply::NoError:
            return {};
        case QNetworkReply::HostNotFoundError:
            return FailureCode::noServer;
        case QNetworkReply::RemoteHostClosedError:
            return FailureCode::serverLost;
        case QNetworkReply::TimeoutError:
            return FailureCode::serverSilent;
        case QNetworkReply::SslHandshakeFailedError:
            return FailureCode::serverUntrusted;
        case QNetworkReply::ProtocolUnknownError:
        case QNetworkReply::ProtocolFailure:
        case QNetworkReply::TooManyRedirectsError:
            return FailureCode::senselessAnswer;
        default:
            const int status = headOf(reply).status;
            // An HTTP error such as 404 is no failure of the connection: finish() derives it from
            // the status.
            if (status >= 400) return {};
            // With a 2xx status the answer had begun and then broke off.
            return status / 100 == 2 ? FailureCode::serverLost : FailureCode::serverUnreachable;
    }
}

}  // namespace

void SharedGet::prepare() {
    std::ignore = QSslConfiguration::defaultConfiguration();
}

SharedGet::SharedGet(const QUrl& url, const QHash<QByteArray, QByteArray>& headers, const Limits& limits, Done done)
    : mostBytes_(limits.bytes), done_(std::move(done)) {
    // One manager for all requests, made by the first and owned by the application.
    static auto* network = new QNetworkAccessManager(qApp);
    QNetworkRequest request(url);
    request.setTransferTimeout(int(limits.silence.count()));
    for (const auto& [name, value] : headers.asKeyValueRange()) request.setRawHeader(name, value);
    reply_ = network->get(request);
    connect(reply_, &QNetworkReply::readyRead, this, &SharedGet::receive);
    connect(reply_, &QNetworkReply::finished, this, &SharedGet::finish);
    // Limits the whole transfer, where the timeout above limits only silence. With the reply as
    // context, the timer can't outlive it.
    QTimer::singleShot(limits.transfer, reply_.data(), &QNetworkReply::abort);
}

SharedGet::~SharedGet() {
    if (!reply_) return;
    reply_->disconnect(this);
    reply_->abort();
    reply_->deleteLater();
}

void SharedGet::receive() {
    // One byte more than allowed is enough to prove an excess: with a limit of 100 and 90 bytes
    // held, at most 11 are read.
    body_ += reply_->read(std::min(reply_->bytesAvailable(), mostBytes_ + 1 - body_.size()));
    if (body_.size() > mostBytes_ || headOf(*reply_).length() > mostBytes_) reply_->abort();
}

void SharedGet::finish() {
    // Cleared before done_ is called, so that the destructor finds nothing left to abort.
    QNetworkReply* reply = std::exchange(reply_, nullptr);
    reply->disconnect(this);
    reply->deleteLater();
    Answer answer{errorOf(*reply), headOf(*reply), std::move(body_)};
    if (answer.body.size() > mostBytes_) answer.error = FailureCode::senselessAnswer;
    if (answer.error.empty()) answer.error = errorOfStatus(answer.head.status);
    std::exchange(done_, {})(answer);
}

}  // namespace HttpClient
