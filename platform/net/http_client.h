#pragma once

#include <QHash>
#include <QUrl>
#include <functional>
#include <stop_token>

#include "platform/net/transfer_error.h"

// HTTP and HTTPS requests that block: not for the main thread. They return at once when a stop is requested.
namespace HttpClient {

struct Request {
    QUrl url;  // its login goes to this server alone, and only when that asks for one
    QByteArray method = "GET";
    QHash<QByteArray, QByteArray> headers;  // redirections are followed unless "Authorization" is among them
    QByteArray body;
};

struct Head {
    int status = 0;
    QHash<QByteArray, QByteArray> headers;  // names in lower case

    qint64 length() const;     // of the body; -1 when it isn't told
    QString fileName() const;  // that the server suggests, unchecked; empty when it doesn't
};

// Hands over the head of the last answer, whatever its status, then its body as it comes. Either ends the request by
// answering false. The error tells of the connection only.
TransferError fetch(const Request& request, const std::function<bool(const Head&)>& takeHead,
                    const std::function<bool(QByteArrayView)>& takeBytes, std::stop_token stop);

struct Answer {
    TransferError error = TransferError::none;  // of the connection, or else of the status
    Head head;
    QByteArray body;
};
// For answers that fit into memory.
Answer ask(const Request& request, std::stop_token stop);

TransferError errorOfStatus(int status);  // none for 200 to 299

}  // namespace HttpClient
