#pragma once

#include <QHash>
#include <QNetworkCookie>
#include <QObject>
#include <QPointer>
#include <QUrl>
#include <chrono>
#include <functional>
#include <stop_token>

#include "platform/failures/failure.h"

class QNetworkReply;

// HTTP and HTTPS requests. The functions block, so they are not for the main thread; they return at once when a stop is
// requested.
namespace HttpClient {

struct Request {
    QUrl url;  // its login goes to this server alone, and only when that asks for one
    QByteArray method = "GET";
    QHash<QByteArray, QByteArray> headers;  // redirections are followed unless "Authorization" is among them
    QByteArray body;
    QList<QNetworkCookie> cookies;  // each for its own servers alone, also behind a redirection
    std::string page;               // that led there; each server on the way learns of it what browsers tell
    bool unpacks = false;  // what the server has packed though nobody asks it to; lengths are those of the pack
};

struct Head {
    int status = 0;
    QHash<QByteArray, QByteArray> headers;  // names in lower case

    qint64 length() const;     // of the body; -1 when it isn't told
    QString fileName() const;  // that the server suggests, unchecked; empty when it doesn't
};

// Hands over the head of the last answer, whatever its status, then its body as it comes. Either ends the request by
// answering false. The error tells of the connection only.
Failure fetch(const Request& request, const std::function<bool(const Head&)>& takeHead,
              const std::function<bool(QByteArrayView)>& takeBytes, std::stop_token stop);

struct Answer {
    Failure error;  // of the connection, or else of the status
    Head head;
    QByteArray body;
};
// For answers that fit into memory.
Answer ask(const Request& request, std::stop_token stop);

Failure errorOfStatus(int status);  // none for 200 to 299

// For many small things from the same servers: a GET that takes no thread, shares its connection with the others and
// lets the answer be compressed. Deleting it cancels it. Main thread.
class SharedGet : public QObject {
  public:
    struct Limits {
        qint64 bytes;
        std::chrono::milliseconds silence, transfer;
    };
    using Done = std::function<void(const Answer& answer)>;  // called once, later; it may delete the request

    // Loads the TLS library and the certificates, for which the main thread would otherwise wait. Any other thread.
    static void prepare();

    SharedGet(const QUrl& url, const QHash<QByteArray, QByteArray>& headers, const Limits& limits, Done done);
    ~SharedGet() override;

  private:
    void receive();
    void finish();

    const qint64 mostBytes_;
    Done done_;
    QPointer<QNetworkReply> reply_;
    QByteArray body_;
};

}  // namespace HttpClient
