// Passwords, and a desktop that has only just been set up.
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <future>

#include "app/shell/store_notices.h"
#include "platform/foundation/credentials.h"
#include "platform/foundation/secret_service.h"
#include "tests/support/session_bus.h"
#include "tests/support/touch.h"

namespace {

const SessionBus bus;

// A keeper of passwords that has no keyring yet.
class NewKeeper : public QDBusVirtualObject {
  public:
    NewKeeper() {
        QDBusConnection own = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "keeper");
        own.registerVirtualObject("/org/freedesktop/secrets", this, QDBusConnection::SubPath);
        own.registerService("org.freedesktop.secrets");
    }
    ~NewKeeper() override { QDBusConnection::disconnectFromBus("keeper"); }

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& own) override {
        calls.append(call.member());
        const QDBusObjectPath none("/"), made("/org/freedesktop/secrets/collection/made");
        const auto path = [](const QDBusObjectPath& path) { return QVariant::fromValue(path); };
        const QMap<QString, QVariantList> answers{
            {"OpenSession", {QVariant::fromValue(QDBusVariant(QString())), path(made)}},
            {"ReadAlias", {path(calls.contains("CreateCollection") ? made : none)}},
            {"CreateCollection", {path(made), path(none)}},
            {"Unlock", {QVariant::fromValue(QList{made}), path(none)}},
            {"CreateItem", {path(made), path(none)}},
        };
        return own.send(call.createReply(answers.value(call.member())));
    }

    QStringList calls;
};

TEST(KeyringTest, IsMadeForTheFirstPassword) {
    if (!bus.pid) GTEST_SKIP() << "no dbus-daemon";
    NewKeeper keeper;
    for (const char* user : {"anna", "ben"}) {
        auto kept = std::async(std::launch::async, [&] { return SecretService::store({{"user", user}}, "A", "B"); });
        touch::waitFor([&] { return kept.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
        EXPECT_TRUE(kept.get());
    }
    EXPECT_EQ(keeper.calls.count("CreateCollection"), 1);
    EXPECT_EQ(keeper.calls.last(), "CreateItem");
}

TEST(KeyringTest, ThatIsMissingIsMentionedOnce) {
    qunsetenv("DBUS_SESSION_BUS_ADDRESS");
    qputenv("XDG_RUNTIME_DIR", "/nowhere");
    touch::Window window(new ViewController);
    StoreNotices::watch();
    int times = 0;
    for (const char* password : {"one", "two"}) {
        Credentials::setPassword({"smb", "nas", "anna"}, password);
        touch::rest();
        while (Button* button = touch::button(&window, "OK")) {
            ++times;
            touch::tap(button);
            touch::rest();
        }
    }
    EXPECT_EQ(times, 1);
}

}  // namespace
