/*
 * Asks the desktop's screen saver service to hold off, without waiting for its answer, and takes
 * that back on destruction. The cookie that undoes it comes with the answer, so both sides share a
 * Request.
 */
#include "platform/foundation/stay_awake.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

namespace {

QDBusMessage call(const char* method) {
    return QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                          "org.freedesktop.ScreenSaver", method);
}

void release(uint cookie) {
    QDBusMessage message = call("UnInhibit");
    message << cookie;
    QDBusConnection::sessionBus().asyncCall(message);
}

}  // namespace

// The answer may come after its owner has gone.
struct StayAwake::Request {
    // Whichever comes second, the answer or the end of the owner, releases the cookie; so it
    // happens once.
    uint cookie = 0;
    bool answered = false, over = false;
};

StayAwake::StayAwake(const QString& reason) : request_(std::make_shared<Request>()) {
    // The request then stays unanswered, and the destructor has nothing to release.
    if (!QDBusConnection::sessionBus().isConnected()) return;
    QDBusMessage message = call("Inhibit");
    message << QString("Vesmira") << reason;
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(message));
    // Holds the request rather than `this`, which may be gone by then.
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, request = request_] {
        watcher->deleteLater();
        const QDBusPendingReply<uint> reply = *watcher;
        if (reply.isError()) return;
        request->cookie = reply.value();
        request->answered = true;
        if (request->over) release(request->cookie);
    });
}

StayAwake::~StayAwake() {
    request_->over = true;
    if (request_->answered) release(request_->cookie);
}
