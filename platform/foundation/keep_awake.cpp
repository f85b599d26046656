#include "platform/foundation/keep_awake.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

#include "platform/foundation/session_bus.h"

namespace {

QDBusPendingCall callScreenSaver(const char* method, const QVariantList& arguments) {
    QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                                       "org.freedesktop.ScreenSaver", method);
    call.setArguments(arguments);
    return QDBusConnection::sessionBus().asyncCall(call);
}

}  // namespace

struct KeepAwake::Request {
    bool over = false;
    bool granted = false;
    uint cookie = 0;
};

KeepAwake::KeepAwake(const QString& reason) : request_(std::make_shared<Request>()) {
    if (!hasSessionBus()) return;
    auto* watcher = new QDBusPendingCallWatcher(callScreenSaver("Inhibit", {QStringLiteral("Vesmira"), reason}));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [request = request_, watcher] {
        const QDBusPendingReply<uint> reply = *watcher;
        watcher->deleteLater();
        if (reply.isError()) return;
        request->granted = true;
        request->cookie = reply.value();
        if (request->over) callScreenSaver("UnInhibit", {request->cookie});
    });
}

KeepAwake::~KeepAwake() {
    request_->over = true;
    if (request_->granted) callScreenSaver("UnInhibit", {request_->cookie});
}
