#pragma once

#include <QDateTime>
#include <QJsonObject>

#include "platform/net/http_client.h"

// Dropbox's HTTP interface, for one account. Its requests block: not for the main thread. `accountUnlinked` means that
// the account isn't linked any more, or that its code was wrong.
class DropboxClient {
  public:
    struct Application {
        QString key;
        QString server;  // an address that stands for all of Dropbox's own; usually empty
    };
    struct Link {
        Failure error;
        QString uid, refreshToken;
    };
    struct Entry {
        QString name;
        bool isFolder = false;
        qint64 size = -1;
        QDateTime date;
    };

    // Linking: the user agrees on a web page, which then shows a code. That is of use only with the same secret.
    static QByteArray newSecret();
    static QUrl authorizationPage(const Application& application, const QByteArray& secret);
    static Link link(const Application& application, const QByteArray& secret, const QString& code,
                     std::stop_token stop);

    DropboxClient(const Application& application, const QString& refreshToken, std::stop_token stop)
        : application_(application), refreshToken_(refreshToken), stop_(std::move(stop)) {}

    QString displayName();  // empty when it can't be had
    // Paths begin with "/".
    Failure list(const QString& folder, const std::function<void(const QList<Entry>&)>& take);
    struct Start {
        qint64 first, total;  // the latter is -1 if nobody knows
        QDateTime modified;   // there
    };
    // From this byte on, or from the first one if it can't. Either function ends the download by answering false.
    Failure download(const QString& path, qint64 from, const std::function<bool(const Start&)>& begin,
                     const std::function<bool(QByteArrayView)>& take);

  private:
    Failure call(const QString& route, const QByteArray& arguments, QJsonObject& result);
    Failure authorized(HttpClient::Request request, const std::function<Failure(const HttpClient::Request&)>& send);

    const Application application_;
    const QString refreshToken_;
    const std::stop_token stop_;
};
