#include "platform/net/file_server.h"

FileServer::FileServer(const QString& path, const QByteArray& type, quint16 port, const Guests& isFor)
    : urlPath_(u'/' + path.section(u'/', -1)),
      server_(port, [this, path, type, isFor](const HttpServer::Request& request) {
          if (request.path != urlPath_ || !isFor(request.peer)) return HttpServer::answerWith({.status = 404});
          return HttpServer::answerWith({.type = type, .file = path});
      }) {}

QUrl FileServer::url(const QHostAddress& ownAddress) const {
    QUrl url;
    url.setScheme("http");
    url.setHost(ownAddress.toString());
    url.setPort(port());
    url.setPath(urlPath_, QUrl::DecodedMode);
    return url;
}
