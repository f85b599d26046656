#include "platform/foundation/keep_awake.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>

#include "platform/foundation/screen_saver.h"
#include "platform/foundation/session_bus.h"

namespace {

struct Keeper {
    const char *service, *path, *interface, *holdMethod;
    QVariantList arguments;
    const char* releaseMethod;  // takes the answer; null if it's enough to let go of that

    QDBusPendingCall call(const char* method, const QVariantList& arguments) const {
        QDBusMessage message = QDBusMessage::createMethodCall(service, path, interface, method);
        message.setArguments(arguments);
        const bool isOfSystem = !releaseMethod;
        return (isOfSystem ? QDBusConnection::systemBus() : QDBusConnection::sessionBus()).asyncCall(message);
    }
};

// The first one that agrees is enough.
QList<Keeper> keepersOf(KeepAwake::What what, const QString& reason) {
    const QString name = QStringLiteral("Vesmira");
    QList<Keeper> keepers;
    if (what == KeepAwake::What::screen) {
        static constexpr char saver[] = "org.freedesktop.ScreenSaver";
        if (hasSessionBus())
            keepers.append({saver, "/org/freedesktop/ScreenSaver", saver, "Inhibit", {name, reason}, "UnInhibit"});
        return keepers;
    }
    if (hasSessionBus()) {
        constexpr uint noWindow = 0, suspending = 4;
        keepers.append({"org.gnome.SessionManager",
                        "/org/gnome/SessionManager",
                        "org.gnome.SessionManager",
                        "Inhibit",
                        {name, noWindow, reason, suspending},
                        "Uninhibit"});
        // Plasma, Xfce and others.
        keepers.append({"org.freedesktop.PowerManagement",
                        "/org/freedesktop/PowerManagement/Inhibit",
                        "org.freedesktop.PowerManagement.Inhibit",
                        "Inhibit",
                        {name, reason},
                        "UnInhibit"});
    }
    // Since systemd 257, a plain lock also stops its own user, who wants to close the laptop. Older ones know no other.
    for (const char* mode : {"block-weak", "block"})
        keepers.append({"org.freedesktop.login1",
                        "/org/freedesktop/login1",
                        "org.freedesktop.login1.Manager",
                        "Inhibit",
                        {QStringLiteral("sleep"), name, reason, QString::fromLatin1(mode)},
                        nullptr});
    return keepers;
}

}  // namespace

struct KeepAwake::Request {
    QList<Keeper> keepers;  // the first is asked, or has agreed
    QVariant answer;
    bool over = false;

    static void ask(const std::shared_ptr<Request>& request) {
        if (request->over || request->keepers.isEmpty()) return;
        const Keeper& keeper = request->keepers.first();
        auto* watcher = new QDBusPendingCallWatcher(keeper.call(keeper.holdMethod, keeper.arguments));
        QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [request, watcher] {
            watcher->deleteLater();
            if (watcher->isError()) {
                request->keepers.removeFirst();
                return ask(request);
            }
            request->answer = watcher->reply().arguments().value(0);
            if (request->over) request->release();
        });
    }

    void release() {
        over = true;
        if (!answer.isValid()) return;
        const Keeper& keeper = keepers.first();
        if (keeper.releaseMethod) keeper.call(keeper.releaseMethod, {answer});
        answer.clear();
    }
};

KeepAwake::KeepAwake(const QString& reason, What what)
    : what_(what), request_(std::make_shared<Request>(keepersOf(what, reason))) {
    Request::ask(request_);
    if (what == What::screen) screen_ = suspendScreenSaver();
}

KeepAwake::~KeepAwake() {
    request_->release();
}
