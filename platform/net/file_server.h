#pragma once

#include <QHostAddress>
#include <QUrl>

#include "platform/net/http_server.h"

// Offers exactly one file to the network, with ranges, for as long as it lives: at "/" and its name. Everything else is
// answered with 404.
class FileServer {
  public:
    FileServer(const QString& path, const QByteArray& type, quint16 port = 0);  // as HttpServer

    quint16 port() const { return server_.port(); }  // 0 when it couldn't listen
    QUrl url(const QHostAddress& ownAddress) const;

  private:
    const QString urlPath_;
    HttpServer server_;
};
