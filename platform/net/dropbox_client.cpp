#include "platform/net/dropbox_client.h"

#include <QCryptographicHash>
#include <QJsonArray>
#include <QJsonDocument>
#include <QRandomGenerator>
#include <mutex>

namespace {

using Application = DropboxClient::Application;
using Form = QList<std::pair<QByteArray, QString>>;

constexpr char website[] = "https://www.dropbox.com", api[] = "https://api.dropboxapi.com",
               content[] = "https://content.dropboxapi.com";
constexpr auto urlSafe = QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals;

// They last some hours, and are found by the refresh token that they came from.
std::mutex accessTokensMutex;
auto& accessTokens = *new QHash<QString, QByteArray>;

QUrl urlOf(const Application& application, const char* server, const QString& path) {
    return QUrl((application.server.isEmpty() ? server : application.server) + path);
}

QByteArray encoded(const Form& form) {
    QByteArrayList fields;
    for (const auto& [name, value] : form) fields.append(name + '=' + QUrl::toPercentEncoding(value));
    return fields.join('&');
}

// In ASCII, as it must be for a header.
QByteArray jsonOf(const QJsonObject& object) {
    QByteArray ascii;
    for (const QChar character : QString::fromUtf8(QJsonDocument(object).toJson(QJsonDocument::Compact))) {
        const char16_t unit = character.unicode();
        ascii += unit < 0x7f ? QByteArray(1, char(unit)) : "\\u" + QByteArray::number(unit, 16).rightJustified(4, '0');
    }
    return ascii;
}

QDateTime timeOf(const QJsonValue& value) {
    return QDateTime::fromString(value.toString(), Qt::ISODate);
}

Failure errorOfStatus(int status) {
    if (status == 401) return FailureCode::accountUnlinked;
    if (status == 416) return FailureCode::fileChanged;  // it has become shorter than what is here
    return status == 409 ? FailureCode::notOnServer : HttpClient::errorOfStatus(status);
}

Failure askForJson(const HttpClient::Request& request, QJsonObject& result, const std::stop_token& stop) {
    const HttpClient::Answer answer = HttpClient::ask(request, stop);
    const QJsonDocument document = QJsonDocument::fromJson(answer.body);
    result = document.object();
    if (answer.head.status >= 400) return errorOfStatus(answer.head.status);
    return answer.error.empty() && !document.isObject() ? FailureCode::senselessAnswer : answer.error;
}

Failure askForToken(const Application& application, Form form, QJsonObject& result, const std::stop_token& stop) {
    form.append({"client_id", application.key});
    const HttpClient::Request request{urlOf(application, api, "/oauth2/token"),
                                      "POST",
                                      {{"Content-Type", "application/x-www-form-urlencoded"}},
                                      encoded(form)};
    const Failure error = askForJson(request, result, stop);
    return result["error"].toString() == u"invalid_grant" ? FailureCode::accountUnlinked : error;
}

}  // namespace

QByteArray DropboxClient::newSecret() {
    std::array<quint32, 12> random;
    QRandomGenerator::system()->fillRange(random.data(), random.size());
    return QByteArray(reinterpret_cast<const char*>(random.data()), sizeof random).toBase64(urlSafe);
}

QUrl DropboxClient::authorizationPage(const Application& application, const QByteArray& secret) {
    const QByteArray challenge = QCryptographicHash::hash(secret, QCryptographicHash::Sha256).toBase64(urlSafe);
    const Form form{{"client_id", application.key},
                    {"response_type", "code"},
                    {"token_access_type", "offline"},
                    {"code_challenge", challenge},
                    {"code_challenge_method", "S256"}};
    return urlOf(application, website, "/oauth2/authorize?" + encoded(form));
}

