#pragma once

#include <QString>
#include <functional>
#include <stop_token>

#include "platform/failures/failure.h"

// Fetches files and listings from FTP servers. It blocks, so it is not for the main thread, and returns at once when a
// stop is requested.
namespace FtpClient {

struct Request {
    // "ftp://host:21/folder/file", the server's own bytes escaped. With "/" at its end it stands for the folder's
    // listing, whose lines end with LF.
    QByteArray address;
    QString user, password;
    bool isActive = false;  // the server opens the data connection
    qint64 from = 0;        // a server that can't start there fails the request
};

struct Receiver {
    std::function<void()> loggedIn = [] {};
    // Once, before any bytes: the whole file's length, -1 if the server doesn't tell. Answering false ends the request,
    // here and below.
    std::function<bool(qint64 total)> begin = [](qint64) { return true; };
    std::function<bool(QByteArrayView bytes)> take;
};

Failure fetch(const Request& request, const Receiver& receiver, std::stop_token stop);

}  // namespace FtpClient
