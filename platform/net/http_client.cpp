#include "platform/net/http_client.h"

#include <QAuthenticator>
#include <QCoreApplication>
#include <QEventLoop>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QRegularExpression>
#include <QSslConfiguration>
#include <QTimer>
#include <memory>

namespace HttpClient {
namespace {

constexpr int patience = 45'000;  // milliseconds without a byte
constexpr qint64 readAhead = 8 << 20, piece = 1 << 20, largestAnswer = 64 << 20;

QNetworkRequest requestFor(const Request& request) {
    QNetworkRequest made(request.url.adjusted(QUrl::RemoveUserInfo));
    made.setRawHeader("User-Agent", "Vesmira");
    made.setRawHeader("Accept-Encoding", "identity");  // lengths and ranges then count the bytes of the file
    for (const auto& [name, value] : request.headers.asKeyValueRange()) made.setRawHeader(name, value);
    made.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);  // which can't be slowed down for the disk
    made.setAttribute(QNetworkRequest::RedirectPolicyAttribute, request.headers.contains("Authorization")
                                                                    ? QNetworkRequest::ManualRedirectPolicy
                                                                    : QNetworkRequest::UserVerifiedRedirectPolicy);
    return made;
}

Head headOf(const QNetworkReply& reply) {
    Head head{reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt()};
    for (const auto& [name, value] : reply.rawHeaderPairs()) head.headers.insert(name.toLower(), value);
    return head;
}

TransferError errorOf(const QNetworkReply& reply) {
    switch (reply.error()) {
        case QNetworkReply::NoError:
            return TransferError::none;
        case QNetworkReply::HostNotFoundError:
            return TransferError::noSuchHost;
        case QNetworkReply::RemoteHostClosedError:
            return TransferError::lost;
        case QNetworkReply::TimeoutError:
            return TransferError::silent;
        case QNetworkReply::SslHandshakeFailedError:
            return TransferError::untrusted;
        case QNetworkReply::ProtocolUnknownError:
        case QNetworkReply::ProtocolFailure:
        case QNetworkReply::TooManyRedirectsError:
            return TransferError::nonsense;
        default:
            const int status = headOf(reply).status;
            if (status >= 400) return TransferError::none;
            return status / 100 == 2 ? TransferError::lost : TransferError::unreachable;
    }
}

bool isSameServer(const QUrl& one, const QUrl& other) {
    return one.scheme() == other.scheme() && one.host() == other.host() && one.port() == other.port();
}

}  // namespace

qint64 Head::length() const {
    bool isNumber = false;
    const qint64 length = headers.value("content-length").toLongLong(&isNumber);
    return isNumber && length >= 0 ? length : -1;
}

QString Head::fileName() const {
    constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;
    static const QRegularExpression extended(R"(\bfilename\*\s*=\s*([\w-]+)'[^']*'([^;\s]+))", anyCase);
    static const QRegularExpression plain(R"re(\bfilename\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^;]+)))re", anyCase);
    const auto textOf = [](const QByteArray& bytes) {
        return bytes.isValidUtf8() ? QString::fromUtf8(bytes) : QString::fromLatin1(bytes);
    };
    const QString disposition = textOf(headers.value("content-disposition"));
    if (const auto found = extended.match(disposition); found.hasMatch())
        return textOf(QByteArray::fromPercentEncoding(found.captured(2).toUtf8()));
    const auto found = plain.match(disposition);
    return found.captured(1).replace("\\\"", "\"") + found.captured(2).trimmed();
}

