/*
 * Runs a blocking HTTP request through curl and hands the answer to two callbacks. fetch sets up a
 * transfer and an HttpSession that curl's callbacks share: takeLine gathers the head, starting
 * afresh at every status line, and takePiece hands that head over before the first bytes of the
 * body. ask builds on fetch by collecting the body in memory and turning the status into an error,
 * while Head reads length and file name out of the gathered headers.
 */
#include "platform/net/http_client.h"

#include <QDateTime>
#include <QNetworkProxy>
#include <QRegularExpression>

#include "platform/foundation/text_encoding.h"
#include "platform/net/curl_transfer.h"
#include "platform/text/referrer.h"

namespace HttpClient {
namespace {

constexpr qint64 largestAnswer = 64 << 20;

struct HttpSession {
    CurlTransfer& transfer;
    const std::string& page;
    QUrl url;  // of the present answer
    const std::function<bool(const Head&)>& takeHead;
    const std::function<bool(QByteArrayView)>& takeBytes;
    Head head;
    bool hasHead = false, isEnded = false;

    // takePiece calls this for every piece and fetch once more at the end; the exchange makes sure
    // that takeHead is asked the first time only.
    bool begin() { return std::exchange(hasHead, true) || takeHead(head); }
    void goTo(const QUrl& next) {
        url = next;
        const std::string referrer = referrerFor(page, url.toEncoded().toStdString());
        transfer.set(CURLOPT_REFERER, referrer.empty() ? nullptr : referrer.c_str());
    }
};

// One line of a head. Those of redirections and refused logins come before the last one's.
size_t takeLine(char* text, size_t, size_t size, HttpSession* session) {
    const QByteArray line = QByteArray(text, qsizetype(size)).trimmed();
    const qsizetype colon = line.indexOf(':');
    if (session->hasHead) return size;  // behind the body
    if (line.startsWith("HTTP/")) {
        // "HTTP/1.1 404 Not Found" gives 404, the three characters behind the first space. The new
        // Head also drops the headers of the answer before.
        session->head = {line.mid(line.indexOf(' ') + 1).left(3).toInt()};
    } else if (colon > 0) {
        const QByteArray name = line.left(colon).toLower(), value = line.mid(colon + 1).trimmed();
        session->head.headers.insert(name, value);
        // curl follows redirections by itself within perform, so the referrer for the next server
        // has to be set here. A relative address counts from the present answer: "../b" in
        // "/x/y/a" leads to "/x/b".
        if (name == "location") session->goTo(session->url.resolved(QUrl::fromEncoded(value)));
    }
    return size;
}

size_t takePiece(char* bytes, size_t, size_t size, HttpSession* session) {
    // Returning less than size makes curl abort with a write error; isEnded tells fetch that the
    // caller wished it.
    session->isEnded = !session->begin() || !session->takeBytes({bytes, qsizetype(size)});
    return session->isEnded ? 0 : size;
}

// What the desktop says, as for Qt's own requests.
QByteArray proxyFor(const QUrl& url) {
    const QNetworkProxy proxy = QNetworkProxyFactory::proxyForQuery(QNetworkProxyQuery(url)).value(0);
    if (proxy.type() != QNetworkProxy::HttpProxy && proxy.type() != QNetworkProxy::Socks5Proxy) return "";
    QUrl address;
    // With socks5h the proxy looks up the names of servers, not this machine. QUrl escapes
    // characters such as "@" in the login, which would split the address.
    address.setScheme(proxy.type() == QNetworkProxy::HttpProxy ? "http" : "socks5h");
    address.setHost(proxy.hostName());
    address.setPort(proxy.port());
    address.setUserName(proxy.user());
    address.setPassword(proxy.password());
    return address.toEncoded();
}

using HeaderLines = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

HeaderLines linesOf(const Request& request) {
    curl_slist* lines = nullptr;
    const auto add = [&](const QByteArray& line) { lines = CURL_CALL(slist_append)(lines, line.constData()); };
    add("Accept-Encoding: identity");  // lengths and ranges then count the bytes of the file
    for (const auto& [name, value] : request.headers.asKeyValueRange()) add(name + ": " + value);
    return {lines, CURL_CALL(slist_free_all)};
}

// Those that a server sets on the way are shown further on.
void setCookies(CurlTransfer& transfer, const QList<QNetworkCookie>& cookies) {
    transfer.set(CURLOPT_COOKIEFILE, "");
    const auto yes = [](bool is) -> QByteArray { return is ? "TRUE" : "FALSE"; };
    for (const QNetworkCookie& cookie : cookies) {
        const bool isForSubdomains = cookie.domain().startsWith(u'.');
        // One line of a Netscape cookie file, in its order of fields. The leading dot of a domain
        // becomes the TRUE behind it, and 0 is the expiry of a session cookie.
        const QByteArrayList fields{
            QUrl::toAce(cookie.domain().mid(isForSubdomains)),
            yes(isForSubdomains),
            cookie.path().toUtf8(),
            yes(cookie.isSecure()),
            QByteArray::number(cookie.isSessionCookie() ? 0 : cookie.expirationDate().toSecsSinceEpoch()),
            cookie.name(),
            cookie.value()};
        transfer.set(CURLOPT_COOKIELIST, fields.join('\t').constData());
    }
}

// curl copies the strings set here, but keeps bare pointers to the header lines, the session and
// the body of the request: these must outlive perform.
void configure(CurlTransfer& transfer, const Request& request, const HeaderLines& lines, HttpSession& session) {
    constexpr long mostRedirections = 50;
    const QUrl& url = request.url;
    transfer.set(CURLOPT_URL, url.adjusted(QUrl::RemoveUserInfo | QUrl::RemoveFragment).toEncoded().constData());
    transfer.set(CURLOPT_PROTOCOLS_STR, "http,https");
    transfer.set(CURLOPT_PROXY, proxyFor(url).constData());
    transfer.set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    transfer.set(CURLOPT_USERAGENT, "Vesmira");
    transfer.set(CURLOPT_HTTPHEADER, lines.get());
    // Any value here makes curl unpack the encodings it knows; this one asks for none.
    if (request.unpacks) transfer.set(CURLOPT_ACCEPT_ENCODING, "identity");
    setCookies(transfer, request.cookies);
    if (!url.userName().isEmpty()) {
        // curl asks without the login first, and sends it once a 401 names the methods.
        transfer.set(CURLOPT_HTTPAUTH, CURLAUTH_ANY);
        transfer.set(CURLOPT_USERNAME, url.userName().toUtf8().constData());
        transfer.set(CURLOPT_PASSWORD, url.password().toUtf8().constData());
    }
    // Otherwise a redirection is itself the last answer: takeHead gets its 302, say, of which
    // errorOfStatus makes senselessAnswer.
    if (!request.headers.contains("Authorization")) {
        transfer.set(CURLOPT_FOLLOWLOCATION, 1L);
        transfer.set(CURLOPT_MAXREDIRS, mostRedirections);
    }
    if (request.method == "HEAD") {
        transfer.set(CURLOPT_NOBODY, 1L);
    } else if (request.method == "POST") {
        transfer.set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        transfer.set(CURLOPT_POSTFIELDS, request.body.constData());
    }
    transfer.set(CURLOPT_HEADERFUNCTION, takeLine);
    transfer.set(CURLOPT_HEADERDATA, &session);
    transfer.set(CURLOPT_WRITEFUNCTION, takePiece);
    transfer.set(CURLOPT_WRITEDATA, &session);
}

Failure errorOf(CURLcode code, const QUrl& url) {
    switch (code) {
        case CURLE_OK:
            return {};
        case CURLE_URL_MALFORMAT:
            return FailureCode::badAddress;
        case CURLE_COULDNT_RESOLVE_HOST:
            return {FailureCode::noServer, url.host().toStdString()};
        case CURLE_COULDNT_CONNECT:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return FailureCode::serverUnreachable;
        case CURLE_OPERATION_TIMEDOUT:
            return FailureCode::serverSilent;
        case CURLE_SSL_CONNECT_ERROR:  // as when a proxy hangs up
            return FailureCode::connectionClosed;
        case CURLE_PEER_FAILED_VERIFICATION:
            return {FailureCode::serverUntrusted, url.host().toStdString()};
        case CURLE_TOO_MANY_REDIRECTS:
        case CURLE_UNSUPPORTED_PROTOCOL:  // of a redirection, or no HTTP at all
        case CURLE_WEIRD_SERVER_REPLY:
            return FailureCode::senselessAnswer;
        default:
            return FailureCode::serverLost;
    }
}

// Many sites write names as addresses or mails have them: "%D0%A4.mp4", "=?UTF-8?B?0KQubXA0?=".
QString unescaped(QString name) {
    static const QRegularExpression word(R"(=\?([\w-]+)\?(?:(B)|Q)\?([^?]*)\?=(?:\s+(?==\?))?)",
                                         QRegularExpression::CaseInsensitiveOption);
    // "=?UTF-8?B?0KQubXA0?=" holds the bytes D0 A4 2E 6D 70 34, which read "Ф.mp4". Blanks between
    // two such words are part of the match and vanish.
    for (QRegularExpressionMatch found; (found = word.match(name)).hasMatch();) {
        QByteArray bytes = found.captured(3).toLatin1();
        // In the Q form "_" is a blank. It is replaced before the escapes are decoded, so that a
        // real underscore, "=5F", survives.
        bytes = found.hasCaptured(2) ? QByteArray::fromBase64(bytes)
                                     : QByteArray::fromPercentEncoding(bytes.replace('_', ' '), '=');
        name.replace(found.capturedStart(), found.capturedLength(),
                     TextEncodings::decodeLeniently(bytes, found.captured(1).toLatin1()));
    }
    // Decodes only if every percent sign begins an escape and the bytes are valid UTF-8:
    // "100%.mp4" and "%FF.mp4" stay as they are.
    static const QRegularExpression realPercent("%(?![[:xdigit:]]{2})");
    const QByteArray bytes = QByteArray::fromPercentEncoding(name.toUtf8());
    return name.contains(realPercent) || !bytes.isValidUtf8() ? name : QString::fromUtf8(bytes);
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
    // The extended form wins over the plain one. The bytes decide how they are read, not the
    // charset named before them.
    if (const auto found = extended.match(disposition); found.hasMatch())
        return textOf(QByteArray::fromPercentEncoding(found.captured(2).toUtf8()));
    const auto found = plain.match(disposition);
    // One group at most is filled, the quoted or the bare one, so joining them picks it; without a
    // match the name is empty.
    return unescaped(found.captured(1).replace("\\\"", "\"") + found.captured(2).trimmed());
}

Failure fetch(const Request& request, const std::function<bool(const Head&)>& takeHead,
              const std::function<bool(QByteArrayView)>& takeBytes, std::stop_token stop) {
    if (request.url.host().isEmpty() || !QStringList{"http", "https"}.contains(request.url.scheme()))
        return FailureCode::badAddress;
    if (!curlLibrary()) return FailureCode::curlMissing;
    const HeaderLines lines = linesOf(request);
    CurlTransfer transfer(stop);
    HttpSession session{transfer, request.page, {}, takeHead, takeBytes};
    session.goTo(request.url);
    configure(transfer, request, lines, session);
    const CURLcode code = transfer.perform();
    // A callback or a stop that ended the request is no error, so an empty Failure doesn't prove
    // the body whole.
    if (session.isEnded || stop.stop_requested()) return {};
    if (code == CURLE_OK) session.begin();  // there may have been no body
    // From 400 on the status tells enough, even if the connection then broke.
    return session.head.status >= 400 ? Failure() : errorOf(code, request.url);
}

Answer ask(const Request& request, std::stop_token stop) {
    Answer answer;
    const auto takeHead = [&](const Head& head) {
        answer.head = head;
        return true;
    };
    const auto takeBytes = [&](QByteArrayView bytes) { return answer.body.append(bytes).size() <= largestAnswer; };
    answer.error = fetch(request, takeHead, takeBytes, stop);
    // fetch reports no error when takeBytes ends it. The piece is appended before the test, so the
    // size still shows the excess.
    if (answer.body.size() > largestAnswer) answer.error = FailureCode::senselessAnswer;
    if (answer.error.empty()) answer.error = errorOfStatus(answer.head.status);
    return answer;
}

// 503 has to be met before the test for 500 and above. 206 is a success, 418 becomes
// requestRefused, and 304 or the 0 of a missing head senselessAnswer.
Failure errorOfStatus(int status) {
    if (status / 100 == 2) return {};
    if (status == 401) return FailureCode::loginNeeded;
    if (status == 403) return FailureCode::serverForbids;
    if (status == 404 || status == 410) return FailureCode::notOnServer;
    if (status == 408 || status == 425 || status == 429 || status == 503) return FailureCode::serverBusy;
    if (status >= 500) return FailureCode::serverFault;
    return status >= 400 ? FailureCode::requestRefused : FailureCode::senselessAnswer;
}

}  // namespace HttpClient
