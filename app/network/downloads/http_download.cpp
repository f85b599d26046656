#include "app/network/downloads/http_download.h"

#include <QLocale>
#include <QRegularExpression>
#include <QTimeZone>

#include "platform/failures/server_answers.h"
#include "platform/net/http_client.h"
#include "platform/net/web_cookies.h"
#include "platform/text/referrer.h"

namespace {

// "bytes 100-199/200", or "bytes */200" when nothing can be sent. What isn't told is -1. So is a total that ends before
// the range does: some servers tell the length of the part.
struct ContentRange {
    qint64 first = -1, total = -1;
};

ContentRange rangeOf(const HttpClient::Head& head) {
    static const QRegularExpression form(R"(^bytes[ =](?:(\d+)-(\d+)|\*)/(?:(\d+)|\*))");
    const QRegularExpressionMatch found = form.match(QString::fromLatin1(head.headers.value("content-range")));
    const auto number = [&](int group) { return found.hasCaptured(group) ? found.captured(group).toLongLong() : -1; };
    return {number(1), number(3) > number(2) ? number(3) : -1};
}

// By our clock and by the server's, since either may be wrong. Some scripts call whatever they send new.
bool hasChangedSince(const QDateTime& ours, const HttpClient::Head& head) {
    const auto time = [&](const char* name) {
        QDateTime time = QLocale::c().toDateTime(head.headers.value(name), "ddd, dd MMM yyyy hh:mm:ss 'GMT'");
        time.setTimeZone(QTimeZone::utc());
        return time;
    };
    const QDateTime changed = time("last-modified");
    const qint64 age = changed.secsTo(time("date"));
    return changed > ours && age > 0 && age < ours.secsTo(QDateTime::currentDateTime());
}

bool saysWebPage(const HttpClient::Head& head) {
    return head.headers.value("content-type").toLower().startsWith("text/html");
}

// Though nobody has asked for that: what is stored would be no film.
bool isPacked(const HttpClient::Head& head) {
    return head.status / 100 == 2 && head.headers.value("content-encoding").toLower().endsWith("gzip");
}

}  // namespace

DownloadRequest downloadOfLink(const QUrl& link, const QUrl& page) {
    const std::string from = page.toEncoded().toStdString();
    const DownloadRecord record{.downloadType = "HTTP",
                                .fileURL = link.toString(QUrl::FullyEncoded | QUrl::RemovePassword),
                                .page = QString::fromStdString(referrerFor(from, from)),
                                .otherKeys = {{"RemotePort", 0}, {"FileLen", 0}}};
    return {record, link.fileName(), link.password(), "BrowserDownloadPath"};
}

Failure fetchFromHttp(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop) {
    HttpClient::Request request{QUrl(record.fileURL)};
    if (!password.isEmpty()) request.url.setPassword(password, QUrl::DecodedMode);
    request.cookies = WebCookies::all();
    request.page = record.page.toStdString();
    if (!record.userAgent.isEmpty()) request.headers.insert("User-Agent", record.userAgent.toLatin1());
    const qint64 present = file.size();
    if (present > 0) request.headers.insert("Range", "bytes=" + QByteArray::number(present) + '-');

    Failure refusal;
    const auto begin = [&](const HttpClient::Head& head) {
        const ContentRange range = rangeOf(head);
        if (head.status == 200) {
            // It starts anew, or excuses itself for not sending the file: that mustn't take the place of what is here.
            const qint64 length = request.unpacks ? -1 : head.length();
            const bool isOther = present > 0 && record.expectedSize > 0 && length != record.expectedSize;
            return isOther ? file.failAsChanged() : file.begin(0, length, head.fileName());
        }
        if (head.status == 206 && range.first == present) {
            return hasChangedSince(file.lastWritten(), head) ? file.failAsChanged()
                                                             : file.goOn(record.expectedSize, range.total);
        }
        if (head.status == 416 && present == (range.total >= 0 ? range.total : record.expectedSize)) {
            file.goOn(record.expectedSize, present);  // all is here already
            return false;
        }
        refusal = head.status == 416 ? FailureCode::cannotResume : HttpClient::errorOfStatus(head.status);
        if (refusal.empty()) refusal = FailureCode::senselessAnswer;
        if (refusal.code == FailureCode::loginNeeded && !request.url.userName().isEmpty())
            refusal = FailureCode::wrongLogin;
        return false;
    };
    // Public networks answer with their login page, whatever it is called. Scripts call films so too, and some servers
    // know no ranges. The first bytes tell.
    std::optional<HttpClient::Head> doubtful;
    const auto takeHead = [&](const HttpClient::Head& head) {
        if (isPacked(head) && !std::exchange(request.unpacks, true)) return false;
        if (head.status == 200 && (present > 0 || saysWebPage(head))) doubtful = head;
        return doubtful || begin(head);
    };
    const auto write = [&](QByteArrayView bytes) {
        if (const auto head = std::exchange(doubtful, {})) {
            if (isWebPage({bytes.data(), size_t(bytes.size())}, saysWebPage(*head))) refusal = FailureCode::webPage;
            if (!refusal.empty()) return false;
            if (present > 0 && !file.beginsWith(bytes)) return file.failAsChanged();
            if (!begin(*head)) return false;
        }
        return file.write(bytes.data(), bytes.size());
    };
    Failure failure = HttpClient::fetch(request, takeHead, write, stop);
    if (request.unpacks) {
        request.headers.remove("Range");  // it would count the bytes of the pack
        failure = HttpClient::fetch(request, takeHead, write, stop);
    }
    return refusal.empty() ? failure : refusal;
}