TransferError fetch(const Request& request, const std::function<bool(const Head&)>& takeHead,
                    const std::function<bool(QByteArrayView)>& takeBytes, std::stop_token stop) {
    if (request.url.host().isEmpty() || !QStringList{"http", "https"}.contains(request.url.scheme()))
        return TransferError::badAddress;
    QEventLoop loop;
    QNetworkAccessManager network;
    QObject::connect(&network, &QNetworkAccessManager::authenticationRequired, &loop,
                     [&, hasTried = false](QNetworkReply* asking, QAuthenticator* login) mutable {
                         if (request.url.userName().isEmpty() || !isSameServer(asking->url(), request.url)) return;
                         if (std::exchange(hasTried, true)) return;
                         login->setUser(request.url.userName());
                         login->setPassword(request.url.password());
                     });
    const std::unique_ptr<QNetworkReply> reply(
        request.method == "HEAD" ? network.head(requestFor(request))
                                 : network.sendCustomRequest(requestFor(request), request.method, request.body));

    std::optional<TransferError> result;
    const auto end = [&](TransferError error) {
        if (!result) result = error;
        loop.quit();
    };
    QTimer silence;
    silence.callOnTimeout([&] { end(TransferError::silent); });
    silence.start(patience);

    QByteArray buffer(piece, Qt::Uninitialized);
    bool hasHead = false;
    qint64 received = 0;
    const auto pass = [&] {
        if (result) return;
        if (!std::exchange(hasHead, true) && !takeHead(headOf(*reply))) return end(TransferError::none);
        for (qint64 count; (count = reply->read(buffer.data(), piece)) > 0; received += count) {
            if (stop.stop_requested() || !takeBytes({buffer.constData(), count})) return end(TransferError::none);
        }
        silence.start();
    };
    QObject context;  // goes first, so that nothing is called while the reply is taken apart
    QObject::connect(reply.get(), &QNetworkReply::redirected, reply.get(), &QNetworkReply::redirectAllowed);
    // Or else a server that is quicker than the disk fills the memory. Qt loses a limit that is set before it has sent.
    QObject::connect(reply.get(), &QNetworkReply::metaDataChanged, &context,
                     [&] { reply->setReadBufferSize(readAhead); });
    QObject::connect(reply.get(), &QNetworkReply::readyRead, &context, pass);
    QObject::connect(reply.get(), &QNetworkReply::finished, &context, [&] {
        const TransferError error = errorOf(*reply);
        if (hasHead || error == TransferError::none) pass();
        // Qt doesn't always notice that a body was cut short.
        const bool isShort = request.method != "HEAD" && received < headOf(*reply).length();
        end(error == TransferError::none && isShort ? TransferError::lost : error);
    });
    const std::stop_callback onStop(stop, [&] {
        QMetaObject::invokeMethod(
            &context, [&] { end(TransferError::none); }, Qt::QueuedConnection);
    });
    loop.exec();
    return result.value_or(TransferError::lost);
}

Answer ask(const Request& request, std::stop_token stop) {
    Answer answer;
    const auto takeHead = [&](const Head& head) {
        answer.head = head;
        return true;
    };
    const auto takeBytes = [&](QByteArrayView bytes) { return answer.body.append(bytes).size() <= largestAnswer; };
    answer.error = fetch(request, takeHead, takeBytes, stop);
    if (answer.body.size() > largestAnswer) answer.error = TransferError::nonsense;
    if (answer.error == TransferError::none) answer.error = errorOfStatus(answer.head.status);
    return answer;
}

TransferError errorOfStatus(int status) {
    if (status / 100 == 2) return TransferError::none;
    if (status == 401) return TransferError::loginNeeded;
    if (status == 403) return TransferError::forbidden;
    if (status == 404 || status == 410) return TransferError::notFound;
    if (status >= 500) return TransferError::serverFault;
    return status >= 400 ? TransferError::refused : TransferError::nonsense;
}

void SharedGet::prepare() {
    std::ignore = QSslConfiguration::defaultConfiguration();
}

SharedGet::SharedGet(const QUrl& url, const QHash<QByteArray, QByteArray>& headers, const Limits& limits, Done done)
    : mostBytes_(limits.bytes), done_(std::move(done)) {
    static auto* network = new QNetworkAccessManager(qApp);
    QNetworkRequest request(url);
    request.setTransferTimeout(int(limits.silence.count()));
    for (const auto& [name, value] : headers.asKeyValueRange()) request.setRawHeader(name, value);
    reply_ = network->get(request);
    connect(reply_, &QNetworkReply::readyRead, this, &SharedGet::receive);
    connect(reply_, &QNetworkReply::finished, this, &SharedGet::finish);
    QTimer::singleShot(limits.transfer, reply_.data(), &QNetworkReply::abort);
}

SharedGet::~SharedGet() {
    if (!reply_) return;
    reply_->disconnect(this);
    reply_->abort();
    reply_->deleteLater();
}

void SharedGet::receive() {
    body_ += reply_->read(std::min(reply_->bytesAvailable(), mostBytes_ + 1 - body_.size()));
    if (body_.size() > mostBytes_ || headOf(*reply_).length() > mostBytes_) reply_->abort();
}

void SharedGet::finish() {
    QNetworkReply* reply = std::exchange(reply_, nullptr);
    reply->disconnect(this);
    reply->deleteLater();
    Answer answer{errorOf(*reply), headOf(*reply), std::move(body_)};
    if (answer.body.size() > mostBytes_) answer.error = TransferError::nonsense;
    if (answer.error == TransferError::none) answer.error = errorOfStatus(answer.head.status);
    std::exchange(done_, {})(answer);
}

}  // namespace HttpClient
