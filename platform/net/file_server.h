#pragma once

#include <QHostAddress>
#include <QUrl>

#include "platform/net/http_server.h"

// Offers exactly one file, with ranges, for as long as it lives: at "/" and its name. Everything else, and everybody
// whom it isn't for, is answered with 404.
class FileServer {
  public:
    using Guests = std::function<bool(const QHostAddress& peer)>;  // called by several threads at once
    static bool everybody(const QHostAddress&) { return true; }

    FileServer(const QString& path, const QByteArray& type, quint16 port = 0,  // as HttpServer
               const Guests& isFor = everybody);

    quint16 port() const { return server_.port(); }  // 0 when it couldn't listen
    QUrl url(const QHostAddress& ownAddress) const;

  private:
    const QString urlPath_;
    HttpServer server_;
};
