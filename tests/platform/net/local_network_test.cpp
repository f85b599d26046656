#include "platform/net/local_network.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <QEventLoop>
#include <QTest>
#include <thread>

#include "platform/foundation/notification_center.h"
#include "platform/net/network_changes.h"

namespace {

TEST(LocalNetworkTest, FollowsTheInterfaces) {
    bool allowed = false;
    // The namespace is this thread's alone, and ends with it.
    std::thread([&] {
        allowed =
            unshare(CLONE_NEWNET) == 0 && system("ip link set lo up && ip link add v0 type veth peer name v1") == 0;
        if (!allowed) return;
        ASSERT_EQ(system("ip address add 10.7.0.2/24 broadcast + dev v0"), 0);
        EXPECT_TRUE(LocalNetwork::addresses().isEmpty()) << "one is the loopback, the other is down";
        EXPECT_FALSE(LocalNetwork::isReachable("10.7.0.9"));
        const QEventLoop loop;  // without one, this thread gets no events
        NetworkChanges news;
        bool hasChanged = false;
        QObject::connect(&news, &NetworkChanges::changed, [&] { hasChanged = true; });

        ASSERT_EQ(system("ip link set v0 up && ip link set v1 up"), 0);
        ASSERT_TRUE(QTest::qWaitFor([] { return LocalNetwork::addresses().size() == 1; }, 60'000));
        EXPECT_EQ(LocalNetwork::addresses()[0].ip, QHostAddress("10.7.0.2"));
        EXPECT_EQ(LocalNetwork::addresses()[0].broadcast, QHostAddress("10.7.0.255"));
        EXPECT_TRUE(LocalNetwork::isReachable("10.7.0.9"));
        EXPECT_TRUE(QTest::qWaitFor([&] { return hasChanged; }, 60'000));
        EXPECT_FALSE(LocalNetwork::isReachable("10.8.0.9"));
        EXPECT_FALSE(LocalNetwork::isReachable(""));
    }).join();
    if (!allowed) GTEST_SKIP() << "no network namespace can be made here";
}

TEST(LocalNetworkTest, PostsTheLikeliestAddress) {
    std::optional<QVariantMap> posted;
    auto& notices = NotificationCenter::defaultCenter();
    notices.addObserver(this, LocalNetwork::addressesResolved,
                        [&](const Notification& notice) { posted = notice.userInfo; });
    LocalNetwork::resolveAddresses();
    EXPECT_TRUE(QTest::qWaitFor([&] { return posted.has_value(); }, 60'000));
    notices.removeObserver(this);
    EXPECT_EQ(posted.value().value("en0").toString(), LocalNetwork::addresses().value(0).ip.toString());
}

}  // namespace