DropboxClient::Link DropboxClient::link(const Application& application, const QByteArray& secret, const QString& code,
                                        std::stop_token stop) {
    QJsonObject result;
    const Form form{{"grant_type", "authorization_code"}, {"code", code}, {"code_verifier", secret}};
    if (const Failure error = askForToken(application, form, result, stop); !error.empty()) return {error};
    const QString uid = result.value("uid").toString(result.value("account_id").toString());
    const QString refreshToken = result.value("refresh_token").toString();
    if (uid.isEmpty() || refreshToken.isEmpty()) return {FailureCode::senselessAnswer};
    return {{}, uid, refreshToken};
}

// Sends with the access token that there is, and with a new one if that is refused.
Failure DropboxClient::authorized(HttpClient::Request request,
                                  const std::function<Failure(const HttpClient::Request&)>& send) {
    const auto sendWith = [&](const QByteArray& token) {
        request.headers.insert("Authorization", "Bearer " + token);
        return token.isEmpty() ? FailureCode::accountUnlinked : send(request);
    };
    if (refreshToken_.isEmpty()) return FailureCode::accountUnlinked;
    std::unique_lock lock(accessTokensMutex);
    QByteArray token = accessTokens.value(refreshToken_);
    lock.unlock();
    if (const Failure error = sendWith(token); error.code != FailureCode::accountUnlinked) return error;

    QJsonObject result;
    const Form form{{"grant_type", "refresh_token"}, {"refresh_token", refreshToken_}};
    if (const Failure error = askForToken(application_, form, result, stop_); !error.empty()) return error;
    token = result.value("access_token").toString().toUtf8();
    lock.lock();
    accessTokens.insert(refreshToken_, token);
    lock.unlock();
    return sendWith(token);
}

Failure DropboxClient::call(const QString& route, const QByteArray& arguments, QJsonObject& result) {
    return authorized(
        {urlOf(application_, api, "/2/" + route), "POST", {{"Content-Type", "application/json"}}, arguments},
        [&](const HttpClient::Request& request) { return askForJson(request, result, stop_); });
}

QString DropboxClient::displayName() {
    QJsonObject account;
    call("users/get_current_account", "null", account);
    return account.value("name")["display_name"].toString();
}

Failure DropboxClient::list(const QString& folder, const std::function<void(const QList<Entry>&)>& take) {
    QJsonObject page;
    const QString path = folder.endsWith(u'/') ? folder.chopped(1) : folder;  // the top is called ""
    Failure error = call("files/list_folder", jsonOf({{"path", path}}), page);
    while (error.empty()) {
        QList<Entry> entries;
        for (const QJsonValue item : page.value("entries").toArray()) {
            const QString kind = item[".tag"].toString();
            if (kind != u"file" && kind != u"folder") continue;
            entries.append({item["name"].toString(), kind == u"folder", item["size"].toInteger(-1),
                            timeOf(item["server_modified"])});
        }
        take(entries);
        if (!page.value("has_more").toBool()) break;
        error = call("files/list_folder/continue", jsonOf({{"cursor", page.value("cursor")}}), page);
    }
    return error;
}

Failure DropboxClient::download(const QString& path, qint64 from, const std::function<bool(const Start&)>& begin,
                                const std::function<bool(QByteArrayView)>& take) {
    const auto send = [&](const HttpClient::Request& request) {
        Failure refusal;
        const auto takeHead = [&](const HttpClient::Head& head) {
            refusal = errorOfStatus(head.status);
            const qint64 first = head.status == 206 ? from : 0;
            const QJsonObject file = QJsonDocument::fromJson(head.headers.value("dropbox-api-result")).object();
            const QDateTime modified = timeOf(file["server_modified"]);
            return refusal.empty() && begin({first, head.length() < 0 ? -1 : first + head.length(), modified});
        };
        const Failure error = HttpClient::fetch(request, takeHead, take, stop_);
        return refusal.empty() ? error : refusal;
    };
    HttpClient::Request request{
        urlOf(application_, content, "/2/files/download"),
        "POST",
        {{"Dropbox-API-Arg", jsonOf({{"path", path}})}, {"Content-Type", "application/octet-stream"}}};
    if (from > 0) request.headers.insert("Range", "bytes=" + QByteArray::number(from) + '-');
    return authorized(request, send);
}
