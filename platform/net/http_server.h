#pragma once

#include <QHash>
#include <QHostAddress>
#include <QString>
#include <functional>
#include <memory>

// Answers GET, HEAD and POST on every interface for as long as it lives, each connection on a thread of its own. Other
// methods, a POST that doesn't tell its length, and whoever calls us by a name that isn't ours are refused before any
// handler sees them.
class HttpServer {
  public:
    struct Request {
        QByteArray method;
        QString path;                           // decoded, and so not to be trusted: it may hold ".." and anything else
        QHash<QByteArray, QByteArray> query;    // as sent
        QHash<QByteArray, QByteArray> headers;  // by their names in lower case
        qint64 length = 0;                      // of the body
        QHostAddress peer;
    };

    struct Response {
        int status = 200;
        QByteArray type;
        QByteArray body;
        QString file;  // sent instead of the body, whole or in the ranges asked for; 404 unless it is a readable file
        QList<std::pair<QByteArray, QByteArray>> headers;
    };

    // One request, from its headers to its answer. When the connection is cut it is deleted without being asked.
    class Exchange {
      public:
        virtual ~Exchange() = default;
        virtual void receive(QByteArrayView piece) {}  // the body, in pieces of any size
        virtual Response answer() = 0;
    };
    static std::unique_ptr<Exchange> answerWith(Response response);  // whatever the body is

    using Handler = std::function<std::unique_ptr<Exchange>(const Request&)>;  // called by several threads at once

    HttpServer(quint16 port, Handler handler);  // at another port if that one is taken or 0
    ~HttpServer();                              // cuts all connections, and waits for their handlers
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    quint16 port() const { return port_; }  // 0 when it couldn't listen

    struct State;

  private:
    const std::unique_ptr<State> state_;
    struct MHD_Daemon* daemon_ = nullptr;
    quint16 port_ = 0;
};
